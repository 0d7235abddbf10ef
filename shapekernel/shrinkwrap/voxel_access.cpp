// Reads and changes the states of single voxels, lists their neighbours, and counts voxels.

#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

// N and M may differ: the 2D variants pass a shorter list with the same offsets as the 3D
// variants.
template <std::size_t N, std::size_t M>
void listInDomain(std::array<long long, N>& list, Vec3<int> const& p,
                  std::array<Vec3<int>, M> const& offsets, BoundingBox<Vec3<int>> const& domain) {
  voxel_offsets::listNeighbors(
      list, p, offsets, [](Vec3<int> const& q) { return VoxelGridPositions::voxelAddress(q); },
      [&](Vec3<int> const& q) { return domain.contains(q); });
}

}  // namespace

Vec3<int> VoxelShrinkWrap::size() const {
  if (m_voxelDomain.isEmpty()) return {};
  // Both ends belong to the domain, hence the 1: from 2 to 5 there are 4 voxels.
  return m_voxelDomain.max - m_voxelDomain.min + Vec3<int>(1, 1, 1);
}

Vec3<int> VoxelShrinkWrap::voxelBlockSize() const {
  Vec3<int> const voxels = size();
  // Rounds up to whole blocks: 32 voxels give 1, 33 give 2, and 0 give 0.
  return {(voxels.x + 31) / 32, (voxels.y + 31) / 32, (voxels.z + 31) / 32};
}

unsigned long long VoxelShrinkWrap::numVoxels() const {
  // Widened before the product, since 2048 voxels along each axis already give 2^33, too many for
  // a 32-bit int.
  Vec3<unsigned long long> const n(size());
  return n.x * n.y * n.z;
}

unsigned long long VoxelShrinkWrap::numVoxelsOfState(unsigned char state) const {
  unsigned long long count = 0;
  for (auto const& [key, block] : m_voxelBlocks) {
    // The domain test is made per block, not per voxel.
    if (contains(key)) count += stateField(*block).numVoxelsOfState(state);
  }
  return count;
}

VoxelLists VoxelShrinkWrap::voxelsOfState(State state) const {
  DomainBlocks const blocks(*this);
  std::vector<unsigned int> const list = blocks.withStates(1u << state);
  std::vector<std::vector<short>> found(list.size());
  blocks.forEach(list, [&](std::size_t i) {
    // Each call writes only its own element of `found`. The map is filled afterwards in a single
    // loop, where blocks without a match get no entry.
    found[i] = addressesOf(rowsOfStates(*blocks[list[i]].statesField(), 1u << state));
  });
  VoxelLists voxels;
  for (std::size_t i = 0; i < list.size(); ++i) {
    if (!found[i].empty()) voxels.emplace(blocks.key(list[i]), std::move(found[i]));
  }
  return voxels;
}

unsigned long long VoxelShrinkWrap::numWrapVoxels() const {
  unsigned long long count = 0;
  for (auto const& [key, voxels] : m_wrapVoxels) count += voxels.size();
  return count;
}

unsigned char VoxelShrinkWrap::state(Vec3<int> const& p, bool noCheck) const {
  // With `noCheck`, p must lie in the domain, since nothing else here guards the block lookup.
  if (!noCheck && !contains(p)) return m_outsideState;
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, p);
  VoxelBlock const& block = voxelBlock(key);
  VoxelBlock4StatesField const& field = stateField(block);
  // The block is read without pinning only below compression level 2 and when its field is
  // uncompressed. Otherwise it stays pinned during the read.
  if (m_compressionLevel < 2 && !field.isCompressed()) return field.state(address);
  bool const pinned = block.addBlockUsageIfNeeded(m_4statesLayer);
  unsigned char const state = field.state(address);
  // Gives back only a usage that this call added.
  if (pinned) block.removeBlockUsage();
  return state;
}

unsigned char VoxelShrinkWrap::state(long long voxelAddress) const {
  // A negative address stands for a voxel outside the domain. Other addresses are read without a
  // domain check.
  return voxelAddress < 0 ? m_outsideState : state(voxelBlockPos(voxelAddress), true);
}

// There is no domain check here, and m_wrapVoxels is left as it is, so callers that rely on those
// lists must keep them in step.
bool VoxelShrinkWrap::setState(Vec3<int> const& p, unsigned char state, unsigned char keep) {
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, p);
  VoxelBlock& block = voxelBlock(key);
  bool const pinned = block.addBlockUsageIfNeeded(m_4statesLayer);
  bool const changed = stateField(block).setState(address, state, keep);
  if (pinned) block.removeBlockUsage();
  return changed;
}

void VoxelShrinkWrap::getFaceNeighbors(std::array<long long, 6>& list, Vec3<int> const& p) const {
  listInDomain(list, p, m_faceNeighMask, m_voxelDomain);
}
void VoxelShrinkWrap::getFaceNeighbors2D(std::array<long long, 4>& list, Vec3<int> const& p) const {
  listInDomain(list, p, m_faceNeighMask, m_voxelDomain);
}
void VoxelShrinkWrap::getNeighbors(std::array<long long, 26>& list, Vec3<int> const& p) const {
  listInDomain(list, p, m_neighMask, m_voxelDomain);
}
void VoxelShrinkWrap::getNeighbors2D(std::array<long long, 8>& list, Vec3<int> const& p) const {
  listInDomain(list, p, m_neighMask, m_voxelDomain);
}

}  // namespace pxg::geometry
