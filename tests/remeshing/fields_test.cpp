#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "shapekernel/remeshing/fields/smallest_ball.h"
#include "tests/reduction/shapes.h"
#include "tests/remeshing/remeshed.h"

namespace pxg::geometry::test {
namespace {

using Vector = Vec3<double>;

/// Gives the tests access to protected members of the remesher.
struct Fields : InstantMesh {
  std::list<HierarchyLevel> const& levels() const { return m_hierarchy; }
  using InstantMesh::computeSplitPointsOfTriangle;
  using InstantMesh::projectPositionsOntoInputMesh;
  auto const& chains() const { return m_constraintChains; }
};

TEST(RemeshingFields, TheSmallestBallIsTheSmallestOfAllThroughTwoToFourPoints) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> coordinate(-1, 1);
  for (int i = 0; i < 200; ++i) {
    std::vector<Vector> points(1 + i % 9);
    for (Vector& p : points)
      p = {coordinate(random), coordinate(random), i % 2 ? 0 : coordinate(random)};
    std::vector<Vector> shuffled = points;
    double const radius = std::sqrt(SmallestBall::squaredRadius(shuffled));

    // Computes the ball in another way: moving towards the farthest point in ever smaller steps
    // leads to the centre.
    Vector center = points[0];
    double farthest = 0;
    for (int step = 1; step < 20000; ++step) {
      auto const far = std::ranges::max_element(
          points, {}, [&](Vector const& p) { return (p - center).squaredLength(); });
      farthest = (*far - center).length();
      center += (*far - center) / double(step + 1);
    }
    EXPECT_NEAR(radius, farthest, 2e-3) << i;
    EXPECT_LE(radius, farthest + 1e-9) << i;
  }
}

TEST(RemeshingFields, DirectionsMatchInTheirBestRotations) {
  Vector const n(0, 0, 1), x(1, 0, 0), y(0, 1, 0);
  auto const at = [](double degrees) {
    double const a = degrees * std::numbers::pi / 180;
    return Vector(std::cos(a), std::sin(a), 0);
  };
  for (double angle = 1; angle < 360; angle += 7) {
    // The angle that remains after the best rotation is at most half the rotation of the symmetry.
    auto const rest = [&](double rotation) { return std::remainder(angle, rotation); };
    auto const check = [&](InstantMesh::VectorPair const& pair, double rotation) {
      EXPECT_NEAR(pair.first.dot(pair.second), std::cos(rest(rotation) * std::numbers::pi / 180),
                  1e-12)
          << angle << " " << rotation;
    };
    check(InstantMesh::compat_orientation_extrinsic_2(x, n, at(angle), n), 180);
    check(InstantMesh::compat_orientation_extrinsic_4(x, n, at(angle), n), 90);
    check(InstantMesh::compat_orientation_extrinsic_6(x, n, at(angle), n), 60);
  }
  EXPECT_EQ(InstantMesh::compat_orientation_extrinsic_2(x, n, y, n).second, Vector());
  EXPECT_EQ(InstantMesh::compat_orientation_extrinsic_4_tc(x, x + y, n), y);

  InstantMesh lattice;
  lattice.setTargetEdgeLength(0.5);
  EXPECT_EQ(lattice.position_round_4({}, x, n, {-0.25, 0.25, 0}), Vector(-0.5, 0.5, 0));
  EXPECT_EQ(lattice.position_floor_4({}, x, n, {-0.25, 0.25, 0}), Vector(-0.5, 0, 0));
  EXPECT_LT((lattice.position_round_6({}, x, n, at(55) * 0.45) - at(60) * 0.5).length(), 1e-12);
}

TEST(RemeshingFields, CoarseVerticesHaveTheNeighboursOfTheVerticesMergedIntoThem) {
  Fields fields;
  fields.setTargetEdgeLength(0.3);
  ASSERT_TRUE(fields.init(prepared(cube(6)), true));
  double area = 0;
  for (double const a : fields.levels().front().areas) area += a;
  EXPECT_NEAR(area, 6, 1e-6);
  EXPECT_EQ(fields.levels().back().points.size(), 1u);
  for (auto fine = fields.levels().begin(), coarse = std::next(fine);
       coarse != fields.levels().end(); fine = coarse++) {
    std::map<std::pair<unsigned int, unsigned int>, double> expected, found;
    for (unsigned int i = 0; i < fine->points.size(); ++i) {
      for (auto const* n = fine->neighborStarts[i]; n != fine->neighborStarts[i + 1]; ++n) {
        unsigned int const a = coarse->coarseIndex[i], b = coarse->coarseIndex[n->id];
        if (a != b) expected[{a, b}] += n->weight;
      }
    }
    for (unsigned int i = 0; i < coarse->points.size(); ++i) {
      for (auto const* n = coarse->neighborStarts[i]; n != coarse->neighborStarts[i + 1]; ++n) {
        found[{i, n->id}] += n->weight;
      }
    }
    EXPECT_EQ(found, expected);
    std::vector<int> segmentOf(coarse->points.size(), -1);
    for (std::size_t s = 0; s < coarse->segments.size(); ++s) {
      for (unsigned int const v : coarse->segments[s]) segmentOf[v] = int(s);
    }
    for (auto const& [ends, weight] : found) {
      ASSERT_NE(segmentOf[ends.first], segmentOf[ends.second]);
    }
  }
}

TEST(RemeshingFields, FeatureLinesRunFromCornerToCorner) {
  Fields fields;
  fields.setCreaseAngle(30);
  ASSERT_TRUE(fields.init(prepared(cube(5)), false));
  EXPECT_EQ(fields.chains().size(), 12u);
  for (auto const& chain : fields.chains()) EXPECT_EQ(chain.size(), 5u);
  // The boundary of a square plate consists of four chains, one for each side.
  ASSERT_TRUE(fields.init(prepared(sheet(7, [](double, double) { return 0.0; })), false));
  EXPECT_EQ(fields.chains().size(), 4u);

  // The plate is divided into two faces. Their shared edges form a chain across it, which also
  // divides two of the four sides.
  auto const halves = prepared(sheet(6, [](double, double) { return 0.0; }));
  halves->createTriangleFaceIdxArray();
  for (unsigned int t = 0; t < halves->numTriangles(); ++t) halves->setTriangleFaceIdx(t, t / 36);
  fields.setCreaseAngle(-1);
  ASSERT_TRUE(fields.init(halves, false));
  EXPECT_EQ(fields.chains().size(), 7u);
}

TEST(RemeshingFields, PositionsNearTheInputMoveToItsNearestPointAndOthersStay) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> coordinate(-0.7, 0.7);
  for (double const unit : {0.001, 1.0, 1000.0}) {
    Fields fields;
    fields.setTargetEdgeLength(0.4 * unit);
    ASSERT_TRUE(fields.init(prepared(cube(6, unit)), true));
    for (int i = 0; i < 500; ++i) {
      Vector const p(coordinate(random), coordinate(random), coordinate(random));
      Vector nearest;
      for (int c = 0; c < 3; ++c) nearest[c] = std::clamp(p[c], -0.5, 0.5);
      if (nearest == p) continue;  // points inside the cube are skipped
      InstantMesh::HierarchyLevel level;
      level.fieldPositions = {p * unit};
      fields.projectPositionsOntoInputMesh(level);
      Vector const expected = (p - nearest).length() < 0.1 ? nearest : p;
      EXPECT_LT((level.fieldPositions[0] / unit - expected).length(), 1e-6) << unit;
    }
  }
}

TEST(RemeshingFields, LatticePointsOfATriangleAreThoseWithinIt) {
  // Two triangles form a square with sides of three lattice units.
  Fields::Triangle lower, upper;
  Vec2<double> const a(0, 0), b(3, 0), c(3, 3), d(0, 3);
  lower.texCoords = {a, b, c};
  upper.texCoords = {a, c, d};
  for (Fields::Triangle* t : {&lower, &upper}) {
    for (int i = 0; i < 3; ++i) t->positions[i] = {t->texCoords[i].x, t->texCoords[i].y, 7};
  }
  std::vector<Vector> found;
  Fields::computeSplitPointsOfTriangle(1e-4, found, lower, 1);
  std::vector<Vector> const expected = {{0, 0, 7}, {1, 0, 7}, {2, 0, 7}, {3, 0, 7}, {1, 1, 7},
                                        {2, 1, 7}, {3, 1, 7}, {2, 2, 7}, {3, 2, 7}, {3, 3, 7}};
  ASSERT_EQ(found.size(), expected.size());
  for (std::size_t i = 0; i < found.size(); ++i) {
    EXPECT_LT((found[i] - expected[i]).length(), 1e-12);
  }

  // A triangle with sides of three units contains ten points of the triangular lattice.
  double const height = std::sqrt(0.75);
  lower.texCoords = {Vec2<double>(0, 0), {3, 0}, {1.5, 3 * height}};
  found.clear();
  Fields::computeSplitPointsOfTriangle(1e-4, found, lower, 2);
  EXPECT_EQ(found.size(), 10u);

  // A long thin triangle. The test would take very long if the time grew with its bounding box.
  lower.texCoords = {Vec2<double>(0, 0), {2e5, 2e5}, {2e5, 2e5 + 1}};
  found.clear();
  Fields::computeSplitPointsOfTriangle(1e-7, found, lower, 1);
  EXPECT_EQ(found.size(), 200002u);
}

}  // namespace
}  // namespace pxg::geometry::test
