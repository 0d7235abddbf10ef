// Thinning of the wrap: voxels that neither outer void nor geometry holds go.

#include "shapekernel/shrinkwrap/block_job.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

using States = StatesAround<1>;
using Bits = VoxelBits<1>;

/// The wrap to be removed at one of the voids. What lies beyond the domain neither holds nor
/// removes.
Bits removable(States const& states, bool atOuterVoid) {
  auto const outer = states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain();
  auto const inner = states.is(VoxelShrinkWrap::INNER_VOID);
  auto const held =
      ((atOuterVoid ? inner : outer) | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
  return states.is(VoxelShrinkWrap::WRAP) & (atOuterVoid ? outer : inner).widened() & ~held;
}

// What geometry holds, or one of the voids.

Bits heldFromWithin(States const& states) {
  return (states.is(VoxelShrinkWrap::INNER_VOID) | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
}

Bits heldFromOutside(States const& states) {
  auto const outer = states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain();
  return (outer | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
}

}  // namespace

unsigned long long VoxelShrinkWrap::removeWrapVoxelsAtVoid(bool atOuterVoid) {
  DomainBlocks const blocks(*this);
  reportProgress(blocks.size());
  return removeWrapVoxelsAtVoid(atOuterVoid, blocks, nullptr);
}

unsigned long long VoxelShrinkWrap::removeWrapVoxelsAtVoid(
    bool atOuterVoid, DomainBlocks const& blocks, std::vector<unsigned int>* changedBlocks) {
  return changeVoxels<1>(
      blocks, blocks.withKeys(m_retractedBlockKeys, blocks.withStates(1 << WRAP)),
      [=](States const& states, std::size_t, VoxelChanges& changes) {
        changes.set(removable(states, atOuterVoid), atOuterVoid ? OUTER_VOID : INNER_VOID);
      },
      changedBlocks);
}

void VoxelShrinkWrap::prepareRemoveWrapVoxelAtVoid(BlockThreadData* record,
                                                   std::vector<short>* wrap, bool atOuterVoid) {
  if (!record || !wrap) return;
  if (atOuterVoid) record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  putList(*record, 1, takeVoxels(*wrap, removable(job.states(), atOuterVoid).block()));
  putList(*record, 2, std::exchange(*wrap, {}));
}

void VoxelShrinkWrap::makeSkinnyWrap(bool immediate) {
  if (immediate) {
    erodeWrapImmediately();
  } else if (m_useErosion) {
    while (erodeLayer(m_wrapVoxels)) {
    }
  } else {
    DomainBlocks const blocks(*this);
    std::vector<unsigned int> const withWrap = blocks.withStates(1 << WRAP);
    changeVoxels<1>(blocks, withWrap, [](States const& states, std::size_t, VoxelChanges& changes) {
      changes.set(states.is(WRAP) & ~heldFromWithin(states), OUTER_VOID);
    });
    changeVoxels<1>(blocks, withWrap, [](States const& states, std::size_t, VoxelChanges& changes) {
      changes.set(states.is(WRAP) & ~heldFromOutside(states), INNER_VOID);
    });
    reportProgress(4 * blocks.size());
  }
  removeWrapVoxelsAtVoid(false);
}

void VoxelShrinkWrap::lockWrapVoxelAtGeometryOrInnerVoid(BlockThreadData* record,
                                                         std::vector<short>* wrap) {
  if (!record || !wrap) return;
  record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  putList(*record, 0, takeVoxels(*wrap, heldFromWithin(job.states()).block()));
  putList(*record, 1, std::exchange(*wrap, {}));
}

void VoxelShrinkWrap::lockWrapVoxelsToOuterVoid(BlockThreadData* record) {
  if (!record) return;
  record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  std::vector<short> wrap = takeList(*record, 0);
  putList(*record, 2, takeVoxels(wrap, heldFromOutside(job.states()).block()));
  putList(*record, 0, takeVoxels(wrap, job.states().is(INNER_VOID).touching().block()));
  putList(*record, 1, std::move(wrap));
}

void VoxelShrinkWrap::setWrapVoxelsToVoid(BlockThreadData* record) {
  if (!record) return;
  record->owner->countJob();
  BlockChange(*record->block).set(takeList(*record, 1), OUTER_VOID);
}

void VoxelShrinkWrap::setFinalWrapVoxels(BlockThreadData* record, std::vector<short>* wrap,
                                         bool keepList0) {
  if (!record || !wrap) return;
  record->owner->countJob();
  *wrap = takeList(*record, 2);
  if (!keepList0) BlockChange(*record->block).set(takeList(*record, 0), INNER_VOID);
}

}  // namespace pxg::geometry
