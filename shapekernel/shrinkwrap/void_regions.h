// Counts how many separate regions of void meet around a voxel.
//
// A wrap voxel can become void when only one region of void touches it. When there are more, it
// separates them, and its removal would join them. The search covers the voxels up to two steps
// away.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "shapekernel/shrinkwrap/block_rows.h"

namespace pxg::geometry {

/// A set of voxels in the cube that reaches two steps in each direction from a central voxel. The
/// cube has 5 x 5 x 5 voxels: each element is a layer along z, with 5 bits for each row. The
/// central voxel is bit 12 of element 2.
using VoxelCube = std::array<std::uint32_t, 5>;

inline VoxelCube cubeAround(VoxelBits<2> const& bits, Vec3<int> const& voxel, bool isFlat) {
  VoxelCube cube{};
  for (int z = isFlat ? 2 : 0; z < (isFlat ? 3 : 5); ++z) {
    for (int y = 0; y < 5; ++y) {
      std::uint64_t const row = bits.row(voxel.y + y - 2, voxel.z + z - 2) >> voxel.x & 31;
      cube[static_cast<std::size_t>(z)] |= static_cast<std::uint32_t>(row) << 5 * y;
    }
  }
  return cube;
}

/// Returns the number of separate void regions that share a face with the central voxel. Regions
/// also count as separate when they are connected only outside a box: the smallest one around all
/// void voxels that share a face with the central voxel.
int numVoidRegionsInOneRing(VoxelCube const& isVoid);
/// Returns the number of separate void regions near the central voxel. A region counts when it
/// shares a face with the central voxel, or with a wrap voxel that shares a face with the central
/// voxel.
///
/// Regions also count as separate when they are connected only outside a box: the smallest one
/// around these wrap voxels and all void voxels that share a face with them or with the central
/// voxel.
int numVoidRegionsInTwoRings(VoxelCube const& isVoid, VoxelCube const& isWrap);

}  // namespace pxg::geometry
