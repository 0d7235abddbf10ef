// How many separate voids meet around a voxel.
//
// A voxel of the wrap can be given up where a single void touches it: that neither joins voids nor
// splits them. The count looks at most two steps far.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "shapekernel/shrinkwrap/block_rows.h"

namespace pxg::geometry {

/// A bit for each voxel up to two steps around one, which is bit 12 of layer 2; five layers of five
/// rows of five.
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

/// The void regions that touch the voxel through a face, within the box of these touching voxels.
int numVoidRegionsInOneRing(VoxelCube const& isVoid);
/// The same with those behind the wrap voxels that touch it, within the box of all these.
int numVoidRegionsInTwoRings(VoxelCube const& isVoid, VoxelCube const& isWrap);

}  // namespace pxg::geometry
