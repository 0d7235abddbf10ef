#include <limits>
#include <random>

#include "tests/curves/same_shape.h"

namespace pxg::geometry {
namespace {

template <typename Curve>
class CurveProjection : public testing::Test {};
using BothCurves = testing::Types<Curve2D, Curve3D>;
TYPED_TEST_SUITE(CurveProjection, BothCurves);

TYPED_TEST(CurveProjection, FindsTheNearestPointOfAll) {
  using Point = typename TypeParam::Point;
  for (TypeParam const& curve : sampleCurves<TypeParam>()) {
    Vec2<double> const domain = curve.domainRange();
    for (int features : {0, TypeParam::EVAL_BEZIER}) {
      curve.enableEvaluation(features);
      for (int i = 0; i < 40; ++i) {
        Point queryPoint;
        for (int c = 0; c < Point::DIMENSION; ++c)
          queryPoint[c] = 2 + 3 * std::sin(7.0 * i + 2 * c);
        double nearest = std::numeric_limits<double>::max();
        Point p;
        for (int k = 0; k <= 4000; ++k) {
          curve.eval(p, domain.x + (domain.y - domain.x) * k / 4000);
          nearest = std::min(nearest, (p - queryPoint).length());
        }
        double t;
        curve.findParameter(t, p, queryPoint, 0, 1e-3, false);
        ASSERT_LE((p - queryPoint).length(), nearest + 1e-4) << i;
        ASSERT_TRUE(domain.x <= t && t <= domain.y);
        Point q;
        curve.eval(q, t);
        ASSERT_LT((p - q).length(), 1e-12);
      }
      curve.disableEvaluation(features);
    }
  }
}

TYPED_TEST(CurveProjection, FindsACoordinate) {
  for (TypeParam const& curve : sampleCurves<TypeParam>()) {
    Vec2<double> const domain = curve.domainRange();
    for (int i = 1; i < 20; ++i) {
      typename TypeParam::Point queryPoint, p;
      curve.eval(queryPoint, domain.x + (domain.y - domain.x) * i / 20);
      double t;
      curve.findParameterOrd(t, p, queryPoint, 0, 1e-9, 1e-3, false);
      ASSERT_NEAR(p.x, queryPoint.x, 1e-6) << i;
    }
  }
}

// Newton steps alone would oscillate at corners, and near points where the coordinate has its
// minimum or maximum.
TEST(ClosestPoint, HasAnyCoordinateThatTheCurveReaches) {
  std::mt19937 random(1);
  auto const number = [&] { return double(random()) / 4294967296.0; };
  for (int i = 0; i < 1000; ++i) {
    Array<Vec2<double>> corners(6);
    for (Vec2<double>& corner : corners) corner = {number(), number()};
    for (Curve2D const& curve : {Curve2D::createPolyLine(corners, 0, 1),
                                 Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 1),
                                 Curve2D(3, corners, {}, {0, 0.3, 0.7, 1}, {4, 1, 1, 4})}) {
      double const reached = number();
      Vec2<double> queryPoint, p;
      curve.eval(queryPoint, reached);
      for (bool isStartGiven : {false, true}) {
        double t = std::min(reached + 0.03, 1.0);
        curve.findParameterOrd(t, p, queryPoint, i % 2, 1e-7, 1e-3, isStartGiven);
        EXPECT_NEAR(p[i % 2], queryPoint[i % 2], 1e-7);
        curve.eval(queryPoint, t);
        EXPECT_NEAR(p[i % 2], queryPoint[i % 2], 1e-12);
      }
    }
  }
}

TEST(ClosestPoint, StaysInTheDomainWhateverIsAsked) {
  Curve2D const line = Curve2D::createLine({0, 0}, {4, 2}, 0, 1);
  Vec2<double> p;
  double t;
  line.findParameter(t, p, {9, 9}, 0, 0.1, false);
  EXPECT_EQ(t, 1);
  line.findParameterOrd(t, p, {1, 77}, 0, 1e-12, 0.1, false);
  EXPECT_NEAR(t, 0.25, 1e-12);
  EXPECT_NEAR(p.y, 0.5, 1e-12);

  double const nan = std::numeric_limits<double>::quiet_NaN();
  for (double start : {0.5, -1e300, nan}) {
    for (double x : {nan, 1e300}) {
      t = start;
      line.findParameter(t, p, {x, 0}, 0, 0.1, true);
      EXPECT_TRUE(0 <= t && t <= 1);
      line.findParameterOrd(t, p, {x, 0}, 0, 0, 0, false);
      EXPECT_TRUE(0 <= t && t <= 1);
    }
  }
  t = 0.5;
  Curve2D().findParameter(t, p, {1, 1}, 0, 0.1, false);
  EXPECT_EQ(t, 0.5);
}

TEST(ClosestPoint, IsSearchedFromTheNearerEndWhenTheStartLiesOutside) {
  Curve2D const open = Curve2D::createPolyLine({{0, 0}, {1, 0}, {1, 1}, {0, 1}}, 0, 3);
  Vec2<double> p;
  double t = -0.01;
  open.findParameter(t, p, {-0.1, 0.4}, 0, 0.1, true);
  EXPECT_EQ(t, 0);
  t = 3.01;
  open.findParameter(t, p, {-0.1, 0.4}, 0, 0.1, true);
  EXPECT_EQ(t, 3);
}

TEST(ClosestPoint, IsFoundOnHalfCirclesWithAControlPointAtInfinity) {
  for (double const angle : {0.0, 0.4}) {
    Vec2<double> const x(std::cos(angle), std::sin(angle)), y(-x.y, x.x);
    Curve2D curve;
    curve.setCurve(2, {{x.x, x.y, 1}, {y.x, y.y, 0}, {-x.x, -x.y, 1}}, {0, 1}, {3, 3});
    for (int i = 0; i < 100; ++i) {
      Vec2<double> const queryPoint(2 * std::sin(7.0 * i), 2 * std::cos(5.0 * i));
      double const above = queryPoint.dot(y),
                   distance = above > 0 ? std::abs(queryPoint.length() - 1)
                                        : std::hypot(std::abs(queryPoint.dot(x)) - 1, above);
      double t;
      Vec2<double> p;
      curve.findParameter(t, p, queryPoint, 0, 1e-3, false);
      ASSERT_NEAR((p - queryPoint).length(), distance, 1e-6) << angle << " " << i;
    }
  }
}

TEST(ClosestPoint, IsTheFirstOfSeveralEquallyNearOnes) {
  Curve2D const corner = Curve2D::createPolyLine({{-1, 0}, {0, 0}, {0, -1}}, 0, 2);
  Vec2<double> p;
  double t;
  corner.findParameter(t, p, {-0.5, -0.5}, 0, 0.1, false);
  EXPECT_EQ(t, 0.5);
}

}  // namespace
}  // namespace pxg::geometry
