// The conversion of voxels and blocks to single integers, and the lists of their neighbours.

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "shapekernel/voxel/voxel_position.h"

using namespace pxg::geometry;

using Grid = VoxelGridPositions;
using Block = InBlockPositions;

TEST(VoxelPosition, IsPackedAndUnpacked) {
  Vec3<int> const voxel(33, 64, 95);
  // Each coordinate takes 21 bits, x lowest, then y from bit 21 and z from bit 42. The block key
  // packs the voxel divided by 32 in the same way: (33, 64, 95) lies in block (1, 2, 2).
  long long const address = 95LL << 42 | 64LL << 21 | 33, block = 2LL << 42 | 2LL << 21 | 1;
  EXPECT_EQ(Grid::voxelAddress(voxel), address);
  // unpacks voxel addresses, too, because block keys have the same format
  EXPECT_EQ(Grid::voxelBlockPos(address), voxel);
  EXPECT_EQ(Grid::voxelBlockIndexOfVoxelPos(voxel), block);
  EXPECT_EQ(Grid::voxelBlockIndexOfVoxelBlockPos(1, 2, 2), block);
  // The offset is the first voxel of the block, that is 32 times the block position.
  EXPECT_EQ(Grid::voxelBlockOffset(block), Vec3<int>(32, 64, 64));

  long long key = 0;
  // Within a block, 5 bits per coordinate are enough. The remainders of (33, 64, 95) by 32 are (1,
  // 0, 31), which gives 31 * 1024 + 0 * 32 + 1 = 31745. The key of the block comes back through
  // the first argument.
  EXPECT_EQ(Grid::blockVoxelAddressAndBlockIndex(key, voxel), 31745);
  EXPECT_EQ(key, block);
  EXPECT_EQ(Grid::blockVoxelAddressAndBlockIndex(key, address), 31745);
  Vec3<short> inBlock;
  // Yields the position inside the block, not the position of the block.
  Grid::voxelBlockPosOfVoxelPos(inBlock, voxel);
  EXPECT_EQ(inBlock, Vec3<short>(1, 0, 31));
  EXPECT_EQ(Block::voxelAddress(inBlock), 31745);
  Vec3<int> again = Grid::voxelBlockOffset(block);
  Grid::addBlockVoxel(again, short(31745));
  EXPECT_EQ(again, voxel);

  Vec3<int> unpacked;
  // All bits of -1 are set, so each coordinate unpacks to its largest value, 2^21 - 1.
  Grid::voxelAddress(unpacked, -1);
  EXPECT_EQ(unpacked, Vec3<int>(2097151, 2097151, 2097151));
}

TEST(VoxelPosition, KnowsItsLimits) {
  EXPECT_TRUE(Grid::isValidVoxel({2097151, 0, 0}));
  EXPECT_FALSE(Grid::isValidVoxel({2097152, 0, 0}));
  EXPECT_FALSE(Grid::isValidVoxel({-1, 0, 0}));
  EXPECT_TRUE(Grid::isOnBlockBoundary({32, 5, 5}, 3));
  // The number is the count of axes to look at: with 2, z is ignored, so z = 31 does not count
  // here.
  EXPECT_FALSE(Grid::isOnBlockBoundary({5, 5, 31}, 2));
  EXPECT_FALSE(Block::isOnBoundary(Vec3<short>(3, 30, 31), 2));
  EXPECT_TRUE(Block::isOnBoundary(Vec3<short>(3, 30, 31), 3));
  // The last argument is the thickness of the boundary in voxels. With 3, y = 29 belongs to it, as
  // 29 to 31 do; with 0, nothing does, not even y = 31.
  EXPECT_TRUE(Block::isOnBoundary(Vec3<short>(3, 29, 7), 2, 3));
  EXPECT_FALSE(Block::isOnBoundary(Vec3<short>(0, 31, 0), 3, 0));
  // 1057 = 1024 + 32 + 1 is voxel (1, 1, 1), while 1056 is (0, 1, 1) and touches the border in x.
  EXPECT_FALSE(Block::isOnBoundary(short(1057), 3));
  EXPECT_TRUE(Block::isOnBoundary(short(1056), 3));
}

namespace {

/// Returns the neighbours of a voxel in the order that all lists must have.
template <typename T>
std::vector<Vec3<T>> neighborsOf(Vec3<T> const& p, bool facesOnly, bool flat) {
  std::vector<Vec3<T>> result;
  // The digits of i in base 3 are the offsets plus one, with x running fastest. 13 is the voxel
  // itself, and a face neighbour differs along one axis only, so its squares add up to 1. The
  // faces come at i = 4, 10, 12, 14, 16 and 22, which is -z, -y, -x, +x, +y, +z.
  for (int i = 0; i < 27; ++i) {
    int const x = i % 3 - 1, y = i / 3 % 3 - 1, z = i / 9 - 1;
    if (i == 13 || (flat && z != 0) || (facesOnly && x * x + y * y + z * z > 1)) continue;
    result.push_back({T(p.x + x), T(p.y + y), T(p.z + z)});
  }
  return result;
}

// The length of the array tells which neighbours are meant: 4 and 6 are faces in 2D and 3D, 8 and
// 26 include the diagonals. A neighbour with a coordinate outside 0 to limit must keep its place
// in the list and hold -1.
template <typename Address, std::size_t N, typename T, typename Pack>
void expectNeighbors(void (*list)(std::array<Address, N>&, Vec3<T> const&), Vec3<T> const& p,
                     int limit, Pack pack) {
  bool const flat = N == 4 || N == 8;
  auto const expected = neighborsOf(p, N == 4 || N == 6, flat);
  // Guards the loop below, which reads N expected entries.
  ASSERT_EQ(expected.size(), N);
  std::array<Address, N> found;
  list(found, p);
  for (std::size_t i = 0; i < N; ++i) {
    Vec3<T> const& q = expected[i];
    bool const isInside = std::min({q.x, q.y, q.z}) >= 0 && std::max({q.x, q.y, q.z}) <= limit;
    EXPECT_EQ(found[i], isInside ? pack(q) : Address(-1)) << N << ' ' << i;
  }
}

}  // namespace

TEST(VoxelNeighbors, ComeInAFixedOrderAndEndAtTheBorder) {
  auto const inGrid = [](Vec3<int> const& p) {
    return (p.z * (1LL << 21) + p.y) * (1LL << 21) + p.x;
  };
  // The 2^21 voxels along an axis make 2^21 / 32 = 65536 blocks.
  constexpr int LAST_VOXEL = 2097151, LAST_BLOCK = 65535;
  for (int const last : {LAST_VOXEL, LAST_BLOCK}) {
    // Covers the lowest corner, a mix of upper and lower borders, an upper edge and a position
    // whose neighbours are all valid.
    for (Vec3<int> const p : {Vec3<int>(0, 0, 0), {last, 3, 0}, {5, last, last}, {7, 8, 9}}) {
      if (last == LAST_VOXEL) {
        expectNeighbors(Grid::getValidFaceNeighbors, p, last, inGrid);
        expectNeighbors(Grid::getValidFaceNeighbors2D, p, last, inGrid);
        expectNeighbors(Grid::getValidNeighbors, p, last, inGrid);
        expectNeighbors(Grid::getValidNeighbors2D, p, last, inGrid);
      } else {
        expectNeighbors(Grid::getBlockFaceNeighbors, p, last, inGrid);
        expectNeighbors(Grid::getBlockFaceNeighbors2D, p, last, inGrid);
        expectNeighbors(Grid::getBlockNeighbors, p, last, inGrid);
        expectNeighbors(Grid::getBlockNeighbors2D, p, last, inGrid);
      }
    }
  }
  // The unchecked lists do not look for the border, so they are only asked about a position away
  // from it.
  Vec3<int> const inside(7, 8, 9);
  expectNeighbors(Grid::getFaceNeighborsNoCheck, inside, LAST_VOXEL, inGrid);
  expectNeighbors(Grid::getFaceNeighborsNoCheck2D, inside, LAST_VOXEL, inGrid);
  expectNeighbors(Grid::getNeighborsNoCheck, inside, LAST_VOXEL, inGrid);
  expectNeighbors(Grid::getNeighborsNoCheck2D, inside, LAST_VOXEL, inGrid);
}

TEST(VoxelNeighbors, EndAtTheBorderOfABlock) {
  auto const inBlock = [](Vec3<short> const& p) { return short((p.z * 32 + p.y) * 32 + p.x); };
  for (Vec3<short> const p : {Vec3<short>(0, 5, 31), {31, 31, 0}, {1, 30, 7}}) {
    expectNeighbors(Block::getFaceNeighbors, p, 31, inBlock);
    expectNeighbors(Block::getFaceNeighbors2D, p, 31, inBlock);
    expectNeighbors(Block::getNeighbors, p, 31, inBlock);
    expectNeighbors(Block::getNeighbors2D, p, 31, inBlock);
  }

  Vec3<short> const inside(1, 30, 7);
  // Runs a list once with the position and once with the packed address of the same voxel, here 7
  // * 1024 + 30 * 32 + 1 = 8129. The array argument serves to deduce N. The lists come as generic
  // lambdas because one function pointer could not accept both kinds of argument.
  auto const expectSame = [&]<std::size_t N>(std::array<short, N> byPlace, auto list) {
    std::array<short, N> byAddress;
    list(byPlace, inside);
    list(byAddress, inBlock(inside));
    auto const expected = neighborsOf(inside, N <= 6, N == 4 || N == 8);
    for (std::size_t i = 0; i < N; ++i) {
      EXPECT_EQ(byPlace[i], inBlock(expected[i]));
      EXPECT_EQ(byAddress[i], inBlock(expected[i]));
    }
  };
  expectSame(std::array<short, 6>(),
             [](auto&& list, auto const& p) { Block::getFaceNeighborsNoCheck(list, p); });
  expectSame(std::array<short, 4>(),
             [](auto&& list, auto const& p) { Block::getFaceNeighborsNoCheck2D(list, p); });
  expectSame(std::array<short, 26>(),
             [](auto&& list, auto const& p) { Block::getNeighborsNoCheck(list, p); });
  expectSame(std::array<short, 8>(),
             [](auto&& list, auto const& p) { Block::getNeighborsNoCheck2D(list, p); });
}
