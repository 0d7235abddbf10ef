// Arc-length samples of surfaces and trim segments.

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

TEST(BodyTessellator, ArcLengthSamplesReachFromEndToEndInStepsWithinTheLimit) {
  Body body = makeCylinder(20, 30);
  linkAll(body);
  EXPECT_TRUE(BodyTessellator::determineArcLengthParametrization(body, 2, nullptr));
  auto const expectSteps = [](Array<double> const& samples, Vec2<double> const& domain,
                              double length, double longest, auto const& at) {
    ASSERT_GT(samples.size(), length / longest);
    EXPECT_NEAR(samples.front(), domain.x, 1e-9);
    EXPECT_NEAR(samples.back(), domain.y, 1e-9);
    double sum = 0;
    for (std::size_t i = 1; i < samples.size(); ++i) {
      EXPECT_LT(samples[i - 1], samples[i]);
      double const step = (at(samples[i]) - at(samples[i - 1])).length();
      EXPECT_LE(step, longest);
      sum += step;
    }
    EXPECT_NEAR(sum / length, 1, 0.001);
  };

  Face::Surface const& wall = *body.face(0)->surface();
  Vec2<double> const u = wall.domainRangeU(), v = wall.domainRangeV();
  auto const pointOn = [](Face::Surface const& surface, Vec2<double> const& uv) {
    Vec3<double> point;
    surface.eval(point, uv);
    return point;
  };
  double const around = 40 * std::numbers::pi;
  expectSteps(wall.arcLengthSamplesU(), u, around, 2.001, [&](double x) {
    return pointOn(wall, {x, v.x});
  });
  expectSteps(wall.arcLengthSamplesV(), v, 30, 2.001, [&](double y) {
    return pointOn(wall, {u.x, y});
  });

  double rim = 0;
  forEachSegment(*body.face(2), [&](Face::TrimLoopSegment const& segment) {
    double const length = segment.surface()->arcLength(segment, 1e-4);
    rim += length;
    // The last chord may be longer while it stays within 0.1 of the curve.
    expectSteps(segment.arcLengthSamples(), segment.domainRange(), length, 4, [&](double t) {
      Vec2<double> uv;
      segment.eval(uv, t);
      return pointOn(*segment.surface(), uv);
    });
  });
  EXPECT_NEAR(rim, around, 0.01);

  // What is there stays.
  Array<double> const kept = {u.x, u.y};
  wall.arcLengthSamplesU() = kept;
  wall.arcLengthSamplesV().clear();
  BodyTessellator::determineArcLengthParametrization(body, 0, nullptr);
  EXPECT_EQ(wall.arcLengthSamplesV().size(), 2u);
}

TEST(BodyTessellator, CoarseMeshesDontCoarsenTheArcLengthSamples) {
  Body body = makePotato(100);
  TessellatorConfig config;
  config.setMaxDist(30);
  tessellate(body, config);
  Face::Surface const& surface = *body.face(0)->surface();
  Array<double> const& samples = surface.arcLengthSamplesU();
  Array<Vec3<double>> points(samples.size());
  surface.evalPointsFixedV(points, samples, surface.domainRangeV().x);
  for (std::size_t i = 1; i < points.size(); ++i) {
    EXPECT_LE((points[i] - points[i - 1]).length(), 1.001 * config.maxLengthOfArcLengthSamples());
  }
  EXPECT_GT(points.size(), 100u);
}

}  // namespace
}  // namespace pxg::geometry
