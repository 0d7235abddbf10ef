#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;

namespace {

using Vec = Vec3<double>;
using DomainCurve = NURBSSurface::DomainCurve;

/// Creates a flat surface with three knot intervals along u and one along v.
NURBSSurface makeStrip() {
  Array<Vec> points;
  for (int j : {0, 1}) {
    for (int i : {0, 1, 2, 4}) points.emplace_back(i, j, 0);
  }
  return {1, 1, points, {}, {0, 1, 2, 4}, {2, 1, 1, 2}, {0, 1}, {2, 2}, 0};
}

}  // namespace

TEST(SurfaceSampling, ChordsKeepWithinTheTolerance) {
  NURBSSurface const ball = makeBall(10);
  for (double tolerance : {0.5, 0.01}) {
    Array<double> u, v;
    ball.parametrizationU(u, tolerance);
    ball.parametrizationV(v, tolerance);
    EXPECT_EQ(int(u.size()), ball.numSamplesU(tolerance) + 1);
    EXPECT_TRUE(std::is_sorted(u.begin(), u.end()));
    EXPECT_EQ(u.back(), 4);
    for (std::size_t i = 1; i < u.size(); ++i) {
      Vec a, middle, b;
      ball.eval(a, u[i - 1], 1);
      ball.eval(middle, 0.5 * (u[i - 1] + u[i]), 1);
      ball.eval(b, u[i], 1);
      EXPECT_LE((middle - 0.5 * (a + b)).length(), tolerance);
    }
  }
}

TEST(SurfaceSampling, FlatIntervalsNeedTheLeastNumberOfSamples) {
  NURBSSurface const strip = makeStrip();
  EXPECT_EQ(strip.numSamplesForIntervalU(0, 0.1), 1);
  // A direction with a single interval gets at least 2 samples.
  EXPECT_EQ(strip.numSamplesForIntervalV(0, 0.1), 2);
  Vec2<int> counts;
  strip.numSamplesForPatch(counts, 1, 0, 0.1);
  EXPECT_EQ(counts, (Vec2<int>{1, 2}));
  strip.numSamplesForPatch(counts, 2, 0, 0.1);
  EXPECT_EQ(counts, (Vec2<int>{2, 2}));

  Array<double> parameters;
  strip.parametrizationU(parameters, 0.1);
  EXPECT_EQ(parameters, (Array<double>{0, 1, 2, 4}));
  strip.parametrizationU(parameters, 0.5, 3, 0.1, true);
  EXPECT_EQ(parameters, (Array<double>{0.5, 0.75, 1, 1.5, 2, 2.5, 3}));
  EXPECT_EQ(strip.numSamplesU(0.5, 3, 0.1), 1 + 1 + 2);
  EXPECT_GE(strip.numSamplesU(-INFINITY, 3, 0.1), 0);
  // The range is too short to be divided.
  strip.parametrizationU(parameters, 1 - 1e-9, 1, 0.1, true);
  EXPECT_EQ(parameters, (Array<double>{1 - 1e-9, 1}));
}

TEST(SurfaceSampling, DistancesTurnIntoParameters) {
  NURBSSurface strip = makeStrip();
  // The expected value is 0.5, divided by the number of steps of length 0.1 that cross a patch, and
  // multiplied by the length of the longer knot interval.
  EXPECT_DOUBLE_EQ(strip.domainEpsilon({{0.2, 0}, {0.8, 1}}, 0.1), 0.5 / 10);
  EXPECT_DOUBLE_EQ(strip.domainEpsilon({{2.5, 0}, {2.7, 1}}, 0.1), 2 * 0.5 / 10);
  EXPECT_EQ(strip.domainEpsilon(0.1), strip.domainEpsilon({{0, 0}, {4, 1}}, 0.1));
  EXPECT_EQ(strip.domainEpsilon(1e-30), strip.nurbsEpsilon());
  EXPECT_EQ(strip.textureSize({{0.5, 0}, {4, 0.5}}, 0.01), (Vec2<int>{350, 50}));
  strip.clear();
  EXPECT_EQ(strip.textureSize({{0, 0}, {1, 1}}, 0.01), (Vec2<int>{0, 0}));
}

TEST(SurfaceSampling, TheBoxHoldsTheSurfaceAndIsFoundInTimeForAnyTolerance) {
  for (double tolerance : {1.0, 1e-3, 1e-30, 0.0}) {
    NURBSSurface const ball = makeBall(1e7);
    BoundingBox<Vec> const& box = ball.boundingBox3D(tolerance);
    EXPECT_TRUE(box.min.isEqual({-1e7, -1e7, -1e7}, 1e-7));
    EXPECT_TRUE(box.max.isEqual({1e7, 1e7, 1e7}, 1e-7));
    EXPECT_FALSE(ball.isBezierEvalEnabled() || ball.isFixedParameterEvalEnabled());
  }
}

TEST(SurfaceSampling, TheBoxReachesTheLastColumnBetweenTheKnots) {
  // The side with the largest u is curved outwards, so its middle determines the box.
  NURBSSurface const patch(
      1, 2, Array<Vec>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {3, 1, 0}, {0, 2, 0}, {1, 2, 0}}, {},
      {0, 1}, {2, 2}, {0, 1}, {3, 3}, 0);
  EXPECT_NEAR(patch.boundingBox3D(0.001).max.x, 2, 0.01);
}

TEST(SurfaceSampling, CurvesAreCutWhereTheyCrossIsoValues) {
  NURBSSurface const plane = makePatch({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0});
  // The curve rises and falls, so it crosses v = 0.5 twice.
  DomainCurve const arch(2, Array<Vec2<double>>{{0, 0}, {0.5, 2}, {1, 0}}, {}, {0, 1}, {3, 3});
  Array<double> parameters;
  Array<Vec2<double>> uvs;
  plane.insertSurfaceParamsU(parameters, uvs, {0.75, 0.25, 0.25}, arch, 1e-6);
  ASSERT_EQ(parameters.size(), 4u);
  for (int i : {0, 1, 2, 3}) EXPECT_NEAR(parameters[i], (Array<double>{0, 0.25, 0.75, 1})[i], 1e-7);
  EXPECT_NEAR(uvs[1].x, 0.25, 1e-7);

  parameters.clear();
  plane.insertSurfaceParamsV(parameters, {0.5}, arch, 1e-6);
  ASSERT_EQ(parameters.size(), 3u);  // the two ends of the curve and the first of the two crossings
  EXPECT_NEAR(parameters[1], 0.5 - std::sqrt(0.125), 1e-6);
}

TEST(SurfaceSampling, TheParameterStepOfARegionIsTheShortestOfItsPatches) {
  Array<NURBSSurface> surfaces = variedSheets();
  surfaces.push_back(makeBall(3));
  surfaces.push_back(makeStrip());
  // A surface with many patches, one of which is collapsed to a point.
  Knots many{{0}, {4}};
  for (int i = 1; i < 38; ++i) many.values.push_back(many.values.back() + 1.5 + std::sin(i * i));
  many.multiplicities.resize(38, 1);
  many.multiplicities.back() = 4;
  surfaces.push_back(makeSheet(3, many, 3, many));
  for (int k = 0; k < 16; ++k) surfaces.back().setPoint(20 + k % 4, 9 + k / 4, {}, 1);
  for (NURBSSurface const& s : surfaces) {
    int const numU = s.numKnotIntervalsU(), numV = s.numKnotIntervalsV();
    for (int k = 0; k < 30; ++k) {
      int const i0 = k * 7 % numU, i1 = std::min(numU - 1, i0 + k / 2);
      int const j0 = k * 5 % numV, j1 = std::min(numV - 1, j0 + k / 3);
      for (double distance : {1.0, 0.013}) {
        double shortest = INFINITY;
        for (int i = i0; i <= i1; ++i) {
          for (int j = j0; j <= j1; ++j) {
            shortest = std::min(shortest, s.domainEpsilon(i, j, 0, 0, 0, 0, distance));
          }
        }
        auto const middle = [](double a, double b) { return (a + b) / 2; };
        BoundingBox<Vec2<double>> const box(
            {middle(s.knotU(i0), s.knotU(i0 + 1)), middle(s.knotV(j0), s.knotV(j0 + 1))},
            {middle(s.knotU(i1), s.knotU(i1 + 1)), middle(s.knotV(j1), s.knotV(j1 + 1))});
        EXPECT_EQ(s.domainEpsilon(box, distance), std::max(shortest, s.nurbsEpsilon()));
      }
    }
  }
}
