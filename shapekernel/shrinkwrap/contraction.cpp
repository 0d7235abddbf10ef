// The way back: the wrap moves onto the layers that the dilation has added, newest first.
//
// A voxel of the layer joins the wrap when the wrap before it is exposed: behind that one lies the
// outer void, and no inner void is near. The exposed wrap voxel then gives way. What the wrap
// doesn't reach of the layer becomes inner void.

#include "shapekernel/shrinkwrap/block_job.h"
#include "shapekernel/shrinkwrap/layer_record.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

using States = StatesAround<3>;
using Bits = VoxelBits<3>;

struct Move {
  Bits joining, givingWay;
};

/// From the faces of the layer that have a bit in the mask, in the order of all lists.
Move moveOnto(Bits const& layer, States const& states, bool isFlat, int faces) {
  auto const awayFromInnerVoid = ~states.is(VoxelShrinkWrap::INNER_VOID).touching();
  auto const movable = states.is(VoxelShrinkWrap::WRAP) & awayFromInnerVoid;
  auto const open =
      states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain() & awayFromInnerVoid;
  Move move{Bits(isFlat), Bits(isFlat)};
  for (std::size_t face = 0; face < VoxelGridPositions::m_faceNeighMask.size(); ++face) {
    Vec3<int> const& outward = VoxelGridPositions::m_faceNeighMask[face];
    if ((isFlat && outward.z != 0) || !(faces >> face & 1)) continue;
    auto const exposed = movable & open.behind(outward);
    move.joining |= exposed.behind(outward);
    move.givingWay |= exposed & layer.behind(-outward);
  }
  move.joining &= layer;
  return move;
}

constexpr int ALL_FACES = 63;

template <int RIM>
VoxelBits<RIM> wrapAtInnerVoid(StatesAround<RIM> const& states) {
  return states.is(VoxelShrinkWrap::WRAP) & states.is(VoxelShrinkWrap::INNER_VOID).touching();
}

}  // namespace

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
  changeVoxels<3>(blocks, visited, [&](States const& states, std::size_t i, VoxelChanges& changes) {
    Bits const isInLayer = layer.around<3>(blocks, visited[i]);
    Move const move = moveOnto(isInLayer, states, blocks.isFlat(), ALL_FACES);
    changes.set(move.joining, WRAP);
    changes.set(isInLayer & ~move.joining, INNER_VOID);
    joining.set(visited[i], move.joining.block());
    givingWay.set(visited[i], move.givingWay.block());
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
    collectVoxels<1>(blocks, list, m_globalWorkingSets[2],
                     [&](StatesAround<1> const& states, std::size_t i) {
                       return common(wrapAtInnerVoid(states).block(), *joined.of(list[i]));
                     });
  }
  reportProgress(2 * blocks.size());
  return true;
}

void VoxelShrinkWrap::prepareCompressedLayerToWrap(BlockThreadData* record,
                                                   std::vector<short> const* layer) {
  if (!record || !layer) return;
  VoxelShrinkWrap const& owner = *record->owner;
  owner.countJob();
  BlockJob<3> const job(owner, record->key);
  Move const move = moveOnto(job.bitsOf(*layer), job.states(), !owner.isRealVolume(), ALL_FACES);
  std::vector<short> left = *layer;
  putList(*record, 0, takeVoxels(left, move.joining.block()));
  putList(*record, 1, std::move(left));
  if (!owner.m_useErosion) job.addTo(record->globalWorkingSets[0], move.givingWay);
}

bool VoxelShrinkWrap::prepareCompressedLayerToWrapNeighborCheckBlock(
    short const* neighbors, long long key, int mask, std::vector<short>& givingWay) const {
  std::array<long long, 6> addresses{};
  for (std::size_t i = 0; i < (isRealVolume() ? 6 : 4); ++i) {
    Vec3<int> neighbor = voxelBlockOffset(key);
    addBlockVoxel(neighbor, neighbors[i]);
    addresses[i] = voxelAddress(neighbor);
  }
  VoxelLists lists;
  bool const joins = prepareCompressedLayerToWrapNeighborCheckGrid(addresses.data(), mask, lists);
  append(givingWay, lists[key]);
  return joins;
}

bool VoxelShrinkWrap::prepareCompressedLayerToWrapNeighborCheckGrid(long long const* neighbors,
                                                                    int mask,
                                                                    VoxelLists& givingWay) const {
  if (mask == 0) return false;
  // A flat grid has no first and no last face.
  auto const first = static_cast<std::size_t>(std::countr_zero(static_cast<unsigned int>(mask)));
  int const shift = isRealVolume() ? 0 : 1;
  Vec3<int> const voxel =
      voxelBlockPos(neighbors[first]) - m_faceNeighMask[first + static_cast<std::size_t>(shift)];
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, voxel);
  BlockJob<3> const job(*this, key);
  Move const move =
      moveOnto(job.bitsOf(std::vector{address}), job.states(), !isRealVolume(), mask << shift);
  if (!m_useErosion) job.addTo(givingWay, move.givingWay);
  return isSet(move.joining.block(), address);
}

void VoxelShrinkWrap::updateToOuterVoidList(BlockThreadData* record,
                                            std::vector<short>* givingWay) {
  if (!record || !givingWay) return;
  BlockJob<1> const job(*record->owner, record->key);
  takeVoxels(*givingWay, job.states().is(INNER_VOID).touching().block());
}

void VoxelShrinkWrap::prepareBlockingVoxelsForNonConvexRetraction(BlockThreadData* record,
                                                                  std::vector<short> const* layer) {
  if (!record || !layer) return;
  BlockJob<1> const job(*record->owner, record->key);
  std::vector<short> blocking = takeList(*record, 0), joined = *layer;
  append(blocking, takeVoxels(joined, wrapAtInnerVoid(job.states()).block()));
  putList(*record, 0, std::move(blocking));
}

}  // namespace pxg::geometry
