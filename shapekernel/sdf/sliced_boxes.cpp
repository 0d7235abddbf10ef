#include "shapekernel/sdf/sliced_boxes.h"

#include <algorithm>

namespace pxg::geometry {

using math::Vec3;

namespace {

using Corners = std::array<Vec3<float>, 3>;

/// Extends the box by the part of a triangle that lies between two planes at right angles to an
/// axis.
void extendBetween(BoundingBox<Vec3<float>>& box, Corners const& corners, int axis, float low,
                   float high) {
  auto const [lowest, highest] =
      std::minmax({corners[0][axis], corners[1][axis], corners[2][axis]});
  if (highest < low || lowest > high) return;
  for (std::size_t i = 0; i < 3; ++i) {
    Vec3<float> const &a = corners[i], &b = corners[(i + 1) % 3];
    if (low <= a[axis] && a[axis] <= high) box.extend(a);
    for (float const plane : {low, high}) {
      float const t = (plane - a[axis]) / (b[axis] - a[axis]);
      if (t > 0 && t < 1) box.extend(a + (b - a) * t);
    }
  }
}

}  // namespace

void addBoxes(std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive>& boxes,
              unsigned int index, std::span<Corners const> triangles, unsigned int maxBoxes) {
  // A shape is cut into slices when half the surface of its box is more than THIN times as large as
  // twice the area of its triangles. A smaller value makes more boxes, which fit more tightly.
  constexpr float THIN = 4;
  BoundingBox<Vec3<float>> whole;
  float doubleArea = 0;
  for (Corners const& corners : triangles) {
    for (Vec3<float> const& corner : corners) whole.extend(corner);
    doubleArea += (corners[1] - corners[0]).cross(corners[2] - corners[0]).length();
  }
  Vec3<float> const size = whole.max - whole.min;
  float const halfSurface = size.x * size.y + size.y * size.z + size.z * size.x;
  if (maxBoxes <= 1 || halfSurface <= THIN * doubleArea) {
    boxes.push_back({whole, index});
    return;
  }

  int const axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  float low = whole.min[axis];
  for (unsigned int i = 1; i <= maxBoxes; ++i) {
    float const high = i < maxBoxes ? whole.min[axis] + size[axis] * static_cast<float>(i) /
                                                            static_cast<float>(maxBoxes)
                                    : whole.max[axis];
    BoundingBox<Vec3<float>> slice;
    for (Corners const& corners : triangles) extendBetween(slice, corners, axis, low, high);
    boxes.push_back({slice, index});
    low = high;
  }
}

}  // namespace pxg::geometry
