// Converts the positions of voxels and blocks into single integers (addresses and keys) and back.
//
// A grid has 2^21 voxels along each axis, divided into blocks of 32 x 32 x 32. The address of a
// voxel in the grid, and the key of a block, have 64 bits, of which each coordinate takes 21. The
// address of a voxel within its block has 16 bits, of which each coordinate takes 5. Coordinates
// are not checked: one that is out of range changes the bits of the others.

#pragma once

#include <array>
#include <cstddef>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

using math::Vec3;

namespace voxel_offsets {

/// Returns the offsets to the neighbours that differ in at least `minAxes` and at most `maxAxes`
/// coordinates. They are sorted by z, then y, then x.
template <typename T, std::size_t N>
constexpr std::array<Vec3<T>, N> steps(int minAxes, int maxAxes) {
  std::array<Vec3<T>, N> offsets;
  std::size_t n = 0;
  for (int z = -1; z <= 1; ++z) {
    for (int y = -1; y <= 1; ++y) {
      for (int x = -1; x <= 1; ++x) {
        int const axes = (x != 0) + (y != 0) + (z != 0);
        if (minAxes <= axes && axes <= maxAxes) offsets[n++] = {T(x), T(y), T(z)};
      }
    }
  }
  return offsets;
}

template <std::size_t N>
constexpr std::array<short, N> inBlockSteps(std::array<Vec3<short>, N> const& offsets) {
  std::array<short, N> differences{};
  for (std::size_t i = 0; i < N; ++i) {
    differences[i] = static_cast<short>((offsets[i].z * 32 + offsets[i].y) * 32 + offsets[i].x);
  }
  return differences;
}

/// Lists the neighbours of a voxel or block at `position`. Each entry is pack(neighbour), or -1
/// when isValid(neighbour) is false.
///
/// `offsets` must contain the offsets to the neighbours in three dimensions. For a flat grid, pass
/// a shorter `list`. It receives only the neighbours in the x-y plane, whose offsets are in the
/// middle of `offsets`.
template <typename Address, std::size_t N, typename Position, typename Offset, std::size_t M,
          typename Pack, typename IsValid>
constexpr void listNeighbors(std::array<Address, N>& list, Position const& position,
                             std::array<Offset, M> const& offsets, Pack pack, IsValid isValid) {
  for (std::size_t i = 0; i < N; ++i) {
    Position const neighbor = static_cast<Position>(position + offsets[(M - N) / 2 + i]);
    list[i] = isValid(neighbor) ? pack(neighbor) : Address(-1);
  }
}

inline constexpr auto ANYWHERE = [](auto const&) { return true; };

}  // namespace voxel_offsets

/// Positions of voxels and blocks in a grid. Valid voxel coordinates are 0 to 2,097,151.
class VoxelGridPositions {
 public:
  static constexpr int VoxelAddressShiftMask = 0x1FFFFF;
  static constexpr int VoxelBlockOrdMax = 0xFFFF;

  // The offsets to the neighbours of a voxel or a block: to the 6 that share a face with it, to all
  // 26, and to the 20 that share only an edge or a corner with it. Each array is sorted by z, then
  // y, then x. The functions below list neighbours in the same order.
  static constexpr auto m_faceNeighMask = voxel_offsets::steps<int, 6>(1, 1);
  static constexpr auto m_neighMask = voxel_offsets::steps<int, 26>(1, 3);
  static constexpr auto m_nonFaceNeighMask = voxel_offsets::steps<int, 20>(2, 3);

  static constexpr long long voxelAddress(int x, int y, int z) { return pack(x, y, z); }
  static constexpr long long voxelAddress(Vec3<int> const& p) { return pack(p.x, p.y, p.z); }
  static constexpr void voxelAddress(int& x, int& y, int& z, long long address) {
    x = static_cast<int>(address & VoxelAddressShiftMask);
    y = static_cast<int>(address >> 21 & VoxelAddressShiftMask);
    z = static_cast<int>(address >> 42 & VoxelAddressShiftMask);
  }
  static constexpr void voxelAddress(Vec3<int>& p, long long address) {
    voxelAddress(p.x, p.y, p.z, address);
  }

  // Convert between the key of a block, the position of the block (counted in blocks), and the
  // position of any voxel in the block.
  static constexpr long long voxelBlockIndexOfVoxelPos(int x, int y, int z) {
    return pack(x >> 5, y >> 5, z >> 5);
  }
  static constexpr long long voxelBlockIndexOfVoxelPos(Vec3<int> const& p) {
    return voxelBlockIndexOfVoxelPos(p.x, p.y, p.z);
  }
  static constexpr long long voxelBlockIndexOfVoxelBlockPos(long long bx, long long by,
                                                            long long bz) {
    return pack(bx, by, bz);
  }
  static constexpr Vec3<int> voxelBlockPos(long long key) {
    Vec3<int> position;
    voxelAddress(position, key);
    return position;
  }
  /// Returns the position of the block's first voxel, the one with the lowest coordinates.
  static constexpr Vec3<int> voxelBlockOffset(long long key) { return voxelBlockPos(key) * 32; }

  // Convert the position of a voxel in the grid into its position or address within its block.
  static constexpr void voxelBlockPosOfVoxelPos(short& bx, short& by, short& bz, int x, int y,
                                                int z) {
    bx = static_cast<short>(x & 31);
    by = static_cast<short>(y & 31);
    bz = static_cast<short>(z & 31);
  }
  static constexpr void voxelBlockPosOfVoxelPos(short& bx, short& by, short& bz,
                                                Vec3<int> const& p) {
    voxelBlockPosOfVoxelPos(bx, by, bz, p.x, p.y, p.z);
  }
  static constexpr void voxelBlockPosOfVoxelPos(Vec3<short>& inBlock, int x, int y, int z) {
    voxelBlockPosOfVoxelPos(inBlock.x, inBlock.y, inBlock.z, x, y, z);
  }
  static constexpr void voxelBlockPosOfVoxelPos(Vec3<short>& inBlock, Vec3<int> const& p) {
    voxelBlockPosOfVoxelPos(inBlock, p.x, p.y, p.z);
  }
  static constexpr short blockVoxelAddressAndBlockIndex(long long& key, Vec3<int> const& p) {
    key = voxelBlockIndexOfVoxelPos(p);
    return static_cast<short>((p.z & 31) << 10 | (p.y & 31) << 5 | (p.x & 31));
  }
  static constexpr short blockVoxelAddressAndBlockIndex(long long& key, long long voxelAddress) {
    return blockVoxelAddressAndBlockIndex(key, voxelBlockPos(voxelAddress));
  }

  // Add the position of a voxel within its block to `p`, which must be the position of the block's
  // first voxel.
  static constexpr void addBlockVoxel(Vec3<int>& p, Vec3<short> const& inBlock) {
    p += Vec3<int>(inBlock);
  }
  static constexpr void addBlockVoxel(Vec3<int>& p, short inBlockAddress) {
    p += Vec3<int>(inBlockAddress & 31, inBlockAddress >> 5 & 31, inBlockAddress >> 10 & 31);
  }

  static constexpr bool isValidVoxel(Vec3<int> const& p) {
    return static_cast<unsigned int>(p.x | p.y | p.z) <= VoxelAddressShiftMask;
  }
  /// Returns true when the voxel lies at the boundary of its block along one of the first `dims`
  /// axes.
  static constexpr bool isOnBlockBoundary(Vec3<int> const& p, int dims) {
    for (int i = 0; i < dims; ++i) {
      if (p[i] % 32 == 0 || p[i] % 32 == 31) return true;
    }
    return false;
  }

  // List the addresses of the neighbours of a voxel. For neighbours outside the grid, the functions
  // with "Valid" in their names return -1, and those with "NoCheck" return meaningless addresses.
  static constexpr void getFaceNeighborsNoCheck(std::array<long long, 6>& list,
                                                Vec3<int> const& p) {
    listVoxels(list, p, m_faceNeighMask, voxel_offsets::ANYWHERE);
  }
  static constexpr void getFaceNeighborsNoCheck2D(std::array<long long, 4>& list,
                                                  Vec3<int> const& p) {
    listVoxels(list, p, m_faceNeighMask, voxel_offsets::ANYWHERE);
  }
  static constexpr void getNeighborsNoCheck(std::array<long long, 26>& list, Vec3<int> const& p) {
    listVoxels(list, p, m_neighMask, voxel_offsets::ANYWHERE);
  }
  static constexpr void getNeighborsNoCheck2D(std::array<long long, 8>& list, Vec3<int> const& p) {
    listVoxels(list, p, m_neighMask, voxel_offsets::ANYWHERE);
  }
  static constexpr void getValidFaceNeighbors(std::array<long long, 6>& list, Vec3<int> const& p) {
    listVoxels(list, p, m_faceNeighMask, isValidVoxel);
  }
  static constexpr void getValidFaceNeighbors2D(std::array<long long, 4>& list,
                                                Vec3<int> const& p) {
    listVoxels(list, p, m_faceNeighMask, isValidVoxel);
  }
  static constexpr void getValidNeighbors(std::array<long long, 26>& list, Vec3<int> const& p) {
    listVoxels(list, p, m_neighMask, isValidVoxel);
  }
  static constexpr void getValidNeighbors2D(std::array<long long, 8>& list, Vec3<int> const& p) {
    listVoxels(list, p, m_neighMask, isValidVoxel);
  }

  // List the keys of the neighbours of a block, given its position counted in blocks. The blocks
  // needn't exist. The key is -1 for neighbours outside the grid.
  static constexpr void getBlockFaceNeighbors(std::array<long long, 6>& list, Vec3<int> const& p) {
    listVoxels(list, p, m_faceNeighMask, isValidBlock);
  }
  static constexpr void getBlockFaceNeighbors2D(std::array<long long, 4>& list,
                                                Vec3<int> const& p) {
    listVoxels(list, p, m_faceNeighMask, isValidFlatBlock);
  }
  static constexpr void getBlockNeighbors(std::array<long long, 26>& list, Vec3<int> const& p) {
    listVoxels(list, p, m_neighMask, isValidBlock);
  }
  static constexpr void getBlockNeighbors2D(std::array<long long, 8>& list, Vec3<int> const& p) {
    listVoxels(list, p, m_neighMask, isValidFlatBlock);
  }

 private:
  static constexpr long long pack(long long x, long long y, long long z) {
    return z << 42 | y << 21 | x;
  }
  static constexpr bool isValidBlock(Vec3<int> const& p) {
    return static_cast<unsigned int>(p.x | p.y | p.z) <= VoxelBlockOrdMax;
  }
  static constexpr bool isValidFlatBlock(Vec3<int> const& p) {
    return static_cast<unsigned int>(p.x | p.y) <= VoxelBlockOrdMax;
  }
  template <std::size_t N, std::size_t M, typename IsValid>
  static constexpr void listVoxels(std::array<long long, N>& list, Vec3<int> const& p,
                                   std::array<Vec3<int>, M> const& offsets, IsValid isValid) {
    auto const pack = [](Vec3<int> const& q) { return voxelAddress(q); };
    voxel_offsets::listNeighbors(list, p, offsets, pack, isValid);
  }
};

/// Positions of voxels within a block. Valid coordinates are 0 to 31, and valid addresses 0 to
/// 32,767.
class InBlockPositions {
 public:
  static constexpr unsigned short numVoxels() { return 32768; }

  static constexpr auto m_faceNeighMask = voxel_offsets::steps<short, 6>(1, 1);
  static constexpr auto m_neighMask = voxel_offsets::steps<short, 26>(1, 3);
  static constexpr auto m_nonFaceNeighMask = voxel_offsets::steps<short, 20>(2, 3);
  // The offsets to the neighbours of a voxel, as differences between addresses within a block.
  static constexpr auto m_faceNeighAddrMask = voxel_offsets::inBlockSteps(m_faceNeighMask);
  static constexpr auto m_neighAddrMask = voxel_offsets::inBlockSteps(m_neighMask);

  static constexpr short voxelAddress(short x, short y, short z) {
    return static_cast<short>((z << 5 | y) << 5 | x);
  }
  static constexpr short voxelAddress(Vec3<short> const& p) { return voxelAddress(p.x, p.y, p.z); }
  static constexpr void voxelAddress(short& x, short& y, short& z, short address) {
    x = static_cast<short>(address & 31);
    y = static_cast<short>(address >> 5 & 31);
    z = static_cast<short>(address >> 10);
  }
  static constexpr void voxelAddress(Vec3<short>& p, short address) {
    voxelAddress(p.x, p.y, p.z, address);
  }

  static constexpr bool contains(Vec3<short> const& p) {
    return static_cast<unsigned short>(p.x | p.y | p.z) <= 31;
  }

  // Return true when the voxel lies at the boundary of the block along one of the first `dims`
  // axes. The boundary is one voxel thick, or `dist` voxels if this argument is given.
  static constexpr bool isOnBoundary(short address, int dims) {
    Vec3<short> p;
    voxelAddress(p, address);
    return isOnBoundary(p, dims);
  }
  static constexpr bool isOnBoundary(Vec3<short> const& p, int dims) {
    return isOnBoundary(p, dims, 1);
  }
  static constexpr bool isOnBoundary(Vec3<short> const& p, int dims, int dist) {
    for (int i = 0; i < dims; ++i) {
      if (p[i] < dist || p[i] > 31 - dist) return true;
    }
    return false;
  }
  static constexpr bool isOnBoundary(short x, short y, short z) {
    return isOnBoundary(Vec3<short>(x, y, z), 3);
  }
  static constexpr bool isOnBoundary2D(short x, short y) {
    return isOnBoundary(Vec3<short>(x, y, 0), 2);
  }

  // List the addresses of the neighbours of a voxel. The address is -1 for neighbours outside the
  // block.
  static constexpr void getFaceNeighbors(std::array<short, 6>& list, Vec3<short> const& p) {
    listVoxels(list, p, m_faceNeighMask, contains);
  }
  static constexpr void getFaceNeighbors2D(std::array<short, 4>& list, Vec3<short> const& p) {
    listVoxels(list, p, m_faceNeighMask, contains);
  }
  static constexpr void getNeighbors(std::array<short, 26>& list, Vec3<short> const& p) {
    listVoxels(list, p, m_neighMask, contains);
  }
  static constexpr void getNeighbors2D(std::array<short, 8>& list, Vec3<short> const& p) {
    listVoxels(list, p, m_neighMask, contains);
  }

  // List the addresses of the neighbours of a voxel without checking them. The voxel must not lie
  // at the boundary of the block, else the results are meaningless.
  static constexpr void getFaceNeighborsNoCheck(std::array<short, 6>& list, Vec3<short> const& p) {
    listVoxels(list, p, m_faceNeighMask, voxel_offsets::ANYWHERE);
  }
  static constexpr void getFaceNeighborsNoCheck2D(std::array<short, 4>& list,
                                                  Vec3<short> const& p) {
    listVoxels(list, p, m_faceNeighMask, voxel_offsets::ANYWHERE);
  }
  static constexpr void getNeighborsNoCheck(std::array<short, 26>& list, Vec3<short> const& p) {
    listVoxels(list, p, m_neighMask, voxel_offsets::ANYWHERE);
  }
  static constexpr void getNeighborsNoCheck2D(std::array<short, 8>& list, Vec3<short> const& p) {
    listVoxels(list, p, m_neighMask, voxel_offsets::ANYWHERE);
  }
  static constexpr void getFaceNeighborsNoCheck(std::array<short, 6>& list, short address) {
    addSteps(list, address, m_faceNeighAddrMask);
  }
  static constexpr void getFaceNeighborsNoCheck2D(std::array<short, 4>& list, short address) {
    addSteps(list, address, m_faceNeighAddrMask);
  }
  static constexpr void getNeighborsNoCheck(std::array<short, 26>& list, short address) {
    addSteps(list, address, m_neighAddrMask);
  }
  static constexpr void getNeighborsNoCheck2D(std::array<short, 8>& list, short address) {
    addSteps(list, address, m_neighAddrMask);
  }

 private:
  template <std::size_t N, std::size_t M, typename IsValid>
  static constexpr void listVoxels(std::array<short, N>& list, Vec3<short> const& p,
                                   std::array<Vec3<short>, M> const& offsets, IsValid isValid) {
    auto const pack = [](Vec3<short> const& q) { return voxelAddress(q); };
    voxel_offsets::listNeighbors(list, p, offsets, pack, isValid);
  }
  template <std::size_t N, std::size_t M>
  static constexpr void addSteps(std::array<short, N>& list, short address,
                                 std::array<short, M> const& steps) {
    auto const itself = [](short a) { return a; };
    voxel_offsets::listNeighbors(list, address, steps, itself, voxel_offsets::ANYWHERE);
  }
};

}  // namespace pxg::geometry
