#pragma once

#include <cmath>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// The unit, and the origin, in which a mesh is worked on where fixed tolerances need a length of
/// known size. Scales are powers of two, so that nothing is rounded while the origin is zero.
struct WorkingFrame {
  math::Vec3<double> origin;
  double scale = 1;

  /// The scale that brings a length above 0 to at least the given power of two and below twice
  /// that.
  static double scaleFor(double length, double least) {
    return std::ldexp(least, -std::ilogb(length));
  }

  template <typename T>
  math::Vec3<T> toFrame(math::Vec3<T> const& place) const {
    return math::Vec3<T>((math::Vec3<double>(place) - origin) * scale);
  }
  template <typename T>
  math::Vec3<T> fromFrame(math::Vec3<T> const& place) const {
    return math::Vec3<T>(math::Vec3<double>(place) / scale + origin);
  }
};

}  // namespace pxg::geometry
