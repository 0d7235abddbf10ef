// Compares distances with the results of a numerical search and with values worked out by hand.

#include "shapekernel/spatial/point_distances.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using namespace pxg::geometry;
using namespace pxg::math;

/// Returns the smallest value on [0, 1] of a function that first falls and then rises.
template <typename F>
double smallest(F const& f) {
  // Each round cuts off the outer third next to the larger value, where the minimum can't lie.
  // After 60 rounds (2/3)^60 of the interval is left, about 3e-11.
  double low = 0, high = 1;
  for (int i = 0; i < 60; ++i) {
    double const third = (high - low) / 3;
    if (f(low + third) < f(high - third)) {
      high -= third;
    } else {
      low += third;
    }
  }
  return f((low + high) / 2);
}

/// Searches for the distance from a point to a triangle. Moves along the edge from c to a and, from
/// each position there, parallel to ab.
template <typename V>
double searchedDistance(V const& p, V const& a, V const& b, V const& c) {
  // At position s the path parallel to ab is s times as long as ab: just the point c at s = 0 and
  // the whole edge at s = 1. Triangle and distance are convex, so the inner minimum also falls and
  // then rises with s, as `smallest` needs.
  return smallest([&](double s) {
    return smallest([&](double t) { return (c + (a - c) * s + (b - a) * (s * t) - p).length(); });
  });
}

TEST(PointDistances, SegmentParameterIsUnclampedWhileTheDistanceStopsAtTheEnds) {
  Vec3<double> const a(0, 0, 0), b(2, 0, 0);
  double t, weight;
  // t is the position on the endless line, and weight is the share of the first end in the closest
  // point. For (6, 3, 0), t is 6 / 2 = 3, the closest point is b, and the squared distance is 4 *
  // 4 + 3 * 3 = 25.
  EXPECT_EQ(sqrDistToSegment(Vec3<double>(1, 3, 0), a, b, t, weight), 9);
  EXPECT_EQ(t, 0.5);
  EXPECT_EQ(weight, 0.5);
  EXPECT_EQ(sqrDistToSegment(Vec3<double>(6, 3, 0), a, b, t, weight), 25);
  EXPECT_EQ(t, 3);
  EXPECT_EQ(weight, 0);
  // A segment of length zero counts as its first end: t is 0, the weight 1, and the result 1 + 4 +
  // 4 = 9.
  EXPECT_EQ(sqrDistToSegment(Vec3<double>(1, 2, 2), a, a, t, weight), 9);
  EXPECT_EQ(t, 0);
  EXPECT_EQ(weight, 1);
  EXPECT_EQ(sqrDistToSegment(Vec2<double>(-3, 4), Vec2<double>(0, 0), Vec2<double>(1, 0), t), 25);
  EXPECT_EQ(squaredDistancePointSegment(Vec3<float>(1, 2, 0), Vec3<float>(), Vec3<float>(4, 0, 0)),
            4);
}

/// Compares distances to random triangles with the results of a search. With a small `flatness`,
/// the triangles are very thin. `size` is the range of the coordinates, and `tolerance` is relative
/// to it.
template <typename V>
void compareTrianglesWithSearch(double flatness, double tolerance, double size = 1) {
  using T = typename V::Scalar;
  std::mt19937 random(7);
  std::uniform_real_distribution<double> coordinate(-1, 1);
  tolerance *= size;
  using Wide = std::conditional_t<V::DIMENSION == 3, Vec3<double>, Vec2<double>>;
  // The search runs in double even for float triangles, so its own rounding hardly uses up the
  // tolerance.
  auto const wide = [](V const& v) { return Wide(v); };
  auto const point = [&] {
    V v;
    for (int i = 0; i < V::DIMENSION; ++i) v[i] = static_cast<T>(coordinate(random) * size);
    return v;
  };
  for (int i = 0; i < 60; ++i) {
    V const a = point(), b = point(), p = point() * 3;
    // The third corner lies near the line through the other two, between them or beyond them.
    V const c =
        a + (b - a) * static_cast<T>(2 * coordinate(random)) + point() * static_cast<T>(flatness);
    V const e1 = a - c, e2 = b - c;
    Vec3<T> weights;
    T distance;
    if constexpr (V::DIMENSION == 3) {
      distance = std::sqrt(sqrDistToTriangle(p, a, b, c, e1, e2, e1.cross(e2), weights));
    } else {
      distance = std::sqrt(sqrDistToTriangle(p, a, b, c, e1, e2, weights));
    }
    EXPECT_NEAR(distance, searchedDistance(wide(p), wide(a), wide(b), wide(c)), tolerance);
    // Weights have no unit, so the scaling of the tolerance is undone.
    EXPECT_NEAR(weights.x + weights.y + weights.z, 1, tolerance / size);
    // In two dimensions, the weights of a triangle without area sum to one but needn't name the
    // closest point, so that case is left out.
    if (V::DIMENSION == 3 || flatness > 0) {
      V const closest = a * weights.x + b * weights.y + c * weights.z;
      EXPECT_NEAR(distance, (p - closest).length(), tolerance);
    }
  }
}

TEST(PointDistances, TriangleDistanceIsTheSmallestForBluntThinAndFlatTriangles) {
  compareTrianglesWithSearch<Vec3<double>>(1, 1e-7);
  compareTrianglesWithSearch<Vec3<double>>(0.05, 1e-7);
  compareTrianglesWithSearch<Vec3<double>>(0, 1e-7);
  compareTrianglesWithSearch<Vec3<float>>(0.1, 1e-4);
  compareTrianglesWithSearch<Vec3<float>>(1e-5, 1e-4);
  compareTrianglesWithSearch<Vec2<double>>(0.1, 1e-7);
  compareTrianglesWithSearch<Vec2<double>>(0, 1e-7);
}

TEST(PointDistances, TriangleDistanceIsTheSmallestInAnyUnitOfLength) {
  for (double const size : {1e-4, 1e-2, 1e2, 1e4}) {
    compareTrianglesWithSearch<Vec3<double>>(0.05, 1e-7, size);
    compareTrianglesWithSearch<Vec3<double>>(0, 1e-7, size);
    compareTrianglesWithSearch<Vec3<float>>(0.1, 1e-4, size);
    compareTrianglesWithSearch<Vec3<float>>(1e-5, 1e-4, size);
    compareTrianglesWithSearch<Vec2<float>>(0.1, 1e-4, size);
    compareTrianglesWithSearch<Vec2<double>>(0, 1e-7, size);
  }
}

TEST(PointDistances, TriangleWeightsNameTheClosestPoint) {
  Vec3<double> const a(0, 0, 0), b(1, 0, 0), c(0, 1, 0);
  Vec3<double> weights;
  auto const distance = [&](Vec3<double> const& p) {
    return sqrDistToTriangle<double>(p, a, b, c, a - c, b - c, Vec3<double>(0, 0, 1), weights);
  };
  EXPECT_DOUBLE_EQ(distance({0.2, 0.2, 5}), 25);
  // The foot (0.2, 0.2, 0) takes 0.2 of b and 0.2 of c, which leaves 0.6 for a.
  EXPECT_TRUE(weights.isEqual({0.6, 0.2, 0.2}, 1e-15));
  EXPECT_EQ(distance({2, -1, 0}), 2);
  EXPECT_EQ(weights, Vec3<double>(0, 1, 0));
}

TEST(PointDistances, WeightsOfTrianglesWithoutAreaSumToOne) {
  Vec3<double> const third = Vec3<double>(1, 1, 1) / 3.0;
  Vec3<double> weights;
  Vec3<double> const a(0, 0, 0), b(4, 0, 0), c(8, 0, 0), zero, p(1, 1, 0);
  // The closest point (1, 0, 0) lies a quarter of the way from a to b, so a gets 0.75.
  EXPECT_EQ(sqrDistToTriangle(p, a, b, c, a - c, b - c, zero, weights), 1);
  EXPECT_EQ(weights, Vec3<double>(0.75, 0.25, 0));
  EXPECT_EQ(sqrDistToTriangle(p, a, a, a, zero, zero, zero, weights), 2);
  EXPECT_EQ(weights, third);

  Vec2<double> const a2(0, 0), b2(4, 0), c2(8, 0), p2(1, 1);
  EXPECT_EQ(sqrDistToTriangle(p2, a2, b2, c2, a2 - c2, b2 - c2, weights), 1);
  // These weights lead to 0.125 * 4 + 0.125 * 8 = 1.5 on the x axis, while the distance belongs to
  // the closest point at 1.
  EXPECT_EQ(weights, Vec3<double>(0.75, 0.125, 0.125));
  EXPECT_EQ(sqrDistToTriangle(p2, a2, b2, a2, a2 - a2, b2 - a2, weights), 1);
  // The first and third corners coincide and share 0.75 equally.
  EXPECT_EQ(weights, Vec3<double>(0.375, 0.25, 0.375));
  EXPECT_EQ(sqrDistToTriangle(p2, a2, a2, a2, a2 - a2, a2 - a2, weights), 2);
  EXPECT_EQ(weights, third);
}

TEST(PointDistances, SegmentPairsAreMeasuredAtTheirNearestPlaces) {
  std::mt19937 random(11);
  std::uniform_real_distribution<double> coordinate(-1, 1);
  auto const point = [&] {
    return Vec3<double>(coordinate(random), coordinate(random), coordinate(random));
  };
  for (int i = 0; i < 3000; ++i) {
    Vec3<double> const p = point(), q = point(), d1 = point();
    // Every third pair is parallel. In every fifth pair, the first segment is a point.
    Vec3<double> const d0 = i % 5 == 0   ? Vec3<double>()
                            : i % 3 == 0 ? d1 * (coordinate(random) * 2)
                                         : point();
    auto const [sqrDist, s, t] =
        squaredDistanceSegmentSegment(p, d0, d0.squaredLength(), q, d1, d1.squaredLength());
    // The closest pair of points contains an end of a segment, or the line between the two points
    // is perpendicular to both segments.
    double expected = std::min({squaredDistancePointSegment(p, q, q + d1),
                                squaredDistancePointSegment(p + d0, q, q + d1),
                                squaredDistancePointSegment(q, p, p + d0),
                                squaredDistancePointSegment(q + d1, p, p + d0)});
    Vec3<double> const normal = d0.cross(d1), r = q - p;
    // For parallel segments and for single points the normal is zero, and one of the four end
    // distances is already the smallest.
    if (double const nn = normal.squaredLength(); nn > 1e-12) {
      // Solves r = u * d0 - v * d1 + w * normal. The cross product with d1 or d0, followed by the
      // dot product with the normal, leaves one unknown. The distance between the lines applies
      // only if both positions lie on the segments.
      double const u = r.cross(d1).dot(normal) / nn, v = r.cross(d0).dot(normal) / nn;
      if (u >= 0 && u <= 1 && v >= 0 && v <= 1) expected = std::pow(r.dot(normal), 2) / nn;
    }
    EXPECT_NEAR(sqrDist, expected, 1e-9) << i;
    // s and t must lead back to the returned distance, whichever pair of places was chosen.
    EXPECT_NEAR(sqrDist, (p + d0 * s - q - d1 * t).squaredLength(), 1e-12);
  }
  Vec3<float> const x(1, 0, 0);
  // The segments cover 0 to 1 and 0.5 to 1.5 on the x axis. All shared places have distance 0, and
  // the expected answer is the first of them, s = 0.5 and t = 0.
  auto const overlap = squaredDistanceSegmentSegment<float>({}, x, 1, {0.5f, 0, 0}, x, 1);
  EXPECT_EQ(overlap, (std::array<float, 3>{0, 0.5f, 0}));
}

TEST(PointDistances, AreCorrectForShapesOfAnySize) {
  for (float const unit : {1e-6f, 1.f, 1e8f}) {
    Vec3<float> const start(-unit, 0, 0), along(2 * unit, 0, 0), across(0, 2 * unit, 0);
    float t;
    EXPECT_FLOAT_EQ(sqrDistToSegment({0, unit, 0}, start, start + along, t), unit * unit);
    EXPECT_FLOAT_EQ(t, 0.5f);
    float const sqrLength = along.squaredLength();
    // The second segment passes over the middle of the first at a height of 0.1 * unit. Both are 2
    // * unit long, so one squared length serves for both.
    auto const crossing = squaredDistanceSegmentSegment<float>(
        start, along, sqrLength, {0, -unit, 0.1f * unit}, across, sqrLength);
    EXPECT_FLOAT_EQ(crossing[0], 0.01f * unit * unit);
    // This point stands over the inside of the triangle, so its height is the distance. `across`
    // serves as the third corner here.
    Vec3<float> const above(0, 0.5f * unit, 5 * unit);
    EXPECT_FLOAT_EQ(sqrDistToTriangle(above, start, start + along, across), 25 * unit * unit);
  }
}

// The cosine of 1e-4 is about 1 - 5e-9, which a float rounds to 1, so an arc cosine of it would
// return 0. The expected values demand a method that keeps such small angles, also just below pi.
TEST(PointDistances, AnglesKeepTheirPrecisionNearTheEnds) {
  float const pi = std::numbers::pi_v<float>;
  EXPECT_NEAR(angleBetween<float>({1, 0, 0}, {-1, 1e-4f, 0}), pi - 1e-4f, 3e-7);
  EXPECT_FLOAT_EQ(angleBetween<float>({2, 0, 0}, {3, 3e-4f, 0}), 1e-4f);
  EXPECT_FLOAT_EQ(angleBetween<float>({0, 1, 0}, {0, 0, 1}, true), pi / 2);
  EXPECT_NEAR(angleBetween<double>({1, 0, 0}, {1, 1e-9, 0}), 1e-9, 1e-17);
}

TEST(PointDistances, DistortionIsOneForTheEquilateralTriangleAndGrowsWithFlatness) {
  float const largest = std::numeric_limits<float>::max();
  Vec3<float> const a(0, 0, 0), b(2, 0, 0);
  EXPECT_FLOAT_EQ(triangleDistortion(a, b, {1, std::sqrt(3.0f), 0}), 1);
  EXPECT_GT(triangleDistortion(a, b, {1, 0.1f, 0}), 5);
  // Triangles without area must give the largest float, not infinity or NaN.
  EXPECT_EQ(triangleDistortion(a, b, {1, 0, 0}), largest);
  EXPECT_EQ(triangleDistortion(a, a, a), largest);
  EXPECT_EQ(triangleArea<double>({0, 0, 0}, {3, 0, 0}, {0, 0, 4}), 6);
}

}  // namespace
