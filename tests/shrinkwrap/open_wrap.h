/*
 * Gives tests access to the inner steps and state of the shrink-wrap and builds the triangles they
 * feed to it. The derived class changes no behaviour; it republishes inherited members, so a test
 * can set up a grid, call one step and look at the result. The soups are plain lists of triangles,
 * which tests edit by index before they add them to a wrap.
 */
#pragma once

#include <random>
#include <vector>

#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

/// Makes protected members of the shrink-wrap public, so that tests can run its steps one at a
/// time.
class OpenWrap : public VoxelShrinkWrap {
 public:
  using VoxelShrinkWrap::VoxelShrinkWrap;

  using VoxelShrinkWrap::blockThreadData;
  using VoxelShrinkWrap::BlockThreadData;
  using VoxelShrinkWrap::compressLayer;
  using VoxelShrinkWrap::compressUSVoxelPosList;
  using VoxelShrinkWrap::deserialize;
  using VoxelShrinkWrap::dilateGeometry;
  using VoxelShrinkWrap::freeUnusedBlockThreadData;
  using VoxelShrinkWrap::getVoxelSets;
  using VoxelShrinkWrap::getVoxelSetsPerBlock;
  using VoxelShrinkWrap::initialize;
  using VoxelShrinkWrap::keepOuterWrap;
  using VoxelShrinkWrap::makeCleanVoid;
  using VoxelShrinkWrap::mergeVoxelSets;
  using VoxelShrinkWrap::numVoidRegionsInNRing;
  using VoxelShrinkWrap::packBlockVoxelLists;
  using VoxelShrinkWrap::serialize;
  using VoxelShrinkWrap::transferGlobalWorkingSets;
  using VoxelShrinkWrap::uncompressLayer;
  using VoxelShrinkWrap::uncompressUSVoxelPosList;
  using VoxelShrinkWrap::unpackBlockVoxelLists;
  using VoxelShrinkWrap::VoxelBackRefItem;
  using VoxelShrinkWrap::voxelizeGeometry;
  using VoxelShrinkWrap::voxelizeTriangle;
  using VoxelShrinkWrap::VoxelSet;
  using VoxelShrinkWrap::VoxelSets;

  /// Releases all blocks, so that they are packed while no step uses them.
  void releaseBlocks() {
    for (auto it = voxelBlockStart(); it != voxelBlockEnd(); ++it) it->second->removeBlockUsage();
  }

  using VoxelShrinkWrap::m_actualVoxelSize;
  using VoxelShrinkWrap::m_dilationFront;
  using VoxelShrinkWrap::m_globalWorkingSets;
  using VoxelShrinkWrap::m_gridOrigin;
  using VoxelShrinkWrap::m_inputBox;
  using VoxelShrinkWrap::m_numFirstPassSteps;
  using VoxelShrinkWrap::m_seedVoxels;
};

using Soup = std::vector<VoxelShrinkWrap::Triangle>;

/// Returns the triangles of a box. Their normals point outward.
inline Soup boxSoup(Vec3<float> const& min, Vec3<float> const& max) {
  Soup soup;
  auto const corner = [&](int i) {
    return Vec3<float>(i & 1 ? max.x : min.x, i & 2 ? max.y : min.y, i & 4 ? max.z : min.z);
  };
  // Bit 0 of a corner's number selects the maximum in x, bit 1 in y and bit 2 in z, so corner 5 is
  // (max.x, min.y, max.z). The faces come in the order low z, high z, low y, high y, low x, high
  // x, with two triangles each. Keep this order: callers open the top by erasing triangles 2 and
  // 3.
  for (auto const& [a, b, c, d] : {std::array{0, 2, 3, 1},
                                   {4, 5, 7, 6},
                                   {0, 1, 5, 4},
                                   {2, 6, 7, 3},
                                   {0, 4, 6, 2},
                                   {1, 3, 7, 5}}) {
    soup.push_back({corner(a), corner(b), corner(c)});
    soup.push_back({corner(a), corner(c), corner(d)});
  }
  return soup;
}

/// Returns triangles of roughly the given size at random positions in a cube.
inline Soup randomSoup(unsigned int seed, int count, float cube, float size) {
  std::mt19937 random(seed);
  auto const point = [&](float range) {
    std::uniform_real_distribution<float> number(0, range);
    // Separate initializers fix the order of the draws, which the arguments of a constructor call
    // would not.
    float const x = number(random), y = number(random), z = number(random);
    return Vec3<float>(x, y, z);
  };
  Soup soup;
  for (; count > 0; --count) {
    Vec3<float> const center = point(cube);
    Vec3<float> const a = point(size), b = point(size), c = point(size);
    // The size is added to the cube, so a cube of 20 with size 8 gives coordinates from 0 to 28.
    soup.push_back({center + a, center + b, center + c});
  }
  return soup;
}

}  // namespace pxg::geometry
