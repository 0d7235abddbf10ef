// Outer void in the corners of the wrap, with inner void across the corner, is filled: the wrap
// draws back from regions that are not convex.
//
// That goes on in ever fewer places, so after the first round only the blocks around a change are
// looked at.

#include <iostream>

#include "shapekernel/foundation/timer.h"
#include "shapekernel/shrinkwrap/block_job.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

template <int RIM>
VoxelBits<RIM> voidInCorners(StatesAround<RIM> const& states, bool isFlat) {
  auto const wrap = states.is(VoxelShrinkWrap::WRAP);
  auto const inner = states.is(VoxelShrinkWrap::INNER_VOID);
  VoxelBits<RIM> inCorner(isFlat);
  for (Vec3<int> const& corner : VoxelGridPositions::m_neighMask) {
    if (!corner.x || !corner.y || (corner.z == 0) != isFlat) continue;
    auto filled =
        inner.behind(corner) & wrap.behind({corner.x, 0, 0}) & wrap.behind({0, corner.y, 0});
    if (corner.z) filled &= wrap.behind({0, 0, corner.z});
    inCorner |= filled;
  }
  return inCorner & states.is(VoxelShrinkWrap::OUTER_VOID);
}

}  // namespace

unsigned long long VoxelShrinkWrap::retractNonConvexWrap() {
  Timer const timer;
  DomainBlocks const blocks(*this);
  VoxelLists const& blocking = m_globalWorkingSets[2];
  std::vector<unsigned int> const visited =
      blocks.withKeys(m_retractedBlockKeys, blocks.withStates(1 << OUTER_VOID, 1 << WRAP));
  std::vector<unsigned int> changed;
  changeVoxels<1>(
      blocks, visited,
      [&](StatesAround<1> const& states, std::size_t i, VoxelChanges& changes) {
        BlockRows joining = voidInCorners(states, blocks.isFlat()).block();
        auto const ofBlock = blocking.find(blocks.key(visited[i]));
        if (ofBlock != blocking.end()) joining = without(joining, rowsOf(ofBlock->second));
        changes.set(joining, WRAP);
      },
      &changed);

  if (!m_retractedBlockKeys.empty()) {
    auto const aroundChange = blocks.keys(blocks.withNeighbors(changed));
    m_retractedBlockKeys.insert(m_retractedBlockKeys.end(), aroundChange.begin(),
                                aroundChange.end());
  }
  unsigned long long const numRemoved = removeWrapVoxelsAtVoid(false, blocks, &changed);
  m_retractedBlockKeys = blocks.keys(blocks.withNeighbors(changed));
  if (m_verboseLevel >= 2) {
    log::printMsg(
        std::cout,
        ZYLString("retracted %1 wrap voxels (%2 s)").arg(numRemoved).arg(timer.current()));
  }
  return numRemoved;
}

void VoxelShrinkWrap::collectRetractNonConvexWrapCandidates(BlockThreadData* record,
                                                            std::vector<short> const* wrap) {
  if (!record || !wrap) return;
  record->result = record->owner->findCorners(record->key, *wrap, record->globalWorkingSets[0]);
}

bool VoxelShrinkWrap::collectRetractNonConvexWrapCandidates3D(Vec3<int> const& voxel,
                                                              VoxelLists& found) const {
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, voxel);
  return findCorners(key, {address}, found);
}

bool VoxelShrinkWrap::collectRetractNonConvexWrapCandidates2D(Vec3<int> const& voxel,
                                                              VoxelLists& found) const {
  return collectRetractNonConvexWrapCandidates3D(voxel, found);
}

/// Those that touch one of the block's voxels.
bool VoxelShrinkWrap::findCorners(long long key, std::vector<short> const& voxels,
                                  VoxelLists& found) const {
  BlockJob<2> const job(*this, key);
  auto const inCorners =
      voidInCorners(job.states(), !isRealVolume()) & job.bitsOf(voxels).touching();
  return job.addTo(found, inCorners);
}

}  // namespace pxg::geometry
