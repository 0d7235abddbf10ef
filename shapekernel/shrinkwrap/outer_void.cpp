// The void outside, and the wrap that faces it.

#include <algorithm>

#include "shapekernel/shrinkwrap/block_job.h"
#include "shapekernel/shrinkwrap/voxel_components.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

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

void VoxelShrinkWrap::propagateBlockVoxelStates(VoxelLists& beyond, long long key,
                                                std::vector<short> const& seeds,
                                                unsigned char state, unsigned char keep) {
  countJob();
  DomainBlocks const block(*this, key, 0);
  BlockChange const change(voxelBlock(key));
  VoxelComponents const pieces(block, 15u & ~(keep | 1u << state), VoxelComponents::THROUGH_FACES);
  std::vector<char> isReached(pieces.size());
  for (short const seed : seeds) {
    Vec3<int> voxel = voxelBlockOffset(key);
    addBlockVoxel(voxel, seed);
    std::size_t const piece = pieces.componentOf(voxel);
    if (piece != VoxelComponents::NONE) isReached[piece] = true;
  }
  BlockRows const reached = pieces.voxelsOf(0, isReached);
  change.set(addressesOf(reached), static_cast<State>(state));
  BlockVoxels<2> const voxels(*this, key);
  voxels.addBeyond(beyond, voxels.bitsOf(reached).touching());
}

void VoxelShrinkWrap::propagateBlockVoxelState(VoxelLists& beyond, long long key, short voxel,
                                               unsigned char state, unsigned char keep) {
  propagateBlockVoxelStates(beyond, key, {voxel}, state, keep);
}

void VoxelShrinkWrap::keepOuterWrap() {
  DomainBlocks const blocks(*this);
  changeVoxels<1>(blocks, blocks.withStates(1 << WRAP),
                  [](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
                    changes.set(states.is(WRAP) & ~states.is(OUTER_VOID).touching(), INNER_VOID);
                  });
  reportProgress(2 * blocks.size());
}

void VoxelShrinkWrap::prepareKeepOuterWrap(BlockThreadData* record, std::vector<short>* wrap) {
  if (!record || !wrap) return;
  BlockJob<1> const job(*record->owner, record->key);
  std::vector<short> kept = takeVoxels(*wrap, job.states().is(OUTER_VOID).touching().block());
  putList(*record, 1, std::exchange(*wrap, std::move(kept)));
}

}  // namespace pxg::geometry
