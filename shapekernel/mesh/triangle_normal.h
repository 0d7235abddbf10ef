#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// The vector scaled to length 1; zero when it is no longer than the least length or not finite.
inline math::Vec3<double> directionOf(math::Vec3<double> const& v, double least = 0) {
  double const length = v.length();
  return length > least && std::isfinite(length) ? v / length : math::Vec3<double>();
}

/// The normal of a triangle, of length 1; zero when the triangle has none. Noise says how flat a
/// triangle smaller than 1 can be before rounding decides where its normal points.
inline math::Vec3<double> unitNormal(math::Vec3<float> const& a, math::Vec3<float> const& b,
                                     math::Vec3<float> const& c, double noise = 0) {
  math::Vec3<double> const origin(a);
  math::Vec3<double> const ab = math::Vec3<double>(b) - origin, ac = math::Vec3<double>(c) - origin;
  double const size = std::max(ab.squaredLength(), ac.squaredLength());
  return directionOf(ab.cross(ac), noise * std::min(size, 1.0));
}

}  // namespace pxg::geometry
