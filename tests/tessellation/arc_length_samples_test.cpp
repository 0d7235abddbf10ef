// Tests how far apart the arc-length samples of surfaces and trim segments are.

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

/// Returns the largest distance between neighbouring arc-length samples along u, measured on the
/// side with the lowest v.
double longestStepAlongU(Face::Surface const& surface) {
  Array<double> const& samples = surface.arcLengthSamplesU();
  Array<Vec3<double>> points(samples.size());
  surface.evalPointsFixedV(points, samples, surface.domainRangeV().x);
  double longest = 0;
  for (std::size_t i = 1; i < points.size(); ++i) {
    longest = std::max(longest, (points[i] - points[i - 1]).length());
  }
  return longest;
}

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
    // The last chord may be longer than 2, as long as it stays within 0.1 of the curve.
    expectSteps(segment.arcLengthSamples(), segment.domainRange(), length, 4, [&](double t) {
      Vec2<double> uv;
      segment.eval(uv, t);
      return pointOn(*segment.surface(), uv);
    });
  });
  EXPECT_NEAR(rim, around, 0.01);

  // Samples that exist already are kept. Without a length limit, a straight line needs only two.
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
  EXPECT_LE(longestStepAlongU(surface), 1.001 * config.maxLengthOfArcLengthSamples());
  EXPECT_GT(surface.arcLengthSamplesU().size(), 100u);
}

TEST(BodyTessellator, ArcLengthSamplesKeepTheirLimitWhereParametersRunFast) {
  // An arch that is 1000 wide. Half of it lies in the last thousandth of the domain.
  Array<Vec3<double>> points;
  for (double const y : {0, 10}) {
    for (int i = 0; i <= 6; ++i) points.push_back({i * 1000.0 / 6, y, 5.0 * i * (6 - i)});
  }
  Body body;
  Face::Surface const& surface =
      *addFace(body, NURBSSurface(3, 1, points, {}, {0, 0.999, 1}, {4, 3, 4}, {0, 1}, {2, 2}, 0))
           .surface();
  ASSERT_TRUE(BodyTessellator::determineArcLengthParametrization(body, 1, nullptr));
  EXPECT_LE(longestStepAlongU(surface), 1.001);
  EXPECT_LT(surface.arcLengthSamplesU().size(), 1200u);
}

}  // namespace
}  // namespace pxg::geometry
