#include <cmath>

#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

unsigned char VoxelShrinkWrap::getVoxelState(Vec3<float> const& position) const {
  Vec3<int> voxel;
  return getVoxelPos(voxel, position) ? state(voxel, true) : m_outsideState;
}

bool VoxelShrinkWrap::getVoxelPos(Vec3<int>& voxel, Vec3<float> const& position) const {
  Vec3<float> const place = (position - m_gridOrigin) / m_actualVoxelSize;
  for (int i = 0; i < 3; ++i) {
    // Far beyond any grid, and still a number.
    float const limit = 1 << 30;
    voxel[i] = std::isnan(place[i]) ? -1 : static_cast<int>(std::clamp(place[i], -limit, limit));
  }
  return contains(voxel);
}

void VoxelShrinkWrap::getVoxelCenter(Vec3<float>& center, Vec3<int> const& voxel) const {
  Vec3<float> const half(0.5f, 0.5f, 0.5f);
  float const depth = center.z;
  center = Vec3<float>(voxel) + half;
  if (!isRealVolume()) center.z = depth;
  center = center * m_actualVoxelSize + m_gridOrigin;
}

void VoxelShrinkWrap::getVoxelCenter(Vec3<float>& center, long long key, short address) const {
  Vec3<int> voxel = voxelBlockOffset(key);
  addBlockVoxel(voxel, address);
  getVoxelCenter(center, voxel);
}

void VoxelShrinkWrap::getVoxelMinCorner(Vec3<float>& corner, Vec3<int> const& voxel) const {
  corner = Vec3<float>(static_cast<float>(voxel.x), static_cast<float>(voxel.y),
                       isRealVolume() ? static_cast<float>(voxel.z) : corner.z);
  corner = corner * m_actualVoxelSize + m_gridOrigin;
}

}  // namespace pxg::geometry
