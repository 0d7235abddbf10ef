/*
 * Checks curve evaluation against values found by other means. basis and pointByDefinition rebuild
 * a point from the recursive definition, central differences of evalD1 results confirm the
 * derivatives, and the plain tests compare with exact points, knot indices, tangents and counts.
 * Evaluation features can be switched on a const curve, and several tests repeat their checks with
 * different features, because each evaluation path has to give the same curve.
 */
#include <limits>
#include <numbers>
#include <thread>

#include "tests/curves/same_shape.h"

namespace pxg::geometry {
namespace {

// INFINITE - INFINITE is how the tests below write NaN.
constexpr double INFINITE = std::numeric_limits<double>::infinity();

/// The i-th basis function of degree p, computed by its recursive definition.
double basis(std::vector<double> const& u, int i, int p, double t, double domainEnd) {
  // Intervals are half open, so t on an inner knot counts for the interval that starts there. At
  // the end of a clamped curve no interval starts, so the one that ends at domainEnd counts
  // instead. Without it all functions would be 0 there and pointByDefinition would divide 0 by 0.
  if (p == 0) return (u[i] <= t && t < u[i + 1]) || (t == domainEnd && u[i] < t && t == u[i + 1]);
  // Repeated knots make these spans 0. Their term is then dropped, as the definition takes 0 / 0
  // as 0.
  double const left = u[i + p] - u[i], right = u[i + p + 1] - u[i + 1];
  return (left > 0 ? (t - u[i]) / left * basis(u, i, p - 1, t, domainEnd) : 0) +
         (right > 0 ? (u[i + p + 1] - t) / right * basis(u, i + 1, p - 1, t, domainEnd) : 0);
}

template <typename Curve>
typename Curve::Point pointByDefinition(Curve const& curve, double t) {
  Array<double> u;
  curve.unrollKnots(u);
  typename Curve::Point sum;
  double weight = 0;
  for (int i = 0; i < curve.numPoints(); ++i) {
    // The weight is part of b, so it scales the sum of the points and the divisor alike.
    double const b = basis(u, i, curve.degree(), t, curve.domainRange().y) * curve.pointWeight(i);
    sum += b * curve.point(i);
    weight += b;
  }
  return sum / weight;
}

template <typename Curve>
class CurveEvaluation : public testing::Test {};
using BothCurves = testing::Types<Curve2D, Curve3D>;
TYPED_TEST_SUITE(CurveEvaluation, BothCurves);

TYPED_TEST(CurveEvaluation, FollowsTheDefinitionWithEveryFeature) {
  using Point = typename TypeParam::Point;
  std::vector<TypeParam> curves = sampleCurves<TypeParam>();
  // Curves from files may have multiplicities above the degree + 1.
  curves.push_back(makeCurve<TypeParam>(3, {0, 1, 2, 3}, {6, 5, 1, 5}, true));
  // Three single knots at degree 0 give 3 - 0 - 1 = 2 control points, so this curve is constant on
  // each interval and jumps at t = 1.
  curves.push_back(makeCurve<TypeParam>(0, {0, 1, 2}, {1, 1, 1}));
  for (std::size_t c = 0; c < curves.size(); ++c) {
    for (int features : {0, TypeParam::EVAL_NURBS, TypeParam::EVAL_BEZIER}) {
      SCOPED_TRACE(testing::Message() << "curve " << c << " features " << features);
      TypeParam const& curve = curves[c];
      curve.enableEvaluation(features);
      Vec2<double> const domain = curve.domainRange();
      for (int i = 0; i <= 49; ++i) {
        // The last sample is the domain's own end, because basis compares it exactly and a rounded
        // value could miss it. With integer knots from 0 to 3, the inner samples 3 * i / 49 stay
        // at least 1 / 49 away from the knots 1 and 2, so the differences below don't reach across
        // a jump.
        double const t = i == 49 ? domain.y : domain.x + (domain.y - domain.x) * i / 49;
        Point point, d1, d2, before, after, slopeBefore, slopeAfter, unused;
        curve.evalD2(point, d1, d2, t);
        ASSERT_LT((point - pointByDefinition(curve, t)).length(), 1e-12) << t;
        curve.eval(unused, t);
        ASSERT_LT((point - unused).length(), 1e-14) << t;
        // At the ends, t - h or t + h would leave the domain.
        if (i == 0 || i == 49) continue;
        double const h = 1e-6;
        curve.evalD1(before, slopeBefore, t - h);
        curve.evalD1(after, slopeAfter, t + h);
        ASSERT_LT((d1 - (after - before) / (2 * h)).length(), 1e-6 * (1 + d1.length())) << t;
        if (curve.degree() < 2) continue;
        ASSERT_LT((d2 - (slopeAfter - slopeBefore) / (2 * h)).length(), 1e-6 * (1 + d2.length()))
            << t;
      }
      curve.disableEvaluation(features);
    }
  }
}

TEST(CurvePoints, AHalfCircleInOnePieceHasDerivativesAtItsEnds) {
  // The middle control point has the weight 0, so it lies at infinity.
  Array<Vec3<double>> const points = {{1, 0, 1}, {0, 1, 0}, {-1, 0, 1}};
  Curve2D const curve(2, points, {0, 1}, {3, 3});
  for (int features : {0, Curve2D::EVAL_BEZIER}) {
    curve.enableEvaluation(features);
    Vec2<double> point, d1, d2;
    curve.evalD2(point, d1, d2, 0);
    EXPECT_EQ(point, Vec2<double>(1, 0));
    // The weighted points start with the derivative 2 * ((0, 1, 0) - (1, 0, 1)) = (-2, 2, -2). The
    // quotient rule gives (-2, 2) - (-2) * (1, 0) = (0, 2).
    EXPECT_TRUE(d1.isEqual({0, 2}, 1e-14)) << d1.x << ' ' << d1.y;
    EXPECT_NEAR(curve.arcLength(1e-6), std::numbers::pi, 1e-5);
  }
}

TEST(CurvePoints, PeriodicCurvesWrapEveryParameter) {
  Curve2D circle = Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 1);
  for (int features : {0, Curve2D::EVAL_BEZIER}) {
    circle.enableEvaluation(features);
    Vec2<double> expected, point;
    circle.eval(expected, 0.25);
    for (double t : {1.25, -0.75, -3.75, 1000.25}) {
      circle.eval(point, t);
      EXPECT_TRUE(point.isEqual(expected, 1e-12)) << t;
    }
    // Doubles near 1e300 lie much further apart than the period, so only a position somewhere on
    // the circle can be expected. For infinite parameters and NaN, the call just has to return.
    for (double t : {1e300, -1e300}) {
      circle.eval(point, t);
      EXPECT_NEAR(point.length(), 1, 1e-12) << t;
    }
    for (double t : {INFINITE, -INFINITE, INFINITE - INFINITE}) circle.eval(point, t);
  }
}

TEST(CurvePoints, APieceOfACircleDoesNotWrapAtItsEnd) {
  Curve2D piece = Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 1);
  piece.trimRange(0.1, 0.6);
  Vec2<double> end, beyond;
  piece.eval(end, 0.6);
  // If the piece still wrapped, this parameter would land at its start, about half a turn away.
  piece.eval(beyond, std::nextafter(0.6, 1));
  EXPECT_TRUE(end.isEqual(beyond, 1e-12));
}

TEST(KnotIntervals, AreFoundInShortAndLongKnotVectors) {
  Array<double> knots;
  for (int n = 2; n < 200; n += 7) {
    while (int(knots.size()) < n) knots.push_back(double(knots.size()));
    for (double t = -1; t < n + 1; t += 0.5) {
      // On a knot the two searches differ: t = 3 gives interval 3 here, but interval 2 from
      // findIntervalBefore. Parameters outside the knots get the first or the last interval.
      unsigned const expected = std::clamp(int(std::floor(t)), 0, n - 2);
      ASSERT_EQ(findInterval(t, knots), expected) << t;
      ASSERT_EQ(findIntervalBefore(t, knots), unsigned(std::clamp(int(std::ceil(t)) - 1, 0, n - 2)))
          << t;
    }
    ASSERT_LT(findInterval(INFINITE - INFINITE, knots), unsigned(n - 1));
  }

  // Six single knots at degree 2 leave three control points and a domain of one interval, from 2
  // to 3. The searches below also accept parameters outside it.
  Curve2D const curve = makeCurve<Curve2D>(2, {0, 1, 2, 3, 4, 5}, {1, 1, 1, 1, 1, 1});
  EXPECT_EQ(curve.firstValidKnot(), 2);
  EXPECT_EQ(curve.lastValidKnot(), 3);
  double const half = curve.nurbsEpsilon() / 2;
  EXPECT_EQ(curve.findInterval2(2 - half, curve.knots()), 2u);
  EXPECT_EQ(curve.findInterval2(1.5, curve.knots()), 1u);
  EXPECT_EQ(curve.findInterval2(5, curve.knots()), 4u);
  EXPECT_EQ(curve.findKnotIdx(3 + half, 2 * half), 3u);
  EXPECT_EQ(curve.findKnotIdx(3.5, 0.1), 0xFFFFFFFFu);
}

TEST(Tangents, JumpAtCornersOnly) {
  Curve2D curve = Curve2D::createPolyLine({{0, 0}, {1, 0}, {1, 1}, {1, 3}}, 0, 3);
  for (int features : {0, Curve2D::EVAL_NURBS, Curve2D::EVAL_BEZIER}) {
    curve.enableEvaluation(features);
    Vec2<double> left, right;
    curve.knotTangents(left, right, 1);
    EXPECT_TRUE(left.isEqual({1, 0}, 1e-15) && right.isEqual({0, 1}, 1e-15));
    curve.knotTangents(left, right, 0);
    EXPECT_EQ(left, Vec2<double>());
    curve.knotTangents(left, right, 3);
    EXPECT_EQ(right, Vec2<double>());
    // At t = 2 the derivative changes its length but not its direction, so this isn't a corner.
    EXPECT_EQ(curve.g1Discontinuities(), Array<double>{1});
    curve.disableEvaluation(features);
  }
  curve.setNurbsG1MaxAngle(95);
  EXPECT_TRUE(curve.g1Discontinuities().empty());
  curve.setNurbsG1MaxAngle(1);
  curve.setPoint(3, {5, 1}, 1);
  EXPECT_EQ(curve.g1Discontinuities(), (Array<double>{1, 2}));

  Curve2D const circle = Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 1);
  Vec2<double> left, right;
  circle.knotTangents(left, right, 0);
  EXPECT_TRUE(left.isEqual(right, 1e-12));
  EXPECT_TRUE(circle.g1Discontinuities().empty());
}

TEST(SampleCounts, GrowWithTheCurvatureAndAreAlwaysPositive) {
  Curve2D const arch(2, {{0, 0}, {1, 2}, {2, 0}}, {}, {0, 1}, {3, 3});
  // The second derivative is (0, -8), so chords over ten equal parts deviate by 8 / (8 * 10 * 10)
  // = 0.01, which is within the tolerance.
  EXPECT_EQ(arch.numSamplesForInterval(0, 0.02), 10);
  Curve2D const line = Curve2D::createLine({0, 0}, {3, 0}, 0, 1);
  EXPECT_EQ(line.numSamplesForInterval(0, 1e-9), 1);
  // Unlike the count above, this one also divides a straight line.
  EXPECT_EQ(line.surfaceCurveNumSamplesForInterval(0, 0.0075), 10);
  for (double tolerance : {0.0, -1.0, 1e-300, INFINITE, INFINITE - INFINITE}) {
    EXPECT_GE(arch.numSamplesForInterval(0, tolerance), 1);
  }
  EXPECT_EQ(arch.numSamplesForInterval(7, 1e-3), 1);
}

TEST(Binomials, AreTheSameForAllThreads) {
  BinomialFactors<double> binomials;
  std::vector<double const*> rows(8);
  std::vector<std::thread> threads;
  // Each thread writes its own element of rows, which is never resized, so the captured references
  // stay valid. Equal pointers show that the row was shared and not built once per thread.
  for (auto& row : rows) threads.emplace_back([&] { row = binomials.row(200); });
  for (auto& thread : threads) thread.join();
  for (auto row : rows) EXPECT_EQ(row, rows[0]);
  EXPECT_EQ(binomials.row(0)[0], 1);
  EXPECT_EQ(binomials.row(4)[2], 6);
  EXPECT_TRUE(std::isfinite(binomials.row(BinomialFactors<double>::MAX_ROW)[514]));
}

}  // namespace
}  // namespace pxg::geometry
