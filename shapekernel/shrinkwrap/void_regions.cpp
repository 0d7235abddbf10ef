#include "shapekernel/shrinkwrap/void_regions.h"

namespace pxg::geometry {

namespace {

// Bit masks for a layer of 5 x 5 voxels: all voxels, those with the lowest x, and those with the
// highest x.
constexpr std::uint32_t LAYER = 0x1FFFFFF;
constexpr std::uint32_t FIRST_COLUMN = 0x108421;
constexpr std::uint32_t LAST_COLUMN = FIRST_COLUMN << 4;
/// The voxels that share a face with the central voxel.
constexpr VoxelCube FACES = {0, 1 << 12, 1 << 7 | 1 << 11 | 1 << 13 | 1 << 17, 1 << 12, 0};

VoxelCube common(VoxelCube a, VoxelCube const& b) {
  for (std::size_t i = 0; i < 5; ++i) a[i] &= b[i];
  return a;
}

VoxelCube joined(VoxelCube a, VoxelCube const& b) {
  for (std::size_t i = 0; i < 5; ++i) a[i] |= b[i];
  return a;
}

/// Returns the voxels together with all voxels that share a face with one of them.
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

/// Returns all voxels in the smallest box around the given ones.
VoxelCube boxOf(VoxelCube const& cube) {
  /// Sets all bits between the lowest and the highest set bit.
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

/// Returns the number of connected regions in `voids` that contain a voxel of `starts`.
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

namespace {

/// Counts the separate regions of void that meet around a voxel.
/// VoxelShrinkWrap::numVoidRegionsInNRing describes the arguments. stateAt(step) must return the
/// state of the voxel at the offset `step` from the given voxel.
template <typename StateAt>
int numVoidRegions(StateAt const& stateAt, unsigned int stopStates, bool innerVoidIsVoid, bool is3D,
                   int ringSize) {
  using Wrap = VoxelShrinkWrap;
  unsigned int const voidStates =
      1 << Wrap::OUTER_VOID | (innerVoidIsVoid ? 1 << Wrap::INNER_VOID : 0);
  if (stopStates != 0 && !innerVoidIsVoid) stopStates |= 1 << Wrap::INNER_VOID;
  int const reach = ringSize < 2 ? 1 : 2;
  std::array<VoxelCube, 4> cubes{};
  Vec3<int> step;
  for (step.z = is3D ? -reach : 0; step.z <= (is3D ? reach : 0); ++step.z) {
    for (step.y = -reach; step.y <= reach; ++step.y) {
      for (step.x = -reach; step.x <= reach; ++step.x) {
        cubes[stateAt(step)][static_cast<std::size_t>(step.z + 2)] |=
            1u << (5 * (step.y + 2) + step.x + 2);
      }
    }
  }
  VoxelCube isVoid{}, isStopping{};
  for (unsigned int state = 0; state < 4; ++state) {
    if (voidStates >> state & 1) isVoid = joined(isVoid, cubes[state]);
    if (stopStates >> state & 1) isStopping = joined(isStopping, cubes[state]);
  }
  constexpr VoxelCube NONE{};
  if (common(isStopping, FACES) != NONE || common(cubes[Wrap::OUTER_VOID], FACES) == NONE) return 0;
  return reach == 1 ? numVoidRegionsInOneRing(isVoid)
                    : numVoidRegionsInTwoRings(isVoid, cubes[Wrap::WRAP]);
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

bool VoxelShrinkWrap::anyFaceNeighborInInnerVoid(std::span<long long const> neighbors) const {
  return std::any_of(neighbors.begin(), neighbors.end(),
                     [this](long long address) { return state(address) == INNER_VOID; });
}

int VoxelShrinkWrap::numVoidRegionsInNRing(Vec3<int> const& voxel, unsigned char stopStates,
                                           bool innerVoidIsVoid, int ringSize) const {
  return numVoidRegions([&](Vec3<int> const& step) { return state(voxel + step, false); },
                        stopStates, innerVoidIsVoid, isRealVolume(), ringSize);
}

int VoxelShrinkWrap::numVoidRegionsInNRing(Vec3<short> const& voxel, VoxelBlock4States const& block,
                                           unsigned char stopStates, bool innerVoidIsVoid,
                                           bool is3D, int ringSize) {
  return numVoidRegions(
      [&](Vec3<int> const& step) { return block.state(Vec3<short>(Vec3<int>(voxel) + step)); },
      stopStates, innerVoidIsVoid, is3D, ringSize);
}

}  // namespace pxg::geometry
