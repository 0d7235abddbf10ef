// Grows the geometry by one voxel into the surrounding void, and the wrap by one voxel into the
// inner void.

#include "shapekernel/shrinkwrap/layer_record.h"
#include "shapekernel/shrinkwrap/step_rules.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

// Moves the front in one pass over the blocks that can change, and hands back the new geometry
// voxels as lists by block key. doDilationStep keeps them in m_dilationFront and appends one
// record to m_compressedLayers, which addCompressedLayerToWrap later takes off at the back.
// dilateOuterWrap changes voxels without recording them.
void VoxelShrinkWrap::dilateGeometry(VoxelLists& grown, VoxelLists* fromOuterVoid,
                                     VoxelLists* fromInnerVoid) {
  DomainBlocks const blocks(*this);
  constexpr unsigned int NO_GEOMETRY = 1 << OUTER_VOID | 1 << INNER_VOID | 1 << WRAP;
  // Skips blocks made of geometry alone, and blocks with no geometry in or around them, because
  // neither can gain a geometry voxel in a step of one voxel.
  std::vector<unsigned int> const growing = blocks.withStates(NO_GEOMETRY, 1 << GEOMETRY);
  struct Lists {
    std::vector<short> grown, fromOuterVoid, fromInnerVoid;
  };
  // Each call writes just the entry of its own block, so calls for different blocks share no list.
  // The maps are filled afterwards in a single loop.
  std::vector<Lists> lists(growing.size());
  changeVoxels<1>(
      blocks, growing, [&](StatesAround<1> const& states, std::size_t i, VoxelChanges& changes) {
        auto const reached = step_rules::reachedByGeometry(states, states.is(GEOMETRY));
        changes.set(reached, GEOMETRY);
        lists[i].grown = addressesOf(reached.block());
        if (fromOuterVoid) {
          lists[i].fromOuterVoid = addressesOf((reached & states.is(OUTER_VOID)).block());
        }
        if (fromInnerVoid) {
          lists[i].fromInnerVoid = addressesOf((reached & states.is(INNER_VOID)).block());
        }
      });

  auto const move = [&](VoxelLists* into, std::vector<short> Lists::*list) {
    if (!into) return;
    into->clear();
    for (std::size_t i = 0; i < growing.size(); ++i) {
      std::vector<short>& voxels = lists[i].*list;
      // A block without such voxels gets no entry, so no list in the map is empty.
      if (!voxels.empty()) into->emplace(blocks.key(growing[i]), std::move(voxels));
    }
  };
  move(&grown, &Lists::grown);
  move(fromOuterVoid, &Lists::fromOuterVoid);
  move(fromInnerVoid, &Lists::fromInnerVoid);
  reportProgress(blocks.size());
}

void VoxelShrinkWrap::doDilationStep(bool storeLayer) {
  dilateGeometry(m_dilationFront, nullptr, nullptr);
  // The record is added even when the layer isn't stored, so each step leaves one to pop.
  LayerRecord& record = m_compressedLayers.emplace_back();
  if (!storeLayer) return;
  compressLayer(record, m_dilationFront, false);
  storeCompressedLayer(record);
}

void VoxelShrinkWrap::dilateOuterWrap(bool faceTestGeometry) {
  DomainBlocks const blocks(*this);
  changeVoxels<1>(blocks, blocks.withStates(1 << INNER_VOID, 1 << WRAP),
                  [=](StatesAround<1> const& states, std::size_t, VoxelChanges& changes) {
                    changes.set(
                        step_rules::reachedByWrap(states, states.is(WRAP), faceTestGeometry), WRAP);
                  });
  reportProgress(2 * blocks.size());
}

}  // namespace pxg::geometry
