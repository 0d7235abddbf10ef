// Tests lists that share one buffer: their room, their order, and how they are moved.

#include <gtest/gtest.h>

#include <vector>

#include "shapekernel/arrays/multi_array_mem.h"

using namespace pxg::geometry;

namespace {

using List = std::vector<unsigned int>;

// Reads the list directly from the shared buffer, which works because the elements of one list are
// contiguous.
List list(MultiArrayMem const& memory, unsigned int id) {
  auto const* const first = static_cast<unsigned int const*>(memory(id, 0));
  return List(first, first + memory.size(id));
}

/// Makes a list of each given length. List i contains the values 10 i, 10 i + 1 and so on.
MultiArrayMem listsOf(std::vector<unsigned int> const& sizes) {
  // The values are added in ascending order, so sorting does not change them. They are distinct
  // between lists as long as no list has more than ten elements.
  MultiArrayMem memory(ArrayMemBase::TYPE_UINT, 1);
  for (unsigned int const size : sizes) {
    unsigned int const id = memory.createArray(size);
    for (unsigned int i = 0; i < size; ++i) memory.addLocalValue(id, 10 * id + i);
  }
  return memory;
}

}  // namespace

// Two lists without room share one address. The first value therefore makes list 0 move behind
// list 1, so that neither overwrites the other.
TEST(Lists, MoveBehindTheOthersWhenTheyOutgrowTheirRoom) {
  MultiArrayMem memory = listsOf({0, 0});
  EXPECT_EQ(memory(0, 0), memory(1, 0));
  memory.addLocalValue(0, 7);
  EXPECT_EQ(memory.capacity(0), 1u);
  memory.addLocalValue(1, 8);  // list 1 now lies before list 0 in the buffer
  memory.addLocalValue(0, 9);
  EXPECT_EQ(list(memory, 0), (List{7, 9}));
  EXPECT_EQ(list(memory, 1), (List{8}));
}

// The three elements of room of list 1 go to list 0, which then has 2 + 3 = 5. The new list takes
// id 1 again but gets its own room of four, and list 2 is untouched.
TEST(Lists, PassTheirRoomToThePreviousListWhenDeleted) {
  MultiArrayMem memory = listsOf({2, 3, 1});
  memory.deleteArray(1);
  EXPECT_EQ(memory.capacity(0), 5u);
  EXPECT_EQ(memory.createArray(4), 1u);
  EXPECT_EQ(memory.capacity(1), 4u);
  EXPECT_EQ(memory.capacity(2), 1u);
  EXPECT_EQ(list(memory, 2), (List{20}));
}

// In an unsorted list, the last element fills the gap: without the 5, the list 5, 3, 9, 3 becomes
// 3, 3, 9. This happens to be in order when sorting is turned on, and from then on elements are
// inserted and removed so that the order is kept.
TEST(Lists, AreKeptSortedIfRequested) {
  MultiArrayMem memory = listsOf({0});
  memory.setSortLocalArrays(false);
  for (unsigned int const value : {5u, 3u, 9u, 3u}) memory.addLocalValue(0, value);
  EXPECT_EQ(list(memory, 0), (List{5, 3, 9, 3}));
  EXPECT_EQ(MultiArrayMem::findLocalValue(memory.getArray(0), 3), 1);
  EXPECT_TRUE(memory.removeLocalValue(0, 5));
  EXPECT_EQ(list(memory, 0), (List{3, 3, 9}));

  memory.setSortLocalArrays(true);
  for (unsigned int const value : {5u, 1u, 10u}) memory.addLocalValue(0, value);
  EXPECT_EQ(list(memory, 0), (List{1, 3, 3, 5, 9, 10}));
  EXPECT_EQ(MultiArrayMem::findLocalValue(memory.getArray(0), 3), 1);
  EXPECT_TRUE(memory.removeLocalValue(0, 3));
  EXPECT_FALSE(memory.removeLocalValue(0, 4));
  EXPECT_EQ(list(memory, 0), (List{1, 3, 5, 9, 10}));

  // The two new elements with value 4 are put in their place in the order and not at the end.
  MultiArrayMem::LocalArray<unsigned int>(memory, 0).resize(7, 4);
  EXPECT_EQ(list(memory, 0), (List{1, 3, 4, 4, 5, 9, 10}));
}

TEST(Lists, CanHoldSixtyFourBitValues) {
  MultiArrayMem memory(8u, 1u);
  memory.createArray(0);
  // The lower 32 bits of the two large values are zero, so a comparison of these bits alone would
  // put both before 3.
  for (unsigned long long const value : {1ull << 40, 3ull, 1ull << 35}) {
    memory.addLocalValue(0, value);
  }
  auto const* const values = static_cast<unsigned long long*>(memory(0, 0));
  EXPECT_EQ(std::vector(values, values + 3),
            (std::vector<unsigned long long>{3, 1ull << 35, 1ull << 40}));
}

TEST(Lists, AreLaidOutAnewInTheOrderOfTheirIds) {
  MultiArrayMem memory = listsOf({3, 0});
  memory.defrag(0, 0, true);
  std::size_t used, wasted;
  memory.wastedMemory(used, wasted);
  EXPECT_EQ(used, 12u);
  EXPECT_EQ(used + wasted, 16u);

  memory.addLocalValue(0, 5);
  // Asks for room for at least four elements in each list, even the empty one.
  memory.defrag(4, 0, false);
  EXPECT_GE(memory.capacity(0), 4u);
  EXPECT_GE(memory.capacity(1), 4u);
  EXPECT_EQ(list(memory, 0), (List{0, 1, 2, 5}));

  // The requested total is smaller than the sum of the requested capacities.
  memory.globalReserve(memory.capacity() + 1, {100, 200});
  EXPECT_EQ(memory.capacity(0), 100u);
  EXPECT_EQ(memory.capacity(1), 200u);
  EXPECT_EQ(list(memory, 0), (List{0, 1, 2, 5}));

  // The contents are given up, and only the sizes 2 and 3 count. The lists lie side by side
  // without spare room: 5 elements of four bytes are 20 bytes, and the end of list 0 is the start
  // of list 1.
  memory.globalResizeNoCopy(5, {2, 3});
  memory.wastedMemory(used, wasted);
  EXPECT_EQ(used, 20u);
  EXPECT_EQ(wasted, 0u);
  EXPECT_EQ(memory(0, 2), memory(1, 0));
}

TEST(Lists, TakeNoMoreRoomWhenTheyAreDeletedAndFilledAgain) {
  MultiArrayMem memory = listsOf(std::vector<unsigned int>(500, 6));
  for (unsigned int i = 0; i < 100000; ++i) {
    // As 7919 and 500 have no common divisor, each run of 500 steps visits each list once, in a
    // scattered order. Every list is thus deleted and refilled 200 times.
    unsigned int const id = i * 7919 % 500;
    memory.deleteArray(id);
    ASSERT_EQ(memory.createArray(0), id);
    for (unsigned int k = 0; k < 6; ++k) memory.addLocalValue(id, 10 * id + k);
  }
  for (unsigned int id = 0; id < 500; ++id) {
    EXPECT_EQ(list(memory, id), list(listsOf(std::vector<unsigned int>(id + 1, 6)), id));
  }
  std::size_t used, wasted;
  memory.wastedMemory(used, wasted);
  EXPECT_EQ(used, 500u * 6 * 4);
  // Each refilled list starts without room and moves as it grows. The limit only holds if the room
  // it leaves behind is used again.
  EXPECT_LT(wasted, 10 * used);
}

// The highest lists take the free ids: list 4 becomes 0 and list 3 becomes 2, while list 1 keeps
// its id. Only the ids change, so the address of the elements stays the same.
TEST(Lists, StayInPlaceWhenTheirIdsAreCompacted) {
  MultiArrayMem memory = listsOf({1, 2, 3, 4, 5});
  void const* const address = memory(4, 0);
  memory.deleteArray(0);
  memory.deleteArray(2);
  memory.compact();
  EXPECT_EQ(memory.numArrays(), 3u);
  EXPECT_EQ(memory(0, 0), address);
  EXPECT_EQ(list(memory, 0), (List{40, 41, 42, 43, 44}));
  EXPECT_EQ(list(memory, 1), (List{10, 11}));
  EXPECT_EQ(list(memory, 2), (List{30, 31, 32, 33}));
  // In the buffer, the lists lie in the order 1, 2, 0.
  EXPECT_EQ(memory.capacity(1), 5u);
  EXPECT_EQ(memory.capacity(2), 4u);
  memory.addLocalValue(1, 12);
  // This list is full and lies directly before list 0, so it must move away instead of overwriting
  // the 40.
  memory.addLocalValue(2, 34);
  EXPECT_EQ(list(memory, 1), (List{10, 11, 12}));
  EXPECT_EQ(list(memory, 0), (List{40, 41, 42, 43, 44}));

  MultiArrayMem const copy = memory;
  memory.clear();
  EXPECT_EQ(list(copy, 2), (List{30, 31, 32, 33, 34}));
}
