// Finds the connected components of a set of voxels across all blocks.
//
// First, the components within each block are found: the rows of the block are split into runs of
// successive voxels, and runs that touch each other are united. Then these local components are
// united with those of the neighbouring blocks. A block whose voxels all belong to the set is a
// single local component right away, so large voids take hardly any time.

#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"

namespace pxg::geometry {

class VoxelComponents {
 public:
  enum Connection { THROUGH_FACES, THROUGH_CORNERS };

  static constexpr std::size_t NONE = ~std::size_t(0);

  /// Finds the components of the voxels that are in certain states: bit s of `states` selects state
  /// s.
  VoxelComponents(DomainBlocks const& blocks, unsigned int states, Connection connection);
  /// Finds the components of the given voxels.
  VoxelComponents(DomainBlocks const& blocks, VoxelRows const& voxels, Connection connection);

  std::size_t size() const { return m_size; }
  /// Returns the index of the component that the voxel belongs to, or NONE when the voxel is in no
  /// component.
  std::size_t componentOf(Vec3<int> const& voxel) const;
  /// Returns the index of the component that fills the whole block, or NONE when there is no such
  /// component.
  std::size_t componentOfWhole(unsigned int block) const {
    return m_isFull[block] ? m_components[m_firstLocalComponents[block]] : NONE;
  }
  /// Returns the voxels of the block that belong to one of the marked components.
  BlockRows voxelsOf(unsigned int block, std::vector<char> const& isMarked) const;
  /// Calls visit(component, first, length) for each run of successive voxels along x in the block.
  /// `first` is the position of the run's first voxel within the block.
  template <typename Visit>
  void visitRuns(unsigned int block, Visit const& visit) const {
    BlockRuns const& ofBlock = runs(block);
    if (ofBlock.numLocalComponents == 0) return;
    for (int row = 0; row < 1024; ++row) {
      for (Run const& run : ofBlock.row(row % 32, row / 32)) {
        visit(component(block, run), Vec3<int>(run.first, row % 32, row / 32),
              run.last - run.first + 1);
      }
    }
  }

 private:
  /// Successive voxels of a row, from x = `first` to x = `last`.
  struct Run {
    unsigned char first, last;
    unsigned short localComponent;  // index of the local component within the block
  };
  struct BlockRuns {
    std::vector<Run> runs;
    // The index of each row's first run in `runs`, followed by the total number of runs.
    std::vector<unsigned short> rowStarts;
    std::size_t numLocalComponents = 0;

    std::span<Run const> row(int y, int z) const {
      auto const i = static_cast<std::size_t>(32 * z + y);
      return std::span(runs).subspan(rowStarts[i], rowStarts[i + 1] - rowStarts[i]);
    }
  };

  VoxelComponents(DomainBlocks const& blocks, Connection connection);
  void joinLocalComponents();
  BlockRuns runsOf(BlockRows const& voxels) const;
  BlockRuns const& runs(unsigned int block) const {
    return m_isFull[block] ? m_fullBlock : m_runs[block];
  }
  std::size_t component(unsigned int block, Run const& run) const {
    return m_components[m_firstLocalComponents[block] + run.localComponent];
  }
  void joinWith(unsigned int block, unsigned int neighbor, Vec3<int> const& step);

  DomainBlocks const& m_blocks;
  bool const m_throughCorners;
  BlockRuns m_fullBlock;
  std::vector<char> m_isFull;
  std::vector<BlockRuns> m_runs;
  /// The index in m_components of each block's first local component. A local component consists of
  /// voxels that are connected within one block.
  std::vector<std::size_t> m_firstLocalComponents;
  /// For each local component of each block, the index of the component in the whole domain that it
  /// belongs to.
  std::vector<std::size_t> m_components;
  std::size_t m_size = 0;
};

}  // namespace pxg::geometry
