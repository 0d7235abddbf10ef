// Rules that change all voxels at once.
//
// A rule sees the states around a block and tells which of the block's voxels take another state.
// First it looks at all blocks, then all change, so that no block sees the changes of another and
// the result is the same for any number of threads.

#pragma once

#include <cstdint>
#include <vector>

#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"

namespace pxg::geometry {

/// New states for voxels of a block.
class VoxelChanges {
 public:
  template <int RIM>
  void set(VoxelBits<RIM> const& voxels, VoxelShrinkWrap::State state) {
    set(voxels.block(), state);
  }
  /// Where a voxel is set twice, the later state counts.
  void set(BlockRows const& voxels, VoxelShrinkWrap::State state);

  bool isEmpty() const { return m_changes.empty(); }
  unsigned int numVoxels() const;
  void apply(VoxelBlock4StatesField& field) const;

 private:
  struct Change {
    VoxelShrinkWrap::State state;
    BlockRows voxels;
  };
  std::vector<Change> m_changes;
};

/// Changes each listed block; the result is the number of voxels that were set. The blocks that
/// have some are appended to those that changed.
std::uint64_t applyChanges(DomainBlocks const& blocks, std::vector<unsigned int> const& list,
                           std::vector<VoxelChanges> const& changes,
                           std::vector<unsigned int>* changedBlocks = nullptr);

/// Appends to the lists the voxels that find(states, i) gives, as rows, for each listed block.
template <int RIM, typename Find>
void collectVoxels(DomainBlocks const& blocks, std::vector<unsigned int> const& list,
                   VoxelLists& voxels, Find const& find) {
  std::vector<std::vector<short>> found(list.size());
  blocks.forEachAround(list, [&](std::size_t i) {
    found[i] = addressesOf(find(StatesAround<RIM>(blocks, list[i]), i));
  });
  for (std::size_t i = 0; i < list.size(); ++i) {
    if (found[i].empty()) continue;
    std::vector<short>& all = voxels[blocks.key(list[i])];
    all.insert(all.end(), found[i].begin(), found[i].end());
  }
}

/// Calls rule(states, i, changes) for each listed block, i being its place in the list, and then
/// changes the blocks.
template <int RIM, typename Rule>
std::uint64_t changeVoxels(DomainBlocks const& blocks, std::vector<unsigned int> const& list,
                           Rule const& rule, std::vector<unsigned int>* changedBlocks = nullptr) {
  std::vector<VoxelChanges> changes(list.size());
  blocks.forEachAround(
      list, [&](std::size_t i) { rule(StatesAround<RIM>(blocks, list[i]), i, changes[i]); });
  return applyChanges(blocks, list, changes, changedBlocks);
}

}  // namespace pxg::geometry
