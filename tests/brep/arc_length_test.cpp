/*
 * Checks the conversion between parameters and fractions of arc length, on surfaces and on the
 * curves that trim them. Each test shapes the surface, fills its lists of sample parameters and
 * only then creates a getter, which measures the lengths between the samples. A surface getter
 * keeps what it has measured, so later changes to the samples don't reach it. With too few
 * samples, the getters use fractions of the parameter range and report the length -1.
 */
#include <gtest/gtest.h>

#include <memory>

#include "shapekernel/brep/arc_length_getters.h"
#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

struct ArcLengths : testing::Test {
  Face face;
  // Refers into `face`, which must be declared first because members are initialized in the order
  // of their declaration.
  Face::Surface& surface = *face.surface();

  /// Makes the surface a trapezium whose lower edge has the length 4 and whose upper edge has the
  /// length 4 * top. In each row, the upper half of the range of u covers only a tenth of the
  /// length.
  void makeTrapezium(double top) {
    Array<Vec3<double>> const points{{0, 0, 0}, {3.6, 0, 0},       {4, 0, 0},
                                     {0, 3, 0}, {3.6 * top, 3, 0}, {4 * top, 3, 0}};
    // The knots put the middle points at u = 1. The range 0 to 1 thus covers 3.6 of 4, a fraction
    // of 0.9, and 1 to 2 covers the rest.
    surface.setSurface(1, 1, points, {}, {0, 1, 2}, {2, 1, 2}, {0, 4}, {2, 2}, 0);
  }
  void sample() {
    surface.arcLengthSamplesU() = {0, 1, 2};
    surface.arcLengthSamplesV() = {0, 1, 4};
  }
};

TEST_F(ArcLengths, ParametersAreConvertedToFractionsOfTheLengthAndBack) {
  makeTrapezium(0.5);
  sample();
  auto original = std::make_unique<SurfaceArcLengthParamGetter>(&surface);
  Vec2<double> ab, uv;
  original->paramByArcLengthBC(uv, 0.9, 0.5);
  // The copy must work on its own: both the getter it was made from and the samples of the surface
  // are gone before it is used.
  SurfaceArcLengthParamGetter const getter(*original);
  original.reset();
  surface.clearSamples();

  double lengthU, lengthV;
  getter.maxArcLengths(lengthU, lengthV);
  // Each length is the larger one of two opposite sides: 4 against 2 for u, and hypot(2, 3) for
  // the slanted right side against 3 for v.
  EXPECT_DOUBLE_EQ(lengthU, 4);
  EXPECT_DOUBLE_EQ(lengthV, std::hypot(2, 3));
  for (double const v : {0.0, 0.5, 1.0, 3.0, 4.0}) {
    // For u = 0.5 the length is 1.8 of 4, or 0.45. For u = 1.5 it is 3.8 of 4, or 0.95. The upper
    // edge is scaled evenly, so the fractions hold for every v.
    for (auto const& [u, a] : {std::pair{0.0, 0.0}, {0.5, 0.45}, {1.0, 0.9}, {1.5, 0.95}}) {
      getter.arcLengthBCByParam(ab, u, v);
      EXPECT_NEAR(ab.x, a, 1e-12);
      EXPECT_NEAR(ab.y, v / 4, 1e-12);
      getter.paramByArcLengthBC(uv, a, v / 4);
      EXPECT_NEAR(uv.x, u, 1e-12);
      EXPECT_NEAR(uv.y, v, 1e-12);
    }
  }
  // Parameters outside the sampled range are clamped to its ends.
  getter.arcLengthBCByParam(ab, -7, 99);
  EXPECT_EQ(ab, Vec2<double>(0, 1));
}

TEST_F(ArcLengths, AreFoundForAnyNumberOfSamples) {
  makeTrapezium(1);
  constexpr int N = 1000000;
  for (int i = 0; i <= N; ++i) {
    surface.arcLengthSamplesU().push_back(2.0 * i / N);
    surface.arcLengthSamplesV().push_back(4.0 * i / N);
  }
  Vec2<double> uv;
  SurfaceArcLengthParamGetter(&surface).paramByArcLengthBC(uv, 0.45, 0.25);
  EXPECT_NEAR(uv.x, 0.5, 1e-9);
  EXPECT_NEAR(uv.y, 1, 1e-9);
}

TEST_F(ArcLengths, ACollapsedSideUsesTheLengthsOfTheOppositeSide) {
  // The upper edge shrinks to a point and has no fractions of its own. Those of the lower edge
  // apply even at v = 3, close to the collapsed side.
  makeTrapezium(0);
  sample();
  SurfaceArcLengthParamGetter const triangle(&surface);
  Vec2<double> uv;
  triangle.paramByArcLengthBC(uv, 0.45, 0.75);
  EXPECT_NEAR(uv.x, 0.5, 1e-12);
  EXPECT_NEAR(uv.y, 3, 1e-12);

  surface.copy(makeRectangle({}, {1, 0, 0}, {0, 1, 0}));
  // Equal samples give every side the length 0. Any fraction then leads to 0.5, the only sampled
  // parameter, and no division by the length may spoil the result.
  surface.arcLengthSamplesU() = surface.arcLengthSamplesV() = {0.5, 0.5};
  SurfaceArcLengthParamGetter const point(&surface);
  point.paramByArcLengthBC(uv, 0.3, 0.6);
  EXPECT_EQ(uv, Vec2<double>(0.5, 0.5));
  point.arcLengthBCByParam(uv, 0.5, 0.5);
  EXPECT_EQ(uv, Vec2<double>(0.5, 0.5));
}

TEST_F(ArcLengths, WithoutSamplesFractionsOfTheParameterRangeAreUsed) {
  makeTrapezium(1);
  sample();
  // A single sample spans no length. Although u still has three samples, both directions fall back
  // to the parameter range.
  surface.arcLengthSamplesV() = {1};
  SurfaceArcLengthParamGetter const getter(&surface);
  Vec2<double> ab, uv;
  getter.arcLengthBCByParam(ab, 3, 1);
  // 3 / 2 is 1.5 and 1 / 4 is 0.25. Without samples, values beyond the range are not clamped.
  EXPECT_EQ(ab, Vec2<double>(1.5, 0.25));
  getter.paramByArcLengthBC(uv, 1.5, 0.25);
  EXPECT_EQ(uv, Vec2<double>(3, 1));
  double lengthU, lengthV;
  getter.maxArcLengths(lengthU, lengthV);
  EXPECT_EQ(lengthU, -1);
  EXPECT_EQ(lengthV, -1);
}

TEST_F(ArcLengths, OfTrimSegmentsAreMeasuredOnTheSurface) {
  surface.copy(makeRectangle({}, {0, 0, 9}, {0, 9, 0}));
  Face::TrimLoopSegment& segment = *face.createTrimmingLoop()->createSegment();
  segment.copy(Face::DomainCurve::createBezierSpline(1, {{0, 0}, {1, 0}, {1, 3}}, 0, 2));
  SurfaceCurveArcLengthParamGetter const unsampled(&surface, &segment);
  EXPECT_EQ(unsampled.arcLength(), -1);
  EXPECT_EQ(unsampled.arcLengthBCByParam(3), 1.5);
  EXPECT_EQ(unsampled.paramByArcLengthBC(1.5), 3);

  segment.arcLengthSamples() = {0, 1, 2};
  SurfaceCurveArcLengthParamGetter const getter(&surface, &segment);
  // The curve runs 1 along u and 3 along v. At the parameter 1.5 it has covered 1 + 1.5 = 2.5 of
  // 4, which is 0.625.
  EXPECT_DOUBLE_EQ(getter.arcLength(), 4);
  EXPECT_DOUBLE_EQ(getter.arcLengthBCByParam(1.5), 0.625);
  EXPECT_DOUBLE_EQ(getter.paramByArcLengthBC(0.625), 1.5);
  EXPECT_DOUBLE_EQ(getter.paramByArcLengthBC(2), 2);
  EXPECT_DOUBLE_EQ(getter.arcLengthBCByParam(-1), 0);

  // Segments without a curve have no length.
  segment.clear();
  SurfaceCurveArcLengthParamGetter const empty(&surface, &segment);
  EXPECT_EQ(empty.arcLength(), -1);
  EXPECT_EQ(empty.paramByArcLengthBC(0.5), 0);
}

}  // namespace
}  // namespace pxg::geometry
