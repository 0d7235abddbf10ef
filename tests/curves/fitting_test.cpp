/*
 * Checks that fitted splines stay near their input points, simplify smooth or straight input, and
 * return even for degenerate input. distanceToCurve provides the measure by comparing a point with
 * a dense chain of chords.
 */
#include <numbers>

#include "tests/curves/same_shape.h"

namespace pxg::geometry {
namespace {

double distanceToCurve(Curve2D const& curve, Vec2<double> const& point) {
  double nearest = INFINITY;
  Vec2<double> a, b;
  curve.eval(a, 0);
  // The chain covers the parameters from 0 to 1, so the curve must have that domain.
  int const steps = 60 * curve.numKnotIntervals();
  for (int i = 1; i <= steps; ++i) {
    curve.eval(b, double(i) / steps);
    Vec2<double> const along = b - a;
    // Clamping keeps the foot of the perpendicular on the chord. The lower bound of the divisor
    // avoids 0 / 0 where two samples coincide.
    double const fraction =
        std::clamp((point - a).dot(along) / std::max(along.squaredLength(), 1e-300), 0.0, 1.0);
    nearest = std::min(nearest, (a + fraction * along - point).length());
    a = b;
  }
  return nearest;
}

TEST(Fitting, EveryPointLiesWithinTheTolerance) {
  Array<Vec2<double>> circle, wave, jagged;
  for (int i = 0; i <= 60; ++i) {
    double const angle = i * std::numbers::pi / 40;
    circle.push_back({10 * std::cos(angle), 10 * std::sin(angle)});
    wave.push_back({0.3 * i, 0.9 * std::sin(0.9 * i)});
    jagged.push_back({double(i), 1.4 * (i * 7 % 5)});
  }
  for (auto const& points : {circle, wave, jagged}) {
    for (double tolerance : {1e-3, 0.1, 1.0, 2.0}) {
      Curve2D const curve = Curve2D::createFittingSpline(points, tolerance);
      ASSERT_FALSE(curve.isEmpty());
      EXPECT_EQ(curve.domainRange(), Vec2<double>(0, 1));
      for (Vec2<double> const& p : points) {
        // The 2e-4 allows for the gap between the chords and the curve.
        EXPECT_LE(distanceToCurve(curve, p), tolerance + 2e-4) << tolerance;
      }
    }
  }
  // A smooth sequence of points needs only a few segments, and they are joined without corners.
  Curve2D const arc = Curve2D::createFittingSpline(circle, 0.1);
  EXPECT_EQ(arc.degree(), 3);
  // Fewer than 16 control points leave room for at most four joined cubic segments, 3 * 4 + 1 =
  // 13, for 61 input points.
  EXPECT_LT(arc.numPoints(), 16);
  EXPECT_TRUE(arc.g1Discontinuities().empty());
}

TEST(Fitting, AStraightRunBecomesALine) {
  Array<Vec3<double>> points;
  // The points lie on one line, but their spacing grows.
  for (int i = 0; i < 9; ++i) points.push_back({1.0 * i * i, 2.0 * i * i, 0});
  Curve3D const line = Curve3D::createFittingSpline(points, 1e-6);
  EXPECT_EQ(line.degree(), 1);
  EXPECT_EQ(line.numPoints(), 2);
  EXPECT_EQ(line.point(1), points.back());
  EXPECT_TRUE(Curve3D::createFittingSpline(Array<Vec3<double>>(1), 1).isEmpty());
}

TEST(Fitting, EndsForPointsThatCannotBeFitted) {
  Array<Vec2<double>> points(20000, {1, 1});
  EXPECT_FALSE(Curve2D::createFittingSpline(points, 0.1).isEmpty());
  points.resize(50);
  for (int i = 0; i < 50; ++i) points[i] = {double(i), std::sin(i)};
  EXPECT_FALSE(Curve2D::createFittingSpline(points, 0).isEmpty());
  points[20].x = std::nan("");
  // With a NaN among the points, only the return of the call is tested.
  Curve2D::createFittingSpline(points, 2);
}

}  // namespace
}  // namespace pxg::geometry
