// After the dilation, its last layer becomes the wrap.
//
// The layer has a piece around each part of the input, and one in each void that it encloses. Which
// are the outer ones shows when the outer void is flooded: it touches no others, and these are
// dropped.

#include <iostream>
#include <sstream>

#include "shapekernel/shrinkwrap/voxel_components.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

int VoxelShrinkWrap::removeInnerVoxelSets() {
  DomainBlocks const blocks(*this);
  VoxelRows const front(blocks, m_dilationFront);
  std::vector<unsigned int> const changing = front.blocks();
  if (changing.empty()) return NO_VOXEL_SETS;

  for (Vec3<int> const& seed : m_seedVoxels) {
    if (contains(seed) && state(seed, true) < GEOMETRY) continue;
    if (m_verboseLevel >= 1) {
      Vec3<float> position;
      getVoxelCenter(position, seed);
      std::ostringstream text;
      text << "Interior voxel shrink wrap failed: seed position [" << position.x << " "
           << position.y << " " << position.z
           << "] is part of the dilated geometry or lies outside of volume domain!";
      log::printMsg(std::cout, text.str());
    }
    return FAILED;
  }

  std::vector<VoxelChanges> changes(changing.size());
  for (std::size_t i = 0; i < changing.size(); ++i) changes[i].set(*front.of(changing[i]), WRAP);
  applyChanges(blocks, changing, changes);
  m_dilationFront.clear();
  if (m_verboseLevel >= 2) {
    log::printMsg(std::cout, ZYLString("# outer sets: %1").arg(numOuterVoxelSets()));
  }
  reportProgress(blocks.size());
  return 0;
}

/// The pieces of the wrap that the outer void touches.
unsigned long long VoxelShrinkWrap::numOuterVoxelSets() {
  makeCleanVoid();
  DomainBlocks const blocks(*this);
  VoxelComponents const pieces(blocks, 1 << WRAP, VoxelComponents::THROUGH_CORNERS);
  VoxelLists outer;
  collectVoxels<1>(blocks, blocks.withStates(1 << WRAP), outer,
                   [](StatesAround<1> const& states, std::size_t) {
                     return (states.is(WRAP) & states.is(OUTER_VOID).touching()).block();
                   });
  std::vector<char> isOuter(pieces.size());
  for (auto const& [key, voxels] : outer) {
    for (short const address : voxels) {
      Vec3<int> voxel = voxelBlockOffset(key);
      addBlockVoxel(voxel, address);
      isOuter[pieces.componentOf(voxel)] = true;
    }
  }
  return static_cast<unsigned long long>(std::count(isOuter.begin(), isOuter.end(), true));
}

}  // namespace pxg::geometry
