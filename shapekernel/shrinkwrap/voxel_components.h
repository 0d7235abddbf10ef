// Connected pieces of voxels, found across all blocks.
//
// Each block splits its rows into runs of voxels and joins those that meet; then the runs at the
// faces of blocks are joined with those beyond. Blocks that are full count as one piece at once, so
// large voids cost next to nothing.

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

  /// Of the voxels that are in one of the states, a bit for each.
  VoxelComponents(DomainBlocks const& blocks, unsigned int states, Connection connection);
  VoxelComponents(DomainBlocks const& blocks, VoxelRows const& voxels, Connection connection);

  std::size_t size() const { return m_size; }
  /// NONE for a voxel in another state.
  std::size_t componentOf(Vec3<int> const& voxel) const;
  /// The component of all voxels of the block; NONE when there is no such.
  std::size_t componentOfWhole(unsigned int block) const {
    return m_isFull[block] ? m_components[m_firstPieces[block]] : NONE;
  }
  /// The voxels of the block that belong to marked components.
  BlockRows voxelsOf(unsigned int block, std::vector<char> const& isMarked) const;
  /// Calls visit(component, first, length) for the voxels of the block that follow each other along
  /// x, first being the place of one in the block.
  template <typename Visit>
  void visitRuns(unsigned int block, Visit const& visit) const {
    BlockRuns const& ofBlock = runs(block);
    if (ofBlock.numPieces == 0) return;
    for (int row = 0; row < 1024; ++row) {
      for (Run const& run : ofBlock.row(row % 32, row / 32)) {
        visit(component(block, run), Vec3<int>(run.first, row % 32, row / 32),
              run.last - run.first + 1);
      }
    }
  }

 private:
  /// Voxels of a row that follow each other.
  struct Run {
    unsigned char first, last;
    unsigned short piece;  // of those within the block
  };
  struct BlockRuns {
    std::vector<Run> runs;
    std::vector<unsigned short> rowStarts;  // places in the runs, and their end
    std::size_t numPieces = 0;

    std::span<Run const> row(int y, int z) const {
      auto const i = static_cast<std::size_t>(32 * z + y);
      return std::span(runs).subspan(rowStarts[i], rowStarts[i + 1] - rowStarts[i]);
    }
  };

  VoxelComponents(DomainBlocks const& blocks, Connection connection);
  void joinPieces();
  BlockRuns runsOf(BlockRows const& voxels) const;
  BlockRuns const& runs(unsigned int block) const {
    return m_isFull[block] ? m_fullBlock : m_runs[block];
  }
  std::size_t component(unsigned int block, Run const& run) const {
    return m_components[m_firstPieces[block] + run.piece];
  }
  void joinWith(unsigned int block, unsigned int neighbor, Vec3<int> const& step);

  DomainBlocks const& m_blocks;
  bool const m_throughCorners;
  BlockRuns m_fullBlock;
  std::vector<char> m_isFull;
  std::vector<BlockRuns> m_runs;
  /// Where the pieces of each block begin among all.
  std::vector<std::size_t> m_firstPieces;
  std::vector<std::size_t> m_components;  // of each piece
  std::size_t m_size = 0;
};

}  // namespace pxg::geometry
