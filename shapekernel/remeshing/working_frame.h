#pragma once

#include <cmath>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// A coordinate frame with its own unit and origin, in which a mesh is edited. Some algorithms have
/// fixed tolerances; the scale is chosen so that these fit the edge length. It is a power of two,
/// so scaling does not round coordinates while the origin is zero.
struct WorkingFrame {
  math::Vec3<double> origin;
  double scale = 1;

  /// Returns the scale that brings a length to at least `least` and below twice `least`. The length
  /// must be positive and `least` a power of two.
  static double scaleFor(double length, double least) {
    return std::ldexp(least, -std::ilogb(length));
  }

  template <typename T>
  math::Vec3<T> toFrame(math::Vec3<T> const& position) const {
    return math::Vec3<T>((math::Vec3<double>(position) - origin) * scale);
  }
  template <typename T>
  math::Vec3<T> fromFrame(math::Vec3<T> const& position) const {
    return math::Vec3<T>(math::Vec3<double>(position) / scale + origin);
  }
};

}  // namespace pxg::geometry
