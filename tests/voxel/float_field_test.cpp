// Fields of numbers: they must keep their values when they are packed and when they are stored.

#include "shapekernel/voxel/float_field.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "shapekernel/voxel/semi_sparse_voxel_grid.h"
#include "tests/voxel/stored_fields.h"

using namespace pxg::geometry;
using half_float::half;

namespace {

// A block has 32 x 32 x 32 voxels, so its highest index, 32767, is also the largest value a 16-bit
// short can hold.
constexpr int NUM_VOXELS = 32768;

using FloatField = VoxelBlockFloatBasedField<float, float>;
using HalfField = VoxelBlockFloatBasedField<float, half>;

// Has no body because it is only named inside decltype: matching a field against the parameter
// yields V.
template <typename V, typename S>
V valueType(VoxelBlockFloatBasedField<V, S> const&);
template <typename Field>
using Value = decltype(valueType(std::declval<Field const&>()));

/// Returns smooth values around 10, similar to those of a distance field. Every hundredth voxel has
/// no value.
template <typename V>
std::vector<V> someValues() {
  std::vector<V> values(NUM_VOXELS);
  for (int i = 0; i < NUM_VOXELS; ++i) {
    // The value depends on x and y only. Voxel 0 has the smallest one, 10, and x = y = 31 gives
    // the largest, 10 + sqrt(62) / 8, about 10.98. The range checks in the first test rely on
    // both.
    values[i] = i % 100 == 99 ? std::numeric_limits<V>::quiet_NaN()
                              : V(10 + std::sqrt(V(i % 32) + i / 32 % 32) / 8);
  }
  return values;
}

template <typename V>
bool isSame(V a, V b) {
  // NaN stands for a voxel without a value and is unequal to itself, so a pair of them needs its
  // own test.
  return a == b || (std::isnan(a) && std::isnan(b));
}

template <typename Field, typename V>
int countDifferences(Field const& field, std::vector<V> const& values) {
  int count = 0;
  for (int i = 0; i < NUM_VOXELS; ++i) count += !isSame(field.getValue(short(i)), values[i]);
  return count;
}

/// A field in a block that is pinned by one user.
template <typename Field>
struct OneField {
  // The order of these members matters: the block is built from the grid, so it must be made after
  // it and destroyed before it.
  SemiSparseVoxelGrid grid{1, nullptr};
  VoxelBlock block{grid};
  Field& field = *new Field;
  OneField() { block.m_fields[0] = &field; }
};

}  // namespace

template <typename Field>
class FloatFieldTest : public testing::Test {};
using FloatFields = testing::Types<FloatField, HalfField, VoxelBlockFloatBasedField<double, float>,
                                   VoxelBlockFloatBasedField<double, double>>;
TYPED_TEST_SUITE(FloatFieldTest, FloatFields);

TYPED_TEST(FloatFieldTest, KeepsItsValuesThroughPackingAndStoring) {
  OneField<TypeParam> owner;
  TypeParam& field = owner.field;
  auto const exact = someValues<Value<TypeParam>>();
  // setFloatData gets a writable array and leaves in it the numbers the field really holds,
  // rounded to its storage type. Reading the field must match these exactly, while the untouched
  // input shows how large the rounding was.
  auto values = exact;
  field.initialize();
  field.setFloatData(values.data());
  for (int i = 0; i < NUM_VOXELS; ++i) {
    ASSERT_EQ(std::isnan(values[i]), std::isnan(exact[i]));
    // For NaN this comparison is false, so voxels without a value pass. ASSERT_LE would fail on
    // them.
    ASSERT_FALSE(std::abs(values[i] - exact[i]) > 1e-3);
  }
  EXPECT_EQ(countDifferences(field, values), 0);
  TypeParam copy;
  ASSERT_TRUE(restore(copy, stored(field)));
  EXPECT_EQ(countDifferences(copy, values), 0);

  auto const plainSize = field.sizeInMemory();
  owner.block.removeBlockUsage();  // compression method 0 does not make the field smaller
  EXPECT_EQ(field.sizeInMemory(), plainSize);
  field.markCompressedFieldReadOnly(true);
  EXPECT_TRUE(field.isCompressed());
  OneField<TypeParam> other;
  ASSERT_TRUE(restore(other.field, stored(field)));
  // The block already had one user when the packed data arrived. Its count has to fall to 0 and
  // rise to 1 again for the field to be unpacked.
  other.block.removeBlockUsage();
  other.block.addBlockUsage();
  EXPECT_EQ(countDifferences(other.field, values), 0);
  Value<TypeParam> min, max, otherMin, otherMax;
  // The first field has no users at this point, so its range is read while it is packed.
  field.getValueRange(min, max);
  other.field.getValueRange(otherMin, otherMax);
  EXPECT_NEAR(min, 10, 1e-3);
  EXPECT_NEAR(max, 10 + std::sqrt(62.) / 8, 1e-3);
  EXPECT_EQ(min, otherMin);
  EXPECT_EQ(max, otherMax);
}

TYPED_TEST(FloatFieldTest, HasNoValuesUntilSomeAreSet) {
  OneField<TypeParam> owner;
  TypeParam& field = owner.field;
  std::string const empty = stored(field);
  EXPECT_EQ(empty.back(), 7);
  // Packing and unpacking must also work when there is no data, and must not invent values.
  owner.block.removeBlockUsage();
  owner.block.addBlockUsage();
  EXPECT_FALSE(field.isValidValue(5));
  EXPECT_TRUE(field.hasInvalidValueRange());
  EXPECT_FALSE(field.containsValue(0));
  // An empty range contains nothing, however large the tolerance is.
  EXPECT_FALSE(field.containsValue(0, 1e6));

  field.setValue(5, 2);
  EXPECT_TRUE(field.isValidValue(5));
  field.setValue(6, 3);
  field.setInvalidValue(6);
  EXPECT_FALSE(field.isValidValue(6));
  // Voxel 6 was the only one with the value 3 and has just lost it. The answer is still yes,
  // because the range grows with setValue but does not shrink with setInvalidValue.
  EXPECT_TRUE(field.containsValue(3));
  EXPECT_FALSE(field.containsValue(3.5));
  // 3.5 - 0.5 just touches the upper end of the range, which counts as inside.
  EXPECT_TRUE(field.containsValue(3.5, 0.5));

  std::string const full = stored(field);
  EXPECT_EQ(full.size(), empty.size() + TypeParam::m_sizeOfInternalFloatData);
  // One missing byte at the end is enough for the data to be refused.
  EXPECT_FALSE(restore(field, full.substr(0, full.size() - 1)));
  field.invalidateData();
  owner.block.removeBlockUsage();
  EXPECT_EQ(stored(field).back(), 7);
  EXPECT_EQ(stored(field).size(), empty.size());
}

TEST(HalfField, KeepsTheSignOfItsValues) {
  HalfField field;
  std::vector<float> values(NUM_VOXELS, -2.0005f);
  field.setFloatData(values.data());
  // The value is stored as its difference from -2.0005. The two half-precision numbers closest to
  // this difference are 2 and 2 + 2^-9.
  EXPECT_EQ(field.setValue(0, 0.0001f), 2 + 0x1p-9f);
  // The exact difference is 2.0006, and rounding to the nearest number would store 2. That reads
  // back as 2 - 2.0005 = -0.0005, on the wrong side of the surface. Rounding up gives about
  // 0.00145 instead: less exact, but positive.
  EXPECT_GT(field.getValue(0), 0);
  // Here the difference is 2.0004, and storing 2 gives -0.0005, which has the right sign.
  EXPECT_EQ(field.setValue(0, -0.0001f), 2);
  EXPECT_LT(field.getValue(0), 0);

  // Small distances: up to one centimetre, measured in metres.
  std::mt19937 random(1);
  std::uniform_real_distribution<float> distance(-0.01f, 0.01f);
  for (float& value : values) value = distance(random);
  auto const exact = values;
  field.setFloatData(values.data());
  for (int i = 0; i < NUM_VOXELS; ++i) {
    // The product allows a value to become 0 but not to change its sign.
    ASSERT_GE(values[i] * exact[i], 0);
    ASSERT_NEAR(values[i], exact[i], 1e-5);
  }
}

TEST(HalfField, TakesTheValuesOfAFloatField) {
  auto values = someValues<float>();
  FloatField source;
  source.setFloatData(values.data());
  HalfField copied, set;
  copied = source;
  set.setFloatData(values.data());
  // Compares the stored bytes, so assigning a float field must round exactly as setFloatData does.
  EXPECT_EQ(stored(copied), stored(set));
  copied = FloatField();
  EXPECT_TRUE(copied.hasInvalidValueRange());
}

TEST(FloatField, IsPackedWhereThatPays) {
  // Creates nothing, since OneField supplies the field. It is registered only so that layer 0
  // exists and can be given a compression method.
  struct Factory : SemiSparseVoxelGrid::VoxelBlockFieldFactory {
    VoxelBlockField* createVoxelBlockField(VoxelBlock&) const override { return nullptr; }
  };
  auto const smooth = someValues<float>();
  std::vector<float> noise(NUM_VOXELS);
  std::mt19937 random(1);
  // The mask clears the top bit of the exponent. All numbers are then finite and smaller than 2 in
  // magnitude, but their bits are still too random to pack well.
  for (float& value : noise) value = std::bit_cast<float>(std::uint32_t(random() & 0xBFFFFFFF));
  for (int const method : {0, 1, 2, 3, 4}) {
    OneField<FloatField> owner;
    owner.grid.registerFieldLayer({}, std::make_shared<Factory>());
    owner.grid.setCompressionMethodOfField(0, method);
    for (auto values : {smooth, noise}) {
      owner.field.setFloatData(values.data());
      owner.block.removeBlockUsage();
      // Noise stays below 2 and the smooth values start at 10, so the first value tells which
      // array this is.
      bool const pays = values[0] == smooth[0] && method >= 1 && method <= 3;
      EXPECT_EQ(owner.field.isCompressed(), pays) << method;
      // Also brings the count back to 1, so that the next array is packed by a single removal
      // again.
      owner.block.addBlockUsage();
      EXPECT_EQ(countDifferences(owner.field, values), 0) << method;
    }
  }
}

TEST(ReadOnlyField, StaysPackedBesideItsPlainCopy) {
  OneField<HalfField> owner;
  auto values = someValues<float>();
  owner.field.setFloatData(values.data());
  owner.block.markFieldReadOnly(0, true);
  EXPECT_EQ(countDifferences(owner.field, values), 0) << "the block is in use";
  EXPECT_TRUE(owner.field.isCompressedFieldMarkedReadOnly());
  owner.block.removeBlockUsage();
  EXPECT_TRUE(owner.field.isCompressed());
  owner.block.addBlockUsage();
  EXPECT_EQ(countDifferences(owner.field, values), 0);

  // Writing a value works on a read-only field and removes the mark. Replacing all data removes the
  // mark, too.
  owner.field.setValue(3, 11);
  values[3] = owner.field.getValue(3);
  EXPECT_FALSE(owner.field.isCompressedFieldMarkedReadOnly());
  // If the old packed copy were kept, unpacking it would bring back the former value of voxel 3.
  owner.block.removeBlockUsage();
  owner.block.addBlockUsage();
  EXPECT_EQ(countDifferences(owner.field, values), 0);
  std::function<void()> const replacements[] = {
      [&] { owner.field.freeFloatData(); },
      [&] { owner.field.reset(); },
      [&] { EXPECT_TRUE(restore(owner.field, stored(HalfField()))); },
      [&] { owner.field.setFloatData(values.data()); },
  };
  for (auto const& replace : replacements) {
    // The replacement of the round before may have left the field without data, so each round
    // starts with fresh data and a new mark.
    owner.field.initialize();
    owner.block.markFieldReadOnly(0, true);
    EXPECT_TRUE(owner.field.isCompressedFieldMarkedReadOnly());
    replace();
    EXPECT_FALSE(owner.field.isCompressedFieldMarkedReadOnly());
  }
}
