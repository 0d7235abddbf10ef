// The wrap moves into inner voids, and back out of those that lead nowhere.
//
// What touches inner void now did not before the last step: only the blocks around its changes need
// to be looked at.

#include <atomic>

#include "shapekernel/shrinkwrap/block_job.h"
#include "shapekernel/shrinkwrap/void_regions.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

using Wrap = VoxelShrinkWrap;
using States = StatesAround<2>;
using Bits = VoxelBits<2>;

/// The inner void that joins the wrap from some of its voxels.
Bits joiningInside(States const& states, Bits const& wrap) {
  return states.is(Wrap::INNER_VOID) & wrap.touching();
}

/// The wrap that can be left behind, where the voids around it hang together.
BlockRows leftBehind(States const& states, bool isFlat) {
  Bits const inner = states.is(Wrap::INNER_VOID), outer = states.is(Wrap::OUTER_VOID);
  Bits const wrap = states.is(Wrap::WRAP), anyVoid = inner | outer;
  BlockRows left{};
  forEachVoxel(
      (wrap & inner.touching() & outer.touching() & ~states.is(Wrap::GEOMETRY).touching()).block(),
      [&](Vec3<int> const& voxel) {
        int const numRegions = numVoidRegionsInTwoRings(cubeAround(anyVoid, voxel, isFlat),
                                                        cubeAround(wrap, voxel, isFlat));
        if (numRegions <= 2) addVoxel(left, voxel);
      });
  return left;
}

/// The wrap that is taken back.
Bits leaving(States const& states, Bits const& locked) {
  return states.is(Wrap::WRAP) & states.is(Wrap::INNER_VOID).touching() & ~locked;
}

/// The outer void that takes the place of wrap that leaves.
Bits joiningOutside(States const& states, Bits const& leaving) {
  return states.is(Wrap::OUTER_VOID) & states.isInDomain() & leaving.touching();
}

}  // namespace

void VoxelShrinkWrap::lockWrapVoxelsForRetractPenetration() {
  DomainBlocks const blocks(*this);
  collectVoxels<1>(blocks, blocks.withStates(1 << WRAP), m_lockedWrapVoxels,
                   [](StatesAround<1> const& states, std::size_t) {
                     return (states.is(WRAP) & states.is(INNER_VOID).touching()).block();
                   });
}

unsigned long long VoxelShrinkWrap::penetrateWrap() {
  DomainBlocks const blocks(*this);
  std::vector<unsigned int> const visited = blocks.withKeys(
      m_retractedBlockKeys, blocks.withStates(1 << INNER_VOID | 1 << WRAP, 1 << WRAP));
  std::vector<unsigned int> changed;
  std::atomic<unsigned long long> numJoined = 0;
  changeVoxels<2>(
      blocks, visited,
      [&](States const& states, std::size_t, VoxelChanges& changes) {
        changes.set(joiningInside(states, states.is(WRAP)), WRAP);
        numJoined += changes.numVoxels();
        if (m_useErosion) changes.set(leftBehind(states, blocks.isFlat()), OUTER_VOID);
      },
      &changed);
  m_retractedBlockKeys = blocks.keys(blocks.withNeighbors(changed));
  reportProgress(2 * blocks.size());
  return numJoined;
}

void VoxelShrinkWrap::preparePenetration(BlockThreadData* record, std::vector<short> const* wrap) {
  if (!record || !wrap) return;
  VoxelShrinkWrap const& owner = *record->owner;
  owner.countJob();
  BlockJob<2> const job(owner, record->key);
  Bits const listed = job.bitsOf(*wrap), joining = joiningInside(job.states(), listed);
  std::vector<short> left;
  if (owner.m_useErosion) {
    left = addressesOf(common(leftBehind(job.states(), !owner.isRealVolume()), listed.block()));
  }
  putList(*record, 0, std::move(left));
  putList(*record, 1, addressesOf(joining.block()));
  record->globalWorkingSets[0].clear();
  bool const goesBeyond = job.addBeyond(record->globalWorkingSets[0], joining);
  record->result = goesBeyond || !record->voxelLists[1].empty();
}

void VoxelShrinkWrap::penetrationKeepWrapAtOuterVoid(BlockThreadData* record) {
  if (!record) return;
  record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  std::vector<short> left = takeList(*record, 0);
  takeVoxels(left, job.states().is(GEOMETRY).touching().block());
  putList(*record, 0, std::move(left));
}

void VoxelShrinkWrap::applyPenetration(BlockThreadData* record, std::vector<short>* wrap) {
  if (!record || !wrap) return;
  record->owner->countJob();
  BlockChange const change(*record->block);
  takeVoxels(*wrap, rowsOf(change.set(takeList(*record, 0), OUTER_VOID)));
  std::vector<short> const joined = change.set(takeList(*record, 1), WRAP);
  append(*wrap, joined);
  putList(*record, 1, {static_cast<short>(joined.size())});
}

bool VoxelShrinkWrap::retractPenetration() {
  DomainBlocks const blocks(*this);
  VoxelRows const locked(blocks, m_lockedWrapVoxels);
  std::vector<unsigned int> const visited =
      blocks.withStates(1 << OUTER_VOID | 1 << WRAP, 1 << WRAP);
  auto const numChanged = changeVoxels<2>(
      blocks, visited, [&](States const& states, std::size_t i, VoxelChanges& changes) {
        Bits const left = leaving(states, locked.around<2>(blocks, visited[i]));
        changes.set(left, INNER_VOID);
        changes.set(joiningOutside(states, left), WRAP);
      });
  reportProgress(2 * blocks.size());
  return numChanged > 0;
}

void VoxelShrinkWrap::prepareRectractPenetration(BlockThreadData* record,
                                                 std::vector<short> const* wrap) {
  if (!record || !wrap) return;
  VoxelShrinkWrap const& owner = *record->owner;
  owner.countJob();
  BlockJob<2> const job(owner, record->key);
  auto const locked = owner.m_lockedWrapVoxels.find(record->key);
  bool const hasLocked = locked != owner.m_lockedWrapVoxels.end();
  Bits const left =
      job.bitsOf(*wrap) &
      leaving(job.states(), job.bitsOf(hasLocked ? locked->second : std::vector<short>()));
  Bits const joining = joiningOutside(job.states(), left);
  putList(*record, 1, addressesOf(joining.block()));
  putList(*record, 2, addressesOf(left.block()));
  record->globalWorkingSets[1].clear();
  job.addBeyond(record->globalWorkingSets[1], joining);
}

void VoxelShrinkWrap::retractPenetrationApply(BlockThreadData* record, std::vector<short>* wrap) {
  if (!record || !wrap) return;
  record->owner->countJob();
  BlockChange const change(*record->block);
  std::vector<short> changed = change.set(takeList(*record, 2), INNER_VOID);
  takeVoxels(*wrap, rowsOf(changed));
  std::vector<short> const joined = change.set(takeList(*record, 1), WRAP);
  append(*wrap, joined);
  append(changed, joined);
  putList(*record, 1, std::move(changed));
}

}  // namespace pxg::geometry
