// Thins the wrap by turning single voxels into outer void, as long as this doesn't join regions of
// outer void that the wrap separates.
//
// The wrap is thinned in rounds. Each round first finds all voxels that can be removed, and then
// removes them at once. A wrap voxel stays when it separates two regions. In the same round, the
// wrap voxels beside it stay as well. Each of them could be removed alone, but removing all of them
// at once might open a hole.

#include "shapekernel/shrinkwrap/step_rules.h"
#include "shapekernel/shrinkwrap/void_regions.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

using Bits = VoxelBits<2>;

/// Returns the voxels that must stay in the wrap because of the voxels in `holding`. Each voxel in
/// `holding` separates two regions of outer void, and removing all of its neighbours at once could
/// open a hole.
///
/// Only some neighbours of such a voxel must stay: those in the directions parallel to a face that
/// the voxel shares with outer void.
Bits heldBy(Bits const& holding, Bits const& outerVoid, bool isFlat) {
  std::array<Bits, 3> const atVoid = [&] {
    auto const along = [&](int axis) {
      Vec3<int> const step = Vec3<int>::axis(axis + 1);
      return isFlat && axis == 2 ? Bits(isFlat)
                                 : outerVoid.withNeighborAt(step) | outerVoid.withNeighborAt(-step);
    };
    return std::array{along(0), along(1), along(2)};
  }();
  Bits held(isFlat);
  for (int axis = 0; axis < (isFlat ? 2 : 3); ++axis) {
    auto const next = static_cast<std::size_t>(axis + 1) % 3;
    Bits const exposedBeside = holding & (atVoid[next] | atVoid[(next + 1) % 3]);
    Vec3<int> const step = Vec3<int>::axis(axis + 1);
    held |= exposedBeside.withNeighborAt(step) | exposedBeside.withNeighborAt(-step);
  }
  return held;
}

}  // namespace

bool VoxelShrinkWrap::erodeLayers() {
  bool eroded = false;
  for (auto const& layer : m_erosionLayers) eroded |= erode(layer.get());
  return eroded;
}

bool VoxelShrinkWrap::erodeLayer(VoxelLists& layer) {
  if (&layer == &m_wrapVoxels) return erode(nullptr);
  DomainBlocks const blocks(*this);
  VoxelRows rows(blocks, layer);
  bool const eroded = erode(&rows);
  for (auto& [key, voxels] : layer) {
    BlockRows const* const left = rows.of(blocks.find(key));
    voxels = left ? addressesOf(*left) : std::vector<short>();
  }
  return eroded;
}

bool VoxelShrinkWrap::erode(VoxelRows* layer) {
  DomainBlocks const blocks(*this);
  for (bool eroded = false;; eroded = true) {
    std::vector<unsigned int> const visited =
        layer ? layer->blocks() : blocks.withStates(1 << WRAP);
    VoxelRows removable(blocks), splitting(blocks);
    blocks.forEachAround(visited, [&](std::size_t i) {
      StatesAround<2> const states(blocks, visited[i]);
      auto const exposed =
          step_rules::exposedWrap(states, blocks.isFlat(), layer ? layer->of(visited[i]) : nullptr);
      removable.set(visited[i], exposed.removable);
      splitting.set(visited[i], exposed.splitting);
    });

    std::vector<unsigned int> const changing = removable.blocks();
    std::uint64_t numRemovable = 0;
    for (unsigned int const block : changing) numRemovable += countVoxels(*removable.of(block));
    std::uint64_t const numEroded = changeVoxels<2>(
        blocks, changing, [&](StatesAround<2> const& states, std::size_t i, VoxelChanges& changes) {
          Bits const held = heldBy(splitting.around<2>(blocks, changing[i]), states.is(OUTER_VOID),
                                   blocks.isFlat());
          changes.set(without(*removable.of(changing[i]), held.block()), OUTER_VOID);
        });
    if (layer) {
      for (unsigned int const block : changing) {
        layer->set(block, without(*layer->of(block), *removable.of(block)));
      }
    }
    if (numEroded == 0) return eroded;
    if (layer && numEroded == numRemovable) return true;
  }
}

/// Removes voxels one after the other, so that each decision takes the previously removed voxels
/// into account. This is why the blocks can't be processed in parallel.
void VoxelShrinkWrap::erodeWrapImmediately() {
  DomainBlocks const blocks(*this);
  for (unsigned int const block : blocks.withStates(1 << WRAP)) {
    DomainBlocks::Pins const pins(blocks, std::span(&block, 1), true);
    StatesAround<2> const states(blocks, block);
    Bits const held = (states.is(INNER_VOID) | states.is(GEOMETRY)).touching();
    Bits outer = states.is(OUTER_VOID);
    BlockRows eroded{};
    forEachVoxel((states.is(WRAP) & ~held).block(), [&](Vec3<int> const& voxel) {
      if (numVoidRegionsInOneRing(cubeAround(outer, voxel, blocks.isFlat())) != 1) return;
      outer.add(voxel);
      addVoxel(eroded, voxel);
    });
    VoxelChanges changes;
    changes.set(eroded, OUTER_VOID);
    if (!changes.isEmpty()) changes.apply(*blocks[block].statesField());
  }
}

}  // namespace pxg::geometry
