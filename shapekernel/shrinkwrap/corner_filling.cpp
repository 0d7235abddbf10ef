// Moves the wrap outward at its concave corners.
//
// An outer void voxel is in a concave corner when it has wrap beside it along each axis and inner
// void diagonally across the corner. Such voxels join the wrap, and the wrap voxels behind them
// become inner void. This is repeated until nothing changes.
//
// After the first round, only blocks near the last changes are processed, because corners can
// appear only there.

#include "shapekernel/foundation/timer.h"
#include "shapekernel/shrinkwrap/step_rules.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

unsigned long long VoxelShrinkWrap::retractNonConvexWrap() {
  Timer const timer;
  DomainBlocks const blocks(*this);
  VoxelLists const& blocking = m_globalWorkingSets[BLOCKED_VOXELS];
  std::vector<unsigned int> const visited =
      blocks.withKeys(m_retractedBlockKeys, blocks.withStates(1 << OUTER_VOID, 1 << WRAP));
  std::vector<unsigned int> changed;
  changeVoxels<1>(
      blocks, visited,
      [&](StatesAround<1> const& states, std::size_t i, VoxelChanges& changes) {
        BlockRows joining = step_rules::voidInCorners(states, blocks.isFlat()).block();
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
  tell(2, "retracted %1 wrap voxels (%2 s)", numRemoved, timer.current());
  return numRemoved;
}

}  // namespace pxg::geometry
