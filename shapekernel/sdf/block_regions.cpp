#include "shapekernel/sdf/block_regions.h"

#include <limits>

#include "shapekernel/sdf/nearest_triangle.h"

namespace pxg::geometry {

void BlockRegions::add(short voxel, float distance) {
  if (m_runs.empty()) {
    m_distances.assign(InBlockPositions::numVoxels(), std::numeric_limits<float>::quiet_NaN());
    m_regions.reset(InBlockPositions::numVoxels());
  }
  m_distances[voxel] = distance;
  if (m_last == NONE || !join(m_last, voxel)) {
    m_runs.push_back(voxel);
  } else if (std::abs(distance) > this->distance(m_runs.back())) {
    m_runs.back() = voxel;
  }
  m_last = voxel;
}

bool BlockRegions::join(short a, short b) {
  Vec3<short> from, to;
  InBlockPositions::voxelAddress(from, a);
  InBlockPositions::voxelAddress(to, b);
  float const step = Vec3<float>(to - from).length() + m_rounding;
  if (!NearestTriangle::areTogether(step, distance(a), distance(b))) return false;
  m_regions.join(a, b);
  return true;
}

short BlockRegions::joinNeighbors(short voxel) {
  constexpr float ON_SURFACE = 0.005f;
  Vec3<short> position;
  InBlockPositions::voxelAddress(position, voxel);
  std::array<short, 26> neighbors;
  InBlockPositions::getNeighbors(neighbors, position);
  bool isAlone = true;
  short beside = NONE;
  for (std::size_t i = 0; i < neighbors.size(); ++i) {
    short const neighbor = neighbors[i];
    if (neighbor == NONE || !isAdded(neighbor)) continue;
    if (join(voxel, neighbor)) isAlone = false;
    // Checks that no surface lies between this voxel and its neighbour. This is so when both are on
    // the same side of the surface, and the neighbour is at least as far away from any surface as
    // from this voxel.
    float const step = Vec3<float>(InBlockPositions::m_neighMask[i]).length();
    bool const isOnSameSide =
        std::signbit(m_distances[neighbor]) == std::signbit(m_distances[voxel]);
    if (isOnSameSide && distance(neighbor) > step - 2 * ON_SURFACE) beside = neighbor;
  }
  return isAlone && distance(voxel) < ON_SURFACE ? beside : NONE;
}

std::vector<short> BlockRegions::representatives() {
  std::vector<short> result(m_distances.size(), NONE);
  if (m_runs.empty()) return result;
  struct OnSurface {
    short voxel, beside;
  };
  std::vector<OnSurface> onSurface;
  for (short const voxel : m_runs) {
    short const beside = joinNeighbors(voxel);
    if (beside != NONE) onSurface.push_back({voxel, beside});
  }
  // the voxel of each region that is farthest from any surface
  std::vector<short> farthest(result.size(), NONE);
  for (short const voxel : m_runs) {
    short& other = farthest[m_regions.find(voxel)];
    if (other == NONE || distance(voxel) > distance(other)) other = voxel;
  }
  for (std::size_t i = 0; i < result.size(); ++i) {
    if (isAdded(static_cast<short>(i))) {
      result[i] = farthest[m_regions.find(static_cast<unsigned int>(i))];
    }
  }
  for (auto const& [voxel, beside] : onSurface) result[voxel] = result[beside];
  return result;
}

}  // namespace pxg::geometry
