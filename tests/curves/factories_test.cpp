/*
 * Checks the functions that create curves from conics and from lists of points. Arcs are measured
 * in the coordinates of their own axes, for position, plane and direction, over many sizes and
 * sweeps. Curves from points are evaluated at the parameters where they must meet their input, and
 * input that can't form a curve must give an empty one.
 */
#include <numbers>

#include "tests/curves/same_shape.h"

namespace pxg::geometry {
namespace {

constexpr double DEGREES = std::numbers::pi / 180;

TEST(Conics, ArcsLieOnTheirEllipseAtEverySize) {
  struct {
    double sweep;
    // The expected numbers fit one, two or four quadratic segments, as s segments that share their
    // joints have 2 * s + 1 points. The sweeps lie closely on both sides of the changes, such as
    // 119 and 121 degrees. The sign of the sweep doesn't matter.
    int points;
  } const arcs[] = {{5, 2},   {6, 3},      {90, 3},   {119, 3}, {121, 5}, {179.999, 5},
                    {180, 5}, {180.01, 5}, {269, 5},  {271, 9}, {359, 9}, {359.98, 9},
                    {360, 9}, {-90, 3},    {-200, 5}, {-359, 9}};
  Vec3<double> const centre(300, -20, 7);
  // Both axes have length 1 and are perpendicular (2 + 2 - 4 = 0), so dot products give the
  // coordinates u and v directly.
  Vec3<double> const x = Vec3<double>(1, 2, 2) / 3.0, y = Vec3<double>(2, 1, -2) / 3.0;
  for (double radius : {1e-3, 0.01, 1.0, 1e3, 1e6}) {
    for (double ratio : {1.0, 0.3}) {
      for (auto const& arc : arcs) {
        double const a0 = 0.7, a1 = a0 + arc.sweep * DEGREES;
        Curve3D const curve =
            Curve3D::createArc(centre, radius * x, radius * ratio * y, a0, a1, 2, 4);
        SCOPED_TRACE(testing::Message() << arc.sweep << " degrees, radius " << radius);
        EXPECT_TRUE(ratio != 1 || curve.numPoints() == arc.points);
        double previous = 0;
        for (int i = 0; i <= 50; ++i) {
          Vec3<double> p;
          curve.eval(p, 2 + i * 0.04);
          p -= centre;
          double const u = p.dot(x) / radius, v = p.dot(y) / (radius * ratio);
          // The rounding error of coordinates near 300 doesn't shrink with the arc, so relative to
          // a small radius it grows. The middle of a 5 degree chord lies 1 - cos(2.5 degrees) =
          // 0.00095 inside the circle, just within the 1e-3 allowed below.
          double const rounding = 1e-7 + 1e-12 / radius;
          // A short arc is replaced by a straight line, so it is less accurate.
          ASSERT_NEAR(std::hypot(u, v), 1, arc.points == 2 ? 1e-3 : rounding);
          ASSERT_NEAR(p.dot(x.cross(y)) / radius, 0, rounding);
          // This is the fraction of the sweep reached so far. atan2 can be off by a full turn,
          // which the next lines undo. For 180 degrees, the end first gives -1, a turn is 2, and
          // -1 + 2 = 1. The 1e-6 keeps a start slightly below 0 from jumping ahead by a turn.
          double swept = (std::atan2(v, u) - a0) / (arc.sweep * DEGREES);
          double const fullCircle = 360 / std::abs(arc.sweep);
          swept -= fullCircle * std::floor((swept + 1e-6) / fullCircle);
          // A full circle ends where it starts, so its end would count as 0.
          if (i == 50 && std::abs(arc.sweep) == 360) swept += 1;
          ASSERT_GE(swept, previous - 1e-6);
          previous = swept;
        }
        ASSERT_NEAR(previous, 1, 1e-6);
      }
    }
  }
}

TEST(Conics, CirclesAndEllipsesAreClosedAndPeriodic) {
  Vec2<double> const centre(3, 4), x(2, 0), y(0, 2);
  Curve2D const shapes[] = {Curve2D::createCircle(centre, x, y, 1, 4),
                            Curve2D::createEllipse(centre, x, y, 1, 4)};
  for (Curve2D const& curve : shapes) {
    EXPECT_TRUE(curve.isClosed() && curve.isPeriodic());
    EXPECT_EQ(curve.period(), 3);
    Vec2<double> p;
    for (double t = 1; t < 4; t += 0.05) {
      curve.eval(p, t);
      ASSERT_NEAR((p - centre).length(), 2, 1e-14);
    }
  }
  Vec2<double> p;
  shapes[0].eval(p, 2);
  // t = 2 is a third of the way from 1 to 4, so the angle is 120 degrees. For the ellipse, 1.75 is
  // a quarter of the way, which is the tip of y.
  EXPECT_LT((p - centre - Vec2<double>(-1, std::sqrt(3))).length(), 1e-14);
  shapes[1].eval(p, 1.75);
  EXPECT_LT((p - centre - y).length(), 1e-14);
  EXPECT_TRUE(Curve2D::createCircle(centre, x, y, 4, 1).isEmpty());
}

TEST(PointCurves, PassThroughTheirPoints) {
  Array<Vec2<double>> const points = {{0, 0}, {1, 3}, {2, -1}, {5, 0}, {6, 1}, {7, 7}, {9, 2}};
  auto const expectThrough = [&](Curve2D const& curve, double t, Vec2<double> const& expected) {
    Vec2<double> p;
    curve.eval(p, t);
    EXPECT_LT((p - expected).length(), 1e-12) << t;
  };
  Curve2D const line = Curve2D::createPolyLine(points, 1, 7);
  for (int i = 0; i < 7; ++i) expectThrough(line, 1 + i, points[i]);

  Curve2D const bezier = Curve2D::createBezierSpline(3, points, 0, 1);
  EXPECT_TRUE(bezier.isBezierSpline());
  // Two cubic segments share the middle one of the seven points, so the curve meets only every
  // third point.
  for (int i : {0, 3, 6}) expectThrough(bezier, i / 6.0, points[i]);

  Curve2D const uniform = Curve2D::createUniformCurve(3, points, 0, 8);
  EXPECT_EQ(uniform.numKnots(), 5);
  expectThrough(uniform, 8, points[6]);

  Curve2D const single = Curve2D::createBezierCurve(points, 0, 1);
  EXPECT_EQ(single.degree(), 6);
  expectThrough(single, 1, points[6]);

  Array<Vec2<double>> const tangents(7, {0, 2});
  for (bool hasLengths : {false, true}) {
    Array<Vec2<double>> const lengths(hasLengths ? 7 : 0, {0.5, 1});
    Curve2D const smooth = Curve2D::createInterpolant(1, 0, 6, points, tangents, lengths);
    for (int i = 0; i < 7; ++i) {
      Vec2<double> p, d;
      smooth.evalD1(p, d, i);
      EXPECT_LT((p - points[i]).length(), 1e-12);
      // The derivative is three times the vector to the next control point. Its length is the
      // second of the handle lengths.
      EXPECT_NEAR(d.x, 0, 1e-12);
      // Without lengths the tangent (0, 2) is used as it is: 3 * 2 = 6. With them only its
      // direction counts: 3 * 1 = 3. No segment follows the last point, so the first length
      // applies there: 3 * 0.5 = 1.5.
      EXPECT_NEAR(d.y, !hasLengths ? 6 : i == 6 ? 1.5 : 3, 1e-12);
    }
  }
}

TEST(PointCurves, RefuseWhatMakesNoCurve) {
  Array<Vec2<double>> const none, one(1), two(2), eight(8);
  EXPECT_TRUE(Curve2D::createPolyLine(one, 0, 1).isEmpty());
  EXPECT_TRUE(Curve2D::createBezierCurve(none, 0, 1).isEmpty());
  EXPECT_EQ(Curve2D::createBezierCurve(one, 0, 1).numPoints(), 1);
  // Cubic segments that share their ends need 3 * s + 1 points, so 8 don't fit.
  EXPECT_TRUE(Curve2D::createBezierSpline(3, eight, 0, 1).isEmpty());
  EXPECT_TRUE(Curve2D::createBezierSpline(0, eight, 0, 1).isEmpty());
  EXPECT_TRUE(Curve2D::createUniformCurve(3, two, 0, 1).isEmpty());
  EXPECT_TRUE(Curve2D::createInterpolant(0, two, two, none).isEmpty());
  EXPECT_TRUE(Curve2D::createInterpolant(1, two, one, none).isEmpty());
  EXPECT_TRUE(Curve2D::createInterpolant(1, two, two, one).isEmpty());
}

}  // namespace
}  // namespace pxg::geometry
