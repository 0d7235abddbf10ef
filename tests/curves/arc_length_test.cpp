#include <limits>
#include <numbers>

#include "tests/curves/same_shape.h"

namespace pxg::geometry {
namespace {

constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();

TEST(ArcLength, IsKnownForPartsOfALineAndACircle) {
  Curve2D const line = Curve2D::createLine({0, 0}, {6, 8}, 0, 1);
  Curve2D const circle = Curve2D::createCircle({0, 0}, {2, 0}, {0, 2}, 0, 3);
  for (int features : {0, Curve2D::EVAL_NURBS, Curve2D::EVAL_BEZIER}) {
    line.enableEvaluation(features);
    circle.enableEvaluation(features);
    EXPECT_NEAR(line.arcLength(0, 0.4, 1e-3), 4, 1e-12);
    EXPECT_NEAR(line.arcLength(0.3, 0.4, 1e-3), 1, 1e-12);
    EXPECT_EQ(line.arcLength(0.4, 0.4, 1e-3), 0);
    EXPECT_EQ(line.arcLength(0.4, 0.3, 1e-3), 0);
    EXPECT_NEAR(circle.arcLength(1e-8), 4 * std::numbers::pi, 1e-7);
    EXPECT_NEAR(circle.arcLength(1, 2, 1e-8), 4 * std::numbers::pi / 3, 1e-7);
  }
}

TEST(ArcLength, ReturnsThePolylineThatItMeasured) {
  Curve3D const curve = makeCurve<Curve3D>(3, {0, 1, 2, 3}, {4, 1, 2, 4}, true);
  for (auto [t0, t1] : {std::pair{0.0, 3.0}, {0.3, 0.7}, {0.3, 2.1}, {0.1, 2.0}}) {
    Array<double> parameters = {77};
    Array<Vec3<double>> points;
    double const length = curve.arcLength(parameters, points, t0, t1, 1e-5);
    ASSERT_EQ(parameters.size(), points.size());
    EXPECT_EQ(parameters.front(), t0);
    EXPECT_EQ(parameters.back(), t1);
    double sum = 0;
    for (std::size_t i = 1; i < points.size(); ++i) {
      ASSERT_LT(parameters[i - 1], parameters[i]);
      sum += (points[i] - points[i - 1]).length();
    }
    EXPECT_NEAR(sum, length, 1e-12);
    EXPECT_NEAR(length, curve.arcLength(t0, t1, 1e-9), 1e-4);
  }
}

TEST(ArcLength, OfPiecesOfACircleFollowsTheirAngle) {
  for (int i = 1; i < 50; ++i) {
    Curve2D piece = Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 1);
    double const a = i / 150.0, b = (i + 50) / 150.0;
    piece.trimRange(a, b);
    Vec2<double> start, end;
    piece.eval(start, a);
    piece.eval(end, b);
    double const angle = std::acos(start.dot(end));
    ASSERT_NEAR(piece.arcLength(1e-6), angle, 1e-5) << i;
  }
}

TEST(ArcLength, IsComputedInFiniteTimeForInvalidTolerancesAndPoints) {
  Curve2D const circle = Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 1);
  for (double tolerance : {0.0, -1.0, NOT_A_NUMBER}) {
    EXPECT_NEAR(circle.arcLength(tolerance), 2 * std::numbers::pi, 0.5) << tolerance;
  }
  Curve2D const broken(2, {{0, 0}, {NOT_A_NUMBER, 1}, {2, 0}}, {}, {0, 1}, {3, 3});
  EXPECT_FALSE(std::isfinite(broken.arcLength(0)));
  EXPECT_EQ(Curve2D().arcLength(1e-3), 0);
}

TEST(EqualDivision, StepsAlongTheCurve) {
  Curve2D const circle = Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 1);
  Array<double> parameters = {77};
  Array<int> starts;
  circle.arcLengthParametrization(parameters, starts, 0.1, 1e-8, true);
  ASSERT_EQ(parameters.size(), 1 + 63 + 1u);
  EXPECT_EQ(starts, (Array<int>{1, 64}));
  EXPECT_EQ(parameters[1], 0);
  EXPECT_EQ(parameters.back(), 1);
  for (int i = 1; i < 64; ++i) {
    Vec2<double> a, b;
    circle.eval(a, parameters[i]);
    circle.eval(b, parameters[i + 1]);
    EXPECT_NEAR((b - a).length(), 2 * std::sin(std::numbers::pi / 63), 1e-4) << i;
  }
}

TEST(EqualDivision, StartsAnewAtCorners) {
  Curve2D const corner = Curve2D::createPolyLine({{0, 0}, {1, 0}, {1, 2}}, 0, 2);
  Array<double> parameters;
  Array<int> starts;
  corner.arcLengthParametrization(parameters, starts, 0.5, 1e-6, true);
  Array<double> const expected = {0, 0.5, 1, 1, 1.25, 1.5, 1.75, 2};
  ASSERT_EQ(parameters.size(), expected.size());
  for (std::size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(parameters[i], expected[i], 1e-9);
  EXPECT_EQ(starts, (Array<int>{0, 3, 7}));

  parameters.clear();
  starts.clear();
  corner.arcLengthParametrization(parameters, starts, 10, 1e-6, false);
  EXPECT_EQ(parameters, Array<double>{2});
  for (double step : {0.0, -1.0, NOT_A_NUMBER}) {
    corner.arcLengthParametrization(parameters, starts, step, 1e-6, false);
  }
  EXPECT_EQ(parameters.size(), 1u);
}

TEST(EqualDivision, EndsForAStepThatIsFarTooShort) {
  Array<Vec2<double>> corners;
  for (int i = 0; i < 30; ++i) corners.emplace_back(i, i % 2);
  Array<double> parameters;
  Array<int> starts;
  Curve2D::createPolyLine(corners, 0, 1)
      .arcLengthParametrization(parameters, starts, 1e-12, 1, true);
  EXPECT_EQ(starts.size(), 30u);
  EXPECT_LE(parameters.size(), (1u << 20) + 30);
}

}  // namespace
}  // namespace pxg::geometry
