// The void outside, and the wrap that faces it.

#include <algorithm>

#include "shapekernel/shrinkwrap/voxel_components.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

void VoxelShrinkWrap::makeCleanVoid() {
  DomainBlocks const blocks(*this);
  constexpr unsigned int VOID = 1 << OUTER_VOID | 1 << INNER_VOID;
  VoxelComponents const voids(blocks, VOID, VoxelComponents::THROUGH_FACES);
  std::vector<char> isOuter(voids.size());
  auto const floodFrom = [&](Vec3<int> const& seed) {
    std::size_t const component = contains(seed) ? voids.componentOf(seed) : VoxelComponents::NONE;
    if (component != VoxelComponents::NONE) isOuter[component] = true;
  };
  if (m_seedVoxels.empty() && !m_voxelDomain.isEmpty()) floodFrom(m_voxelDomain.min);
  for (Vec3<int> const& seed : m_seedVoxels) floodFrom(seed);

  std::vector<unsigned int> const withVoid = blocks.withStates(VOID);
  blocks.forEach(withVoid, [&](std::size_t i) {
    VoxelBlock4StatesField& field = *blocks[withVoid[i]].statesField();
    std::size_t const whole = voids.componentOfWhole(withVoid[i]);
    if (whole != VoxelComponents::NONE) {
      field.makeHomogeneous(isOuter[whole] ? OUTER_VOID : INNER_VOID);
      return;
    }
    BlockRows const outer = voids.voxelsOf(withVoid[i], isOuter);
    // All void becomes inner void, and then what the flood reaches becomes outer void.
    field.setState(INNER_VOID, 1 << GEOMETRY | 1 << WRAP);
    VoxelChanges changes;
    changes.set(outer, OUTER_VOID);
    if (!changes.isEmpty()) changes.apply(field);
  });
  reportProgress(blocks.size() * (1 + std::max<std::size_t>(m_seedVoxels.size(), 1)));
}

void VoxelShrinkWrap::keepOuterWrap() {
  DomainBlocks const blocks(*this);
  changeVoxels<1>(blocks, blocks.withStates(1 << WRAP),
                  [](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
                    changes.set(states.is(WRAP) & ~states.is(OUTER_VOID).touching(), INNER_VOID);
                  });
  reportProgress(2 * blocks.size());
}

}  // namespace pxg::geometry
