// Arc-length samples of whole bodies.

#include <gtest/gtest.h>

#include "shapekernel/brep/arc_length_getters.h"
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

}  // namespace
}  // namespace pxg::geometry
