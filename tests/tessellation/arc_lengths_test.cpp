// Tests the arc-length samples of whole bodies, and how many samples a segment gets.

#include <gtest/gtest.h>

#include "shapekernel/brep/arc_length_getters.h"
#include "shapekernel/tessellation/segment_arc_lengths.h"
#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

using std::numbers::pi;

TEST(BodyTessellator, ArcLengthSamplesMeasureSurfacesAndSegments) {
  Body const body = makeCylinder(5, 10);
  ASSERT_TRUE(BodyTessellator::determineArcLengthParametrization(body, 0.5, nullptr));
  double u, v;
  SurfaceArcLengthParamGetter(body.face(0)->surface()).maxArcLengths(u, v);
  EXPECT_NEAR(u, 10 * pi, 0.02 * 10 * pi);
  EXPECT_NEAR(v, 10, 1e-6);

  Face::TrimLoopSegment const& rim = *body.face(1)->trimmingLoop(0)->segment(0);
  Array<double> const& samples = rim.arcLengthSamples();
  ASSERT_GE(samples.size(), 2u);
  double length = 0;
  Vec3<double> last;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    Vec2<double> uv;
    Vec3<double> point;
    rim.eval(uv, samples[i]);
    rim.surface()->eval(point, uv);
    if (i > 0) length += (point - last).length();
    last = point;
  }
  EXPECT_NEAR(length, 10 * pi, 0.02 * 10 * pi);
}

TEST(BodyTessellator, EdgesHaveTheSameArcLengthSamplesInAnyUnit) {
  std::vector<std::size_t> counts;
  for (double const millimetre : {1.0, 0.001}) {
    Body body = makeCylinder(50 * millimetre, 10 * millimetre);
    body.setNurbsPointEpsilon(1e-4 * millimetre);
    ASSERT_TRUE(BodyTessellator::determineArcLengthParametrization(body, millimetre, nullptr));
    counts.push_back(body.face(1)->trimmingLoop(0)->segment(0)->arcLengthSamples().size());
  }
  EXPECT_GT(counts[0], 100u);
  EXPECT_EQ(counts[0], counts[1]);
}

TEST(BodyTessellator, FinerLimitsGiveSegmentsMoreSamplesToChooseFrom) {
  struct {
    double maxDist, maxNormalAngle;
    int samplesPerLength;
  } const cases[] = {{0.1, 180, 18}, {0.05, 180, 19}, {1, 5, 17}, {1, 1, 15}, {1, -1e9, 1000000}};
  for (auto const& [maxDist, maxNormalAngle, samplesPerLength] : cases) {
    TessellatorConfig config;
    config.setMaxDist(maxDist);
    config.setMaxNormalAngle(maxNormalAngle);
    SegmentArcLengthSettings settings;
    settings.setConfig(config);
    EXPECT_EQ(settings.samplesPerLength, samplesPerLength) << maxDist << ", " << maxNormalAngle;
  }
}

TEST(BodyTessellator, ArcLengthSamplesOfASegmentAreDrawnInSpaceAndInItsDomain) {
  // A segment that follows three sides of a square, and a circle.
  Body plate = makeBox({10, 10, 1});
  Face::DomainCurve const outline =
      Face::DomainCurve::createPolyLine({{0, 0}, {10, 0}, {10, 10}, {0, 10}}, 0, 1);
  Face::DomainCurve const circle = Face::DomainCurve::createCircle({5, 5}, {4, 0}, {0, 4}, 0, 1);
  SegmentArcLengthSettings settings;
  TessellatorConfig config;
  config.setMaxDist(0.01);
  settings.setConfig(config);
  for (auto const& [curve, length] : {std::pair{outline, 30.0}, {circle, 8 * pi}}) {
    Face::TrimLoopSegment& segment = *plate.face(5)->trimmingLoop(0)->segment(0);
    segment.copy(curve);
    LineSet lines, uvLines;
    Array<double> samples;
    BodyTessellator::computeSegmentArcLengthSamples(settings, lines, &uvLines, samples, &segment,
                                                    segment.surface());
    ASSERT_EQ(lines.numStrips(), 1u);
    ASSERT_EQ(lines.numPoints(), samples.size());
    ASSERT_EQ(uvLines.numPoints(), samples.size());
    double drawn = 0;
    for (unsigned int i = 0; i < samples.size(); ++i) {
      Vec2<double> uv;
      segment.eval(uv, samples[i]);
      EXPECT_NEAR((Vec3<double>(uvLines.point(i)) - Vec3<double>(uv.x, uv.y, 0)).length(), 0, 1e-5);
      if (i > 0) drawn += (lines.point(i) - lines.point(i - 1)).length();
    }
    EXPECT_NEAR(drawn / length, 1, 0.002);
    if (length == 30) {
      EXPECT_EQ(samples.size(), 4u);
    }
  }
}

}  // namespace
}  // namespace pxg::geometry
