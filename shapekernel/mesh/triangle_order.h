// Compares triangles by their three points, whichever corner comes first.

#pragma once

#include <algorithm>
#include <array>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// Sorts the three ids in ascending order.
constexpr void sortTriple(math::Vec3<unsigned int>& t) {
  if (t.y < t.x) std::swap(t.x, t.y);
  if (t.z < t.y) std::swap(t.y, t.z);
  if (t.y < t.x) std::swap(t.x, t.y);
}

/// Orders triangles by their sorted point ids. Triangles with the same three points are equivalent,
/// whatever the order of their corners.
constexpr bool lessUnorderedTriangle(math::Vec3<unsigned int> a, math::Vec3<unsigned int> b) {
  sortTriple(a);
  sortTriple(b);
  return std::array{a.x, a.y, a.z} < std::array{b.x, b.y, b.z};
}

}  // namespace pxg::geometry
