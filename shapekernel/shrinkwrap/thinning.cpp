// Thinning of the wrap: voxels that neither outer void nor geometry holds go.

#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

unsigned long long VoxelShrinkWrap::removeWrapVoxelsAtVoid(bool atOuterVoid) {
  DomainBlocks const blocks(*this);
  reportProgress(blocks.size());
  return removeWrapVoxelsAtVoid(atOuterVoid, blocks, blocks.withStates(1 << WRAP), nullptr);
}

unsigned long long VoxelShrinkWrap::removeWrapVoxelsAtVoid(
    bool atOuterVoid, DomainBlocks const& blocks, std::vector<unsigned int> const& visited,
    std::vector<unsigned int>* changedBlocks) {
  State const removing = atOuterVoid ? OUTER_VOID : INNER_VOID;
  State const holding = atOuterVoid ? INNER_VOID : OUTER_VOID;
  return changeVoxels<1>(
      blocks, visited,
      [=](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
        // What lies beyond the domain neither holds nor removes.
        auto const held =
            ((states.is(holding) & states.isInDomain()) | states.is(GEOMETRY)).touching();
        auto const isAtVoid = (states.is(removing) & states.isInDomain()).widened();
        changes.set(states.is(WRAP) & isAtVoid & ~held, removing);
      },
      changedBlocks);
}

void VoxelShrinkWrap::makeSkinnyWrap(bool immediate) {
  if (immediate) {
    erodeWrapImmediately();
  } else if (m_useErosion) {
    while (erodeLayer(nullptr)) {
    }
  } else {
    DomainBlocks const blocks(*this);
    std::vector<unsigned int> const withWrap = blocks.withStates(1 << WRAP);
    changeVoxels<1>(blocks, withWrap,
                    [](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
                      auto const held = (states.is(INNER_VOID) | states.is(GEOMETRY)).touching();
                      changes.set(states.is(WRAP) & ~held, OUTER_VOID);
                    });
    changeVoxels<1>(blocks, withWrap,
                    [](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
                      auto const outer = states.is(OUTER_VOID) & states.isInDomain();
                      auto const held = (outer | states.is(GEOMETRY)).touching();
                      changes.set(states.is(WRAP) & ~held, INNER_VOID);
                    });
    reportProgress(4 * blocks.size());
  }
  removeWrapVoxelsAtVoid(false);
}

}  // namespace pxg::geometry
