// Tests memories for elements: how ids are reused after a removal, and which elements move when
// free slots are filled.

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <vector>

#include "shapekernel/arrays/array_id.h"
#include "shapekernel/arrays/sparse_array_mem.h"

using namespace pxg::geometry;

namespace {

// Each element has its own id as value, so a value tells later from which slot the element came.
// The order of the removals matters, because it decides the order in which ids are reused.
template <typename MemT>
SparseArrayMem<MemT> memoryOf(unsigned int n, std::vector<unsigned int> const& removed) {
  SparseArrayMem<MemT> memory(ArrayMemBase::TYPE_UINT, 1, 4);
  for (unsigned int i = 0; i < n; ++i) memory.add(&i);
  for (unsigned int const id : removed) memory.remove(id);
  return memory;
}

// The iterator skips free slots, so the result has the used elements in the order of their ids.
template <typename MemT>
std::vector<unsigned int> values(SparseArrayMem<MemT> const& memory) {
  std::vector<unsigned int> result;
  for (auto i = memory.start(); !i.stop(); ++i) {
    result.push_back(*static_cast<unsigned int const*>(*i));
  }
  return result;
}

// Runs each typed test once with one contiguous buffer and once with separate blocks; ids and
// moves must not depend on the layout.
template <typename MemT>
class Memories : public testing::Test {};
using BothMemories = testing::Types<ArrayMem, BlockArrayMem>;
TYPED_TEST_SUITE(Memories, BothMemories);

}  // namespace

// Slot 3 was freed last and is taken first, then slot 1. With no free slot left, the next elements
// are appended as 5 and 6.
TYPED_TEST(Memories, ReuseTheIdFreedLast) {
  auto memory = memoryOf<TypeParam>(5, {1, 3});
  EXPECT_EQ(values(memory), (std::vector<unsigned int>{0, 2, 4}));
  unsigned int const value = 7;
  EXPECT_EQ(memory.add(&value), 3u);
  EXPECT_EQ(memory.add(&value), 1u);
  EXPECT_EQ(memory.add(&value), 5u);
  EXPECT_EQ(memory.duplicate(4), 6u);
  EXPECT_EQ(values(memory), (std::vector<unsigned int>{0, 7, 2, 7, 4, 7, 4}));
}

// A move names the first slot to fill, the first slot to take from, and the number of elements.
// With 6 elements and slots 0 and 1 free, {0, 4, 2} puts 4 and 5 there in one step, and their
// order is kept. If the free slots are at the end, nothing moves and the memory is only shortened.
TYPED_TEST(Memories, FillTheLowestFreeSlotsWithTheHighestElements) {
  struct Case {
    unsigned int n;
    std::vector<unsigned int> removed;
    std::vector<SlotMove> moves;
    std::vector<unsigned int> values;
  };
  for (Case const& c : std::vector<Case>{
           {6, {1, 3}, {{1, 5, 1}, {3, 4, 1}}, {0, 5, 2, 4}},
           {6, {0, 1}, {{0, 4, 2}}, {4, 5, 2, 3}},
           {6, {5, 4}, {}, {0, 1, 2, 3}},
           {7, {0, 1, 2, 5}, {{0, 6, 1}, {1, 3, 2}}, {6, 3, 4}},
           {3, {0, 1, 2}, {}, {}},
       }) {
    auto memory = memoryOf<TypeParam>(c.n, c.removed);
    // The moves must be asked for before compact, while the free slots still exist.
    EXPECT_EQ(compactingMoves(memory), c.moves);
    memory.compact();
    EXPECT_TRUE(memory.isCompact());
    EXPECT_EQ(memory.numSlots(), c.values.size());
    EXPECT_EQ(values(memory), c.values);
  }
}

// The capacity is noted at the sizes 1, 2, 3 and 4. The memory grows at sizes 1, 2 and 4, and in
// these steps the source element must be copied from a buffer that is being replaced.
TEST(ArrayMemory, DoublesItsCapacityAndCanAppendItsOwnElements) {
  ArrayMem memory(ArrayMemBase::TYPE_UINT, 1);
  unsigned int value = 41;
  std::vector<unsigned int> capacities;
  memory.pushBack(&value);
  for (int i = 0; i < 4; ++i) {
    capacities.push_back(memory.capacity());
    memory.pushBack(memory[0]);  // element 0 lies in memory that moves when it grows
  }
  EXPECT_EQ(capacities, (std::vector<unsigned int>{1, 2, 4, 4}));
  for (auto i = memory.start(); !i.stop(); ++i) {
    EXPECT_EQ(*static_cast<unsigned int*>(*i), 41u) << i.index();
  }
}

// Five pairs in blocks of two need three blocks. Components are counted through all elements, so
// component 7 is the second one of element 3. After two removals three pairs are left, and the
// last block is released.
TEST(BlockMemory, HasOnlyTheBlocksItNeedsAndNeverMovesElements) {
  BlockArrayMem memory(ArrayMemBase::TYPE_UINT, 2, 2);
  unsigned int pair[2] = {1, 2};
  memory.pushBack(pair);
  void const* const first = memory[0];
  for (int i = 0; i < 4; ++i) memory.pushBack(pair);
  EXPECT_EQ(memory.numBlocks(), 3u);
  EXPECT_EQ(memory[0], first);
  EXPECT_EQ(*static_cast<unsigned int*>(memory.component(7)), 2u);
  memory.popBack();
  memory.popBack();
  EXPECT_EQ(memory.numBlocks(), 2u);
  BlockArrayMem const copy = memory;
  EXPECT_NE(copy[2], memory[2]);
  EXPECT_EQ(*static_cast<unsigned int const*>(copy.component(2, 1)), 2u);
}

// The ids lie at the edges of 64-bit words: 63 is the last bit of word 0, 64 the first of word 1,
// and 200 lies in word 3. Word 2 is empty, so a search must go on past it.
TEST(Slots, AreFoundInAllWordsOfTheBitField) {
  auto memory = memoryOf<ArrayMem>(300, {});
  for (unsigned int id = 0; id < 300; ++id) {
    if (id != 63 && id != 64 && id != 200) memory.remove(id);
  }
  EXPECT_EQ(values(memory), (std::vector<unsigned int>{63, 64, 200}));
  std::vector<unsigned int> ids;
  memory.forEachUsed([&](unsigned int id) { ids.push_back(id); });
  EXPECT_EQ(ids, values(memory));
  EXPECT_EQ(memory.currentMaxId(), 200u);
  // Slot 201 has been freed, 300 lies behind the last slot, and NO_ID is no slot at all.
  EXPECT_FALSE(memory.valid(201) || memory.valid(300) || memory.valid(NO_ID));
  memory.clear();
  EXPECT_EQ(memory.currentMaxId(), NO_ID);
}

TEST(StoredMemory, IncludesItsSpareRoomAndIsReadOnlyIntoTheSameCapacity) {
  ArrayMem memory(ArrayMemBase::TYPE_FLOAT, 1);
  for (float const value : {1.0f, 2.0f, 3.0f}) memory.pushBack(&value);
  std::stringstream stream;
  unsigned int written = 0, read = 0;
  ASSERT_TRUE(memory.serialize(written, stream));
  std::string const bytes = stream.str();
  // Three floats were added but the capacity is 4, so 16 bytes of elements are stored. The unused
  // fourth element starts at byte 8 + 12 = 20 and is written as zeros.
  EXPECT_EQ(bytes.size(), 4u + 4 + 16 + 8);
  EXPECT_EQ(bytes.substr(20, 4), std::string(4, '\0'));

  ArrayMem back(ArrayMemBase::TYPE_FLOAT, 1);
  back.reserve(3);
  EXPECT_FALSE(back.deserialize(read, stream));
  back.reserve(4);
  stream.str(bytes);
  // The checksum starts anew, as the refused attempt may have changed it.
  read = 0;
  ASSERT_TRUE(back.deserialize(read, stream));
  EXPECT_EQ(read, written);
  EXPECT_EQ(back.size(), 3u);
  EXPECT_EQ(*static_cast<float*>(back[2]), 3.0f);
}

// Slot 2 was freed after slot 1, so the list of free slots starts at 2, goes on to 1 and ends
// there. Each changed byte except the first breaks this list.
TEST(StoredMemory, IsRefusedWhenItsFreeSlotsAreNoList) {
  auto const memory = memoryOf<ArrayMem>(4, {1, 2});
  std::stringstream out;
  unsigned int crc = 0;
  ASSERT_TRUE(memory.serialize(crc, out));
  std::string const bytes = out.str();
  std::size_t const elements = 12, firstFree = bytes.size() - 8;

  struct Case {
    std::size_t at;
    char value;
    bool good;
  };
  // For example, a 2 at elements + 8 makes slot 2 its own successor. A 1 at firstFree starts the
  // list at slot 1 and leaves out slot 2, and a 9 there lies outside the four slots.
  for (Case const& c :
       {Case{0, 0, true}, Case{elements + 4, 1, false}, Case{elements + 4, 0, false},
        Case{elements + 8, 2, false}, Case{firstFree, 1, false}, Case{firstFree, 9, false},
        Case{firstFree + 4, 3, false}}) {
    std::string changed = bytes;
    changed[c.at] = c.value;
    std::istringstream in(changed);
    SparseArrayMem<ArrayMem> back(ArrayMemBase::TYPE_UINT, 1, 4);
    back.reserve(4);
    EXPECT_EQ(back.deserialize(crc, in), c.good) << c.at;
    // A refused memory must be empty and usable, so its next element gets id 0. An accepted one
    // reuses slot 2.
    EXPECT_EQ(back.numSlots(), c.good ? 4u : 0u);
    unsigned int const value = 5;
    EXPECT_EQ(back.add(&value), c.good ? 2u : 0u);
  }
}

// The size is 36 bytes plus one for each of the six characters of the name. The persistent flag is
// not among them, so an identifier that was read compares equal but is not persistent.
TEST(StoredIdentifier, LeavesOutThePersistentFlag) {
  ArrayID const id("{D1921256-D122-4800-9D3F-64B2F09560D8}", "Points", true);
  std::stringstream stream;
  unsigned int crc = 0;
  ASSERT_TRUE(id.serialize(crc, stream));
  EXPECT_EQ(stream.str().size(), 36u + 6);
  ArrayID back;
  EXPECT_TRUE(back.deserialize(crc, stream));
  EXPECT_EQ(back, id);
  EXPECT_EQ(back.name(), id.name());
  EXPECT_FALSE(back.isPersistent());
  stream.str("\1\0\0\0");
  EXPECT_FALSE(back.deserialize(crc, stream));
}

// The size counts used slots only: it is 2 although three slots are listed, with the hole shown as
// [-].
TEST(DebugListing, ShowsFormatElementsAndHoles) {
  SparseArrayMem<ArrayMem> memory(ArrayMemBase::TYPE_FLOAT, 3, 4);
  for (float i = 0; i < 3; ++i) {
    float const element[] = {i, 0.5f, -2};
    memory.add(element);
  }
  memory.remove(1);
  testing::internal::CaptureStderr();
  memory.dprint();
  ArrayMem(5, 2).dprint();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "TYPE_FLOAT numComponents(3)\nsize(2)\n[0, 0.5, -2], [-], [2, 0.5, -2]\n"
            "TYPE_CUSTOM componentSize(5) numComponents(2)\nsize(0)\n\n");
}
