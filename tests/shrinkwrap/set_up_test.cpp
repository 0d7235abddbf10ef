/*
 * Checks what happens before the first step of a run: how lengths become step counts and grid
 * sizes, which settings are refused, and how voxels are addressed. The last two tests deal with
 * the lists of voxels that jobs keep for each block, which can be packed and unpacked. The steps
 * rely on the values tested here, so a failure in this place may explain failures of complete
 * runs.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "tests/shrinkwrap/open_wrap.h"

namespace pxg::geometry {
namespace {

using Box = BoundingBox<Vec3<float>>;

struct Settings {
  char const* name;
  VoxelShrinkWrapConfig config;
  Vec3<float> extent;
  // The numbers of steps: dilations, contractions, penetration, final penetration.
  std::array<int, 4> counts;
  Vec3<int> size;
  float origin;
};

TEST(ShrinkWrapSetUp, TurnsLengthsIntoStepsAndLeavesRoomToGrow) {
  // Contractions are dilations minus the offset: a hole size of 40 is cut to the longest edge, 10,
  // and an offset of 1 leaves 9. The origin lies 8 voxels beyond the dilations, or 12 with seeds,
  // and sizes are rounded up to multiples of 32: by default 10 + 2 * 10 = 30 becomes 32. For "per
  // cent", the diagonal of 60 by 80 is 100, so one per cent is a length of 1.
  Settings const cases[] = {
      {"defaults", {}, {10, 10, 10}, {2, 2, 2, 0}, {32, 32, 32}, -10},
      {"an offset above the hole size",
       {.offset = 5},
       {10, 10, 10},
       {5, 0, 2, 0},
       {64, 64, 64},
       -13},
      {"an offset above the input",
       {.offset = 40},
       {10, 10, 10},
       {40, 0, 2, 0},
       {128, 128, 128},
       -48},
      {"holes above the input",
       {.holeSize = 40, .offset = 1},
       {10, 9, 8},
       {10, 9, 2, 0},
       {64, 64, 64},
       -18},
      {"per cent",
       {.voxelSize = 1, .holeSize = 3, .sizesInPercent = 1},
       {60, 80, 0},
       {3, 3, 2, 0},
       {96, 128, 32},
       -11},
      {"seeds", {.seedPoints = {{5, 5, 5}}}, {10, 10, 10}, {2, 2, 2, 0}, {64, 64, 64}, -14},
  };
  for (Settings const& c : cases) {
    SCOPED_TRACE(c.name);
    OpenWrap wrap(1, nullptr);
    ASSERT_TRUE(wrap.initialize(Box({}, c.extent), c.config, false));
    EXPECT_EQ((std::array{wrap.numDilations(), wrap.numContractions(),
                          wrap.penetrationDepthWithRetraction(), wrap.finalPenetrationDepth()}),
              c.counts);
    EXPECT_EQ(wrap.size(), c.size);
    EXPECT_FLOAT_EQ(wrap.m_gridOrigin.x, c.origin);
    // A block has 32 * 32 * 32 = 32768 voxels, and the grid consists of whole blocks.
    EXPECT_EQ(wrap.numVoxelBlocks() * 32768, static_cast<long long>(wrap.numVoxels()));
  }
}

TEST(ShrinkWrapSetUp, RefusesVoxelsWithoutASize) {
  for (float const size : {0.f, -1.f, std::nanf(""), std::numeric_limits<float>::infinity()}) {
    OpenWrap wrap(1, nullptr);
    // The lower bound must not rescue the size: for infinity it is 0, for the other values it is
    // the size itself. With NaN, std::min returns its first argument, so the order matters.
    VoxelShrinkWrapConfig config{.voxelSize = size, .minVoxelSize = std::min(size, 0.f)};
    EXPECT_FALSE(wrap.initialize(Box({}, {1, 1, 1}), config, false)) << size;
  }
}

TEST(ShrinkWrapSetUp, LetsVoxelsGrowUntilTheirNumberFits) {
  for (long long const limit : {0LL, 32768LL, 300000LL}) {
    for (float const extent : {3.f, 1000.f, 3e7f, 1e30f}) {
      SCOPED_TRACE(extent);
      OpenWrap wrap(1, nullptr);
      testing::internal::CaptureStdout();
      ASSERT_TRUE(wrap.initialize(Box({}, {extent, 1, 1}), {.maxNumVoxels = limit}, false));
      testing::internal::GetCapturedStdout();
      // One block is the least a grid can have, so a limit of 0 still allows 32768 voxels. A limit
      // of 300000 leaves room for nine blocks.
      EXPECT_LE(wrap.numVoxels(), std::max(limit, 32768LL));
      EXPECT_EQ(wrap.numVoxelBlocks() * 32768, static_cast<long long>(wrap.numVoxels()));
    }
  }
}

TEST(ShrinkWrapSetUp, MakesFlatGridsForFlatInputOnly) {
  OpenWrap flat(1, nullptr), deep(1, nullptr);
  EXPECT_TRUE(flat.initialize(Box({}, {10, 40, 1}), {}, true));
  EXPECT_EQ(flat.size(), Vec3<int>(32, 64, 1));
  // Flat blocks have 32 * 32 voxels, so 32 by 64 voxels make two.
  EXPECT_EQ(flat.numVoxelBlocks(), 2);
  EXPECT_FALSE(deep.initialize(Box({}, {10, 40, 1.5f}), {}, true));
}

TEST(ShrinkWrapSetUp, StatesAndNeighboursOfVoxelsCanBeRead) {
  OpenWrap wrap(1, nullptr);
  ASSERT_TRUE(wrap.initialize(Box({}, {30, 10, 10}), {}, false));
  ASSERT_EQ(wrap.size(), Vec3<int>(64, 32, 32));
  EXPECT_TRUE(wrap.setState(40, 1, 2, 3, 0));
  // The last argument is a mask of states that must not be overwritten. The voxel has state 3 by
  // now, so bit 3 refuses the change.
  EXPECT_FALSE(wrap.setState(40, 1, 2, 1, 1 << 3));
  EXPECT_EQ(wrap.state(Vec3<int>(40, 1, 2), false), 3);
  EXPECT_EQ(wrap.state(Vec3<int>(40, 1, -2), false), 0);
  EXPECT_EQ(wrap.state(wrap.voxelAddress(40, 1, 2)), 3);
  // Addresses of -1 stand for voxels outside the grid, which read as state 0 like the position
  // with z = -2 above.
  EXPECT_EQ(wrap.state(-1), 0);
  EXPECT_EQ(wrap.numVoxelsOfState(3), 1u);

  std::array<long long, 6> faces;
  wrap.getFaceNeighbors(faces, {63, 0, 5});
  // The order is low z, low y, low x, high x, high y, high z. At x = 63 and y = 0, the neighbours
  // at low y and high x don't exist and are given as -1.
  EXPECT_EQ(faces, (std::array<long long, 6>{
                       wrap.voxelAddress(63, 0, 4), -1, wrap.voxelAddress(62, 0, 5), -1,
                       wrap.voxelAddress(63, 1, 5), wrap.voxelAddress(63, 0, 6)}));
}

TEST(ShrinkWrapRecords, PackListsOfVoxelsAndReturnThemSorted) {
  OpenWrap wrap(1, nullptr);
  std::vector<short> const single = {77}, mixed = {9, 3, 32767, 5};
  std::vector<short> many;
  // Counts down, so the list has to be sorted as well as packed.
  for (short i = 5000; i > 0; --i) many.push_back(i);
  for (std::vector<short> const& list : {single, mixed, many}) {
    auto sorted = list;
    std::sort(sorted.begin(), sorted.end());
    auto unforced = list, forced = list, combined = list;
    // Lists of up to four voxels are left unpacked unless forced, but they are still sorted.
    EXPECT_EQ(wrap.compressBlockVoxelList(unforced, false), list.size() > 4);
    if (list.size() <= 4) {
      EXPECT_EQ(unforced, sorted);
    }
    ASSERT_TRUE(wrap.compressBlockVoxelList(forced, true));
    wrap.uncompressBlockVoxelList(forced, 0);
    EXPECT_EQ(forced, sorted);
    wrap.compressCombinedBlockVoxelList(&combined, 3);
    wrap.uncompressCombinedBlockVoxelList(&combined);
    // The combined form keeps the order of the list, so this compares with the original and not
    // with the sorted one.
    EXPECT_EQ(combined, list);
  }
}

TEST(ShrinkWrapRecords, KeepTheVoxelsThatJobsFindInEachBlock) {
  OpenWrap wrap(1, nullptr);
  ASSERT_TRUE(wrap.initialize(Box({}, {30, 10, 10}), {}, false));
  wrap.setCompressionLevel(3);
  auto* const record = wrap.blockThreadData(0);
  EXPECT_EQ(wrap.blockThreadData(0), record);
  EXPECT_THROW(wrap.blockThreadData(99), std::out_of_range);

  std::vector<short> const row(1000, 4);
  record->voxelLists[0] = record->voxelLists[2] = row;
  // Bit i of the mask stands for voxelLists[i], so 0b101 packs lists 0 and 2. Unpacking with 0b001
  // then leaves just bit 2 set.
  wrap.packBlockVoxelLists(record, 0b101);
  EXPECT_EQ(record->packedLists, 0b101);
  wrap.unpackBlockVoxelLists(record, 0b001);
  EXPECT_EQ(record->packedLists, 0b100);
  EXPECT_EQ(record->voxelLists[0], row);

  record->globalWorkingSets[1][1] = {5};
  wrap.transferGlobalWorkingSets(record);
  EXPECT_EQ(wrap.m_globalWorkingSets[1], (VoxelLists{{1, {5}}}));
  EXPECT_TRUE(record->globalWorkingSets[1].empty());

  wrap.freeUnusedBlockThreadData({{0, {}}, {1, {5}}});
  // Block 0 came with an empty list, so its record was freed, although list 2 was still packed in
  // it. The pointer from above is no longer valid here.
  EXPECT_EQ(wrap.blockThreadData(0)->packedLists, 0) << "a new record";
}

}  // namespace
}  // namespace pxg::geometry
