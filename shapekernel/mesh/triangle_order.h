// Compares triangles by the points that they name, whatever corner comes first.

#pragma once

#include <algorithm>
#include <array>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// Puts the corners in ascending order.
constexpr void sortTriple(math::Vec3<unsigned int>& t) {
  if (t.y < t.x) std::swap(t.x, t.y);
  if (t.z < t.y) std::swap(t.y, t.z);
  if (t.y < t.x) std::swap(t.x, t.y);
}

/// Triangles with the same points are equivalent, however they are turned.
constexpr bool lessUnorderedTriangle(math::Vec3<unsigned int> a, math::Vec3<unsigned int> b) {
  sortTriple(a);
  sortTriple(b);
  return std::array{a.x, a.y, a.z} < std::array{b.x, b.y, b.z};
}

}  // namespace pxg::geometry
