/*
 * Finds the connected components of a set of voxels that spans many blocks. Each block's rows are
 * split into runs of consecutive voxels along x, and runs that meet are united into local
 * components of the block. These get consecutive numbers over all blocks, and a second union-find
 * unites them across block borders. From then on m_components maps each local component to its
 * final index, which the queries look up. The runs of all blocks must therefore be complete before
 * joinLocalComponents is called.
 */
#include "shapekernel/shrinkwrap/voxel_components.h"

#include <bit>

namespace pxg::geometry {

namespace {

// The functions below implement a union-find structure. United elements form a tree, in which each
// element refers to an earlier one, its parent. The first element of a tree refers to itself.
// parent(i) must return a reference to the parent of element i.

template <typename Parent>
std::size_t rootOf(std::size_t element, Parent const& parent) {
  while (parent(element) != element) {
    // Shortens the path on the way up by skipping to the grandparent. With the chain 3, 2, 1, 0, a
    // search from 3 links 3 to 1, moves to 1 and then reaches 0.
    parent(element) = parent(parent(element));
    element = parent(element);
  }
  return element;
}

template <typename Parent>
void join(std::size_t a, std::size_t b, Parent const& parent) {
  a = rootOf(a, parent);
  b = rootOf(b, parent);
  using Number = std::remove_reference_t<decltype(parent(a))>;
  // The smaller root always becomes the parent, so no parent has a higher index than its child.
  // numberTrees relies on this. When both roots are equal, the root just refers to itself again.
  parent(std::max(a, b)) = static_cast<Number>(std::min(a, b));
}

/// Replaces each parent by the index of the element's tree. Returns the number of trees.
template <typename Parent>
std::size_t numberTrees(std::size_t numElements, Parent const& parent) {
  using Number = std::remove_reference_t<decltype(parent(0))>;
  std::size_t numTrees = 0;
  // One ascending pass is enough, because an earlier parent already holds its tree's index. The
  // parents 0, 0, 2, 1, 2 become 0, 0, 1, 0, 1, which makes 2 trees. Afterwards the values are no
  // longer parents, so rootOf and join must not be used on them.
  for (std::size_t i = 0; i < numElements; ++i) {
    parent(i) = parent(i) == i ? static_cast<Number>(numTrees++) : parent(parent(i));
  }
  return numTrees;
}

/// Calls visit(runA, runB) for each run of row a and each run of row b that meet. With a `distance`
/// of 0, two runs meet when they have an x coordinate in common; with 1, also when one begins right
/// behind the end of the other. `shift` is first added to the x coordinates of row b.
template <typename Run, typename Visit>
void visitMeeting(std::span<Run> a, std::span<Run> b, int shift, int distance, Visit const& visit) {
  for (std::size_t i = 0, j = 0; i < a.size() && j < b.size();) {
    int const first = b[j].first + shift, last = b[j].last + shift;
    if (a[i].first <= last + distance && first <= a[i].last + distance) visit(a[i], b[j]);
    // Moves on from the run that ends first, as it can't meet a later run of the other row. When
    // both end together, either may go: a gap separates the runs of a row, so the next one begins
    // at least 2 further on, beyond a distance of 1.
    if (a[i].last < last) {
      ++i;
    } else {
      ++j;
    }
  }
}

}  // namespace

VoxelComponents::VoxelComponents(DomainBlocks const& blocks, Connection connection)
    : m_blocks(blocks),
      m_throughCorners(connection == THROUGH_CORNERS),
      m_isFull(blocks.size()),
      m_runs(blocks.size()),
      m_firstLocalComponents(blocks.size()) {
  // runsOf reads m_blocks and m_throughCorners, so this can only run once they are initialized.
  BlockRows full;
  full.fill(~std::uint32_t(0));
  m_fullBlock = runsOf(full);
}

VoxelComponents::VoxelComponents(DomainBlocks const& blocks, unsigned int states,
                                 Connection connection)
    : VoxelComponents(blocks, connection) {
  std::vector<unsigned int> mixed;
  for (unsigned int const block : blocks.withStates(states)) {
    unsigned int numVoxels = 0;
    for (unsigned char state = 0; state < 4; ++state) {
      if (states >> state & 1) numVoxels += blocks[block].numVoxelsOfState(state);
    }
    // A full block is recognized by its voxel counts alone, without reading its rows. Its entry in
    // m_runs stays empty, since m_fullBlock holds the runs that all full blocks have in common.
    m_isFull[block] = numVoxels == VoxelBlock::numVoxels();
    if (!m_isFull[block]) mixed.push_back(block);
  }
  blocks.forEach(mixed, [&](std::size_t i) {
    m_runs[mixed[i]] = runsOf(rowsOfStates(*blocks[mixed[i]].statesField(), states));
  });
  joinLocalComponents();
}

VoxelComponents::VoxelComponents(DomainBlocks const& blocks, VoxelRows const& voxels,
                                 Connection connection)
    : VoxelComponents(blocks, connection) {
  // Blocks that are not in this list keep empty runs and so have no local components.
  std::vector<unsigned int> const list = voxels.blocks();
  blocks.forEach(list, [&](std::size_t i) { m_runs[list[i]] = runsOf(*voxels.of(list[i])); });
  joinLocalComponents();
}

void VoxelComponents::joinLocalComponents() {
  std::size_t numLocalComponents = 0;
  for (unsigned int block = 0; block < m_blocks.size(); ++block) {
    // Local component c of a block has the number m_firstLocalComponents[block] + c. Blocks with
    // 2, 0 and 3 components begin at 0, 2 and 2.
    m_firstLocalComponents[block] = numLocalComponents;
    numLocalComponents += runs(block).numLocalComponents;
  }
  m_components.resize(numLocalComponents);
  for (std::size_t i = 0; i < numLocalComponents; ++i) m_components[i] = i;
  for (unsigned int block = 0; block < m_blocks.size(); ++block) {
    if (runs(block).numLocalComponents == 0) continue;
    m_blocks.visitAround(block, [&](unsigned int neighbor, Vec3<int> const& step) {
      int const axes = std::abs(step.x) + std::abs(step.y) + std::abs(step.z);
      // Comparing the indices handles each pair of blocks from one side only. Blocks that share
      // just an edge or a corner matter only when components connect through corners.
      if (neighbor > block && (axes == 1 || m_throughCorners)) joinWith(block, neighbor, step);
    });
  }
  m_size = numberTrees(numLocalComponents,
                       [&](std::size_t i) -> std::size_t& { return m_components[i]; });
}

VoxelComponents::BlockRuns VoxelComponents::runsOf(BlockRows const& voxels) const {
  BlockRuns result;
  std::vector<Run>& runs = result.runs;
  result.rowStarts.reserve(voxels.size() + 1);
  for (std::uint32_t row : voxels) {
    // The runs of row r lie between rowStarts[r] and rowStarts[r + 1]. A row of 32 bits has at
    // most 16 runs, so 1024 rows have at most 16384, which fits the type.
    result.rowStarts.push_back(static_cast<unsigned short>(runs.size()));
    // In a flat domain only layer 0 counts. Later rows still get a start, so that they read as
    // empty.
    if (m_blocks.isFlat() && result.rowStarts.size() > 32) continue;
    for (int x = 0; row != 0;) {
      int const first = x + std::countr_zero(row);
      // 64 bits are needed because a full row has length 32, and shifting a 32-bit value that far
      // is undefined. The row 110110 in binary gives the runs 1 to 2 and 4 to 5.
      std::uint64_t const shifted = std::uint64_t(row) >> (first - x);
      int const length = std::countr_one(shifted);
      runs.push_back({static_cast<unsigned char>(first),
                      static_cast<unsigned char>(first + length - 1),
                      static_cast<unsigned short>(runs.size())});
      x = first + length;
      row = static_cast<std::uint32_t>(shifted >> length);
    }
  }
  result.rowStarts.push_back(static_cast<unsigned short>(runs.size()));

  // Until numberTrees replaces it, localComponent holds the parent of the run, which at first is
  // the run itself.
  auto const parent = [&](std::size_t i) -> unsigned short& { return runs[i].localComponent; };
  auto const joinRows = [&](int y, int z, int otherY, int otherZ) {
    if (otherY < 0 || otherY > 31 || otherZ < 0) return;
    auto const indexOf = [&](Run const& run) {
      return static_cast<std::size_t>(&run - runs.data());
    };
    visitMeeting(std::as_const(result).row(y, z), std::as_const(result).row(otherY, otherZ), 0,
                 m_throughCorners,
                 [&](Run const& a, Run const& b) { join(indexOf(a), indexOf(b), parent); });
  };
  for (int z = 0; z < (m_blocks.isFlat() ? 1 : 32); ++z) {
    for (int y = 0; y < 32; ++y) {
      joinRows(y, z, y - 1, z);
      joinRows(y, z, y, z - 1);
      // Only rows with a lower index are looked at; the rows on the other side reach this one in
      // their own turn.
      if (!m_throughCorners) continue;
      joinRows(y, z, y - 1, z - 1);
      joinRows(y, z, y + 1, z - 1);
    }
  }
  result.numLocalComponents = numberTrees(runs.size(), parent);
  return result;
}

/// Unites components of two neighbouring blocks where they touch each other. `step` is the
/// direction from `block` to `neighbor`.
void VoxelComponents::joinWith(unsigned int block, unsigned int neighbor, Vec3<int> const& step) {
  auto const parent = [&](std::size_t i) -> std::size_t& { return m_components[i]; };
  std::size_t const first = m_firstLocalComponents[block],
                    firstOfNeighbor = m_firstLocalComponents[neighbor];
  if (runs(neighbor).numLocalComponents == 0) return;
  if (m_isFull[block] && m_isFull[neighbor]) {
    // A full block has a single local component, so no rows need to be compared.
    join(first, firstOfNeighbor, parent);
    return;
  }
  // Visits the rows of the block that lie next to the neighbouring block.
  auto const firstRow = [](int s) { return s > 0 ? 31 : 0; };
  // Together with firstRow, this gives only row 31 for a step of 1, only row 0 for -1, and all
  // rows for 0.
  auto const endRow = [](int s) { return s < 0 ? 1 : 32; };
  int const sideways = m_throughCorners;
  int const endZ = m_blocks.isFlat() ? 1 : endRow(step.z);
  for (int z = firstRow(step.z); z < endZ; ++z) {
    for (int y = firstRow(step.y); y < endRow(step.y); ++y) {
      auto const row = runs(block).row(y, z);
      if (row.empty()) continue;
      for (int dz = -sideways; dz <= sideways; ++dz) {
        for (int dy = -sideways; dy <= sideways; ++dy) {
          // Across the border, row 31 faces row 0 and the reverse. The offset is then ignored, so
          // a pair of rows can come up repeatedly, which is harmless because joining again changes
          // nothing.
          int const otherY = step.y == 0 ? y + dy : 31 - y, otherZ = step.z == 0 ? z + dz : 31 - z;
          if (otherY < 0 || otherY > 31 || otherZ < 0 || otherZ > 31) continue;
          // The shift puts both rows on one x axis. For a step of 1, a neighbour's run that begins
          // at 0 moves to 32, right behind a run that ends at 31, hence the distance of 1.
          visitMeeting(row, runs(neighbor).row(otherY, otherZ), 32 * step.x,
                       step.x != 0 || m_throughCorners, [&](Run const& a, Run const& b) {
                         join(first + a.localComponent, firstOfNeighbor + b.localComponent, parent);
                       });
        }
      }
    }
  }
}

std::size_t VoxelComponents::componentOf(Vec3<int> const& voxel) const {
  // The shift and the mask also work for negative coordinates: -1 lies in block -1 at position 31.
  unsigned int const block = m_blocks.find(Vec3<int>(voxel.x >> 5, voxel.y >> 5, voxel.z >> 5));
  if (runs(block).numLocalComponents == 0) return NONE;
  for (Run const& run : runs(block).row(voxel.y & 31, voxel.z & 31)) {
    if (run.first <= (voxel.x & 31) && (voxel.x & 31) <= run.last) return component(block, run);
  }
  return NONE;
}

BlockRows VoxelComponents::voxelsOf(unsigned int block, std::vector<char> const& isMarked) const {
  BlockRows rows{};
  visitRuns(block, [&](std::size_t component, Vec3<int> const& first, int length) {
    if (!isMarked[component]) return;
    // A length of 1 to 32 keeps the shift between 31 and 0. A run of 3 voxels from x = 4 gives 7
    // << 4, or 0x70.
    rows[static_cast<std::size_t>(32 * first.z + first.y)] |= ~std::uint32_t(0) >> (32 - length)
                                                                                       << first.x;
  });
  return rows;
}

}  // namespace pxg::geometry
