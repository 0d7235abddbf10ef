// Where voxels and blocks lie, and the whole numbers that stand for their places.
//
// A grid has 2^21 voxels along each axis, in blocks of 32 x 32 x 32. A voxel or a block of the grid
// is a number of 64 bits, with 21 for each coordinate; a voxel within its block is one of 16 bits,
// with 5 for each. Coordinates are packed as they are: those out of range spill into their
// neighbours' bits.

#pragma once

#include <array>
#include <cstddef>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

using math::Vec3;

namespace voxel_offsets {

/// The offsets to neighbours that move along at least and at most so many axes, z outermost and x
/// innermost.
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

/// Fills the list with the packed neighbours of a place, -1 where one is not valid. A list that is
/// shorter than the table takes the middle of it: the offsets within the x-y plane.
template <typename Address, std::size_t N, typename Place, typename Offset, std::size_t M,
          typename Pack, typename IsValid>
constexpr void listNeighbors(std::array<Address, N>& list, Place const& place,
                             std::array<Offset, M> const& offsets, Pack pack, IsValid isValid) {
  for (std::size_t i = 0; i < N; ++i) {
    Place const neighbor = static_cast<Place>(place + offsets[(M - N) / 2 + i]);
    list[i] = isValid(neighbor) ? pack(neighbor) : Address(-1);
  }
}

inline constexpr auto ANYWHERE = [](auto const&) { return true; };

}  // namespace voxel_offsets

/// Places in a grid; valid coordinates are 0 to 2,097,151.
class VoxelGridPositions {
 public:
  static constexpr int VoxelAddressShiftMask = 0x1FFFFF;
  static constexpr int VoxelBlockOrdMax = 0xFFFF;

  // The neighbours of a voxel or a block, in the order in which all lists give them.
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

  // The key of a block, from a voxel in it or from its own position, and back.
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
  /// The first voxel of the block.
  static constexpr Vec3<int> voxelBlockOffset(long long key) { return voxelBlockPos(key) * 32; }

  // A voxel's place in its block, as coordinates or as an address.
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

  // From the first voxel of a block to one in it.
  static constexpr void addBlockVoxel(Vec3<int>& p, Vec3<short> const& inBlock) {
    p += Vec3<int>(inBlock);
  }
  static constexpr void addBlockVoxel(Vec3<int>& p, short inBlockAddress) {
    p += Vec3<int>(inBlockAddress & 31, inBlockAddress >> 5 & 31, inBlockAddress >> 10 & 31);
  }

  static constexpr bool isValidVoxel(Vec3<int> const& p) {
    return static_cast<unsigned int>(p.x | p.y | p.z) <= VoxelAddressShiftMask;
  }
  /// Whether one of the first dims coordinates is the lowest or the highest in its block.
  static constexpr bool isOnBlockBoundary(Vec3<int> const& p, int dims) {
    for (int i = 0; i < dims; ++i) {
      if (p[i] % 32 == 0 || p[i] % 32 == 31) return true;
    }
    return false;
  }

  // The addresses of neighbouring voxels. Without a check, those beyond the grid are meaningless;
  // of the valid ones, they are -1.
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

  // The keys of the blocks around a block position, whether or not they exist; -1 beyond the grid.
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

/// Places within a block; valid coordinates are 0 to 31, and addresses 0 to 32767.
class InBlockPositions {
 public:
  static constexpr unsigned short numVoxels() { return 32768; }

  static constexpr auto m_faceNeighMask = voxel_offsets::steps<short, 6>(1, 1);
  static constexpr auto m_neighMask = voxel_offsets::steps<short, 26>(1, 3);
  static constexpr auto m_nonFaceNeighMask = voxel_offsets::steps<short, 20>(2, 3);
  // The same as differences of addresses.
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

  // Whether one of the first dims coordinates is the lowest or the highest, or nearer than dist to
  // the outside.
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

  // The addresses of neighbouring voxels, -1 beyond the block.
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

  // For voxels that are not on the boundary; of others, the lists are meaningless.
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
