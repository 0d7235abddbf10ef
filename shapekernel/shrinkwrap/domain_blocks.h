// The blocks of a shrink-wrap's domain by position, and work on many of them at once.
//
// A table made at the start of a stage: neighbours are found without hashing, and threads take
// ranges of numbers. Blocks are numbered along x, then y, then z, which is the order of their keys.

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
  /// Throws std::out_of_range when a block of the domain is missing.
  explicit DomainBlocks(VoxelShrinkWrap const& wrap);
  /// Only the block and those that are no more than so many blocks away.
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
  /// NO_ID for a block that is not here.
  unsigned int find(Vec3<int> const& position) const {
    Vec3<int> const p = position - m_first;
    for (int i = 0; i < 3; ++i) {
      if (p[i] < 0 || p[i] >= m_size[i]) return NO_ID;
    }
    return static_cast<unsigned int>((p.z * m_size.y + p.y) * m_size.x + p.x);
  }
  unsigned int find(long long key) const { return find(SemiSparseVoxelGrid::voxelBlockPos(key)); }

  /// Calls visit(neighbour, step) for the block itself and all blocks around it.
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

  // Lists of blocks are in ascending order; sets of states have a bit for each.

  bool hasStates(unsigned int block, unsigned int states) const;
  std::vector<unsigned int> withStates(unsigned int states) const;
  /// Of these blocks, those that have voxels in one of the near states, in them or around.
  std::vector<unsigned int> withStates(unsigned int states, unsigned int near) const;
  /// Of these blocks, those with one of the keys; all when there are no keys.
  std::vector<unsigned int> withKeys(std::span<long long const> keys,
                                     std::vector<unsigned int> blocks) const;
  SmartAllocVector<long long> keys(std::vector<unsigned int> const& blocks) const;
  /// The blocks and all around them.
  std::vector<unsigned int> withNeighbors(std::vector<unsigned int> const& blocks) const;

  /// Calls job(i) on the pool for each place in the list, with the listed block pinned, and waits.
  template <typename Job>
  void forEach(std::span<unsigned int const> blocks, Job const& job) const {
    forEachPinned(blocks, false, job);
  }
  /// The same with all blocks around it pinned, too.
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

  /// Keeps blocks plain as long as it lives; does nothing where blocks are never packed.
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
  /// From the first position to the one before the end.
  DomainBlocks(VoxelShrinkWrap const& wrap, Vec3<int> const& first, Vec3<int> const& end);

  template <typename Job>
  void forEachPinned(std::span<unsigned int const> blocks, bool withNeighbors,
                     Job const& job) const {
    // Packing takes longer than most jobs: neighbours share the pins of a range.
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
