#include "shapekernel/brep/sewing/edge_frame.h"

#include <cmath>
#include <limits>
#include <numbers>

namespace pxg::geometry {

EdgeFrame::EdgeFrame(Face::TrimLoopSegment const& segment) {
  constexpr double STEP = 1e-3;  // of the whole curve
  Vec2<double> const range = segment.domainRange();
  auto const uvAt = [&](double share) {
    Vec2<double> uv;
    segment.eval(uv, std::lerp(range.x, range.y, share));
    return uv;
  };
  Vec3<double> before, after;
  segment.surface()->eval(before, uvAt(0.5 - STEP));
  segment.surface()->eval(after, uvAt(0.5 + STEP));
  segment.surface()->evalNormal(normal, uvAt(0.5));
  inward = normal.cross(after - before).normalized(std::numeric_limits<double>::min());
}

double angleInside(EdgeFrame const& a, EdgeFrame const& b) {
  constexpr double ROUNDING = 1e-3;
  double const angle = std::atan2(-b.inward.dot(a.normal), b.inward.dot(a.inward));
  return angle < ROUNDING ? angle + 2 * std::numbers::pi : angle;
}

}  // namespace pxg::geometry
