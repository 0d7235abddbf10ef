// The way back: the wrap moves onto the layers that the dilation has added, newest first.
//
// A voxel of the layer joins the wrap when the wrap before it is exposed: behind that one lies the
// outer void, and no inner void is near. The exposed wrap voxel then gives way. What the wrap
// doesn't reach of the layer becomes inner void.

#include "shapekernel/shrinkwrap/layer_record.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

bool VoxelShrinkWrap::addCompressedLayerToWrap() {
  if (m_compressedLayers.empty()) return true;
  VoxelLists voxels;
  LayerRecord& record = m_compressedLayers.back();
  if (!loadCompressedLayer(record) || !uncompressLayer(voxels, record)) return false;

  DomainBlocks const blocks(*this);
  VoxelRows const layer(blocks, voxels);
  std::vector<unsigned int> visited = blocks.withNeighbors(layer.blocks());
  std::erase_if(visited, [&](unsigned int block) {
    return !layer.of(block) && !blocks.hasStates(block, 1 << WRAP);
  });
  VoxelRows joining(blocks), givingWay(blocks);
  changeVoxels<3>(
      blocks, visited, [&](StatesAround<3> const& states, std::size_t i, VoxelChanges& changes) {
        auto const isInLayer = layer.around<3>(blocks, visited[i]);
        auto const awayFromInnerVoid = ~states.is(INNER_VOID).touching();
        auto const movable = states.is(WRAP) & awayFromInnerVoid;
        auto const open = states.is(OUTER_VOID) & states.isInDomain() & awayFromInnerVoid;
        VoxelBits<3> joined(blocks.isFlat()), gives(blocks.isFlat());
        for (Vec3<int> const& outward : m_faceNeighMask) {
          if (blocks.isFlat() && outward.z != 0) continue;
          auto const exposed = movable & open.behind(outward);
          joined |= exposed.behind(outward);
          gives |= exposed & isInLayer.behind(-outward);
        }
        joined &= isInLayer;
        changes.set(joined, WRAP);
        changes.set(isInLayer & ~joined, INNER_VOID);
        joining.set(visited[i], joined.block());
        givingWay.set(visited[i], gives.block());
      });
  m_compressedLayers.pop_back();

  if (m_useErosion) {
    // Erosion alone decides what gives way.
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
    collectVoxels<1>(
        blocks, list, m_globalWorkingSets[2], [&](StatesAround<1> const& states, std::size_t i) {
          auto const facesInnerVoid = states.is(WRAP) & states.is(INNER_VOID).touching();
          return common(facesInnerVoid.block(), *joined.of(list[i]));
        });
  }
  reportProgress(2 * blocks.size());
  return true;
}

}  // namespace pxg::geometry
