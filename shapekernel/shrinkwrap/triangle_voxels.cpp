// Finds the voxels that a triangle touches by the separating axis theorem: a triangle and a box
// don't touch when their projections onto one of thirteen axes are disjoint.
//
// The projections of the triangle are computed only once. The search starts with the box of all
// voxels around the triangle. It halves this box again and again, and drops the halves that the
// triangle doesn't touch. The time therefore depends on the number of touched voxels, not on the
// size of the box.

#include "shapekernel/shrinkwrap/triangle_voxels.h"

#include <algorithm>
#include <cmath>

namespace pxg::geometry {

namespace {

/// The distance by which each voxel is enlarged on all sides for the test, in units of a voxel:
/// 1.25 * 2^-20. Because of this, a triangle on the boundary between two voxels touches both in
/// spite of rounding errors. A larger distance would add voxels that the triangle misses.
constexpr double REACH = 1.1920928955078125e-6;

class SeparatingAxes {
 public:
  explicit SeparatingAxes(std::array<Vec3<double>, 3> const& corners) {
    Vec3<double> const edges[] = {corners[1] - corners[0], corners[2] - corners[1],
                                  corners[0] - corners[2]};
    for (int i = 0; i < 3; ++i) m_axes[i] = Vec3<double>::axis(i + 1);
    m_axes[3] = edges[0].cross(edges[1]);
    for (int e = 0; e < 3; ++e) {
      for (int i = 0; i < 3; ++i) {
        m_axes[static_cast<std::size_t>(4 + 3 * e + i)] = edges[e].cross(m_axes[i]);
      }
    }
    for (std::size_t i = 0; i < m_axes.size(); ++i) {
      auto const [low, high] = std::minmax(
          {m_axes[i].dot(corners[0]), m_axes[i].dot(corners[1]), m_axes[i].dot(corners[2])});
      m_centers[i] = (low + high) / 2;
      m_reaches[i] = (high - low) / 2;
    }
  }

  /// Returns true when the triangle and the box overlap or touch.
  bool overlaps(Vec3<double> const& center, Vec3<double> const& halfSize) const {
    for (std::size_t i = 0; i < m_axes.size(); ++i) {
      Vec3<double> const& axis = m_axes[i];
      double const reach = std::abs(axis.x) * halfSize.x + std::abs(axis.y) * halfSize.y +
                           std::abs(axis.z) * halfSize.z;
      if (std::abs(axis.dot(center) - m_centers[i]) > reach + m_reaches[i]) return false;
    }
    return true;
  }

 private:
  std::array<Vec3<double>, 13> m_axes;
  std::array<double, 13> m_centers, m_reaches;
};

/// A box of voxels. It includes the voxels at `min` and `max`.
using VoxelBox = BoundingBox<Vec3<int>>;

bool touches(SeparatingAxes const& axes, VoxelBox const& box) {
  Vec3<double> const min(box.min), max(box.max + Vec3<int>(1, 1, 1));
  return axes.overlaps((min + max) / 2, (max - min) / 2 + Vec3<double>(REACH, REACH, REACH));
}

/// Appends the voxels in a box that the triangle touches. The triangle must touch the box.
void descend(SeparatingAxes const& axes, VoxelBox const& box, std::vector<Vec3<int>>& voxels) {
  Vec3<int> const size = box.max - box.min;
  int const longest = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  if (size[longest] == 0) {
    voxels.push_back(box.min);
    return;
  }
  VoxelBox lower = box, upper = box;
  lower.max[longest] = box.min[longest] + size[longest] / 2;
  upper.min[longest] = lower.max[longest] + 1;
  for (VoxelBox const& half : {lower, upper}) {
    if (touches(axes, half)) descend(axes, half, voxels);
  }
}

}  // namespace

void collectTouchedVoxels(std::array<Vec3<float>, 3> const& triangle, VoxelBox const& domain,
                          std::vector<Vec3<int>>& voxels) {
  BoundingBox<Vec3<float>> corners;
  for (Vec3<float> const& corner : triangle) corners.extend(corner);
  VoxelBox box;
  bool isWithinVoxel = true;
  for (int i = 0; i < 3; ++i) {
    double const first = std::ceil(corners.min[i] - 1 - REACH);
    double const last = std::floor(corners.max[i]);
    if (last < domain.min[i] || first > domain.max[i]) return;
    isWithinVoxel &= first == last;
    box.min[i] = static_cast<int>(std::max<double>(first, domain.min[i]));
    box.max[i] = static_cast<int>(std::min<double>(last, domain.max[i]));
  }
  if (isWithinVoxel) {
    voxels.push_back(box.min);
    return;
  }
  SeparatingAxes const axes(
      {Vec3<double>(triangle[0]), Vec3<double>(triangle[1]), Vec3<double>(triangle[2])});
  if (touches(axes, box)) descend(axes, box, voxels);
}

}  // namespace pxg::geometry
