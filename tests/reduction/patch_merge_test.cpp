/*
 * Checks how PatchMerge finds neighbours for triangles that are given only by the position ids of
 * their corners. merged() runs the whole sequence, and the tests then read the patch of each
 * triangle and the neighbour of each edge. A table covers small cases with known results, and
 * random triangles are checked against general rules.
 */
#include "shapekernel/reduction/healing/patch_merge.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <set>

namespace pxg::geometry {
namespace {

// Starts with no edge having a neighbour. Patches are joined until joinPatches() finds nothing
// more to join, and only then are the edges linked, because neighbours have to be in the same
// patch.
PatchMerge merged(std::vector<unsigned int> const& positions) {
  PatchMerge merge(positions, std::vector<unsigned int>(positions.size(), NEIGHBOR_BOUNDARY));
  while (merge.joinPatches()) {
  }
  merge.linkEdges();
  return merge;
}

TEST(PatchMerge, TrianglesBelongTogetherWhenTheirEdgesRunAgainstEachOther) {
  struct Case {
    std::vector<unsigned int> positions;
    std::vector<unsigned int> neighbors;  // expected neighbour of the first edge of each triangle
    unsigned int numPatches;
  };
  unsigned int const none = NO_ID;
  for (Case const& c : {
           // In the first case, edge 0 runs from 0 to 1 and edge 3 from 1 to 0, so they become
           // neighbours. In the second, both run from 0 to 1 and stay apart.
           Case{{0, 1, 2, 1, 0, 3}, {3, 0}, 1}, Case{{0, 1, 2, 0, 1, 3}, {none, none}, 2},
           Case{{0, 1, 2, 0, 1, 2}, {none, none}, 2},
           Case{{0, 1, 2, 1, 0, 2}, {3, 0}, 1},  // two triangles back to back
           // The second triangle has two possible neighbours. The one with the lower id is used.
           Case{{0, 1, 2, 1, 0, 3, 0, 1, 4}, {3, 0, none}, 2},
           Case{{0, 1, 2, 1, 1, 0}, {none, none}, 1},  // a triangle without area has no edges
       }) {
    PatchMerge const merge = merged(c.positions);
    std::set<unsigned int> patches;
    for (unsigned int t = 0; t < c.neighbors.size(); ++t) {
      EXPECT_EQ(merge.neighbor(3 * t), c.neighbors[t]);
      if (merge.patch(t) != NO_ID) patches.insert(merge.patch(t));
    }
    EXPECT_EQ(patches.size(), c.numPatches);
  }
}

TEST(PatchMerge, EveryEdgeHasANeighbourUnlessNoneIsLeftForIt) {
  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    SCOPED_TRACE(round);
    std::vector<unsigned int> positions;
    unsigned int const numPositions = 4 + random() % 8;
    for (unsigned int i = 3 * (1 + random() % 30); i > 0; --i) {
      positions.push_back(random() % 50 == 0 ? NO_ID : random() % numPositions);
    }
    PatchMerge const merge = merged(positions);

    // edges without a neighbour, each as {patch, start position, end position}
    std::set<std::array<unsigned int, 3>> open;
    // All open edges are collected first, so that the loop below can look for a partner among
    // later edges too.
    for (unsigned int e = 0; e < positions.size(); ++e) {
      if (merge.neighbor(e) == NO_ID) {
        open.insert({merge.patch(e / 3), positions[e], positions[edge::next(e)]});
      }
    }
    for (unsigned int e = 0; e < positions.size(); ++e) {
      unsigned int const f = merge.neighbor(e);
      std::set const corners(positions.begin() + e / 3 * 3, positions.begin() + e / 3 * 3 + 3);
      // A triangle has a patch exactly if its three corners are different and none of them is
      // NO_ID.
      ASSERT_EQ(merge.patch(e / 3) != NO_ID, corners.size() == 3 && !corners.contains(NO_ID));
      if (f == NO_ID) {
        // Two open edges may run against each other only if they are in different patches.
        ASSERT_TRUE(merge.patch(e / 3) == NO_ID ||
                    !open.contains({merge.patch(e / 3), positions[edge::next(e)], positions[e]}));
        continue;
      }
      ASSERT_EQ(merge.neighbor(f), e);
      ASSERT_EQ(merge.patch(f / 3), merge.patch(e / 3));
      ASSERT_EQ(positions[f], positions[edge::next(e)]);
      ASSERT_EQ(positions[e], positions[edge::next(f)]);
    }
  }
}

}  // namespace
}  // namespace pxg::geometry
