// The wrap moves into inner voids, and back out of those that lead nowhere.

#include <atomic>

#include "shapekernel/shrinkwrap/void_regions.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

void VoxelShrinkWrap::lockWrapVoxelsForRetractPenetration() {
  DomainBlocks const blocks(*this);
  collectVoxels<1>(blocks, blocks.withStates(1 << WRAP), m_lockedWrapVoxels,
                   [](StatesAround<1> const& states, std::size_t) {
                     return (states.is(WRAP) & states.is(INNER_VOID).touching()).block();
                   });
}

unsigned long long VoxelShrinkWrap::penetrateWrap() {
  DomainBlocks const blocks(*this);
  std::atomic<unsigned long long> numReached = 0;
  /// The wrap that can be left behind, where the voids around it hang together.
  auto const released = [&](StatesAround<2> const& states) {
    auto const inner = states.is(INNER_VOID), outer = states.is(OUTER_VOID);
    auto const wrap = states.is(WRAP), anyVoid = inner | outer;
    BlockRows rows{};
    forEachVoxel(
        (wrap & inner.touching() & outer.touching() & ~states.is(GEOMETRY).touching()).block(),
        [&](Vec3<int> const& voxel) {
          int const numRegions =
              numVoidRegionsInTwoRings(cubeAround(anyVoid, voxel, blocks.isFlat()),
                                       cubeAround(wrap, voxel, blocks.isFlat()));
          if (numRegions <= 2) addVoxel(rows, voxel);
        });
    return rows;
  };
  changeVoxels<2>(blocks, blocks.withStates(1 << INNER_VOID | 1 << WRAP, 1 << WRAP),
                  [&](StatesAround<2> const& states, std::size_t, VoxelChanges& changes) {
                    changes.set(states.is(INNER_VOID) & states.is(WRAP).touching(), WRAP);
                    numReached += changes.numVoxels();
                    if (m_useErosion) changes.set(released(states), OUTER_VOID);
                  });
  reportProgress(2 * blocks.size());
  return numReached;
}

bool VoxelShrinkWrap::retractPenetration() {
  DomainBlocks const blocks(*this);
  VoxelRows const locked(blocks, m_lockedWrapVoxels);
  std::vector<unsigned int> const visited =
      blocks.withStates(1 << OUTER_VOID | 1 << WRAP, 1 << WRAP);
  auto const numChanged = changeVoxels<2>(
      blocks, visited, [&](StatesAround<2> const& states, std::size_t i, VoxelChanges& changes) {
        auto const leaving = states.is(WRAP) & states.is(INNER_VOID).touching() &
                             ~locked.around<2>(blocks, visited[i]);
        changes.set(leaving, INNER_VOID);
        changes.set(states.is(OUTER_VOID) & states.isInDomain() & leaving.touching(), WRAP);
      });
  reportProgress(2 * blocks.size());
  return numChanged > 0;
}

}  // namespace pxg::geometry
