#pragma once

#include "shapekernel/foundation/vector.h"

namespace pxg::math {

template <typename T>
struct Plane {
  Vec3<T> normal, point;
  T offset = 0;

  Plane() = default;
  Plane(Vec3<T> const& n, Vec3<T> const& p) : normal(n), point(p), offset(n.dot(p)) {}
  /// Returns the signed distance from the plane to p, positive on the side to which the normal
  /// points.
  T distance(Vec3<T> const& p) const { return normal.dot(p - point); }
};

}  // namespace pxg::math
