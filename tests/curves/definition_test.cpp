#include <limits>

#include "tests/curves/same_shape.h"

namespace pxg::geometry {
namespace {

constexpr double EPSILON = ParametricBase::m_doubleEpsilon;
constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();

Curve2D cubicSegment(Array<double> const& weights = {}) {
  return Curve2D(3, {{0, 0}, {1, 2}, {3, 2}, {4, 0}}, weights, {0, 2}, {4, 4});
}

TEST(CurveDefinition, KeepsWeightsOnlyWhenOneDiffersFromOne) {
  EXPECT_FALSE(cubicSegment().isRational());
  EXPECT_FALSE(cubicSegment({1, 1 + EPSILON, 1, 1}).isRational());
  Curve2D const curve = cubicSegment({1, 1, 2, 1});
  ASSERT_TRUE(curve.isRational());
  EXPECT_EQ(curve.point(2), Vec2<double>(3, 2));
  EXPECT_EQ(curve.homogeneousPoint(2), Vec3<double>(6, 4, 2));

  Array<Vec3<double>> const homogeneous = {{0, 0, 1}, {1, 2, 1}, {6, 4, 2}, {4, 0, 1}};
  EXPECT_TRUE(curve.isEqual(Curve2D(3, homogeneous, {0, 2}, {4, 4}), 0));
}

TEST(CurveDefinition, MovesCoincidingKnotsApart) {
  Array<Vec2<double>> const points = {{0, 0}, {1, 0}, {2, 0}};
  Curve2D const curve(1, points, {}, {0, 0, 1}, {2, 1, 2});
  EXPECT_EQ(curve.knot(1), 4 * EPSILON);
  EXPECT_EQ(curve.knot(2), 1 + 4 * EPSILON);
  EXPECT_EQ(Curve2D(1, points, {}, {0, 0, 0}, {2, 1, 2}).knot(2), 8 * EPSILON);
}

TEST(CurveDefinition, IsRefusedWholeWhenMalformed) {
  struct Case {
    char const* fault;
    int degree;
    std::vector<double> knots;
    std::vector<int> multiplicities;
    double weight = 1;
  };
  int const most = std::numeric_limits<int>::max();
  Case const cases[] = {
      {"negative degree", -1, {0, 1}, {1, 1}},
      {"degree without finite binomials", 1030, {0, 1}, {1031, 1031}},
      {"one knot", 1, {0}, {4}},
      {"no copy of a knot", 1, {0, 1, 2}, {2, 0, 2}},
      {"too few points", 3, {0, 1}, {3, 4}},
      {"a sum beyond all bounds", 1, {0, 1, 2}, {most, most, 4}},
      {"no domain", 2, {0, 1, 2}, {1, 4, 1}},
      {"falling knots", 1, {0, 2, 1}, {2, 1, 2}},
      {"knots too large to be pushed apart", 1, {1e20, 1e20}, {2, 2}},
      {"a knot that is no number", 1, {0, NOT_A_NUMBER}, {2, 2}},
      {"a weight that is no number", 1, {0, 1}, {2, 2}, NOT_A_NUMBER},
  };
  // If the multiplicities are invalid, setCurve must not read any points. So three points are
  // enough.
  Vec2<double> const points[3];
  for (Case const& c : cases) {
    SCOPED_TRACE(c.fault);
    Curve2D curve = cubicSegment();
    curve.setPeriodic(true);
    curve.enableEvaluation(Curve2D::EVAL_BEZIER);
    double const weights[] = {c.weight, 1, 1};
    curve.setCurve(c.degree, points, weights, int(c.knots.size()), c.knots.data(),
                   c.multiplicities.data());
    EXPECT_TRUE(curve.isEmpty());
    EXPECT_EQ(curve.numKnots(), 0);
    EXPECT_FALSE(curve.isPeriodic());
    Vec2<double> point(1, 1);
    curve.eval(point, 0.5);
    EXPECT_EQ(point, Vec2<double>());
  }
  EXPECT_TRUE(Curve2D(1, {{0, 0}}, {}, {0, 1}, {2, 2}).isEmpty());
  EXPECT_TRUE(Curve2D(1, {{0, 0}, {1, 0}}, {1}, {0, 1}, {2, 2}).isEmpty());
  EXPECT_TRUE(Curve2D(1, {{0, 0}, {1, 0}}, {}, {0, 1, 2}, {2, 2}).isEmpty());
}

TEST(CurveDefinition, FeaturesFollowEveryChange) {
  Curve2D plain = cubicSegment({1, 2, 2, 1}), fast = plain;
  fast.enableEvaluation(Curve2D::EVAL_BEZIER | Curve2D::EVAL_NUM_SAMPLES_ESTIMATION);
  std::function<void(Curve2D&)> const changes[] = {
      [](Curve2D& c) {
        c.setPoint(1, {1, 5}, 3);
      },
      [](Curve2D& c) { c.setKnot(1, 4); },
      [](Curve2D& c) {
        c.translate({1, 1});
      },
      [](Curve2D& c) {
        for (int i = 0; i < 4; ++i) c.setPoint(i, c.point(i), 3);
        EXPECT_TRUE(c.makeNonRational());
        EXPECT_FALSE(c.isRational());
      },
      [](Curve2D& c) { c.makeRational(); },
      [](Curve2D& c) { c.compactMemory(); },
      [](Curve2D& c) {
        c.beginEdit();
        c.setPoint(0, {7, 7}, 2);
        c.setPoint(0, {8, 7}, 1);
        EXPECT_TRUE(c.isRational());
        c.endEdit();
        EXPECT_FALSE(c.isRational());
      },
      [](Curve2D& c) {
        c = makeCurve<Curve2D>(2, {0, 1, 2}, {3, 1, 3});
      },
  };
  for (auto const& change : changes) {
    change(plain);
    int const features = int(fast.isBezierEvalEnabled());
    change(fast);
    EXPECT_EQ(features, 1);
    expectSameShape(plain, fast);
    EXPECT_EQ(plain.numSamplesForInterval(0, 1e-4), fast.numSamplesForInterval(0, 1e-4));
    EXPECT_EQ(plain.boundingBox(), fast.boundingBox());
  }
}

TEST(CurveDefinition, EnablingFeaturesReturnsOnlyThoseThatWereOff) {
  Curve2D curve = cubicSegment();
  EXPECT_EQ(curve.enableEvaluation(Curve2D::EVAL_NURBS), 1);
  int const mine = curve.enableEvaluation(Curve2D::EVAL_NURBS | Curve2D::EVAL_BEZIER);
  EXPECT_EQ(mine, Curve2D::EVAL_BEZIER);
  Curve2D const copy = curve;
  EXPECT_TRUE(copy.isNurbsEvalEnabled() && copy.isBezierEvalEnabled());
  curve.disableEvaluation(mine);
  EXPECT_TRUE(curve.isNurbsEvalEnabled() && !curve.isBezierEvalEnabled());
  Curve2D bare;
  bare.copyWithoutStuff(curve);
  EXPECT_FALSE(bare.isNurbsEvalEnabled());
}

TEST(CurveDefinition, BezierSplinesClosedAndEqualCurvesAreRecognised) {
  EXPECT_TRUE(cubicSegment().isBezierSpline());
  EXPECT_TRUE(makeCurve<Curve2D>(2, {0, 1, 2}, {3, 2, 3}).isBezierSpline());
  EXPECT_FALSE(makeCurve<Curve2D>(2, {0, 1, 2}, {3, 1, 3}).isBezierSpline());
  EXPECT_FALSE(makeCurve<Curve2D>(2, {0, 1, 2}, {3, 3, 3}).isBezierSpline());

  Array<Vec2<double>> const ends = {{0, 0}, {1, 1}, {0.5, 0}};
  Curve2D curve(2, ends, {}, {0, 1}, {3, 3});
  EXPECT_TRUE(curve.checkAndSetClosed(0.5));
  EXPECT_FALSE(curve.checkAndSetClosed(0.49));
  EXPECT_FALSE(curve.isClosed());

  EXPECT_TRUE(curve.isEqual(curve, 0));
  Curve2D moved = curve;
  moved.translate({0.1, 0});
  EXPECT_TRUE(curve.isEqual(moved, 0.11));
  EXPECT_TRUE(curve.isNotEqual(moved, 0.09));
}

}  // namespace
}  // namespace pxg::geometry
