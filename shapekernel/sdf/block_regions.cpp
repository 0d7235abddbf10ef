#include "shapekernel/sdf/block_regions.h"

#include "shapekernel/sdf/nearest_triangle.h"

namespace pxg::geometry {

void BlockRegions::add(short voxel, float distance) {
  if (m_runs.empty()) {
    m_distances.assign(InBlockPositions::numVoxels(), -1);
    m_regions.reset(InBlockPositions::numVoxels());
  }
  m_distances[voxel] = distance;
  if (m_last == NONE || !join(m_last, voxel)) {
    m_runs.push_back(voxel);
  } else if (distance > m_distances[m_runs.back()]) {
    m_runs.back() = voxel;
  }
  m_last = voxel;
}

bool BlockRegions::join(short a, short b) {
  Vec3<short> from, to;
  InBlockPositions::voxelAddress(from, a);
  InBlockPositions::voxelAddress(to, b);
  float const way = Vec3<float>(to - from).length();
  if (!NearestTriangle::areTogether(way, m_distances[a], m_distances[b])) return false;
  m_regions.join(a, b);
  return true;
}

short BlockRegions::joinNeighbors(short voxel) {
  // Up to here, either side is right: stored distances are no more exact.
  constexpr float ON_SURFACE = 0.005f;
  Vec3<short> position;
  InBlockPositions::voxelAddress(position, voxel);
  std::array<short, 26> neighbors;
  InBlockPositions::getNeighbors(neighbors, position);
  bool isAlone = true;
  short beside = NONE;
  for (std::size_t i = 0; i < neighbors.size(); ++i) {
    short const neighbor = neighbors[i];
    if (neighbor == NONE || m_distances[neighbor] < 0) continue;
    if (join(voxel, neighbor)) isAlone = false;
    // It has no other surface before this one.
    float const way = Vec3<float>(InBlockPositions::m_neighMask[i]).length();
    if (m_distances[neighbor] > way - 2 * ON_SURFACE) beside = neighbor;
  }
  return isAlone && m_distances[voxel] < ON_SURFACE ? beside : NONE;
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
  std::vector<short> farthest(result.size(), NONE);  // of each region
  for (short const voxel : m_runs) {
    short& other = farthest[m_regions.find(voxel)];
    if (other == NONE || m_distances[voxel] > m_distances[other]) other = voxel;
  }
  for (std::size_t voxel = 0; voxel < result.size(); ++voxel) {
    if (m_distances[voxel] >= 0) result[voxel] = farthest[m_regions.find(voxel)];
  }
  for (auto const& [voxel, beside] : onSurface) result[voxel] = result[beside];
  return result;
}

}  // namespace pxg::geometry
