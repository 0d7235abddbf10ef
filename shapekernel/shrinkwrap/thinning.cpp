// Thins the wrap: removes the voxels that are not needed to separate the outer void from inner void
// or geometry.

#include "shapekernel/shrinkwrap/step_rules.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

// Serves callers that hold no block list: it builds one for this call and passes no vector for the
// changed blocks.
unsigned long long VoxelShrinkWrap::removeWrapVoxelsAtVoid(bool atOuterVoid) {
  DomainBlocks const blocks(*this);
  reportProgress(blocks.size());
  return removeWrapVoxelsAtVoid(atOuterVoid, blocks, nullptr);
}

unsigned long long VoxelShrinkWrap::removeWrapVoxelsAtVoid(
    bool atOuterVoid, DomainBlocks const& blocks, std::vector<unsigned int>* changedBlocks) {
  // The flag picks both the rule and the new state, so a removed voxel joins the void at which it
  // was removable.
  return changeVoxels<1>(
      blocks, blocks.withKeys(m_retractedBlockKeys, blocks.withStates(1 << WRAP)),
      [=](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
        changes.set(step_rules::removable(states, atOuterVoid),
                    atOuterVoid ? OUTER_VOID : INNER_VOID);
      },
      changedBlocks);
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
    changeVoxels<1>(
        blocks, withWrap, [](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
          // A wrap voxel that is held from neither side goes to the outer void, because this pass
          // runs before the one for the inner void.
          changes.set(states.is(WRAP) & ~step_rules::heldFromWithin(states), OUTER_VOID);
        });
    // The list from before the first pass still serves: that pass only turns wrap into void, so no
    // block has gained wrap.
    changeVoxels<1>(
        blocks, withWrap, [](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
          changes.set(states.is(WRAP) & ~step_rules::heldFromOutside(states), INNER_VOID);
        });
    reportProgress(4 * blocks.size());
  }
  // All three branches end with this pass at the inner void.
  removeWrapVoxelsAtVoid(false);
}

}  // namespace pxg::geometry
