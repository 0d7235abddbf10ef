// Helpers for applications that process the steps of a shrink-wrap block by block, with lists of
// voxels.
//
// A normal run processes all blocks in each step. An application can instead schedule a job for
// each block. The job applies the same rules and finds voxels in its own block and in the
// surrounding ones.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"

namespace pxg::geometry {

/// Converts lists of voxel addresses into sets of bits, and such sets into lists. A set covers one
/// block and a rim of RIM voxels around this block. The states of the voxels are not read, so the
/// blocks may be packed.
template <int RIM>
class BlockVoxels {
 public:
  BlockVoxels(VoxelShrinkWrap const& wrap, long long key)
      : m_blocks(wrap, key, 1), m_block(m_blocks.find(key)) {}

  VoxelBits<RIM> bitsOf(BlockRows const& rows) const {
    VoxelBits<RIM> bits(m_blocks.isFlat());
    bits.addRowsOfNeighbor({}, [&rows](std::size_t row) { return rows[row]; });
    return bits;
  }
  VoxelBits<RIM> bitsOf(std::vector<short> const& voxels) const { return bitsOf(rowsOf(voxels)); }

  // Appends the voxels to the lists of the blocks in which they lie. Returns false when there are
  // no voxels.
  bool addTo(VoxelLists& lists, VoxelBits<RIM> const& voxels) const {
    return add(lists, voxels, true);
  }
  /// Appends only the voxels that lie outside the object's own block. Each voxel is added to the
  /// list of the block in which it lies. Returns false when there are no such voxels.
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
      std::vector<short> const found = addressesOf(voxels.rowsOfNeighbor(step));
      if (found.empty()) return;
      append(lists[m_blocks.key(block)], found);
      isAny = true;
    });
    return isAny;
  }
};

/// Reads the states of the voxels in a block and its rim for a job. The block and all blocks around
/// it stay pinned while the object exists.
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

/// Changes the states of voxels in a block. The block stays pinned while the object exists.
class BlockChange {
 public:
  explicit BlockChange(VoxelBlock& block) : m_block(static_cast<VoxelBlock4States&>(block)) {
    m_block.addBlockUsage();
  }
  BlockChange(BlockChange const&) = delete;
  BlockChange& operator=(BlockChange const&) = delete;
  ~BlockChange() { m_block.removeBlockUsage(); }

  /// Sets the state of the voxels. Returns those that had another state before.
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

/// Removes the voxels that are in `rows` from the list, and returns them.
inline std::vector<short> takeVoxels(std::vector<short>& list, BlockRows const& rows) {
  std::vector<short> taken, left;
  for (short const voxel : list) (isSet(rows, voxel) ? taken : left).push_back(voxel);
  list.swap(left);
  return taken;
}

}  // namespace pxg::geometry
