// Returns the results of a run: the voxels as meshes, and the voxel at a position in space.

#include <algorithm>
#include <cmath>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/raw_mesh_utils.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"
#include "shapekernel/shrinkwrap/voxel_surface.h"

namespace pxg::geometry {

namespace {

/// A mask with a bit for each state of a voxel.
constexpr int ALL_STATES = 15;

// Clip boxes hold fractions of the voxel domain, not positions in space: in a domain from 10 to
// 50, the fraction 0.25 means voxel coordinate 20.
BoundingBox<Vec3<float>> const WHOLE({0, 0, 0}, {1, 1, 1});

/// Converts a number to int. Limits it to a range that includes all voxel coordinates.
int toInt(double value) { return static_cast<int>(std::clamp(value, -1e9, 1e9)); }

}  // namespace

void VoxelShrinkWrap::getWrapMesh(RawMesh& mesh, bool split, bool allFaces) const {
  getWrapMesh(mesh, WHOLE, split, allFaces);
}

void VoxelShrinkWrap::getWrapMesh(RawMesh& mesh, BoundingBox<Vec3<float>> const& clip, bool split,
                                  bool allFaces) const {
  // Falls back to collecting the voxels by their state when there is no list of wrap voxels.
  auto const voxels =
      m_wrapVoxels.empty() ? globalAddresses(voxelsOfState(WRAP)) : globalAddresses(m_wrapVoxels);
  // Keeps only faces whose neighbour is in the outer void, so that the inner side of the wrap
  // stays out unless `allFaces` is set.
  getVoxelSetMesh(mesh, voxels, allFaces ? ALL_STATES : 1 << OUTER_VOID, split, clip);
}

void VoxelShrinkWrap::getFilledGeometry(RawMesh& mesh, bool split, bool allFaces) const {
  getFilledGeometry(mesh, WHOLE, split, allFaces);
}

void VoxelShrinkWrap::getFilledGeometry(RawMesh& mesh, BoundingBox<Vec3<float>> const& clip,
                                        bool split, bool allFaces) const {
  // Starts from the wrap voxels as well, but keeps the faces that border the inner void. The faces
  // thus belong to the wrap, not to the void voxels.
  getVoxelSetMesh(mesh, globalAddresses(m_wrapVoxels), allFaces ? ALL_STATES : 1 << INNER_VOID,
                  split, clip);
}

void VoxelShrinkWrap::getVoxelMesh(RawMesh& mesh, unsigned char state, bool split,
                                   bool allFaces) const {
  getVoxelMesh(mesh, state, WHOLE, split, allFaces);
}

void VoxelShrinkWrap::getVoxelMesh(RawMesh& mesh, unsigned char state,
                                   BoundingBox<Vec3<float>> const& clip, bool split,
                                   bool allFaces) const {
  // Must come before the cast and the shift below. The mesh stays untouched in this case.
  if (state > WRAP) return;
  // Leaves out the voxel's own state, so that two neighbours of the same state get no face between
  // them. For state 2 the mask is 15 & ~4 = 11.
  getVoxelSetMesh(mesh, globalAddresses(voxelsOfState(static_cast<State>(state))),
                  allFaces ? ALL_STATES : ALL_STATES & ~(1 << state), split, clip);
}

SmartAllocVector<long long> VoxelShrinkWrap::globalAddresses(VoxelLists const& lists) const {
  SmartAllocVector<long long> addresses;
  for (auto const& [key, voxels] : lists) {
    for (short const address : voxels) {
      Vec3<int> voxel = voxelBlockOffset(key);
      addBlockVoxel(voxel, address);
      // Skips voxels outside the domain. In a two-dimensional grid, each block has 32 layers of
      // voxels, but only the first one belongs to the domain.
      if (contains(voxel)) addresses.push_back(voxelAddress(voxel));
    }
  }
  return addresses;
}

// Builds the mesh in two passes: first finds the blocks of the voxels and pins them, then tests
// the six neighbours of each voxel in the clip range. Bit s of `mask` asks for the faces whose
// neighbour has state s.
void VoxelShrinkWrap::getVoxelSetMesh(RawMesh& mesh, SmartAllocVector<long long> const& voxels,
                                      int mask, bool split,
                                      BoundingBox<Vec3<float>> const& clip) const {
  BoundingBox<Vec3<int>> range;
  for (int i = 0; i < 3; ++i) {
    // This form gives exactly the minimum for 0 and the maximum for 1, so WHOLE loses no voxels to
    // rounding.
    auto const along = [&](float fraction) {
      return (1 - fraction) * static_cast<float>(m_voxelDomain.min[i]) +
             fraction * static_cast<float>(m_voxelDomain.max[i]);
    };
    range.min[i] = toInt(std::floor(along(clip.min[i])));
    range.max[i] = toInt(std::ceil(along(clip.max[i])));
  }
  // The single layer has its upper corners at z = 1, whatever the clip box says.
  if (!isRealVolume()) range.max.z = 1;

  DomainBlocks const blocks(*this);
  std::vector<unsigned int> touched;
  for (long long const address : voxels) {
    Vec3<int> const p = voxelBlockPos(address);
    unsigned int const block = blocks.find(Vec3<int>(p.x >> 5, p.y >> 5, p.z >> 5));
    // Compares with the last entry only. This suffices to keep the list short because
    // globalAddresses() lists the voxels block by block.
    if (touched.empty() || touched.back() != block) touched.push_back(block);
  }
  DomainBlocks::Pins const pins(blocks, touched, true);
  // Splits a coordinate into block and place in the block: 70 gives block 2, place 6. A neighbour
  // at -1 gives block -1, place 31, so it is never mistaken for a voxel of block 0.
  auto const stateOf = [&](Vec3<int> const& p) {
    unsigned int const block = blocks.find(Vec3<int>(p.x >> 5, p.y >> 5, p.z >> 5));
    if (block == NO_ID) return m_outsideState;
    return blocks[block].state(InBlockPositions::voxelAddress(
        static_cast<short>(p.x & 31), static_cast<short>(p.y & 31), static_cast<short>(p.z & 31)));
  };

  std::vector<FacesOfVoxel> faces;
  for (long long const address : voxels) {
    Vec3<int> const voxel = voxelBlockPos(address);
    // Tests both extreme corners, because a voxel counts only if it lies entirely in the rounded
    // range.
    if (!range.contains(voxel) || !range.contains(voxel + Vec3<int>(1, 1, 1))) continue;
    unsigned int wanted = 0;
    for (unsigned int f = 0; f < 6; ++f) {
      // Without this, the lookup above a flat grid would read a layer of the block that is not
      // part of the domain.
      bool const leavesLayer = !isRealVolume() && VOXEL_FACES[f].z != 0;
      int const state = leavesLayer ? m_outsideState : stateOf(voxel + VOXEL_FACES[f]);
      if (mask >> state & 1) wanted |= 1u << f;
    }
    if (wanted) faces.push_back({voxel, static_cast<unsigned char>(wanted)});
  }

  mesh.createTriangles();
  mesh.reservePoints(static_cast<unsigned int>(voxels.size()));
  mesh.reserveTriangles(static_cast<unsigned int>(voxels.size()));
  mesh.createNormalIndices();
  addVoxelSurface(mesh, faces, size(), m_actualVoxelSize, m_gridOrigin, split);
  RawMeshUtils::resolveSimpleNonManifolds(mesh);
}

unsigned char VoxelShrinkWrap::getVoxelState(Vec3<float> const& position) const {
  Vec3<int> voxel;
  return getVoxelPos(voxel, position) ? state(voxel, true) : m_outsideState;
}

bool VoxelShrinkWrap::getVoxelPos(Vec3<int>& voxel, Vec3<float> const& position) const {
  Vec3<float> const inVoxels = (position - m_gridOrigin) / m_actualVoxelSize;
  for (int i = 0; i < 3; ++i) {
    // Clamping keeps NaN as it is, and converting NaN to int is undefined, so it needs its own
    // case.
    voxel[i] = std::isnan(inVoxels[i]) ? -1 : toInt(inVoxels[i]);
  }
  return contains(voxel);
}

// In a two-dimensional grid, `center.z` is also an input: the caller's value is taken as a depth
// in voxels and then scaled and shifted like x and y. With voxel size 0.5 and origin 10, voxel 3
// has its center at 3.5 * 0.5 + 10 = 11.75.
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

// Reads `corner.z` as a depth in voxels when the grid is two-dimensional, so it must be set before
// the call.
void VoxelShrinkWrap::getVoxelMinCorner(Vec3<float>& corner, Vec3<int> const& voxel) const {
  corner = Vec3<float>(static_cast<float>(voxel.x), static_cast<float>(voxel.y),
                       isRealVolume() ? static_cast<float>(voxel.z) : corner.z);
  corner = corner * m_actualVoxelSize + m_gridOrigin;
}

}  // namespace pxg::geometry
