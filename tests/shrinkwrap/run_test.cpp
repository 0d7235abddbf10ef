/*
 * Checks complete runs from the outside: against a voxel-by-voxel reference, and by properties
 * that the finished hull must have. The reference starts from the same voxelized geometry and step
 * counts as the real run and then goes its own way, so differences point to the steps in between.
 * Other tests cover refused input, progress and cancelling, sizes far beyond the input, and
 * reading the result from packed blocks.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "shapekernel/foundation/progress_reporter.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "tests/shrinkwrap/dense_wrap.h"
#include "tests/shrinkwrap/run_cases.h"

namespace pxg::geometry {
namespace {

// Lets the real wrap do just the set-up and the voxelization, copies that grid, and leaves the
// remaining steps to the reference. The copy has to be taken at this point, before another step
// changes the grid.
DenseWrap denseRun(RunCase const& c) {
  OpenWrap wrap(1, nullptr);
  wrap.addSTLTriangles(c.soup, true, 0);
  wrap.initialize(wrap.m_inputBox, c.config, c.isFlat);
  wrap.voxelizeGeometry();
  DenseWrap dense(wrap);
  dense.run({wrap.numDilations(),
             wrap.numContractions(),
             wrap.penetrationDepthWithRetraction(),
             wrap.finalPenetrationDepth(),
             wrap.blockingGapSizeForPenetrationWithRetraction(),
             c.config.retractNonConvexRegions != 0,
             c.config.useErosion != 0,
             {}});
  return dense;
}

TEST(ShrinkWrapRun, FollowsTheRulesVoxelByVoxel) {
  for (RunCase const& c : runCases()) {
    SCOPED_TRACE(c.name);
    DenseWrap const expected = denseRun(c);
    for (int const level : {1, 3}) {
      OpenWrap wrap(3, nullptr);
      wrap.setCompressionLevel(level);
      ASSERT_EQ(run(wrap, c), 0);
      DenseWrap const found(wrap);
      EXPECT_EQ(expected.numDifferences(found), 0u);
      EXPECT_EQ(expected.voxels(DenseWrap::WRAP).size(), wrap.numWrapVoxels());
      // An outer voxel that touches inner void or geometry would mean that the wrap has a gap
      // there.
      auto const isHole = [&](Vec3<int> const& p) {
        return found.is(p, DenseWrap::OUTER) &&
               found.touches(p, DenseWrap::INNER | DenseWrap::GEOMETRY);
      };
      EXPECT_TRUE(found.voxelsWhere(isHole).empty());
    }
  }
}

/// A box with an opening, because one of its triangles is missing, and with a smaller closed box
/// inside.
Soup room() {
  Soup soup = boxSoup({}, {20, 18, 16});
  // Triangle 2 is half of the face at the highest z, so the opening is a triangle with legs of 20
  // and 18.
  soup.erase(soup.begin() + 2);
  return joined(soup, boxSoup({12, 3, 3}, {15, 7, 8}));
}

TEST(ShrinkWrapRun, WrapsTheSpaceAroundSeedsFromWithin) {
  VoxelShrinkWrapConfig const config{.holeSize = 3, .seedPoints = {{5, 9, 8}}};
  OpenWrap wrap(2, nullptr);
  wrap.addSTLTriangles(room(), true, 1);
  // In the expected result below, this box is added to the coarse pass and not to the fine one. It
  // must therefore influence what gets closed without becoming geometry of the final grid.
  wrap.addSTLTriangles(boxSoup({2, 2, 2}, {4, 4, 4}), false, 1);
  ASSERT_EQ(wrap.run(config), 0);

  // Computes the expected result in two passes. The first pass uses voxels of twice the size and
  // closes all openings.
  OpenWrap outside(1, nullptr), inside(1, nullptr);
  for (OpenWrap* const other : {&outside, &inside}) {
    other->addSTLTriangles(room(), true, 1);
    ASSERT_TRUE(other->initialize(other->m_inputBox, config, false));
  }
  outside.addSTLTriangles(boxSoup({2, 2, 2}, {4, 4, 4}), false, 1);
  // Must come after initialize(), which sets the size, and before voxelizeGeometry(), which is to
  // use the doubled one.
  outside.m_actualVoxelSize *= 2;
  outside.voxelizeGeometry();
  DenseWrap first(outside);
  // A coarse voxel is as wide as two fine ones, so half as many steps cover the same distance.
  int const steps = outside.m_numFirstPassSteps / 2;
  first.run({steps, steps, 0, 0, 0, true, false, {}});

  inside.voxelizeGeometry();
  DenseWrap expected(inside);
  DenseWrap::Voxels closing;
  for (auto const& p : first.voxels(DenseWrap::WRAP)) {
    // Splits a coarse voxel into its eight fine ones: (3, 1, 0) becomes x 6 to 7, y 2 to 3 and z 0
    // to 1.
    for (int i = 0; i < 8; ++i) closing.push_back(p * 2 + Vec3<int>(i & 1, i >> 1 & 1, i >> 2));
  }
  // The closing voxels have state 2 while the reference runs and are set to state 1 afterwards,
  // before the comparison.
  expected.set(closing, 2);
  // The distance from the origin serves directly as a voxel position, without a division. This
  // holds as long as the settings keep voxels of size 1.
  Vec3<float> const seed = config.seedPoints[0] - inside.m_gridOrigin;
  expected.run({inside.numDilations(),
                inside.numContractions(),
                inside.penetrationDepthWithRetraction(),
                0,
                0,
                true,
                false,
                {Vec3<int>(seed)}});
  expected.set(closing, 1);
  // Rules out that two empty wraps are found equal.
  EXPECT_FALSE(expected.voxels(DenseWrap::WRAP).empty());
  EXPECT_EQ(expected.numDifferences(DenseWrap(wrap)), 0u);
}

/// Returns the number of triangle edges in the hull that have no neighbour.
int numOpenEdges(VoxelShrinkWrap const& wrap) {
  RawMesh hull(RawMesh::CREATE_POINTS);
  wrap.getWrapMesh(hull, false, false);
  hull.buildNeighborInfo(false, false);
  int count = 0;
  // Edges are numbered through, three for each triangle. A closed hull gives a count of 0.
  for (unsigned int edge = 0; edge < 3 * hull.numTriangles(); ++edge) {
    count += !RawMesh::isRegularNeighbor(hull.neighbor(edge));
  }
  return count;
}

TEST(ShrinkWrapRun, ClosesTheHullOfASpaceWithAnOpening) {
  for (float const window : {4.f, 8.f, 20.f}) {
    // Replaces the wall at the highest x by four strips around a square window.
    Soup walls = boxSoup({}, {40, 40, 40});
    // The coordinates of the box are 0 or 40, so a sum of 120 needs all three corners at x = 40.
    // This removes both triangles of that wall.
    std::erase_if(walls, [](auto const& t) { return t[0].x + t[1].x + t[2].x == 120; });
    // A window of 8 lies between 16 and 24. Two strips run along the full width below and above
    // it, and two short ones fill the sides.
    float const a = 20 - window / 2, b = 20 + window / 2;
    for (auto const& [y0, z0, y1, z1] :
         {std::array{0.f, 0.f, 40.f, a}, {0, b, 40, 40}, {0, a, a, b}, {b, a, 40, b}}) {
      walls.push_back({Vec3<float>(40, y0, z0), {40, y1, z0}, {40, y1, z1}});
      walls.push_back({Vec3<float>(40, y0, z0), {40, y1, z1}, {40, y0, z1}});
    }
    VoxelShrinkWrap wrap(2, nullptr);
    wrap.addSTLTriangles(walls, true, 1);
    ASSERT_EQ(wrap.run({.holeSize = 2, .seedPoints = {{20, 20, 20}}}), 0);
    // A hull without triangles has no open edges either, so the wrap must also have a plausible
    // size.
    EXPECT_GT(wrap.numWrapVoxels(), 5000u);
    EXPECT_EQ(numOpenEdges(wrap), 0) << "with a window of " << window;
  }
}

TEST(ShrinkWrapRun, LeavesNoBubblesInTheHull) {
  for (unsigned int seed = 0; seed < 20; ++seed) {
    OpenWrap wrap(1, nullptr);
    wrap.addSTLTriangles(randomSoup(seed, 10, 15, 15), true, 1);
    ASSERT_EQ(wrap.run({.finalPenetrationDepth = 3}), 0);
    DenseWrap const found(wrap);
    // Floods a copy of the result again. An outer voxel enclosed by the wrap would not be reached
    // and would show up as a difference.
    DenseWrap reached = found;
    reached.makeCleanVoid({});
    EXPECT_EQ(found.numDifferences(reached), 0u) << "of the void outside, all is reached";
  }
}

TEST(ShrinkWrapRun, ClosesTheHullFarFromTheOrigin) {
  // The second box starts where successive float numbers are 0.25 apart, and ends where they are
  // 0.5 apart.
  for (Vec3<float> const& corner : {Vec3<float>(500000, 4500000, 100), {0, 0, 4194299.25f}}) {
    for (float const voxelSize : {0.02f, 0.1f, 1.f}) {
      VoxelShrinkWrap wrap(1, nullptr);
      wrap.addSTLTriangles(boxSoup(corner, corner + Vec3<float>(10, 10, 10)), true, 1);
      ASSERT_EQ(wrap.run({.voxelSize = voxelSize, .minVoxelSize = 0}), 0);
      // Above 4194304, neighbouring floats are 0.5 apart, so a requested size of 0.02 or 0.1
      // becomes 0.5, while 1 stays.
      EXPECT_EQ(wrap.actualVoxelSize(), std::max(voxelSize, 0.5f)) << "as fine as numbers are";
      RawMesh hull(RawMesh::CREATE_POINTS);
      wrap.getWrapMesh(hull, false, false);
      EXPECT_GT(hull.numTriangles(), 1000u);
      for (auto t = hull.triangleStart(); !t.stop(); ++t) {
        Vec3<float> const a = hull.point((*t)[0]), b = hull.point((*t)[1]), c = hull.point((*t)[2]);
        // Corners that were rounded to the same position would give a triangle without area.
        ASSERT_GT((b - a).cross(c - a).length(), 0);
      }
      EXPECT_EQ(numOpenEdges(wrap), 0);
    }
  }
}

TEST(ShrinkWrapRun, FailsForInputThatCannotBeWrapped) {
  VoxelShrinkWrap nothing(1, nullptr), noSize(1, nullptr);
  EXPECT_EQ(nothing.continueRun(), -1) << "before it is set up";
  EXPECT_EQ(nothing.run({}), 0);
  EXPECT_TRUE(nothing.getWrapVoxels().empty());
  noSize.addSTLTriangles(room(), true, 1);
  EXPECT_EQ(noSize.run({.voxelSize = 0, .minVoxelSize = 0}), -1);

  VoxelShrinkWrap tooLarge(1, nullptr);
  tooLarge.addSTLTriangles(boxSoup({}, {2e6f, 2e6f, 2e6f}), true, 1);
  // With voxels of size 1 this cube would need 8e18 of them, still below the largest long long of
  // about 9.2e18. The raised limit therefore doesn't make the voxels grow, and the run itself has
  // to refuse.
  EXPECT_EQ(tooLarge.run({.maxNumVoxels = std::numeric_limits<long long>::max()}), -1);

  // The second seed point lies in a wall, far outside the domain, or at a position that isn't a
  // number.
  for (Vec3<float> const& seed : {Vec3<float>(10, 0, 8), {1e9f, 5, 5}, {std::nanf(""), 5, 5}}) {
    VoxelShrinkWrap wrap(1, nullptr);
    wrap.addSTLTriangles(room(), true, 1);
    EXPECT_EQ(wrap.run({.seedPoints = {{5, 9, 8}, seed}}), -1);
    // The failure sticks to the object: the first seed is accepted for other wraps of this room,
    // but not after a failed run.
    EXPECT_EQ(wrap.run({.seedPoints = {{5, 9, 8}}}), -1) << "not even with a better seed";
    EXPECT_TRUE(wrap.getWrapVoxels().empty());
  }
}

class Progress : public pxgVrnProgressReporter {
 public:
  void setRange(unsigned int steps) override { range = steps; }
  void setMessage(ZYLString const&) override {}
  // Steps may repeat but not go back, and they stay below the range. setRange() must come first,
  // since the initial range of 0 admits no step.
  void setStep(unsigned int step) override {
    EXPECT_GE(step, last);
    EXPECT_LT(step, range);
    last = step;
  }
  // With cancelAt at the largest unsigned value, the comparison can't become true.
  bool checkUserCancel() override { return last > cancelAt; }

  unsigned int range = 0, last = 0, cancelAt = ~0u;
};

TEST(ShrinkWrapRun, TellsItsProgressAndCanBeCancelled) {
  for (bool const isInterior : {false, true}) {
    Progress progress;
    VoxelShrinkWrap wrap(1, progress.vrnReporter());
    wrap.addSTLTriangles(room(), true, 1);
    VoxelShrinkWrapConfig config{.voxelSize = 0.4f, .holeSize = 3, .finalPenetrationDepth = 2};
    if (isInterior) config.seedPoints = {{5, 9, 8}};
    progress.cancelAt = 60;
    EXPECT_EQ(wrap.run(config), 1);
    EXPECT_GT(progress.last, 60u);
    progress.cancelAt = ~0u;
    // The continued run may report lower steps than the one that was cancelled, which setStep()
    // would take for going back.
    progress.last = 0;
    EXPECT_EQ(wrap.continueRun(), 0);
    EXPECT_EQ(progress.last, progress.range - 1);
  }
}

TEST(ShrinkWrapRun, CopesWithSizesFarAboveTheInput) {
  float const large = 1e9f;
  VoxelShrinkWrapConfig const configs[] = {
      {.holeSize = large},
      {.holeSize = 8, .blockingGapSize = large, .penetrationDepth = large},
      {.finalPenetrationDepth = large},
  };
  for (auto const& config : configs) {
    VoxelShrinkWrap wrap(1, nullptr);
    wrap.addSTLTriangles(boxSoup({}, {6, 5, 4}), true, 1);
    EXPECT_EQ(wrap.run(config), 0);
    // Lengths of 1e9 have to be cut down to what the input needs. The run must still end with a
    // real wrap instead of an empty one.
    EXPECT_GT(wrap.numWrapVoxels(), 100u);
  }
}

TEST(ShrinkWrapRun, EndsWithBlocksThatCanBePackedAndRead) {
  VoxelShrinkWrap wrap(1, nullptr);
  wrap.addSTLTriangles(room(), true, 1);
  ASSERT_EQ(wrap.run({}), 0);
  DenseWrap const plain(wrap);
  // The other voxel size has no effect here: the comparison at the end of the test still finds the
  // voxels of the first run.
  EXPECT_EQ(wrap.run({.voxelSize = 5}), 0) << "a second run keeps the wrap";
  wrap.setCompressionLevel(2);
  Vec3<int> const voxel = plain.voxels(DenseWrap::WRAP)[5];
  EXPECT_TRUE(wrap.stateField(wrap.voxelBlockIndexOfVoxelPos(voxel)).isCompressed());
  EXPECT_EQ(wrap.state(voxel, true), 3);
  EXPECT_EQ(plain.numDifferences(DenseWrap(wrap)), 0u);
}

}  // namespace
}  // namespace pxg::geometry
