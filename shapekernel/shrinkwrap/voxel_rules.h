// Applies a rule to all voxels at once.
//
// A rule is a function that gets the states around a block and tells which voxels of the block
// change. It is first evaluated for all blocks, and only then are the blocks changed. So no block
// sees the changes of another one, and the result doesn't depend on the number of threads.

#pragma once

#include <cstdint>
#include <vector>

#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"

namespace pxg::geometry {

/// A list of changes for one block: sets of voxels and their new states.
class VoxelChanges {
 public:
  template <int RIM>
  void set(VoxelBits<RIM> const& voxels, VoxelShrinkWrap::State state) {
    set(voxels.block(), state);
  }
  /// Adds a change. When a voxel is in several changes, the last one counts.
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

/// Applies changes[i] to the block list[i]. Returns the total number of voxels in the changes.
/// Appends the blocks that have changes to `changedBlocks`, unless that is null.
std::uint64_t applyChanges(DomainBlocks const& blocks, std::vector<unsigned int> const& list,
                           std::vector<VoxelChanges> const& changes,
                           std::vector<unsigned int>* changedBlocks = nullptr);

/// Calls find(states, i) for each block list[i]. Appends the voxels that `find` returns to the list
/// of this block in `voxels`.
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

/// Calls rule(states, i, changes) for each block list[i], and then applies the changes that the
/// rule has added. Returns the total number of voxels in the changes.
template <int RIM, typename Rule>
std::uint64_t changeVoxels(DomainBlocks const& blocks, std::vector<unsigned int> const& list,
                           Rule const& rule, std::vector<unsigned int>* changedBlocks = nullptr) {
  std::vector<VoxelChanges> changes(list.size());
  blocks.forEachAround(
      list, [&](std::size_t i) { rule(StatesAround<RIM>(blocks, list[i]), i, changes[i]); });
  return applyChanges(blocks, list, changes, changedBlocks);
}

}  // namespace pxg::geometry
