// Shrinks the wrap by one voxel at a time. In an earlier stage, the geometry has grown layer by
// layer. The wrap moves back onto these layers, starting with the newest one.
//
// The wrap moves by one voxel wherever a wrap voxel lies between an outer void voxel and a voxel of
// the newest layer. It doesn't move where the wrap voxel or the outer void voxel shares a face with
// inner void.
//
// In a move, the voxel of the layer joins the wrap. All other voxels of the layer become inner
// void. Then the old wrap voxel becomes outer void, unless it shares a face with inner void now.

#include "shapekernel/shrinkwrap/layer_record.h"
#include "shapekernel/shrinkwrap/step_rules.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

bool VoxelShrinkWrap::addCompressedLayerToWrap() {
  if (m_compressedLayers.empty()) return true;
  VoxelLists voxels;
  LayerRecord& record = m_compressedLayers.back();
  if (!record.file().empty() && !loadCompressedLayer(record)) return false;
  if (!uncompressLayer(voxels, record)) return false;

  DomainBlocks const blocks(*this);
  VoxelRows const layer(blocks, voxels);
  std::vector<unsigned int> visited = blocks.withNeighbors(layer.blocks());
  std::erase_if(visited, [&](unsigned int block) {
    return !layer.of(block) && !blocks.hasStates(block, 1 << WRAP);
  });
  VoxelRows joining(blocks), givingWay(blocks);
  changeVoxels<3>(
      blocks, visited, [&](StatesAround<3> const& states, std::size_t i, VoxelChanges& changes) {
        VoxelBits<3> const isInLayer = layer.around<3>(blocks, visited[i]);
        auto const move =
            step_rules::moveOnto(isInLayer, states, blocks.isFlat(), step_rules::ALL_FACES);
        changes.set(move.joining, WRAP);
        changes.set(isInLayer & ~move.joining, INNER_VOID);
        joining.set(visited[i], move.joining.block());
        givingWay.set(visited[i], move.givingWay.block());
      });
  m_compressedLayers.pop_back();

  if (m_useErosion) {
    // With erosion, no wrap voxel becomes outer void here, because erodeLayers removes unnecessary
    // wrap voxels later. The voxels that have just joined the wrap are stored for erodeLayers.
    m_erosionLayers.push_back(std::make_shared<VoxelRows>(std::move(joining)));
  } else {
    std::vector<unsigned int> const changing = givingWay.blocks();
    changeVoxels<1>(blocks, changing,
                    [&](StatesAround<1> const& states, std::size_t i, VoxelChanges& changes) {
                      auto const held = states.is(INNER_VOID).touching();
                      changes.set(common((~held).block(), *givingWay.of(changing[i])), OUTER_VOID);
                    });
  }
  VoxelRows const& joined = m_useErosion ? *m_erosionLayers.back() : joining;
  if (m_retractNonConvexRegions) {
    std::vector<unsigned int> const list = joined.blocks();
    collectVoxels<1>(blocks, list, m_globalWorkingSets[BLOCKED_VOXELS],
                     [&](StatesAround<1> const& states, std::size_t i) {
                       return common(step_rules::wrapAtInnerVoid(states).block(),
                                     *joined.of(list[i]));
                     });
  }
  reportProgress(2 * blocks.size());
  return true;
}

}  // namespace pxg::geometry
