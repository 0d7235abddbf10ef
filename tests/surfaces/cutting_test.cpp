#include <limits>
#include <random>

#include "same_shape.h"

using namespace pxg::geometry;

namespace {

using Surface = NURBSSurface;
using Vec = Vec3<double>;

constexpr double PI = std::numbers::pi;

Surface makeTorus() { return Surface::createTorus({}, {5, 0, 0}, {0, 1, 0}, {0, 0, 2}, 0); }

}  // namespace

TEST(SurfaceCuts, QuartersKeepTheShapeAndShareTheirBorders) {
  for (Surface const& whole : variedSheets()) {
    whole.enableEvaluation(Surface::EVAL_BEZIER);
    Vec2<double> const u = whole.domainRangeU(), v = whole.domainRangeV();
    double const atU = 0.3 * u.x + 0.7 * u.y, atV = 0.6 * v.x + 0.4 * v.y;
    Surface parts[4];
    whole.split(parts[0], parts[1], parts[2], parts[3], atU, atV);
    for (int i : {0, 1, 2, 3}) {
      EXPECT_EQ(parts[i].domainRangeU(), i % 2 ? Vec2<double>(atU, u.y) : Vec2<double>(u.x, atU));
      EXPECT_EQ(parts[i].domainRangeV(), i / 2 ? Vec2<double>(atV, v.y) : Vec2<double>(v.x, atV));
      EXPECT_TRUE(parts[i].isBezierEvalEnabled());
      expectSameShape(whole, parts[i], 1e-12);
    }
    for (int j = 0; j < parts[0].numPointsV(); ++j) {
      EXPECT_EQ(parts[0].point(parts[0].numPointsU() - 1, j), parts[1].point(0, j));
    }
  }
}

TEST(SurfaceCuts, EndsAreMetWithinTheTolerance) {
  Surface const sheet = variedSheets()[0];
  struct {
    double t;
    Surface::TrimSide side;
    Vec2<double> left;  // the domain after the cut; zeros if nothing remains
  } const cuts[] = {
      {-1 + 1e-8, Surface::UMin, {-1, 4}},    {4 - 1e-8, Surface::UMin, {}},
      {4 - 1e-8, Surface::UMax, {-1, 4}},     {-2, Surface::UMax, {}},
      {0.5 + 1e-8, Surface::UMax, {-1, 0.5}}, {std::nan(""), Surface::UMin, {-1, 4}},
  };
  for (auto const& cut : cuts) {
    Surface part = sheet;
    part.trimSide(cut.t, cut.side);
    EXPECT_EQ(part.domainRangeU(), cut.left);
    EXPECT_EQ(part.isEmpty(), cut.left == Vec2<double>());
    part.trimSide(0.5, Surface::VMin);
    part.trimRange(0, 1, 0, 1);
    part.fixTrimming(Surface::UMin);
    part.swapDirection();
    part.increaseDegree(1, 1);
    part.reparametrize(0, 1, 0, 1);
    EXPECT_EQ(part.isEmpty(), cut.left == Vec2<double>());
  }
  Surface part = sheet;
  part.trimRangeU(2, 2);
  EXPECT_TRUE(part.isEmpty());

  // Even with an invalid tolerance, a cut must not extend the domain.
  for (double epsilon : {-1.0, std::nan("")}) {
    part = sheet;
    part.setNurbsEpsilon(epsilon);
    part.trimU(-1.5, Surface::UMin);
    EXPECT_EQ(part.domainRangeU(), sheet.domainRangeU());
    part.trimU(-1.5, Surface::UMax);
    EXPECT_TRUE(part.isEmpty());
  }
}

TEST(SurfaceCuts, WeightsAreDroppedWhereThePartDoesNotNeedThem) {
  Surface surface = makeSheet(2, {{0, 1, 2}, {3, 2, 3}}, 1, {{0, 1}, {2, 2}}, false);
  surface.setPoint(4, 1, {9, 9, 9}, 2);
  EXPECT_TRUE(surface.isRational());
  surface.trimU(1, Surface::UMax);
  EXPECT_FALSE(surface.isRational());
}

TEST(SurfaceCuts, RangesCrossTheSeamsOfATorus) {
  Surface const torus = makeTorus();
  struct {
    Vec2<double> u, v, newU, newV;
  } const cases[] = {
      {{1, 2}, {-1, 1}, {1, 2}, {-1, 1}},
      {{1 + 2 * PI, 2 + 2 * PI}, {-1 - 4 * PI, 1 - 4 * PI}, {1, 2}, {-1, 1}},
      {{5, 7}, {-1, 1}, {5 - 2 * PI, 7 - 2 * PI}, {-1, 1}},
      {{-1, 2}, {3, 4}, {-1, 2}, {3 - 2 * PI, 4 - 2 * PI}},
      {{0, 7}, {3, 4 + 2 * PI}, {0, 2 * PI}, {-PI, PI}},
  };
  for (auto const& c : cases) {
    Surface part = torus;
    part.trimRange(c.u, c.v);
    expectSameShape(torus, part, 1e-12);
    EXPECT_TRUE(part.domainRangeU().isEqual(c.newU, 1e-12));
    EXPECT_TRUE(part.domainRangeV().isEqual(c.newV, 1e-12));
  }
}

TEST(SurfaceCuts, ARangeOfAFullPeriodIsTheWholeSurfaceWhereverItStarts) {
  Surface ball = makeBall(1);
  ball.reparametrizeU(0, 2 * PI);
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    double const start = double(random()) * 1e-8;
    ball.trimRangeU(start, start + 2 * PI);
    ASSERT_EQ(ball.domainRangeU(), Vec2<double>(0, 2 * PI));
  }
}

TEST(SurfaceCuts, ARangeAcrossTheSeamKeepsTheShape) {
  Surface ball = makeBall(1);
  // Gives the surface irregular knots along v. Otherwise control points in the wrong order wouldn't
  // be noticed.
  ball.increaseDegreeV(1);
  ball.insertKnotV(0.7, 1);
  auto const transform = Surface::createEvalTransform();
  transform->matrix().setTranslation({1, 2, 3});
  ball.setEvalTransform(transform);
  ball.setNurbsPointEpsilon(1e-3);
  ball.enableEvaluation(Surface::EVAL_BEZIER);
  Surface part = ball;
  part.trimRangeU(3.5, 4.75);
  EXPECT_EQ(part.domainRangeU(), Vec2<double>(-0.5, 0.75));
  EXPECT_EQ(part.nurbsPointEpsilon(), 1e-3);
  EXPECT_TRUE(part.isBezierEvalEnabled());
  EXPECT_FALSE(part.isPeriodicU());
  expectSameShape(ball, part, 1e-12);

  // A part of the ball isn't closed any more, so a range can't extend across its ends, even if it
  // is still marked as periodic.
  part = ball;
  part.trimRangeU(1, 3);
  part.trimRangeU(2, 4.5);
  EXPECT_EQ(part.domainRangeU(), Vec2<double>(2, 3));
}

TEST(SurfaceCuts, TinyStripsAreRemovedAndTheSideStaysInPlace) {
  // A surface of degree 2 with two narrow strips at its first side along u.
  Knots const u{{0, 5e-5, 9e-5, 1}, {3, 1, 2, 3}}, v{{0, 1}, {3, 3}};
  Surface sheet = makeSheet(2, u, 2, v, false);
  for (int j = 0; j < 3; ++j) {
    for (int i = 1; i < 4; ++i) {
      sheet.setPoint(i, j, sheet.point(0, j) + Vec(1e-5 * i, 0, 0), 1);
    }
  }
  Surface fixed = sheet;
  fixed.fixTrimming(Surface::UMax);
  fixed.fixTrimming(Surface::VMin);
  fixed.fixTrimming(4);
  EXPECT_TRUE(fixed.isEqual(sheet, 0));
  fixed.fixTrimming(Surface::UMin);
  EXPECT_EQ(fixed.numKnotsU(), 2);
  EXPECT_EQ(fixed.domainRangeU(), Vec2<double>(0, 1));
  for (int j = 0; j < 3; ++j) EXPECT_EQ(fixed.point(0, j), sheet.point(0, j));
  expectSameShape(sheet, fixed, 1e-3);

  // Checks the opposite side on the mirrored surface.
  Surface mirrored = sheet;
  mirrored.swapDirectionU();
  mirrored.fixTrimming(Surface::UMax);
  mirrored.swapDirectionU();
  EXPECT_TRUE(mirrored.isEqual(fixed, 1e-15));

  // If a strip is wide in a single row of control points, it stays.
  Surface kept = sheet;
  kept.setPoint(1, 2, {5, 5, 5}, 1);
  kept.fixTrimming(Surface::UMin);
  EXPECT_EQ(kept.numKnotsU(), 4);
}

TEST(SurfaceJoining, ReversalMirrorsTheParameters) {
  for (Surface const& surface : variedSheets()) {
    Surface reversed = surface;
    reversed.swapDirectionU();
    expectSameShape(surface, reversed, 1e-12, {-1, 1});
    reversed.swapDirectionV();
    expectSameShape(surface, reversed, 1e-12, {-1, -1});
    reversed.swapDirection();
    EXPECT_TRUE(reversed.isEqual(surface, 0));
  }
}

TEST(SurfaceJoining, TheHalvesOfASurfaceGiveItBack) {
  for (Surface const& whole : variedSheets()) {
    Surface first, second;
    double const u = whole.domainRangeU().x + 0.3, v = whole.domainRangeV().x + 0.3;
    whole.splitU(first, second, u);
    second.increaseDegree(1, 1);
    expectSameShape(whole, Surface::concatU(first, second, false));
    EXPECT_TRUE(Surface::concatU(second, first, false).isEmpty());
    whole.splitV(first, second, v);
    first.insertKnotU(u, 1);  // adds a knot along the joint that `second` doesn't have
    first.enableEvaluation(Surface::EVAL_BEZIER);
    Surface const joined = Surface::concatV(first, second, false);
    expectSameShape(whole, joined);
    EXPECT_TRUE(joined.isBezierEvalEnabled());
  }
}

TEST(SurfaceJoining, AFactorCommonToAllWeightsMakesNoDifference) {
  Surface const first = Surface::createPlane({}, {1, 0, 0}, {0, 1, 0}, 0, 1, 0, 1);
  Surface const second = Surface::createPlane({}, {1, 0, 0}, {0, 1, 0}, 1, 2, 0, 1);
  auto const doubled = [](Surface surface) {
    surface.beginEdit();
    for (int i : {0, 1}) {
      for (int j : {0, 1}) surface.setPoint(i, j, surface.point(i, j), 2);
    }
    surface.endEdit();
    return surface;
  };
  expectSameShape(first, Surface::concatU(doubled(first), second, false));
  expectSameShape(first, Surface::concatU(first, doubled(second), false));
}

TEST(SurfaceJoining, SidesMustMeetUnlessTheTestIsSkipped) {
  Surface const left = Surface::createPlane({}, {1, 0, 0}, {0, 1, 0}, 0, 1, 0, 1);
  Surface right = Surface::createPlane({}, {1, 0, 0}, {0, 1, 0}, 1, 2, 0, 1);
  right.setPoint(0, 1, {1, 1, 0.5}, 1);
  EXPECT_TRUE(Surface::concatU(left, right, false).isEmpty());
  Surface const joined = Surface::concatU(left, right, true);
  EXPECT_EQ(joined.point(1, 1), Vec(1, 1, 0));
  EXPECT_TRUE(Surface::concatU(left, Surface(), false).isEqual(left, 0));
  EXPECT_TRUE(Surface::concatU(Surface(), left, false).isEqual(left, 0));
  right.reparametrizeU(1.5, 2);
  EXPECT_TRUE(Surface::concatU(left, right, true).isEmpty());
}
