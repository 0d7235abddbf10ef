#include "tests/curves/same_shape.h"

namespace pxg::geometry {
namespace {

template <typename Curve>
class CurveCutting : public testing::Test {};
using BothCurves = testing::Types<Curve2D, Curve3D>;
TYPED_TEST_SUITE(CurveCutting, BothCurves);

TYPED_TEST(CurveCutting, BothPartsOfASplitKeepShapeAndParameters) {
  using Curve = TypeParam;
  for (Curve const& curve : sampleCurves<Curve>()) {
    Vec2<double> const domain = curve.domainRange();
    for (double fraction : {0.01, 0.25, 1 / 3.0, 0.5, 0.9}) {
      double const t = domain.x + fraction * (domain.y - domain.x);
      Curve first = curve, second;
      first.split(first, second, t);
      expectSameShape(curve, first, -1e9, t);
      expectSameShape(curve, second, t, 1e9);
      EXPECT_LT((first.point(first.numPoints() - 1) - second.point(0)).length(), 1e-12);
      EXPECT_FALSE(first.isClosed() || second.isClosed());
    }
  }
}

TYPED_TEST(CurveCutting, JoiningTheReversedPartsGivesTheReversedCurve) {
  using Curve = TypeParam;
  for (Curve const& curve : sampleCurves<Curve>()) {
    Vec2<double> const domain = curve.domainRange();
    Curve first, second;
    curve.split(first, second, 0.4 * domain.x + 0.6 * domain.y);
    first.swapDirection();
    second.swapDirection();
    second.increaseDegree(1);
    // Multiplies all weights of the first part by 3. This doesn't change its shape, so the parts
    // can still be joined.
    if (first.isRational()) {
      for (int i = 0; i < first.numPoints(); ++i) {
        first.setPoint(i, first.point(i), 3 * first.pointWeight(i));
      }
    }
    first.enableEvaluation(Curve::EVAL_BEZIER);
    Curve const joined = Curve::concat(second, first, false);
    EXPECT_EQ(joined.degree(), curve.degree() + 1);
    EXPECT_TRUE(joined.isBezierEvalEnabled());
    Curve reversed = curve;
    reversed.swapDirection();
    expectSameShape(reversed, joined);
    reversed.swapDirection();
    EXPECT_TRUE(reversed.isEqual(curve, 0));
  }
}

TEST(CurveTrimming, CutsAtOrBeyondTheEndsKeepOrClearAll) {
  double const inside = 1e-8, nan = std::nan(""), inf = INFINITY;
  struct {
    double t;
    Curve2D::TrimSide side;
    bool keeps;
  } const cases[] = {
      {inside, Curve2D::TRIM_START, true},      {inside, Curve2D::TRIM_END, false},
      {3 - inside, Curve2D::TRIM_START, false}, {3 - inside, Curve2D::TRIM_END, true},
      {-inf, Curve2D::TRIM_START, true},        {inf, Curve2D::TRIM_START, false},
      {nan, Curve2D::TRIM_START, true},         {nan, Curve2D::TRIM_END, true}};
  Curve2D const curve = makeCurve<Curve2D>(2, {0, 1, 3}, {3, 1, 3});
  for (auto const& c : cases) {
    Curve2D cut = curve;
    cut.trimSide(c.t, c.side);
    EXPECT_EQ(cut.isEmpty(), !c.keeps) << c.t;
    EXPECT_TRUE(!c.keeps || cut.isEqual(curve, 0));
    cut.clear();
    cut.trimSide(1, c.side);
    EXPECT_TRUE(cut.isEmpty());
  }
}

TEST(CurveTrimming, ASplitAtAJumpKeepsTheControlPointsOnBothSides) {
  Curve2D const curve = makeCurve<Curve2D>(2, {0, 1, 2}, {3, 3, 3});
  Curve2D first, second;
  curve.split(first, second, 1);
  ASSERT_EQ(first.numPoints(), 3);
  ASSERT_EQ(second.numPoints(), 3);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(first.point(i), curve.point(i));
    EXPECT_EQ(second.point(i), curve.point(i + 3));
  }
}

TEST(CurveTrimming, ACutJustBelowAKnotEndsThere) {
  Curve2D const curve = makeCurve<Curve2D>(2, {0, 1, 2}, {3, 2, 3});
  Curve2D cut = curve;
  cut.setNurbsEpsilon(1e-6);
  cut.trimSide(1 - 9e-7, Curve2D::TRIM_END);
  expectSameShape(curve, cut, 0, 1 - 9e-7);
}

/// The parameter of a circle is proportional to the angle only at the ends of its three pieces. So
/// the test compares points rather than parameters.
TEST(CurveTrimming, ARangeOfACircleMayCrossItsSeam) {
  Curve2D const circle = Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 1);
  Vec2<double> p, q;
  for (int i = 0; i < 200; ++i) {
    double const a = i * 0.037 - 3;
    for (double length : {0.2, 0.7, 1.0}) {
      Curve2D piece = circle;
      piece.trimRange(a, a + length);
      ASSERT_FALSE(piece.isEmpty()) << a << " " << length;
      Vec2<double> const domain = piece.domainRange();
      ASSERT_NEAR(domain.y - domain.x, length, 1e-9) << a;
      for (double fraction : {0.0, 0.3, 0.99999, 1.0}) {
        piece.eval(p, domain.x + fraction * length);
        circle.eval(q, a + fraction * length);
        ASSERT_LT((p - q).length(), 1e-6) << a << " " << length << " " << fraction;
      }
      // A part of the circle isn't closed any more. Cutting it again makes it shorter without
      // moving it.
      if (length == 1.0) continue;
      double const start = domain.x + 0.1 * length;
      piece.trimRange(start, domain.y);
      ASSERT_FALSE(piece.isEmpty());
      piece.eval(p, start);
      circle.eval(q, a + 0.1 * length);
      ASSERT_LT((p - q).length(), 1e-6);
    }
  }
  Curve2D whole = circle;
  whole.trimRange(0.25, 1.75);
  EXPECT_TRUE(whole.isEqual(circle, 0));
  whole.trimRange(-1e300, 1e300);
  EXPECT_TRUE(whole.isEqual(circle, 0));
  whole.trimRange(0.5, 0.5);
  EXPECT_TRUE(whole.isEmpty());
}

TEST(CurveTrimming, TinyIntervalsAtTheEndsAreRemoved) {
  double const tiny = 5e-5;
  Curve2D curve = makeCurve<Curve2D>(2, {0, tiny, 1, 2 - tiny, 2}, {3, 1, 1, 2, 3});
  for (int i : {1, 2}) curve.setPoint(i, curve.point(0) + Vec2<double>(1e-7 * i, 0), 1);
  Vec2<double> const end = curve.point(curve.numPoints() - 1);
  for (int i = 2; i <= 3; ++i) {
    curve.setPoint(curve.numPoints() - i, end - Vec2<double>(1e-7 * i, 0), 1);
  }
  Curve2D fixed = curve;
  fixed.fixTrimming(2, 1e-5);
  fixed.fixTrimming(0, 1e-8);
  EXPECT_TRUE(fixed.isEqual(curve, 0));

  fixed.fixTrimming(0, 1e-5);
  EXPECT_EQ(fixed.numKnots(), 4);
  EXPECT_EQ(fixed.numPoints(), curve.numPoints() - 1);
  fixed.fixTrimming(1, 1e-5);
  EXPECT_EQ(fixed.numKnots(), 3);
  EXPECT_EQ(fixed.numPoints(), curve.numPoints() - 3);
  EXPECT_EQ(fixed.point(0), curve.point(0));
  EXPECT_EQ(fixed.point(fixed.numPoints() - 1), end);
  EXPECT_EQ(fixed.domainRange(), curve.domainRange());
  Vec2<double> p, q;
  for (double t = 0.01; t < 2; t += 0.1) {
    curve.eval(p, t);
    fixed.eval(q, t);
    EXPECT_LT((p - q).length(), 1e-3);
  }
}

TEST(CurveJoining, RefusesEndsThatDoNotMeet) {
  Curve2D const first = Curve2D::createLine({0, 0}, {1, 0}, 0, 1);
  Curve2D const next = Curve2D::createLine({1, 0}, {1, 1}, 1, 2);
  Curve2D const apart = Curve2D::createLine({1.01, 0}, {1, 1}, 1, 2);
  Curve2D const later = Curve2D::createLine({1, 0}, {1, 1}, 1.5, 2);
  EXPECT_EQ(Curve2D::concat(first, next, false).numPoints(), 3);
  EXPECT_TRUE(Curve2D::concat(first, apart, false).isEmpty());
  EXPECT_EQ(Curve2D::concat(first, apart, true).point(1), Vec2<double>(1, 0));
  EXPECT_TRUE(Curve2D::concat(first, later, true).isEmpty());
  EXPECT_TRUE(Curve2D::concat(first, {}, false).isEqual(first, 0));
  EXPECT_TRUE(Curve2D::concat({}, first, false).isEqual(first, 0));
}

}  // namespace
}  // namespace pxg::geometry
