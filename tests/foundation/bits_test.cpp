/*
 * Checks bit containers at their ends and at the places where 64-bit words meet. BitField changes
 * its size at run time and may have spare bits in its last word, while the BitSet types have a
 * fixed width and BitSet128 joins two halves.
 */
#include <gtest/gtest.h>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/bit_set.h"

using namespace pxg::geometry;

TEST(BitField, ChangesWholeRanges) {
  // Both ends belong to a range. The cases include a whole word, a single bit and a range that
  // touches three words.
  for (auto const& [first, last] : {std::pair{0, 63}, {3, 3}, {60, 130}, {64, 127}, {5, 199}}) {
    BitField set(200), cleared(200), toggled(200);
    set.setRange(first, last);
    cleared.setAll();
    cleared.unsetRange(first, last);
    toggled.toggleRange(first, last);
    for (int i = 0; i < 200; ++i) {
      bool const inside = first <= i && i <= last;
      EXPECT_EQ(set[i], inside) << i;
      EXPECT_EQ(cleared[i], !inside) << i;
      EXPECT_EQ(toggled[i], inside) << i;
    }
  }
}

TEST(BitField, ChecksOnlyItsOwnBitsNotTheSpareOnes) {
  BitField field(70);
  EXPECT_EQ(field.capacity(), 128u);
  EXPECT_TRUE(field.checkUnsetAll());
  field.setAll();
  EXPECT_TRUE(field.checkSetAll());
  field[69] = false;
  EXPECT_FALSE(field.checkSetAll());
  // The call of setAll has also set the spare bits 70 to 127. They stay set here, yet the check
  // ignores them.
  field.unsetRange(0, 69);
  EXPECT_TRUE(field.checkUnsetAll());
  // Growing leaves the bits of the last word as they are. Words that are added are clear.
  field.resize(130);
  EXPECT_TRUE(field[70]);
  EXPECT_FALSE(field[128]);
}

TEST(BitField, GrowsAndShrinksBitByBit) {
  BitField field;
  for (int i = 0; i < 65; ++i) field.pushBack(i % 3 == 0);
  EXPECT_EQ(field.bitContainerSize(), 2u);
  field.popBack();
  EXPECT_EQ(field.bitContainerSize(), 1u);
  int position = 0;
  for (auto bit = field.start(); !bit.stop(); ++bit) EXPECT_EQ(*bit, position++ % 3 == 0);
  EXPECT_EQ(position, 64);

  BitField const other = std::move(field);
  EXPECT_EQ(other.size(), 64u);
  field.pushBack(true);
  EXPECT_TRUE(field.checkSetAll()) << "what was moved away is empty";
}

TEST(BitSet, KnowsItsLowestAndHighestBit) {
  EXPECT_EQ(BitSet8::lsb(0x28), 3);
  EXPECT_EQ(BitSet8(0x28).msb(), 5);
  EXPECT_EQ(BitSet16::msb(0xFFFF), 15);
  EXPECT_EQ(BitSet64::msb(1ull << 63), 63);
  EXPECT_EQ(BitSet32().lsb(), 0);
  EXPECT_EQ(BitSet32().msb(), 0);

  // An empty set gives 64 as its lowest bit. The second argument is the upper half, so a 2 there
  // stands for bit 65.
  EXPECT_EQ(BitSet128().lsb(), 64);
  EXPECT_EQ(BitSet128().msb(), 0);
  EXPECT_EQ(BitSet128(0, 2).lsb(), 65);
  BitSet128 set(6, 0);
  EXPECT_EQ(set.msb(), 2);
  set.set(127, true);
  // The 6 has set bits 1 and 2, so this clears bit 1 and leaves 4.
  set.flip(1);
  EXPECT_EQ(set, BitSet128(4, 1ull << 63));
  EXPECT_TRUE(set.test(127));
  EXPECT_EQ(set.count(), 2u);
  EXPECT_THROW(set.test(128), std::out_of_range);
  EXPECT_THROW(set.set(128, true), std::out_of_range);
}
