// Outer void in the corners of the wrap, with inner void across the corner, is filled: the wrap
// draws back from regions that are not convex.
//
// That goes on in ever fewer places, so after the first round only the blocks around a change are
// looked at.

#include <iostream>

#include "shapekernel/foundation/timer.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

using Blocks = std::vector<unsigned int>;

void fillCorners(DomainBlocks const& blocks, VoxelRows const& blocking, Blocks const& visited,
                 Blocks& changed) {
  changeVoxels<1>(
      blocks, visited,
      [&](StatesAround<1> const& states, std::size_t i, VoxelChanges& changes) {
        auto const wrap = states.is(VoxelShrinkWrap::WRAP);
        auto const inner = states.is(VoxelShrinkWrap::INNER_VOID);
        VoxelBits<1> inCorner(blocks.isFlat());
        for (Vec3<int> const& corner : VoxelGridPositions::m_neighMask) {
          if (!corner.x || !corner.y || (corner.z == 0) != blocks.isFlat()) continue;
          auto filled =
              inner.behind(corner) & wrap.behind({corner.x, 0, 0}) & wrap.behind({0, corner.y, 0});
          if (corner.z) filled &= wrap.behind({0, 0, corner.z});
          inCorner |= filled;
        }
        BlockRows joining = (inCorner & states.is(VoxelShrinkWrap::OUTER_VOID)).block();
        if (BlockRows const* const rows = blocking.of(visited[i]))
          joining = without(joining, *rows);
        changes.set(joining, VoxelShrinkWrap::WRAP);
      },
      &changed);
}

}  // namespace

unsigned long long VoxelShrinkWrap::retractNonConvexWrap() {
  DomainBlocks const blocks(*this);
  VoxelRows const blocking(blocks, m_globalWorkingSets[2]);
  Blocks visited = blocks.withStates(1 << OUTER_VOID, 1 << WRAP);
  Blocks changed;
  unsigned long long total = 0;
  for (bool isFirst = true;; isFirst = false) {
    Timer const timer;
    fillCorners(blocks, blocking, visited, changed);
    visited = isFirst ? blocks.withStates(1 << WRAP) : blocks.withNeighbors(changed);
    Blocks thinned;
    unsigned long long const numRemoved = removeWrapVoxelsAtVoid(false, blocks, visited, &thinned);
    if (m_verboseLevel >= 2) {
      log::printMsg(
          std::cout,
          ZYLString("retracted %1 wrap voxels (%2 s)").arg(numRemoved).arg(timer.current()));
    }
    if (numRemoved == 0) return total;
    total += numRemoved;
    changed.insert(changed.end(), thinned.begin(), thinned.end());
    visited = blocks.withNeighbors(changed);
    changed = std::move(thinned);
  }
}

}  // namespace pxg::geometry
