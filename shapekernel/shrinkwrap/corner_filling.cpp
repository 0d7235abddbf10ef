// Outer void in the corners of the wrap, with inner void across the corner, is filled: the wrap
// draws back from regions that are not convex.

#include <iostream>

#include "shapekernel/foundation/timer.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

unsigned long long VoxelShrinkWrap::retractNonConvexWrap() {
  Timer const timer;
  DomainBlocks const blocks(*this);
  VoxelRows const blocking(blocks, m_globalWorkingSets[2]);
  std::vector<unsigned int> const visited = blocks.aroundStates(1 << WRAP);
  changeVoxels<1>(
      blocks, visited, [&](StatesAround<1> const& states, std::size_t i, VoxelChanges& changes) {
        auto const wrap = states.is(WRAP), inner = states.is(INNER_VOID);
        VoxelBits<1> inCorner(blocks.isFlat());
        for (Vec3<int> const& corner : m_neighMask) {
          if (!corner.x || !corner.y || (corner.z != 0) != isRealVolume()) continue;
          auto filled =
              inner.behind(corner) & wrap.behind({corner.x, 0, 0}) & wrap.behind({0, corner.y, 0});
          if (corner.z) filled &= wrap.behind({0, 0, corner.z});
          inCorner |= filled;
        }
        BlockRows joining = (inCorner & states.is(OUTER_VOID)).block();
        if (BlockRows const* const rows = blocking.of(visited[i])) {
          for (std::size_t row = 0; row < joining.size(); ++row) joining[row] &= ~(*rows)[row];
        }
        changes.set(joining, WRAP);
      });
  unsigned long long const numRemoved = removeWrapVoxelsAtVoid(false);
  if (m_verboseLevel >= 2) {
    log::printMsg(
        std::cout,
        ZYLString("retracted %1 wrap voxels (%2 s)").arg(numRemoved).arg(timer.current()));
  }
  return numRemoved;
}

}  // namespace pxg::geometry
