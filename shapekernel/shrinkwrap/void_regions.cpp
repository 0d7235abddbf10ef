#include "shapekernel/shrinkwrap/void_regions.h"

namespace pxg::geometry {

namespace {

constexpr std::uint32_t LAYER = 0x1FFFFFF;
constexpr std::uint32_t FIRST_COLUMN = 0x108421;
constexpr std::uint32_t LAST_COLUMN = FIRST_COLUMN << 4;
constexpr VoxelCube FACES = {0, 1 << 12, 1 << 7 | 1 << 11 | 1 << 13 | 1 << 17, 1 << 12, 0};

VoxelCube common(VoxelCube a, VoxelCube const& b) {
  for (std::size_t i = 0; i < 5; ++i) a[i] &= b[i];
  return a;
}

VoxelCube joined(VoxelCube a, VoxelCube const& b) {
  for (std::size_t i = 0; i < 5; ++i) a[i] |= b[i];
  return a;
}

/// The voxels and those behind their faces.
VoxelCube grown(VoxelCube const& cube) {
  VoxelCube result;
  for (std::size_t i = 0; i < 5; ++i) {
    std::uint32_t const layer = cube[i];
    result[i] = layer | (layer & ~LAST_COLUMN) << 1 | (layer & ~FIRST_COLUMN) >> 1 |
                (layer << 5 & LAYER) | layer >> 5;
    if (i > 0) result[i] |= cube[i - 1];
    if (i < 4) result[i] |= cube[i + 1];
  }
  return result;
}

/// The smallest box around the voxels.
VoxelCube boxOf(VoxelCube const& cube) {
  /// All bits from the first set one to the last.
  auto const filled = [](std::uint32_t bits) {
    return bits ? ~std::uint32_t(0) << std::countr_zero(bits) &
                      ~std::uint32_t(0) >> std::countl_zero(bits)
                : 0;
  };
  std::uint32_t layers = 0, rows = 0, columns = 0;
  for (std::size_t z = 0; z < 5; ++z) {
    if (cube[z]) layers |= 1u << z;
    for (std::size_t y = 0; y < 5; ++y) {
      std::uint32_t const row = cube[z] >> 5 * y & 31;
      if (row) rows |= 1u << y;
      columns |= row;
    }
  }
  std::uint32_t layer = 0;
  for (std::size_t y = 0; y < 5; ++y) {
    if (filled(rows) >> y & 1) layer |= filled(columns) << 5 * y;
  }
  VoxelCube box{};
  for (std::size_t z = 0; z < 5; ++z) {
    if (filled(layers) >> z & 1) box[z] = layer;
  }
  return box;
}

/// The connected parts of the voids that hold a start.
int numRegions(VoxelCube const& voids, VoxelCube starts) {
  int count = 0;
  for (std::size_t z = 0; z < 5; ++z) {
    for (; starts[z]; ++count) {
      VoxelCube region{}, next{};
      next[z] = starts[z] & (0 - starts[z]);
      while (next != region) {
        region = next;
        next = common(grown(region), voids);
      }
      for (std::size_t i = 0; i < 5; ++i) starts[i] &= ~region[i];
    }
  }
  return count;
}

}  // namespace

int numVoidRegionsInOneRing(VoxelCube const& isVoid) {
  VoxelCube const starts = common(isVoid, FACES);
  return numRegions(common(isVoid, boxOf(starts)), starts);
}

int numVoidRegionsInTwoRings(VoxelCube const& isVoid, VoxelCube const& isWrap) {
  VoxelCube const wrap = common(isWrap, FACES);
  VoxelCube starts = common(isVoid, joined(FACES, grown(wrap)));
  VoxelCube const box = boxOf(joined(starts, wrap));
  return numRegions(common(isVoid, box), starts);
}

}  // namespace pxg::geometry
