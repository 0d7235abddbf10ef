// A table of the blocks in a shrink-wrap's domain, with functions that process many of them in
// parallel.
//
// The table is created at the start of each stage. It finds neighbouring blocks without a hash
// lookup, and numbers the blocks so that threads can process ranges of them. The numbers increase
// along x, then y, then z, like the keys of the blocks.

#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/pool_ranges.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

class DomainBlocks {
 public:
  /// Lists all blocks of the domain. Throws std::out_of_range when one is missing.
  explicit DomainBlocks(VoxelShrinkWrap const& wrap);
  /// Lists only the block with this key and the blocks that are at most `distance` blocks away from
  /// it.
  DomainBlocks(VoxelShrinkWrap const& wrap, long long key, int distance);

  unsigned int size() const { return static_cast<unsigned int>(m_blocks.size()); }
  bool isFlat() const { return m_isFlat; }
  VoxelBlock4States& operator[](unsigned int block) const { return *m_blocks[block]; }
  Vec3<int> position(unsigned int block) const {
    auto const i = static_cast<int>(block);
    return m_first + Vec3<int>(i % m_size.x, i / m_size.x % m_size.y, i / m_size.x / m_size.y);
  }
  long long key(unsigned int block) const {
    return SemiSparseVoxelGrid::voxelAddress(position(block));
  }
  /// Returns the index of the block at this position, or NO_ID when the table doesn't contain it.
  unsigned int find(Vec3<int> const& position) const {
    Vec3<int> const p = position - m_first;
    for (int i = 0; i < 3; ++i) {
      if (p[i] < 0 || p[i] >= m_size[i]) return NO_ID;
    }
    return static_cast<unsigned int>((p.z * m_size.y + p.y) * m_size.x + p.x);
  }
  unsigned int find(long long key) const { return find(SemiSparseVoxelGrid::voxelBlockPos(key)); }

  /// Calls visit(neighbor, step) for the given block itself and for all blocks that share a face,
  /// an edge or a corner with it. `step` is the direction from the given block to `neighbor`: -1, 0
  /// or 1 along each axis.
  template <typename Visit>
  void visitAround(unsigned int block, Visit const& visit) const {
    Vec3<int> const center = position(block);
    Vec3<int> step;
    for (step.z = -1; step.z <= 1; ++step.z) {
      for (step.y = -1; step.y <= 1; ++step.y) {
        for (step.x = -1; step.x <= 1; ++step.x) {
          unsigned int const neighbor = find(center + step);
          if (neighbor != NO_ID) visit(neighbor, step);
        }
      }
    }
  }

  // In the functions below, lists of blocks are in ascending order. Bit s of the argument `states`
  // selects the voxels in state s.

  bool hasStates(unsigned int block, unsigned int states) const;
  std::vector<unsigned int> withStates(unsigned int states) const;
  /// Returns the blocks that have voxels in one of `states` and lie near voxels in one of the
  /// states in `near`. Such a near voxel may be in the same block or in a block around it.
  std::vector<unsigned int> withStates(unsigned int states, unsigned int near) const;
  /// Returns those of the given blocks whose key is in `keys`. When `keys` is empty, returns all of
  /// the blocks.
  std::vector<unsigned int> withKeys(std::span<long long const> keys,
                                     std::vector<unsigned int> blocks) const;
  SmartAllocVector<long long> keys(std::vector<unsigned int> const& blocks) const;
  /// Returns the given blocks together with all blocks around them.
  std::vector<unsigned int> withNeighbors(std::vector<unsigned int> const& blocks) const;

  /// Calls job(i) for each index i of the list `blocks`, in parallel. The block blocks[i] is pinned
  /// during the call. Returns when all jobs are done.
  template <typename Job>
  void forEach(std::span<unsigned int const> blocks, Job const& job) const {
    forEachPinned(blocks, false, job);
  }
  /// Calls job(i) for each index i of the list `blocks`, in parallel. The block blocks[i] and all
  /// blocks around it are pinned during the call. Returns when all jobs are done.
  template <typename Job>
  void forEachAround(std::span<unsigned int const> blocks, Job const& job) const {
    forEachPinned(blocks, true, job);
  }
  template <typename Job>
  void forAll(Job const& job) const {
    std::vector<unsigned int> all(size());
    for (unsigned int i = 0; i < size(); ++i) all[i] = i;
    forEach(all, job);
  }

  /// Pins blocks while the object exists. Does nothing when the grid never packs its blocks.
  class Pins {
   public:
    Pins(DomainBlocks const& blocks, std::span<unsigned int const> list, bool withNeighbors);
    Pins(Pins const&) = delete;
    Pins& operator=(Pins const&) = delete;
    ~Pins();

   private:
    DomainBlocks const& m_blocks;
    std::vector<unsigned int> m_pinned;
  };

 private:
  /// Lists the blocks from position `first` up to, but not including, position `end`.
  DomainBlocks(VoxelShrinkWrap const& wrap, Vec3<int> const& first, Vec3<int> const& end);

  template <typename Job>
  void forEachPinned(std::span<unsigned int const> blocks, bool withNeighbors,
                     Job const& job) const {
    // Pins the blocks of a range together. Pinning them one by one would unpack their neighbours
    // again and again, and unpacking a block takes longer than most jobs.
    std::size_t const atOnce = m_packsBlocks ? 64 : 8;
    runRanges(m_pool, blocks.size(), atOnce, [&](std::size_t first, std::size_t last) {
      Pins const pins(*this, blocks.subspan(first, last - first), withNeighbors);
      for (std::size_t i = first; i < last; ++i) job(i);
    });
  }

  ThreadPoolBase& m_pool;
  bool m_isFlat;
  bool m_packsBlocks;
  Vec3<int> m_first, m_size;
  std::vector<VoxelBlock4States*> m_blocks;
};

}  // namespace pxg::geometry
