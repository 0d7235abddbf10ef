// Fields with two and with four states, compared with a plain array of states.

#include "shapekernel/voxel/states_field.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "shapekernel/voxel/semi_sparse_voxel_grid.h"
#include "tests/voxel/stored_fields.h"

using namespace pxg::geometry;

namespace {

constexpr int NUM_VOXELS = 32768;

// Gives both field types the same signature, so the typed tests can call either. With two states
// there is nothing to protect, and the last argument is ignored.
bool setState(VoxelBlock2StatesField& field, int voxel, int state, int) {
  return field.setState(short(voxel), state);
}
// Bit s of keep protects voxels that are in state s now.
bool setState(VoxelBlock4StatesField& field, int voxel, int state, int keep) {
  return field.setState(short(voxel), state, keep);
}

// The counts of the states can be read even from a packed field, but single voxels cannot, so the
// comparison ends early for one.
template <typename Field>
void expectStates(Field const& field, std::vector<int> const& expected) {
  for (int state = 0; state < Field::m_numVoxelStates; ++state) {
    EXPECT_EQ(field.numVoxelsOfState(state), std::count(expected.begin(), expected.end(), state));
  }
  if (field.isCompressed()) return;
  // Counts the differences to report one failure instead of up to 32768.
  int differences = 0;
  for (int voxel = 0; voxel < NUM_VOXELS; ++voxel) {
    differences += field.state(short(voxel)) != expected[voxel];
  }
  EXPECT_EQ(differences, 0);
}

/// A block that is pinned by one user. Fields in it are packed and unpacked when the block is
/// released and pinned.
struct PinnedBlock {
  // Must be declared before the block, which is constructed with it and has to be destroyed first.
  SemiSparseVoxelGrid grid{1, nullptr};
  VoxelBlock block{grid};
};

}  // namespace

template <typename Field>
class StatesFieldTest : public testing::Test {};
using StatesFields = testing::Types<VoxelBlock2StatesField, VoxelBlock4StatesField>;
TYPED_TEST_SUITE(StatesFieldTest, StatesFields);

TYPED_TEST(StatesFieldTest, KeepsWhatIsWrittenThroughPackingAndStoring) {
  PinnedBlock owner;
  auto* const field = new TypeParam;
  owner.block.m_fields[0] = field;
  // All zero, like the states of a new field.
  std::vector<int> expected(NUM_VOXELS);
  expectStates(*field, expected);
  EXPECT_EQ(field->sizeInMemory(), 8u);

  // The fixed seed repeats the same sequence in each run.
  std::mt19937 random(1);
  for (int round = 0; round < 6; ++round) {
    // The rounds write 500, 1000, and so on up to 16000 voxels, so the field gets ever harder to
    // pack.
    for (int i = 0; i < 500 << round; ++i) {
      int const voxel = random() % NUM_VOXELS, state = random() % TypeParam::m_numVoxelStates;
      int const keep = TypeParam::m_numVoxelStates == 4 ? random() % 16 : 0;
      int& old = expected[voxel];
      // A write has an effect only if the state differs and the old one is not protected: with old
      // = 2 and keep = 4, bit 2 is set and the voxel stays as it is.
      bool const changes = old != state && !(keep >> old & 1);
      ASSERT_EQ(setState(*field, voxel, state, keep), changes);
      if (changes) old = state;
    }
    expectStates(*field, expected);

    // Gives up the only usage, which is what makes the block try to pack its fields.
    owner.block.removeBlockUsage();
    // In later rounds, the field has so many different voxels that packing is not worthwhile.
    EXPECT_TRUE(field->isCompressed() || round > 0);
    expectStates(*field, expected);
    TypeParam copy;
    ASSERT_TRUE(restore(copy, stored(*field)));
    // Storing keeps the form of the field: a packed one is read back packed, a plain one plain.
    EXPECT_EQ(copy.isCompressed(), field->isCompressed());
    EXPECT_EQ(stored(copy), stored(*field));
    owner.block.addBlockUsage();
    EXPECT_FALSE(field->isCompressed());
    expectStates(*field, expected);
  }
  // The words carry the states alone, so the copy must come to the right counts by itself.
  typename TypeParam::Words words;
  field->getStates(words);
  TypeParam copy;
  copy.setStates(words);
  expectStates(copy, expected);
}

TYPED_TEST(StatesFieldTest, NeedsNoMemoryWhenAllVoxelsAgree) {
  TypeParam field;
  EXPECT_FALSE(setState(field, 7, 0, 0));
  EXPECT_TRUE(field.isHomogeneous());
  EXPECT_TRUE(setState(field, 7, 1, 0));
  EXPECT_FALSE(field.isHomogeneous());
  EXPECT_EQ(field.numVoxelsOfState(0), NUM_VOXELS - 1);
  // Voxel 8 is in state 0, not in the state 1 to be replaced, so nothing happens.
  EXPECT_FALSE(field.replaceState(8, 1, 0));
  EXPECT_TRUE(field.replaceState(7, 1, 0));
  EXPECT_TRUE(field.isHomogeneous());
  // Reaches beyond the given voxel: all voxels were 0, and all become 1.
  EXPECT_TRUE(field.replaceState(7, 0, 1));
  EXPECT_EQ(field.numVoxelsOfState(1), NUM_VOXELS);
  EXPECT_FALSE(field.replaceState(7, 1, 1));

  // A field with a single state is stored in three bytes, the last of which is that state. The
  // length is given because a zero byte would otherwise end the string.
  EXPECT_EQ(stored(field), std::string("\0\0\1", 3));
  field.invalidateData();
  EXPECT_EQ(stored(field), std::string("\0\0\0", 3));
}

TYPED_TEST(StatesFieldTest, CorrectsWrongCountsWhenItIsRead) {
  TypeParam field, copy;
  setState(field, 7, 1, 0);
  std::string bytes = stored(field);
  // The states themselves stay intact, so reading succeeds and the counts are taken from them.
  bytes[3] = 1;  // changes the lowest byte of a count
  bytes[4] = 0;
  ASSERT_TRUE(restore(copy, bytes));
  EXPECT_EQ(stored(copy), stored(field));

  EXPECT_FALSE(restore(copy, std::string("\1\0\0", 3))) << "a later version";
  EXPECT_FALSE(restore(copy, std::string("\0\0\5", 3))) << "no state of the type";
  // Even one bit per voxel needs 4096 bytes, so 1000 are too few for either type. The failed read
  // leaves a field with a single state.
  EXPECT_FALSE(restore(copy, bytes.substr(0, 1000)));
  EXPECT_TRUE(copy.isHomogeneous());
}

TEST(FourStatesField, KeepsProtectedStatesWhenAllAreSet) {
  VoxelBlock4StatesField field(3);
  // Without a voxel, the call sets the whole field except for voxels in protected states. All are
  // in state 3 here, so none changes.
  field.setState(2, 1 << 3);
  EXPECT_EQ(field.numVoxelsOfState(3), NUM_VOXELS);
  field.setState(2, 1 << 2);
  EXPECT_EQ(field.numVoxelsOfState(2), NUM_VOXELS);
  // Gives each state 25 of the first 100 voxels; the rest stay at 2.
  for (int i = 0; i < 100; ++i) field.setState(short(i), i % 4, 0);
  // Protects the 25 voxels in state 0 and the 25 in state 3, hence the 50 missing from the count
  // below.
  field.setState(1, 1 << 3 | 1 << 0);
  for (int i = 0; i < 101; ++i) {
    int const before = i < 100 ? i % 4 : 2;
    EXPECT_EQ(field.state(short(i)), before == 0 || before == 3 ? before : 1);
  }
  EXPECT_EQ(field.numVoxelsOfState(1), NUM_VOXELS - 50);
}

TEST(TwoStatesFieldForReaders, IsNeverPacked) {
  PinnedBlock owner;
  auto* const packing = new VoxelBlock2StatesField;
  auto* const plain = new VoxelBlock2StatesFieldNC;
  owner.block.m_fields[0] = packing;
  owner.block.m_fields[1] = plain;
  for (VoxelBlock2StatesField* const field :
       {packing, static_cast<VoxelBlock2StatesField*>(plain)}) {
    field->setState(short(100), 1);
  }
  // Taken before the release, while the packing field is still plain, so it can serve as the
  // expected bytes of the other one.
  std::string const plainBytes = stored(*packing);
  owner.block.removeBlockUsage();
  EXPECT_TRUE(packing->isCompressed());
  EXPECT_EQ(plain->state(100), 1);
  EXPECT_EQ(stored(*plain), plainBytes);
  // The type that never packs also refuses packed bytes, and is left with a single state.
  EXPECT_FALSE(restore(*plain, stored(*packing)));
  EXPECT_TRUE(plain->isHomogeneous());
}
