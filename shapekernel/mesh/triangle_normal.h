#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// Returns v scaled to length 1. Returns zero when v is not longer than `least`, or not finite.
inline math::Vec3<double> directionOf(math::Vec3<double> const& v, double least = 0) {
  double const length = v.length();
  return length > least && std::isfinite(length) ? v / length : math::Vec3<double>();
}

/// Returns the unit normal of a triangle, or zero when the triangle is too flat to have one. It is
/// too flat when the cross product of ab and ac is not longer than noise * min(s, 1), where s is
/// the squared length of the longer of these two edges. Rounding errors of the points would then
/// decide where the normal points.
inline math::Vec3<double> unitNormal(math::Vec3<float> const& a, math::Vec3<float> const& b,
                                     math::Vec3<float> const& c, double noise = 0) {
  math::Vec3<double> const origin(a);
  math::Vec3<double> const ab = math::Vec3<double>(b) - origin, ac = math::Vec3<double>(c) - origin;
  double const size = std::max(ab.squaredLength(), ac.squaredLength());
  return directionOf(ab.cross(ac), noise * std::min(size, 1.0));
}

}  // namespace pxg::geometry
