#include <functional>

#include "tests/curves/same_shape.h"

namespace pxg::geometry {
namespace {

template <typename Curve>
class CurveEditing : public testing::Test {};
using BothCurves = testing::Types<Curve2D, Curve3D>;
TYPED_TEST_SUITE(CurveEditing, BothCurves);

TYPED_TEST(CurveEditing, EveryEditKeepsTheShape) {
  using Curve = TypeParam;
  // Returns the parameter at a fraction of the domain. Only points inside the domain are compared,
  // because the shape outside it isn't kept.
  auto const inside = [](Curve const& c, double fraction) {
    Vec2<double> const domain = c.domainRange();
    return domain.x + fraction * (domain.y - domain.x);
  };
  std::pair<char const*, std::function<void(Curve&)>> const edits[] = {
      {"one knot", [&](Curve& c) { c.insertKnot(inside(c, 0.4), 1); }},
      {"more copies than fit",
       [](Curve& c) { c.insertKnot(c.knot((c.firstValidKnot() + c.lastValidKnot()) / 2), 9); }},
      {"copies of listed knots",
       [](Curve& c) {
         c.insertKnots({c.lastValidKnot() - 1, c.lastValidKnot(), c.firstValidKnot()}, {1, 2, 1});
       }},
      {"clamped", [](Curve& c) { c.makeEndPointInterpolation(); }},
      {"Bezier form", [](Curve& c) { c.makeBezierSpline(); }},
      {"higher degree", [](Curve& c) { c.increaseDegree(2); }},
      {"refined, then reduced",
       [&](Curve& c) {
         int const before = c.makeEndPointInterpolation().numPoints();
         c.insertKnot(inside(c, 0.4), 2);
         c.insertKnot(inside(c, 0.45), 1);
         c.minimizeKnots(1e-9);
         c.minimizeKnots(1e-9);
         EXPECT_LE(c.numPoints(), before);
       }},
  };
  std::vector<Curve> const curves = sampleCurves<Curve>();
  for (std::size_t i = 0; i < curves.size(); ++i) {
    for (auto const& [name, edit] : edits) {
      SCOPED_TRACE(std::string(name) + " of curve " + std::to_string(i));
      Curve edited = curves[i];
      edited.enableEvaluation(Curve::EVAL_BEZIER);
      edit(edited);
      EXPECT_TRUE(edited.isBezierEvalEnabled());
      expectSameShape(curves[i], edited);
      edited.disableEvaluation(Curve::EVAL_BEZIER);
      expectSameShape(curves[i], edited);
    }
  }
}

TYPED_TEST(CurveEditing, ReparametrizationMapsTheDomain) {
  using Curve = TypeParam;
  for (Curve const& curve : sampleCurves<Curve>()) {
    Curve mapped = curve;
    Vec2<double> const domain = curve.domainRange();
    double const scale = 10 / (domain.y - domain.x);
    mapped.reparametrize(2, 12);
    EXPECT_EQ(mapped.domainRange(), Vec2<double>(2, 12));
    expectSameShape(curve, mapped, -1e9, 1e9, scale, 2 - domain.x * scale);
    EXPECT_NEAR(mapped.period(), curve.isPeriodic() ? 10 : 0, 1e-12);

    mapped.reparametrize(5, 5);
    mapped.reparametrize(5, 4);
    EXPECT_EQ(mapped.domainRange(), Vec2<double>(2, 12));
  }
}

TEST(KnotInsertion, SnapsToAKnotWithinTheLibrarysTolerance) {
  Curve2D curve = makeCurve<Curve2D>(3, {0, 1, 2}, {4, 1, 4});
  EXPECT_EQ(curve.insertKnot(1 + 1e-8, 1), 1);
  EXPECT_EQ(curve.knotMultiplicity(1), 2);
  EXPECT_EQ(curve.insertKnot(0, 4), 0);
  EXPECT_EQ(curve.numPoints(), 6);

  // Inserting a knot must keep the knots in order, even if the tolerance of the curve is larger.
  curve.setNurbsEpsilon(1e-6);
  EXPECT_EQ(curve.insertKnot(1 - 5e-7, 7), 1 - 5e-7);
  ASSERT_EQ(curve.numKnots(), 4);
  EXPECT_LT(curve.knot(1), curve.knot(2));
  EXPECT_EQ(curve.knotMultiplicity(1), 3);

  // Knots outside the present ones are not inserted.
  curve.insertKnot(-1, 1);
  curve.insertKnot(3, 1);
  curve.insertKnot(std::nan(""), 1);
  EXPECT_EQ(curve.numPoints(), 9);
}

TEST(KnotInsertion, AtAnOpenEndRepeatsTheEndPoint) {
  Curve2D const curve = makeCurve<Curve2D>(2, {0, 1, 2, 3}, {2, 1, 2, 2});
  Curve2D edited = curve;
  edited.insertKnot(3, 3);
  edited.insertKnot(0, 3);
  ASSERT_EQ(edited.numPoints(), 6);
  EXPECT_EQ(edited.point(0), curve.point(0));
  EXPECT_EQ(edited.point(1), curve.point(0));
  EXPECT_EQ(edited.point(4), curve.point(3));
  EXPECT_EQ(edited.point(5), curve.point(3));
}

TEST(KnotRemoval, StopsAtTheCopyThatTheShapeNeeds) {
  Curve2D const curve = makeCurve<Curve2D>(3, {0, 1, 2}, {4, 1, 4});
  Curve2D edited = curve;
  edited.insertKnot(1, 2);
  edited.removeKnot(1, 0, 1);
  EXPECT_EQ(edited.knotMultiplicity(1), 3);
  edited.removeKnot(1, 9, 1e-9);
  EXPECT_TRUE(edited.isEqual(curve, 1e-12));
  EXPECT_EQ(edited.knotMultiplicity(1), 1);
  edited.removeKnot(1, 1, std::numeric_limits<double>::max());
  EXPECT_EQ(edited.numKnots(), 2);
}

TEST(KnotRemoval, KeepsTheFirstIntervalWhenControlPointsCoincide) {
  Array<Vec2<double>> const points = {{0, 0}, {0, 0}, {1, 2}, {3, 1}, {3, 1}};
  Curve2D const curve(2, points, {}, {0, 1, 2, 3}, {3, 1, 1, 3});
  Curve2D edited = curve;
  edited.minimizeKnots(1e-9);
  expectSameShape(curve, edited);

  // If the first knot is removed explicitly, the first interval is removed with it.
  edited.removeKnot(0, 1, 1e-9);
  EXPECT_EQ(edited.domainRange(), Vec2<double>(1, 3));

  // The only interval is kept, even if the end knot has more copies than it needs.
  Array<Vec2<double>> const few = {{0, 0}, {0, 0}, {1, 1}, {5, 5}};
  Curve2D segment(2, few, {}, {0, 1}, {3, 4});
  segment.removeKnot(0, 3, 1e-9);
  EXPECT_EQ(segment.domainRange(), Vec2<double>(0, 1));
}

TEST(KnotLimits, SurplusKnotCopiesAreRemovedWhereTheShapeAllowsIt) {
  // A cubic curve in which both inner knots have the multiplicity 5 and the end knots have 6. The
  // additional control points don't affect the shape.
  Curve2D const plain = makeCurve<Curve2D>(3, {0, 1, 2, 3}, {4, 3, 3, 4});
  Array<Vec2<double>> points = {{99, 99}, {98, 98}};
  for (int i = 0; i < plain.numPoints(); ++i) {
    points.push_back(plain.point(i));
    if (i == 3 || i == 6) points.insert(points.end(), {{77, 77}, plain.point(i)});
  }
  points.insert(points.end(), {{66, 66}, {55, 55}});
  Curve2D const crowded(3, points, {}, {0, 1, 2, 3}, {6, 5, 5, 6});
  ASSERT_FALSE(crowded.isEmpty());
  for (int form = 0; form < 2; ++form) {
    Curve2D edited = crowded;
    form == 0 ? edited.limitKnotMultiplicity(1e-9) : void(edited.makeBezierSpline());
    EXPECT_TRUE(edited.isBezierSpline());
    EXPECT_TRUE(edited.isEqual(plain, 1e-9));
  }
}

TEST(KnotLimits, ACurveInPiecesBecomesAUniformBezierSpline) {
  Curve2D curve = makeCurve<Curve2D>(3, {0, 5, 7}, {4, 4, 4});  // the curve is interrupted at t = 5
  curve.limitKnotMultiplicity(1e-6);
  EXPECT_TRUE(curve.isBezierSpline());
  EXPECT_EQ(curve.numPoints(), 10);
  EXPECT_EQ(curve.point(9), curve.point(7));
  for (int i = 0; i < 4; ++i) EXPECT_DOUBLE_EQ(curve.knot(i), i / 3.0);
}

TEST(DegreeElevation, RefusesWhatNoCurveCanHold) {
  Curve2D line = Curve2D::createLine({0, 0}, {2, 4}, 0, 1);
  line.increaseDegree(0);
  line.increaseDegree(5000);
  line.increaseDegree(std::numeric_limits<int>::max());
  EXPECT_EQ(line.degree(), 1);
  line.increaseDegree(1);
  EXPECT_EQ(line.point(1), Vec2<double>(1, 2));
}

TEST(DegreeElevation, KeepsTheShapeWhereKnotsLieCloseTogether) {
  Curve2D const curve = makeCurve<Curve2D>(5, {0, 1 - 1e-6, 1}, {6, 1, 6});
  for (int by : {1, 3}) {
    Curve2D elevated = curve;
    elevated.increaseDegree(by);
    expectSameShape(curve, elevated);
  }
}

TEST(WeightNormalization, KeepsTheShapeAndGivesEndsTheWeightOne) {
  // A circle of three Bezier segments. The weights of each are multiplied by c * r^i, which keeps
  // the shape.
  Curve2D curve = Curve2D::createCircle({0, 0}, {1, 0}, {0, 1}, 0, 3);
  double const factors[] = {2, 6, 18, 9, 4.5, 9, 18};
  for (int i = 0; i < 7; ++i) {
    curve.setPoint(i, curve.point(i), factors[i] * curve.pointWeight(i));
  }
  curve.enableEvaluation(Curve2D::EVAL_BEZIER);
  curve.normalizeWeights();
  for (int i = 0; i < 7; ++i) EXPECT_NEAR(curve.pointWeight(i), i % 2 ? 0.5 : 1, 1e-15);
  for (double t = 0; t < 3; t += 0.1) {
    Vec2<double> p;
    curve.eval(p, t);
    EXPECT_NEAR(p.length(), 1, 1e-14);
  }

  // A half circle in a single segment has a weight of 0. So it stays unchanged, together with the
  // end weight that it shares with the next segment.
  Array<Vec3<double>> const points = {{2, 0, 2}, {0, 2, 0}, {-2, 0, 2}, {-4, -4, 4}, {0, -3, 3}};
  Curve2D half(2, points, {0, 1, 2}, {3, 2, 3});
  half.normalizeWeights();
  double const expected[] = {2, 0, 2, 4 * std::sqrt(1 / 3.0), 1};
  for (int i = 0; i < 5; ++i) EXPECT_DOUBLE_EQ(half.pointWeight(i), expected[i]);
  EXPECT_NEAR(half.point(3).x, -1, 1e-15);
}

}  // namespace
}  // namespace pxg::geometry
