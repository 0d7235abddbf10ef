// Tests how containers are stored and read back, also from damaged chunks.

#include <gtest/gtest.h>

#include <iostream>
#include <span>
#include <sstream>
#include <string>
#include <vector>

#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/container.h"
#include "tests/arrays/shapes.h"

using namespace pxg::geometry;
using serialization::InputBuffer;
using serialization::OutputBuffer;

namespace {

/// Puts the payload of a chunk together, field by field.
class Fields {
 public:
  // The fold over the comma operator runs from left to right, so the fields land in the payload in
  // the order of the arguments. For each value, overload resolution picks the put that knows its
  // format.
  template <typename... T>
  Fields& operator()(T const&... values) {
    (put(values), ...);
    return *this;
  }
  std::string bytes() const { return m_out.str(); }

 private:
  // Writes the bytes of the value as they lie in memory, so the type of the argument decides the
  // width of the field. That is why the numbers below are cast: U8(1) adds one byte, U64(1) adds
  // eight.
  template <typename T>
  void put(T const& value) {
    writeWithCrc(m_crc, m_out, value);
  }
  void put(ArrayID const& id) { id.serialize(m_crc, m_out); }
  void put(std::string const& bytes) { writeWithCrc(m_crc, m_out, std::span<char const>(bytes)); }

  // The write functions need a running checksum. Its value is not used here, because restore
  // computes one over the finished payload.
  unsigned int m_crc = 0;
  std::ostringstream m_out;
};

using U8 = unsigned char;
using U32 = unsigned int;
using U64 = unsigned long long;

// Stores the container and reads the content of its chunk back as plain bytes. Tests compare two
// containers this way, or change single bytes before they call restore.
std::string payload(ArrayContainer const& container) {
  OutputBuffer out;
  // Compression is off, so that fields can be found and replaced in the bytes.
  VrnUuid const id = container.serialize(out, false);
  EXPECT_FALSE(id.isNull());
  InputBuffer in(out);
  EXPECT_TRUE(in.openChunk(ArrayContainer::CHUNK_TYPE_ARRAYCONTAINER, id));
  return {std::istreambuf_iterator<char>(in.streamBuffer()), {}};
}

/// Reads a container from a chunk with this payload and a correct checksum. Hides the line that
/// deserialize writes to the standard output for each multi array.
bool restore(ArrayContainer& container, std::string const& payload) {
  // The checksum is computed from the given bytes, even if a test has damaged them. A refusal must
  // therefore come from the checks on the content and not from the checksum.
  OutputBuffer out;
  out.openChunk(ArrayContainer::CHUNK_TYPE_ARRAYCONTAINER, VrnUuid::createRandom(), {});
  unsigned int crc = 0;
  writeWithCrc(crc, out.streamBuffer(), std::span<char const>(payload));
  out.closeChunk(crc, false);
  InputBuffer in(out);
  std::ostringstream told;
  // The old buffer is kept and put back before the function returns, since std::cout would
  // otherwise point into the destroyed stream.
  std::streambuf* const output = std::cout.rdbuf(told.rdbuf());
  bool const good = container.deserialize(in, {});
  std::cout.rdbuf(output);
  return good;
}

/// Returns the payload of a container with two connected arrays of four slots, of which slot 1 is
/// free. POINTS holds unsigned integers, EDGES holds lists of them. List 0 contains 7 and 8, list 2
/// is empty, and list 3 contains 9. In the buffer, list 3 comes first, and each list has room for
/// one more element.
std::string smallContainer(U32 version) {
  // The tests search for byte sequences in this payload and replace them, so a change to a field
  // here must be repeated there.
  Fields f;
  f(U32(0), U32(1), POINTS, U32(3), U32(1));
  f(U32(0), POINTS, U8(1), U32(5), U32(0), NO_ID, ArrayID(), U32(0), U32(3), U32(4), U32(4));
  f(U32(3), U32(1), U32(4));
  // The bits are read from the lowest: 1101 marks slots 0, 2 and 3 as used and slot 1 as free.
  f(U32(1), U64(4), U64(0b1101));
  // Four elements of four bytes make 16. Slot 1 is free, so it holds no value but the next free
  // slot, and NO_ID ends that list.
  f(U32(0), U32(16), U32(10), NO_ID, U32(12), U32(13), U64(16));

  f(U32(1), EDGES, U32(3), U32(1));
  f(version, EDGES, U8(0), U32(0), NO_ID, ArrayID(), U32(1), U32(3), U32(4), U32(4));
  f(U32(1), U64(4), U64(0b1101));
  // The 24 bytes hold 9 and a spare element for list 3, then 7, 8 and a spare one for list 0, then
  // a spare one for list 2. The lists thus start at bytes 0, 8 and 20. The last field is the total
  // room of 32 bytes, of which 8 lie behind the lists.
  f(U64(24), U32(9), U32(0), U32(7), U32(8), U32(0), U32(0), U64(32));
  f(U32(4), U32(4));
  if (version == 3) {
    f(U64(96));
    // A record of list 0: it starts at byte 8, has two elements, and lies between list 3 and list
    // 2. Its capacity is not stored here but follows from the start of the next list: (20 - 8) / 4
    // = 3.
    f(U64(8), U64(2), U32(3), U32(2));
    f(U64(NO_ID), U64(0), NO_ID, NO_ID);
    f(U64(20), U64(0), U32(0), NO_ID);
    f(U64(0), U64(1), NO_ID, U32(0));
    f(U64(8), U64(NO_ID), U64(20), U64(0));
  } else {  // old versions store the next list before the previous one, and don't link free ids
    f(U64(8), U64(2), U32(2), U32(3));
    f(U64(1) << 60, U64(5), U32(0), U32(0));
    f(U64(20), U64(0), NO_ID, U32(0));
    f(U64(0), U64(1), U32(0), NO_ID);
  }
  f(U32(1), U32(3), U32(2));
  if (version > 0) f(U8(1));

  // The connection group with its two members. The line after it says that there are no index
  // groups; these last eight bytes are cut off by a test that appends its own group.
  f(U32(0), U32(1), U32(0), U32(2), POINTS, EDGES);
  f(U32(0), U32(0));
  return f.bytes();
}

}  // namespace

// Compares both the content and the stored bytes after a round trip, with and without compression.
TEST(StoredContainer, ComesBackWithIdsHolesAndRelations) {
  for (bool const compress : {false, true}) {
    ArrayContainer const container = strip(20);
    ArrayContainer copy = container;
    // This array is not persistent, so it is not stored.
    copy.createArray(ArrayMemBase::TYPE_UINT, 1, nullptr, ArrayID());
    OutputBuffer out;
    VrnUuid const id = copy.serialize(out, compress);
    EXPECT_FALSE(id.isNull());  // a copy has no identifier until it is stored
    InputBuffer in(out);
    ArrayContainer back;
    testing::internal::CaptureStdout();
    ASSERT_TRUE(back.deserialize(in, id));
    // One line is expected because the strip has a single multi array.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "stored version: 3\n");
    EXPECT_EQ(back.uuid(), id);
    expectStrip(back, 20);
    EXPECT_TRUE(payload(back) == payload(copy));
    back.compact();
    expectStrip(back, 20);
  }
  // The loop above stores a copy of the strip. Here the strip itself is stored, with the room it
  // got while it grew, and this room must survive as well.
  ArrayContainer const grown = strip(20);
  ArrayContainer back;
  ASSERT_TRUE(restore(back, payload(grown)));
  EXPECT_TRUE(payload(back) == payload(grown)) << "the room for more lists may have been lost";
}

// All readable versions must lead to the same container, so storing it again has to give the
// payload of version 3.
TEST(StoredContainer, IsReadInEveryVersion) {
  std::string const current = smallContainer(3);
  for (U32 const version : {0, 1, 3}) {
    ArrayContainer container;
    ASSERT_TRUE(restore(container, smallContainer(version))) << version;
    EXPECT_TRUE(payload(container) == current) << version;
    auto& lists = *container.findMultiArray<U32>(EDGES);
    EXPECT_EQ(lists.capacity(0), 3u);
    EXPECT_EQ(std::vector<U32>(lists[0].begin(), lists[0].end()), (std::vector<U32>{7, 8}));
    // The new list takes the free slot 1. As POINTS is connected to EDGES, slot 1 appears there
    // too, filled with the default value 5 from the payload.
    EXPECT_EQ(lists.createArray(0), 1u);
    EXPECT_EQ((*container.findArray<U32>(POINTS))[1], 5u);
  }
  ArrayContainer container;
  EXPECT_FALSE(restore(container, smallContainer(2)));
}

// The three pairs get the connection ids 0, 1 and 2. After one array of the middle pair has left,
// the last pair must keep id 2 instead of moving up, and connecting the middle pair again must
// give 1.
TEST(StoredContainer, KeepsTheIdsOfConnections) {
  ArrayContainer container;
  std::vector<RawDataArray*> arrays;
  for (ArrayID const& id : {STATES, POINTS, TRIANGLES, NUMBERS, NEIGHBORS, EDGES}) {
    container.createArray(5, 1, nullptr, id);
    arrays.push_back(&container.getArray(id));
  }
  for (int i = 0; i < 3; ++i) arrays[2 * i]->connectTo(*arrays[2 * i + 1]);
  arrays[2]->disconnect();
  ArrayContainer back;
  ASSERT_TRUE(restore(back, payload(container)));
  EXPECT_EQ(back.getArray(STATES).elementSize(), 5u);
  EXPECT_EQ(back.getArray(EDGES).connectionId(), 2u);
  EXPECT_EQ(back.getArray(TRIANGLES).connectTo(back.getArray(NUMBERS)), 1u);
}

// The points have no persistent identifier, so they are missing from the payload. The triangles
// that index into them must come back without that relation.
TEST(StoredContainer, LosesRelationsToArraysThatAreNotStored) {
  ArrayContainer container;
  container.createArray(ArrayMemBase::TYPE_ID, 1, nullptr, TRIANGLES);
  ArrayID const points = container.createArray(ArrayMemBase::TYPE_FLOAT, 3, nullptr, ArrayID());
  container.getArray(TRIANGLES).indexInto(container.getArray(points));
  ArrayContainer back;
  ASSERT_TRUE(restore(back, payload(container)));
  EXPECT_FALSE(back.getArray(TRIANGLES).isIndexing());
  EXPECT_TRUE(back.deleteArray(TRIANGLES));
  // copying visits every listed array, so the deleted one must not be listed any more
  ArrayContainer const copy = back;
  EXPECT_FALSE(copy.exists(TRIANGLES));
}

TEST(StoredContainer, MayNameAnIndexGroupThatIsGone) {
  std::string bytes = smallContainer(3);
  // The search finds the first match, which belongs to POINTS because that array is stored before
  // EDGES. The replacement has the same length, so the fields behind it stay where they are. Group
  // 7 is not listed at the end of the payload.
  std::string const relations = Fields()(U32(0), NO_ID, ArrayID()).bytes();
  bytes.replace(bytes.find(relations), relations.size(),
                Fields()(U32(0), U32(7), ArrayID()).bytes());
  ArrayContainer container;
  ASSERT_TRUE(restore(container, bytes));
  EXPECT_FALSE(container.getArray(POINTS).isIndexed());
}

// The payload gives POINTS a capacity of 4. Room for 0 or 4 elements is accepted, room for 5 is
// refused.
TEST(StoredContainer, FillsAnExistingArrayOnlyIfItsCapacityIsNotLarger) {
  for (U32 const room : {0, 4, 5}) {
    ArrayContainer container;
    container.createArray(ArrayMemBase::TYPE_UINT, 1, nullptr, POINTS);
    container.getArray(POINTS).reserve(room);
    EXPECT_EQ(restore(container, smallContainer(3)), room <= 4);
  }
}

// The array has no lists, so fewer than 2000 bytes follow its element size. A reader that compares
// the element size with the remaining bytes must not refuse this.
TEST(StoredContainer, CanEndWithListsWhoseElementsAreLargerThanTheRestOfTheFile) {
  ArrayContainer container, back;
  container.createMultiArray(2000, 1, nullptr, EDGES);
  ASSERT_TRUE(restore(back, payload(container)));
  EXPECT_EQ(back.getMultiArray(EDGES).elementSize(), 2000u);
}

TEST(StoredContainer, IsReadBackWithoutUnusedCapacity) {
  ArrayContainer container;
  container.createArray(ArrayMemBase::TYPE_UINT, 1, nullptr, POINTS);
  container.findArray<U32>(POINTS)->add(3);
  // This reserves room for 2^30 elements of four bytes, which is 4 GiB. The payload must contain
  // only the one element in use.
  container.getArray(POINTS).reserve(1u << 30);
  ArrayContainer back;
  ASSERT_TRUE(restore(back, payload(container)));
  EXPECT_EQ(back.getArray(POINTS).capacity(), 1u);
  EXPECT_EQ((*back.findArray<U32>(POINTS))[0], 3u);
}

// Tries each shorter beginning of the payload and two changes of each byte. A shortened payload
// must be refused. A changed one may still be valid, for instance if only an element differs, so
// its result is ignored and only the use of the container counts.
TEST(DamagedContainer, LeavesArraysThatWork) {
  std::vector<std::string> const sound = {smallContainer(1), smallContainer(3), payload(strip(1))};
  for (std::string const& bytes : sound) {
    for (std::size_t i = 0; i < bytes.size(); ++i) {
      ArrayContainer container;
      EXPECT_FALSE(restore(container, bytes.substr(0, i)));
      use(container);
      // Changing with 1 flips the lowest bit, 0xFF flips all bits: a count of 4 becomes 5 or 251.
      for (int const change : {1, 0xFF}) {
        std::string damaged = bytes;
        damaged[i] = static_cast<char>(damaged[i] ^ change);
        ArrayContainer other;
        restore(other, damaged);
        use(other);
      }
    }
  }
}

// The stored room of 32 bytes is replaced by 2^42. The container is still accepted, but the lists
// must get memory according to their elements: 7, 8 and 9 take 12 bytes, and 16 are allocated
// after defrag.
TEST(DamagedContainer, CannotRequestMoreMemoryThanItFills) {
  std::string bytes = smallContainer(3);
  std::string const room = Fields()(U32(8), U32(0), U32(0), U64(32)).bytes();
  bytes.replace(bytes.find(room), room.size(),
                Fields()(U32(8), U32(0), U32(0), U64(1) << 42).bytes());
  ArrayContainer container;
  ASSERT_TRUE(restore(container, bytes));
  RawMultiDataArray& lists = container.getMultiArray(EDGES);
  lists.defrag(0, 0, false);
  std::size_t used, wasted;
  lists.wastedMemory(used, wasted);
  EXPECT_EQ(used + wasted, 16u);
}

TEST(DamagedContainer, IsRefusedWhenItsListsEndInTheMiddleOfAnElement) {
  std::string bytes = smallContainer(3);
  std::string const size = Fields()(U64(24), U32(9)).bytes();
  std::size_t const position = bytes.find(size);
  bytes.replace(position, size.size(), Fields()(U64(25), U32(9)).bytes());
  // The extra byte goes behind the size field of 8 bytes and the 24 bytes of elements. All later
  // fields can then be read as before, and the only thing wrong is that 25 is not a multiple of 4.
  bytes.insert(position + 8 + 24, 1, '\0');
  ArrayContainer container;
  EXPECT_FALSE(restore(container, bytes));
}

TEST(DamagedContainer, MayListAnArrayTwiceInAnIndexGroup) {
  std::string bytes = smallContainer(3);
  // Cuts off the two numbers that stand for no index groups, to append one group that names EDGES
  // twice.
  bytes.resize(bytes.size() - 8);
  bytes += Fields()(U32(0), U32(1), U32(0), U32(2), EDGES, EDGES).bytes();
  ArrayContainer container;
  ASSERT_TRUE(restore(container, bytes));
  EXPECT_TRUE(container.deleteMultiArray(EDGES));
  use(container);  // visits every listed array, so the deleted one must not be listed any more
}

TEST(DamagedContainer, IsDetectedByItsChecksumAndKeepsNoRelations) {
  OutputBuffer out;
  out.openChunk(ArrayContainer::CHUNK_TYPE_ARRAYCONTAINER, VrnUuid::createRandom(), {});
  unsigned int crc = 0;
  writeWithCrc(crc, out.streamBuffer(), std::span<char const>(payload(strip(2))));
  // The content is sound and only the checksum differs. As it comes after the content, the
  // elements have been read by the time it is compared: they stay, while the identifier of the
  // container is unchanged and the relations are gone.
  out.closeChunk(crc + 1, false);
  InputBuffer in(out);
  ArrayContainer container;
  VrnUuid const uuid = container.uuid();
  EXPECT_FALSE(container.deserialize(in, {}));
  EXPECT_EQ(container.uuid(), uuid);
  EXPECT_EQ(container.getArray(POINTS).size(), 4u);
  EXPECT_FALSE(container.getArray(POINTS).isConnected() || container.getArray(POINTS).isIndexed());
  EXPECT_FALSE(container.getArray(TRIANGLES).isIndexing());
}
