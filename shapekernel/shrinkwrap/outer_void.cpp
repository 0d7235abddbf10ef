// Separates the outer void from the voids inside, and keeps only the wrap that faces the outer
// void.
//
// When the geometry has grown, its outermost layer becomes the wrap. This layer has a component
// around each component of the grown geometry, and one in each void that the geometry encloses. A
// flood fill finds the outer void. Wrap voxels that don't share a face with the outer void lie
// inside, and become inner void.

#include <algorithm>

#include "shapekernel/shrinkwrap/voxel_components.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

int VoxelShrinkWrap::removeInnerVoxelSets() {
  if (sizeOfLayer(m_dilationFront) == 0) return NO_VOXEL_SETS;

  for (Vec3<int> const& seed : m_seedVoxels) {
    if (contains(seed) && state(seed, true) < GEOMETRY) continue;
    Vec3<float> position;
    getVoxelCenter(position, seed);
    tell(1,
         "Interior voxel shrink wrap failed: seed position [%1 %2 %3] is part of the dilated "
         "geometry or lies outside of volume domain!",
         position.x, position.y, position.z);
    return FAILED;
  }

  tellMemory(2, "getting voxel-sets -> for blocks only");
  setStates(m_dilationFront, WRAP);
  m_dilationFront.clear();
  tellMemory(2, "getting voxel-sets -> for global volume");
  // Counts the components only for detailed output, because this takes a flood fill.
  if (m_verboseLevel >= 2) tell(2, "# outer sets: %1", numOuterVoxelSets());
  reportProgress(numVoxelBlocks());
  return 0;
}

/// Returns the number of wrap components that share a face with outer void.
unsigned long long VoxelShrinkWrap::numOuterVoxelSets() {
  makeCleanVoid();
  DomainBlocks const blocks(*this);
  VoxelComponents const components(blocks, 1 << WRAP, VoxelComponents::THROUGH_CORNERS);
  VoxelLists outer;
  collectVoxels<1>(blocks, blocks.withStates(1 << WRAP), outer,
                   [](StatesAround<1> const& states, std::size_t) {
                     return (states.is(WRAP) & states.is(OUTER_VOID).touching()).block();
                   });
  std::vector<char> isOuter(components.size());
  for (auto const& [key, voxels] : outer) {
    for (short const address : voxels) {
      Vec3<int> voxel = voxelBlockOffset(key);
      addBlockVoxel(voxel, address);
      isOuter[components.componentOf(voxel)] = true;
    }
  }
  return static_cast<unsigned long long>(std::count(isOuter.begin(), isOuter.end(), true));
}

void VoxelShrinkWrap::makeCleanVoid() {
  constexpr unsigned char NO_VOID = 1 << GEOMETRY | 1 << WRAP;
  setStateOfBlocks(INNER_VOID, NO_VOID);
  DomainBlocks const blocks(*this);
  VoxelComponents const voids(blocks, 1 << INNER_VOID, VoxelComponents::THROUGH_FACES);
  std::vector<char> isOuter(voids.size());
  auto const floodFrom = [&](Vec3<int> const& seed) {
    std::size_t const component = contains(seed) ? voids.componentOf(seed) : VoxelComponents::NONE;
    if (component != VoxelComponents::NONE) isOuter[component] = true;
  };
  if (m_seedVoxels.empty() && !m_voxelDomain.isEmpty()) floodFrom(m_voxelDomain.min);
  for (Vec3<int> const& seed : m_seedVoxels) floodFrom(seed);

  std::vector<unsigned int> const withVoid = blocks.withStates(1 << INNER_VOID);
  blocks.forEach(withVoid, [&](std::size_t i) {
    VoxelBlock4StatesField& field = *blocks[withVoid[i]].statesField();
    std::size_t const whole = voids.componentOfWhole(withVoid[i]);
    if (whole != VoxelComponents::NONE) {
      if (isOuter[whole]) field.makeHomogeneous(OUTER_VOID);
      return;
    }
    VoxelChanges changes;
    changes.set(voids.voxelsOf(withVoid[i], isOuter), OUTER_VOID);
    if (!changes.isEmpty()) changes.apply(field);
  });
  reportProgress(blocks.size() * std::max<std::size_t>(m_seedVoxels.size(), 1));
}

void VoxelShrinkWrap::setStateOfBlocks(unsigned char state, unsigned char keep) {
  DomainBlocks const blocks(*this);
  runAll(*m_threadPool, blocks.size(), 64, [&](std::size_t i) {
    setStateOfBlock(&blocks[static_cast<unsigned int>(i)], state, keep, m_progressReporter,
                    m_threadPool.get());
  });
}

void VoxelShrinkWrap::setStateOfBlock(VoxelBlock4States* block, unsigned char state,
                                      unsigned char keep, ProgressReporter* reporter,
                                      ThreadPoolBase* pool) {
  if (!block) return;
  if (reporter && pool) pool->increaseProgressBar();
  bool const isPacked = block->isCompressed();
  if (isPacked) block->addBlockUsage();
  block->statesField()->setState(state, keep);
  if (isPacked) block->removeBlockUsage();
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
