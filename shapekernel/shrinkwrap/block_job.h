// A step on a single block, with lists of its voxels.
//
// A run takes its steps on all blocks at once and leaves the voxels in rows. Hosts that make steps
// of their own schedule a job for each block; it finds voxels by the rules of the run, in its block
// and beyond.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"

namespace pxg::geometry {

/// Voxels of a block of the domain and of a rim around it, without a look at their states.
template <int RIM>
class BlockVoxels {
 public:
  BlockVoxels(VoxelShrinkWrap const& wrap, long long key)
      : m_blocks(wrap, key, 1), m_block(m_blocks.find(key)) {}

  VoxelBits<RIM> bitsOf(BlockRows const& rows) const {
    VoxelBits<RIM> bits(m_blocks.isFlat());
    bits.addPart({}, [&rows](std::size_t row) { return rows[row]; });
    return bits;
  }
  VoxelBits<RIM> bitsOf(std::vector<short> const& voxels) const { return bitsOf(rowsOf(voxels)); }

  // Appends the voxels to the lists of their blocks. False when there are none.
  bool addTo(VoxelLists& lists, VoxelBits<RIM> const& voxels) const {
    return add(lists, voxels, true);
  }
  /// Only those in the blocks around.
  bool addBeyond(VoxelLists& lists, VoxelBits<RIM> const& voxels) const {
    return add(lists, voxels, false);
  }

 protected:
  DomainBlocks const m_blocks;
  unsigned int const m_block;

 private:
  bool add(VoxelLists& lists, VoxelBits<RIM> const& voxels, bool withOwn) const {
    bool isAny = false;
    m_blocks.visitAround(m_block, [&](unsigned int block, Vec3<int> const& step) {
      if (block == m_block && !withOwn) return;
      std::vector<short> const found = addressesOf(voxels.part(step));
      if (found.empty()) return;
      append(lists[m_blocks.key(block)], found);
      isAny = true;
    });
    return isAny;
  }
};

/// Looks at the states, too; the block and all around it are plain meanwhile.
template <int RIM>
class BlockJob : public BlockVoxels<RIM> {
 public:
  BlockJob(VoxelShrinkWrap const& wrap, long long key)
      : BlockVoxels<RIM>(wrap, key),
        m_pins(this->m_blocks, std::span(&this->m_block, 1), true),
        m_states(this->m_blocks, this->m_block) {}

  StatesAround<RIM> const& states() const { return m_states; }

 private:
  DomainBlocks::Pins const m_pins;
  StatesAround<RIM> const m_states;
};

/// Gives states to voxels of a block, which is plain meanwhile.
class BlockChange {
 public:
  explicit BlockChange(VoxelBlock& block) : m_block(static_cast<VoxelBlock4States&>(block)) {
    m_block.addBlockUsage();
  }
  BlockChange(BlockChange const&) = delete;
  BlockChange& operator=(BlockChange const&) = delete;
  ~BlockChange() { m_block.removeBlockUsage(); }

  /// The voxels that had another state.
  std::vector<short> set(std::vector<short> const& voxels, VoxelShrinkWrap::State state) const {
    std::vector<short> changed;
    for (short const voxel : voxels) {
      if (m_block.statesField()->setState(voxel, state, 0)) changed.push_back(voxel);
    }
    return changed;
  }

 private:
  VoxelBlock4States& m_block;
};

/// Takes the voxels that are in the rows out of the list.
inline std::vector<short> takeVoxels(std::vector<short>& list, BlockRows const& rows) {
  std::vector<short> taken, left;
  for (short const voxel : list) (isSet(rows, voxel) ? taken : left).push_back(voxel);
  list.swap(left);
  return taken;
}

}  // namespace pxg::geometry
