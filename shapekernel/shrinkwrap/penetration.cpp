// Moves the wrap into inner voids, and later back out of them.
//
// While the wrap moves inwards, each step after the first only processes blocks around the last
// changes, because the wrap can touch inner void only there.

#include <atomic>

#include "shapekernel/shrinkwrap/step_rules.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

// Has to run before the first penetration step, while the wrap is still at its initial place.
// `retractPenetration` later passes these voxels to the rule that decides which wrap voxels leave.
void VoxelShrinkWrap::lockWrapVoxelsForRetractPenetration() {
  DomainBlocks const blocks(*this);
  collectVoxels<1>(blocks, blocks.withStates(1 << WRAP), m_lockedWrapVoxels,
                   [](StatesAround<1> const& states, std::size_t) {
                     return (states.is(WRAP) & states.is(INNER_VOID).touching()).block();
                   });
}

unsigned long long VoxelShrinkWrap::penetrateWrap() {
  DomainBlocks const blocks(*this);
  // `penetrate` clears the keys before its first step, which therefore takes its blocks from the
  // states instead.
  std::vector<unsigned int> const visited = blocks.withKeys(
      m_retractedBlockKeys, blocks.withStates(1 << INNER_VOID | 1 << WRAP, 1 << WRAP));
  std::vector<unsigned int> changed;
  std::atomic<unsigned long long> numJoined = 0;
  changeVoxels<2>(
      blocks, visited,
      [&](StatesAround<2> const& states, std::size_t, VoxelChanges& changes) {
        changes.set(step_rules::joiningInside(states, states.is(WRAP)), WRAP);
        // Counts before the next rule adds its voxels. If 0 voxels join and 3 are left behind, the
        // step must return 0, because `penetrate` stops on that value.
        numJoined += changes.numVoxels();
        if (m_useErosion) changes.set(step_rules::leftBehind(states, blocks.isFlat()), OUTER_VOID);
      },
      &changed);
  // Includes the neighbors, because the rules look two voxels far and a change near a block's face
  // can affect the block next to it.
  m_retractedBlockKeys = blocks.keys(blocks.withNeighbors(changed));
  reportProgress(2 * blocks.size());
  return numJoined;
}

// Does one step outwards. `penetrateAndRetract` repeats it until it returns false or the step
// limit is reached, while `contract` does a single step and ignores the result.
bool VoxelShrinkWrap::retractPenetration() {
  DomainBlocks const blocks(*this);
  VoxelRows const locked(blocks, m_lockedWrapVoxels);
  std::vector<unsigned int> const visited =
      blocks.withStates(1 << OUTER_VOID | 1 << WRAP, 1 << WRAP);
  auto const numChanged = changeVoxels<2>(
      blocks, visited, [&](StatesAround<2> const& states, std::size_t i, VoxelChanges& changes) {
        VoxelBits<2> const left = step_rules::leaving(states, locked.around<2>(blocks, visited[i]));
        changes.set(left, INNER_VOID);
        // Needs `left` from the line before: the voxels that join outside replace those that leave
        // in the same step.
        changes.set(step_rules::joiningOutside(states, left), WRAP);
      });
  reportProgress(2 * blocks.size());
  return numChanged > 0;
}

}  // namespace pxg::geometry
