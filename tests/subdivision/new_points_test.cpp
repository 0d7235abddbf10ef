// Tests the positions of new points.

#include <gtest/gtest.h>

#include "tests/subdivision/meshes.h"

namespace pxg::geometry::test {
namespace {

double cubic(double x, double y) {
  return 0.01 * x * x * x - 0.02 * x * x * y + 0.015 * y * y * y + 0.1 * x * y - 0.3 * x + 1;
}

/// Returns the largest distance between the points of a mesh and the graph of the cubic function.
/// Uses only points for which isWanted returns true.
template <typename Filter>
double distanceFromCubic(Sqrt3Mesh const& mesh, Filter isWanted) {
  double distance = 0;
  unsigned int count = 0;
  mesh.points()->forEachUsed([&](unsigned int p) {
    Vec3<double> const at(mesh.point(p));
    if (!isWanted(p, at)) return;
    distance = std::max(distance, std::abs(at.z - cubic(at.x, at.y)));
    ++count;
  });
  EXPECT_GT(count, 15u);
  return distance;
}

// The subdivision rules reproduce cubic functions exactly. So a point computed from the wrong
// neighbours would lie beside the graph.
TEST(NewPoints, FollowACubicWhereverTheMeshIsRefined) {
  constexpr unsigned int N = 12;
  std::vector<Vec3<float>> points = latticePoints(N);
  for (Vec3<float>& p : points) p.z = static_cast<float>(cubic(p.x, p.y));
  Sqrt3Mesh const start = meshOf(points, latticeTriangles(N));
  // Points beyond the boundary are extrapolated, which changes the surface within a few edge
  // lengths of it. So only points farther inside are tested.
  auto const isInside = [](unsigned int, Vec3<double> const& p) {
    double const row = p.y / std::sqrt(0.75), column = p.x - row / 2;
    return std::min({row, column, N - row, N - column}) > 3.5;
  };
  Sqrt3Mesh all = start;
  ASSERT_TRUE(all.subdivide() && all.subdivide());
  EXPECT_LT(distanceFromCubic(all, isInside), 1e-5);
  auto const isOnFirstRow = [&](unsigned int p, Vec3<double> const& at) {
    return all.boundaryPoint(p) && at.y < 0.01 && at.x > 2.5 && at.x < N - 2.5;
  };
  EXPECT_LT(distanceFromCubic(all, isOnFirstRow), 1e-5);

  std::minstd_rand random(1);
  Sqrt3Mesh some = start;
  for (int i = 0; i < 400; ++i) {
    unsigned int const t = random() % some.triangles()->numSlots();
    if (isInside(0, Vec3<double>(some.triangleCenter(t)))) {
      ASSERT_TRUE(some.subdivide(t));
    }
  }
  EXPECT_GT(some.numTriangleLevels(), 6u);
  EXPECT_LT(distanceFromCubic(some, isInside), 2e-5);
}

/// Returns the positions of all points that are corners of triangles, sorted.
std::vector<std::array<float, 3>> cornersOf(Sqrt3Mesh const& mesh) {
  std::vector<std::array<float, 3>> corners;
  mesh.points()->forEachUsed([&](unsigned int p) {
    Vec3<float> const& at = mesh.point(p);
    if (!mesh.backRefs(p).empty()) corners.push_back({at.x, at.y, at.z});
  });
  std::ranges::sort(corners);
  return corners;
}

TEST(NewPoints, AreTheSameInWhateverOrderTrianglesAreRefined) {
  constexpr unsigned int LEVEL = 4;
  std::minstd_rand random(1);
  std::vector<Vec3<float>> points = latticePoints(4);
  for (Vec3<float>& p : points) p.z = p.x * p.x - p.x * p.y;
  // After the flip, two points of this mesh have five triangles and two have seven.
  Sqrt3Mesh flipped = torus(7, 7);
  ASSERT_TRUE(flipped.flipEdge(0, false));
  flipped.initSubdivision();
  for (Sqrt3Mesh const& start : {octahedron(), torus(5, 4), flipped, fan(3, true), fan(9, true),
                                 fan(5, false), meshOf(points, latticeTriangles(4))}) {
    Sqrt3Mesh all = start, single = start;
    ASSERT_TRUE(all.subdivide() && all.subdivide());
    for (;;) {
      std::vector<unsigned int> coarse;
      single.triangles()->forEachUsed([&](unsigned int t) {
        if (single.triangleLevel(t) < LEVEL) coarse.push_back(t);
      });
      if (coarse.empty()) break;
      ASSERT_TRUE(single.subdivide(coarse[random() % coarse.size()]));
    }
    EXPECT_EQ(cornersOf(single), cornersOf(all));
  }
}

TEST(NewPoints, FollowASaddleAroundAnExtraordinaryVertex) {
  for (unsigned int const valence : {4u, 5u, 7u, 12u, 64u, 65u, 200u}) {
    Sqrt3Mesh mesh = fan(valence, true);
    mesh.setPoint(0, {0, 0, 0});
    for (unsigned int p = 1; p <= valence; ++p) {
      Vec3<float> const at = mesh.point(p);
      mesh.setPoint(p, {at.x, at.y, at.x * at.x - at.y * at.y});
    }
    EXPECT_EQ(mesh.recomputeSplitPoints(), valence);
    for (unsigned int t = 0; t < valence; ++t) {
      Vec3<float> const at = mesh.point(mesh.triSplitVertex(t));
      EXPECT_NEAR(at.z, at.x * at.x - at.y * at.y, 1e-5) << valence;
      EXPECT_GT(at.length(), 0.4f);
      // The split point must lie in the direction of the middle of the opposite edge.
      Vec3<float> const between = mesh.edgeMidPoint(3 * t + 1);
      EXPECT_NEAR(at.x * between.y, at.y * between.x, 1e-5) << valence;
    }
  }
}

TEST(NewPoints, AStraightBoundaryStaysStraightHoweverManyTrianglesMeetThere) {
  // There are seven points below and seven above. The third point below is joined with all points
  // above.
  std::vector<Vec3<float>> points;
  for (float const y : {0.0f, 2.0f}) {
    for (int x = 0; x < 7; ++x) points.push_back({static_cast<float>(x), y, 0});
  }
  std::vector<Triangle> triangles = {{0, 1, 7}, {1, 2, 7}};
  for (unsigned int x = 7; x < 13; ++x) triangles.push_back({2, x + 1, x});
  for (unsigned int x = 2; x < 6; ++x) triangles.push_back({x, x + 1, 13});
  Sqrt3Mesh mesh = meshOf(points, triangles);
  for (int step = 0; step < 4; ++step) ASSERT_TRUE(mesh.subdivide());
  unsigned int count = 0;
  mesh.points()->forEachUsed([&](unsigned int p) {
    Vec3<float> const at = mesh.point(p);
    if (!mesh.boundaryPoint(p) || at.y > 1 || at.x < 1.5f || at.x > 4.5f) return;
    EXPECT_NEAR(at.y, 0, 1e-5);
    // The points must also be evenly spaced.
    EXPECT_NEAR(at.x * 9, std::round(at.x * 9), 1e-4);
    ++count;
  });
  EXPECT_EQ(count, 27u);
}

TEST(NewPoints, MoveWithThePointsTheyAreComputedFrom) {
  Sqrt3Mesh mesh = octahedron();
  ASSERT_TRUE(mesh.subdivide());
  ASSERT_TRUE(mesh.subdivide(0));
  Sqrt3Mesh moved = mesh;
  auto const map = [](Vec3<float> const& p) {
    return Vec3<float>(2 * p.x + p.y, p.z - 1, p.x - 3 * p.y);
  };
  moved.points()->forEachUsed([&](unsigned int p) {
    if (!moved.backRefs(p).empty()) moved.setPoint(p, map(mesh.point(p)));
  });
  EXPECT_GT(moved.recomputeSplitPoints(), 20u);
  moved.points()->forEachUsed([&](unsigned int p) {
    EXPECT_LT((moved.point(p) - map(mesh.point(p))).length(), 1e-5f) << p;
  });
}

}  // namespace
}  // namespace pxg::geometry::test
