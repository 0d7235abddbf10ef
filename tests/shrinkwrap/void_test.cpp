/*
 * Compares the void operations of OpenWrap with DenseWrap, which serves as the reference. Each
 * test fills a wrap with voids and copies it into a DenseWrap. The first two then take the same
 * steps on both and copy the wrap anew to count the voxels that differ. The last one leaves the
 * states alone and compares the number of void regions around sampled voxels.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/shrinkwrap/dense_wrap.h"

namespace pxg::geometry {
namespace {

struct VoidCase {
  Vec3<float> extent;
  bool isFlat;
  std::vector<Vec3<int>> seeds;
};

TEST(OuterVoid, IsWhatTheSeedsReachThroughFaces) {
  // Seeds may lie outside the grid, such as those at -5 and 2000000000 in the second case, and
  // both sides have to treat them alike.
  VoidCase const cases[] = {
      {{70, 40, 40}, false, {}},
      {{70, 40, 40}, false, {{1, 1, 1}, {70, 3, 3}, {-5, 2, 2}, {2000000000, 0, 0}}},
      {{70, 40, 1}, true, {}},
      {{70, 40, 1}, true, {{40, 40, 0}, {20, 21, 0}}},
  };
  for (int const level : {1, 2}) {
    for (auto const& [extent, isFlat, seeds] : cases) {
      OpenWrap wrap(3, nullptr);
      ASSERT_TRUE(wrap.initialize({{}, extent}, {}, isFlat));
      fillWithVoids(wrap, 5);
      wrap.setCompressionLevel(level);
      if (level > 1) wrap.releaseBlocks();
      wrap.m_seedVoxels = seeds;
      // The copy is taken after the blocks are released and before the void is changed, so both
      // sides start from the same voxels. The wrap finds its seeds in m_seedVoxels, while the
      // reference gets them as an argument.
      DenseWrap expected(wrap);

      wrap.makeCleanVoid();
      expected.makeCleanVoid(seeds);
      EXPECT_EQ(expected.numDifferences(DenseWrap(wrap)), 0u);
      // keepOuterWrap works on the outcome of makeCleanVoid, so the check between them shows which
      // of the two went wrong.
      wrap.keepOuterWrap();
      expected.keepOuterWrap();
      EXPECT_EQ(expected.numDifferences(DenseWrap(wrap)), 0u);
    }
  }
}

TEST(Dilation, GrowsGeometryThroughFacesAndReturnsTheVoxelsOfFormerVoids) {
  for (bool const isFlat : {false, true}) {
    OpenWrap wrap(3, nullptr);
    ASSERT_TRUE(wrap.initialize({{}, {70, 40, isFlat ? 1.f : 20.f}}, {}, isFlat));
    fillWithVoids(wrap, 9);
    DenseWrap expected(wrap);
    for (int step = 0; step < 3; ++step) {
      // dilate changes the states, but the former ones are still needed below to sort the new
      // front into outer and inner voxels.
      DenseWrap const before = expected;
      auto const front = expected.dilate();
      VoxelLists grown, outer, inner;
      wrap.dilateGeometry(grown, &outer, &inner);
      EXPECT_EQ(expected.numDifferences(DenseWrap(wrap)), 0u);

      VoxelLists expectedGrown, expectedOuter, expectedInner;
      for (auto const& p : front) {
        long long key = 0;
        short const address = wrap.blockVoxelAddressAndBlockIndex(key, p);
        expectedGrown[key].push_back(address);
        // A voxel that was neither kind of void is listed as grown only.
        if (before.is(p, DenseWrap::OUTER)) expectedOuter[key].push_back(address);
        if (before.is(p, DenseWrap::INNER)) expectedInner[key].push_back(address);
      }
      EXPECT_EQ(grown, expectedGrown);
      EXPECT_EQ(outer, expectedOuter);
      EXPECT_EQ(inner, expectedInner);
    }
  }
}

TEST(VoidRegions, AreCountedAroundSingleVoxels) {
  struct Arguments {
    unsigned char stopStates;
    bool innerVoidIsVoid;
    int ringSize;
  };
  for (bool const isFlat : {false, true}) {
    OpenWrap wrap(1, nullptr);
    ASSERT_TRUE(wrap.initialize({{}, {70, 40, isFlat ? 1.f : 20.f}}, {}, isFlat));
    fillWithVoids(wrap, 3);
    DenseWrap const dense(wrap);
    for (Arguments const& given :
         {Arguments{4, false, 2}, {6, false, 1}, {4, true, 2}, {0, false, 3}, {0, true, 0}}) {
      // Inner void that doesn't count as void stops the search too, but only if there are stop
      // states at all: {4, false, 2} gives 4 | INNER, while {0, false, 3} gives 0.
      int const stopping =
          given.stopStates | (given.stopStates && !given.innerVoidIsVoid ? DenseWrap::INNER : 0);
      int const voids = DenseWrap::OUTER | (given.innerVoidIsVoid ? DenseWrap::INNER : 0);
      int numChecked = 0, numSeparate = 0;
      dense.forEach([&](Vec3<int> const& voxel) {
        if (++numChecked % (isFlat ? 3 : 43) != 0) return;
        // The reference tells just two kinds of ring apart: sizes 0 and 1 are the same to it, and
        // so are 2 and 3.
        int const expected = dense.numVoids(voxel, voids, stopping, given.ringSize >= 2);
        numSeparate += expected > 1;
        EXPECT_EQ(wrap.numVoidRegionsInNRing(voxel, given.stopStates, given.innerVoidIsVoid,
                                             given.ringSize),
                  expected);
        long long key = 0;
        Vec3<short> inBlock;
        OpenWrap::voxelBlockPosOfVoxelPos(inBlock, voxel);
        OpenWrap::blockVoxelAddressAndBlockIndex(key, voxel);
        // The overload below is given a single block, so voxels whose ring could leave it are
        // skipped: those within one voxel of the border for ring sizes below 2, otherwise within
        // two. In a flat wrap only two dimensions count.
        if (InBlockPositions::isOnBoundary(inBlock, isFlat ? 2 : 3, given.ringSize < 2 ? 1 : 2))
          return;
        auto const& block = static_cast<VoxelBlock4States const&>(wrap.voxelBlock(key));
        EXPECT_EQ(OpenWrap::numVoidRegionsInNRing(inBlock, block, given.stopStates,
                                                  given.innerVoidIsVoid, !isFlat, given.ringSize),
                  expected);
      });
      // If hardly any sampled voxel lay between separate regions, the comparisons above would
      // prove little.
      EXPECT_GT(numSeparate, 5);
    }
  }
}

}  // namespace
}  // namespace pxg::geometry
