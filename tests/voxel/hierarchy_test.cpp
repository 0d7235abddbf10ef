/*
 * Checks a voxel hierarchy, a stack of ever finer levels above a base grid, on one small fixed
 * tree. The first test queries leaves, regions and bounds before the tree is built, after it is
 * built and after single voxels change. The second writes the tree, reads it into a fresh grid and
 * compares the two, then tries layers and bytes that do not fit.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "shapekernel/serialization/container.h"
#include "shapekernel/voxel/voxel_grid_hierarchy.h"
#include "tests/voxel/layers.h"

namespace {

/// A hierarchy of five levels in which a single voxel of the base grid is relevant. All voxels
/// above it are refined.
struct Hierarchy : VoxelGridHierarchy {
  using VoxelGridHierarchy::clear;
  using VoxelGridHierarchy::m_bitFieldLayer;
  using VoxelGridHierarchy::setLeaf;
  using VoxelGridHierarchy::VoxelGridHierarchy;

  // Goes from the finest level to the root and halves the position before each use, so base voxel
  // (7, 8, 30) refines (3, 4, 15) on level 4, (1, 2, 7) on level 3 and (0, 0, 0) on level 0. While
  // there are levels, another call changes nothing.
  void buildHierarchy(bool) override {
    if (numLevels() > 0) return;
    createLevels(5);
    Vec3<int> pos(7, 8, 30);
    for (int level = 4; level >= 0; --level) {
      pos = {pos.x / 2, pos.y / 2, pos.z / 2};
      setLeaf(level, pos, false);
    }
    m_rootVoxelPos = pos;
  }
};

}  // namespace

TEST(VoxelGridHierarchy, TellsWhatIsRefined) {
  auto const grid = std::make_shared<OpenGrid>();
  Hierarchy hierarchy(grid);
  // Without levels, a position on level 0 stands for the base voxel itself, and level 1 does not
  // exist.
  EXPECT_TRUE(hierarchy.isLeaf(0, {7, 8, 9}));
  EXPECT_EQ(hierarchy.embracedRegion(0, {7, 8, 9}).max, Vec3<int>(7, 8, 9));
  EXPECT_TRUE(hierarchy.embracedRegion(1, {7, 8, 9}).isEmpty());
  EXPECT_EQ(hierarchy.embracedVolume(0, {7, 8, 9}), Vec3<int>());
  EXPECT_TRUE(hierarchy.computeBoundingBox().isEmpty());

  hierarchy.buildHierarchy(false);
  // A voxel of level n spans 2^(5 - n) base voxels along each axis: 32 for the root, hence the
  // largest offset of 31, and 4 on level 3, where x = 1 covers 4 to 7.
  EXPECT_EQ(hierarchy.embracedVolume(0, {}), Vec3<int>(31, 31, 31));
  auto const region = hierarchy.embracedRegion(3, {1, 2, 3});
  EXPECT_EQ(region.min, Vec3<int>(4, 8, 12));
  EXPECT_EQ(region.max, Vec3<int>(7, 11, 15));
  EXPECT_FALSE(hierarchy.isLeaf(3, {1, 2, 7}));
  EXPECT_TRUE(hierarchy.isLeaf(3, {1, 2, 6}));
  EXPECT_FALSE(hierarchy.isLeaf(3, {99, 2, 6})) << "no block there";
  // The result tells whether something changed, so the repeated call gives false, as does level 5,
  // because the levels end at 4.
  EXPECT_TRUE(hierarchy.setLeaf(3, {1, 2, 7}, true));
  EXPECT_FALSE(hierarchy.setLeaf(3, {1, 2, 7}, true));
  EXPECT_TRUE(hierarchy.isLeaf(3, {1, 2, 7}));
  EXPECT_FALSE(hierarchy.setLeaf(5, {1, 2, 7}, false));

  // The bounds enclose whole blocks of the base grid: block 3 ends at voxel 3 * 32 + 31 = 127.
  grid->block(1, 0, 0);
  grid->block(3, 1, 0);
  EXPECT_EQ(hierarchy.computeBoundingBox().min, Vec3<int>(32, 0, 0));
  EXPECT_EQ(hierarchy.computeBoundingBox().max, Vec3<int>(127, 63, 31));
  hierarchy.clear();
  EXPECT_EQ(hierarchy.numLevels(), 0u);
}

TEST(VoxelGridHierarchy, IsStoredWithAllItsLevels) {
  // The layer with one bit for each voxel gets another id in the base grid than in the grids of the
  // levels.
  auto const makeGrid = [](unsigned int numLayers) {
    auto const grid = std::make_shared<OpenGrid>();
    VrnUuid const others[] = {VrnUuid("10000000000000000000000000000000"),
                              VrnUuid("20000000000000000000000000000000")};
    for (unsigned int i = 0; i < numLayers; ++i) grid->addLayer<VoxelBlock4StatesField>(others[i]);
    return grid;
  };
  // The two other layers take the ids 0 and 1, which leaves 2 for the bits.
  auto const grid = makeGrid(2);
  Hierarchy hierarchy(grid);
  EXPECT_EQ(hierarchy.m_bitFieldLayer, 2u);
  EXPECT_EQ(Hierarchy(grid).m_bitFieldLayer, 2u) << "a second one shares the layer";
  hierarchy.buildHierarchy(false);
  grid->field<VoxelBlock2StatesField>(grid->block(0, 0, 0), Hierarchy::m_bitFieldId)
      .setState(short(5), 1);

  serialization::OutputBuffer out;
  VrnUuid const id = hierarchy.serialize(out, true);
  EXPECT_FALSE(id.isNull());
  std::string const bytes = out.data();
  serialization::InputBuffer in(bytes);
  auto const readGrid = makeGrid(2);
  Hierarchy read(readGrid);
  ASSERT_TRUE(read.deserialize(in, {}));
  EXPECT_EQ(read.numLevels(), 5u);
  // Visits one block with x running fastest; the refined voxel (3, 4, 15) comes at i = 15491.
  for (int i = 0; i < 32 * 32 * 32; ++i) {
    Vec3<int> const pos(i % 32, i / 32 % 32, i / 1024);
    ASSERT_EQ(read.isLeaf(4, pos), hierarchy.isLeaf(4, pos));
  }
  EXPECT_FALSE(read.isLeaf(0, read.rootVoxelPos()));
  auto const& bits =
      readGrid->field<VoxelBlock2StatesField>(readGrid->block(0, 0, 0), Hierarchy::m_bitFieldId);
  EXPECT_EQ(bits.state(5), 1);

  serialization::InputBuffer again(bytes);
  Hierarchy other(makeGrid(1));
  EXPECT_FALSE(other.deserialize(again, {})) << "the layer has another id there";

  std::stringstream stream;
  unsigned int crc = 0;
  EXPECT_TRUE(hierarchy.serialize(crc, stream));
  std::string const payload = stream.str();
  std::string tooHigh = payload;
  tooHigh[20] = 22;  // byte 20 holds the number of levels
  // str() starts again at the first new byte but does not reset error flags, so the truncated
  // payload, which may set them, is tried last.
  stream.str(tooHigh);
  EXPECT_FALSE(read.deserialize(crc, stream));
  stream.str(payload);
  EXPECT_TRUE(read.deserialize(crc, stream));
  stream.str(payload.substr(0, payload.size() - 1));
  EXPECT_FALSE(read.deserialize(crc, stream));
  EXPECT_EQ(read.numLevels(), 0u);
}
