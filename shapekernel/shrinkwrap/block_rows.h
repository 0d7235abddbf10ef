// Sets of voxels as bits, for a block alone or together with a rim of voxels from the surrounding
// blocks. A row of voxels along x is one integer.
//
// A shrink-wrap decides by rules which voxels change their state. These rules depend on the
// neighbours of a voxel. For a whole row of voxels, the neighbours are the same integer shifted by
// one bit and the integers of the adjacent rows. A rule is therefore a formula with bit operations
// that decides 32 voxels at once.

#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <vector>

#include "shapekernel/shrinkwrap/domain_blocks.h"

namespace pxg::geometry {

/// A set of voxels in a block. The voxel (x, y, z) is bit x of element 32 z + y.
using BlockRows = std::array<std::uint32_t, 1024>;

/// Returns the number of voxels in the set.
inline unsigned int countVoxels(BlockRows const& rows) {
  // Counts the bits without std::popcount, so that the compiler can vectorize the loop.
  std::uint32_t count = 0;
  for (std::uint32_t row : rows) {
    row -= row >> 1 & 0x55555555;
    row = (row & 0x33333333) + (row >> 2 & 0x33333333);
    row = (row + (row >> 4)) & 0x0F0F0F0F;
    row += row >> 8;
    count += (row + (row >> 16)) & 63;
  }
  return count;
}

/// Returns the addresses of the voxels in the set, in ascending order.
inline std::vector<short> addressesOf(BlockRows const& rows) {
  std::vector<short> addresses;
  addresses.reserve(countVoxels(rows));
  for (std::size_t i = 0; i < rows.size(); ++i) {
    for (std::uint32_t row = rows[i]; row; row &= row - 1) {
      addresses.push_back(
          static_cast<short>(32 * i + static_cast<std::size_t>(std::countr_zero(row))));
    }
  }
  return addresses;
}

inline BlockRows rowsOf(std::vector<short> const& addresses) {
  BlockRows rows{};
  for (short const address : addresses) {
    rows[static_cast<std::size_t>(address >> 5)] |= std::uint32_t(1) << (address & 31);
  }
  return rows;
}

inline bool isSet(BlockRows const& rows, short address) {
  return rows[static_cast<std::size_t>(address >> 5)] >> (address & 31) & 1;
}

inline void append(std::vector<short>& list, std::vector<short> const& voxels) {
  list.insert(list.end(), voxels.begin(), voxels.end());
}

/// Calls visit(position) for each voxel in the set, in the order of their addresses.
template <typename Visit>
void forEachVoxel(BlockRows const& rows, Visit const& visit) {
  for (std::size_t i = 0; i < rows.size(); ++i) {
    for (std::uint32_t row = rows[i]; row; row &= row - 1) {
      visit(Vec3<int>(std::countr_zero(row), static_cast<int>(i % 32), static_cast<int>(i / 32)));
    }
  }
}

inline void addVoxel(BlockRows& rows, Vec3<int> const& voxel) {
  rows[static_cast<std::size_t>(32 * voxel.z + voxel.y)] |= std::uint32_t(1) << voxel.x;
}

/// Returns the voxels that are in both sets.
inline BlockRows common(BlockRows a, BlockRows const& b) {
  for (std::size_t i = 0; i < a.size(); ++i) a[i] &= b[i];
  return a;
}

/// Returns the voxels that are in `a` but not in `b`.
inline BlockRows without(BlockRows a, BlockRows const& b) {
  for (std::size_t i = 0; i < a.size(); ++i) a[i] &= ~b[i];
  return a;
}

/// Returns bits 0, 2, 4 ... of the word as bits 0, 1, 2 ... of the result.
inline std::uint32_t evenBits(std::uint64_t word) {
  word &= 0x5555555555555555;
  word = (word | word >> 1) & 0x3333333333333333;
  word = (word | word >> 2) & 0x0F0F0F0F0F0F0F0F;
  word = (word | word >> 4) & 0x00FF00FF00FF00FF;
  word = (word | word >> 8) & 0x0000FFFF0000FFFF;
  return static_cast<std::uint32_t>(word | word >> 16);
}

/// Returns the voxels that are in certain states: bit s of `states` selects state s. The field must
/// be unpacked.
inline BlockRows rowsOfStates(VoxelBlock4StatesField const& field, unsigned int states) {
  VoxelBlock4StatesField::Words words;
  field.getStates(words);
  BlockRows rows{};
  for (std::size_t i = 0; i < rows.size(); ++i) {
    std::uint32_t const low = evenBits(words[i]), high = evenBits(words[i] >> 1);
    if (states & 1) rows[i] |= ~low & ~high;
    if (states & 2) rows[i] |= low & ~high;
    if (states & 4) rows[i] |= ~low & high;
    if (states & 8) rows[i] |= low & high;
  }
  return rows;
}

/// A set of voxels in a block and in a rim of RIM voxels around it.
///
/// The functions that look at neighbours give wrong results for the outermost voxels, because their
/// neighbours are missing. Each such call therefore makes the usable rim one voxel narrower.
template <int RIM>
class VoxelBits {
 public:
  static constexpr int WIDTH = 32 + 2 * RIM;

  /// Creates an empty set. `isFlat` must be true in a two-dimensional grid, whose voxels have no
  /// neighbours along z.
  explicit VoxelBits(bool isFlat) : m_isFlat(isFlat) { m_rows.fill(0); }

  VoxelBits& operator&=(VoxelBits const& b) {
    for (std::size_t i = 0; i < m_rows.size(); ++i) m_rows[i] &= b.m_rows[i];
    return *this;
  }
  VoxelBits& operator|=(VoxelBits const& b) {
    for (std::size_t i = 0; i < m_rows.size(); ++i) m_rows[i] |= b.m_rows[i];
    return *this;
  }
  VoxelBits operator~() const {
    return made(m_isFlat, [this](std::size_t i) { return ~m_rows[i]; });
  }
  friend VoxelBits operator&(VoxelBits const& a, VoxelBits const& b) {
    return made(a.m_isFlat, [&](std::size_t i) { return a.m_rows[i] & b.m_rows[i]; });
  }
  friend VoxelBits operator|(VoxelBits const& a, VoxelBits const& b) {
    return made(a.m_isFlat, [&](std::size_t i) { return a.m_rows[i] | b.m_rows[i]; });
  }

  /// Returns the voxels that share a face with a voxel of the set.
  VoxelBits touching() const {
    // In a flat grid, uses the neighbours along y a second time instead of those along z, which
    // don't exist. The repetition doesn't change the result.
    std::size_t const layer = m_isFlat ? 1 : WIDTH;
    return madeWithin(m_isFlat, layer, [&](std::size_t i) {
      return m_rows[i] << 1 | m_rows[i] >> 1 | m_rows[i - 1] | m_rows[i + 1] | m_rows[i - layer] |
             m_rows[i + layer];
    });
  }
  /// Returns the voxels of the set together with all voxels that share a face, an edge or a corner
  /// with one of them.
  VoxelBits widened() const {
    VoxelBits const alongX = made(
        m_isFlat, [this](std::size_t i) { return m_rows[i] | m_rows[i] << 1 | m_rows[i] >> 1; });
    VoxelBits const alongY = alongX.withRowsBeside(1);
    return m_isFlat ? alongY : alongY.withRowsBeside(WIDTH);
  }
  /// Returns the voxels whose neighbour in the given direction is in the set. Each component of the
  /// direction is -1, 0 or 1.
  VoxelBits withNeighborAt(Vec3<int> const& direction) const {
    int const offset = direction.z * WIDTH + direction.y;
    auto const row = [&](std::size_t i) { return m_rows[i + static_cast<std::size_t>(offset)]; };
    auto const margin = static_cast<std::size_t>(std::abs(offset));
    if (direction.x > 0) {
      return madeWithin(m_isFlat, margin, [&](std::size_t i) { return row(i) >> 1; });
    }
    if (direction.x < 0) {
      return madeWithin(m_isFlat, margin, [&](std::size_t i) { return row(i) << 1; });
    }
    return madeWithin(m_isFlat, margin, row);
  }

  /// Returns the voxels of the set that lie in the block itself, not in the rim around it.
  BlockRows block() const { return rowsOfNeighbor({}); }
  /// Returns the voxels of the set that are in the neighbouring block in direction `step`. With a
  /// step of 0, returns those in the block itself.
  BlockRows rowsOfNeighbor(Vec3<int> const& step) const {
    BlockRows rows{};
    forEachRow(step, [&](std::size_t row, std::size_t inBlock) {
      std::uint64_t const bits = m_rows[row];
      rows[inBlock] = static_cast<std::uint32_t>(step.x == 0  ? bits >> RIM
                                                 : step.x < 0 ? (bits & IN_RIM) << (32 - RIM)
                                                              : bits >> (32 + RIM) & IN_RIM);
    });
    return rows;
  }

  void add(Vec3<int> const& voxel) {
    m_rows[index(voxel.y, voxel.z)] |= std::uint64_t(1) << (voxel.x + RIM);
  }

  /// Returns the row of voxels at (y, z) as bits. Bit RIM + x is voxel x of the block.
  std::uint64_t row(int y, int z) const { return m_rows[index(y, z)]; }

  /// Adds voxels of the neighbouring block in direction `step`, as far as they lie in the rim. With
  /// a step of 0, adds voxels of the block itself.
  ///
  /// `rowOfBlock(i)` must return a row of the added block as 32 bits: the voxels with y = i % 32
  /// and z = i / 32.
  template <typename Row>
  void addRowsOfNeighbor(Vec3<int> const& step, Row const& rowOfBlock) {
    if (step.x == 0) {
      addRows(step, [&](std::size_t i) { return std::uint64_t(rowOfBlock(i)) << RIM; });
    } else if (step.x < 0) {
      addRows(step, [&](std::size_t i) { return std::uint64_t(rowOfBlock(i)) >> (32 - RIM); });
    } else {
      addRows(step, [&](std::size_t i) { return (rowOfBlock(i) & IN_RIM) << (32 + RIM); });
    }
  }

 private:
  static constexpr std::uint64_t IN_RIM = (std::uint64_t(1) << RIM) - 1;

  static constexpr std::size_t index(int y, int z) {
    return static_cast<std::size_t>((z + RIM) * WIDTH + y + RIM);
  }

  struct Unset {};
  VoxelBits(bool isFlat, Unset) : m_isFlat(isFlat) {}

  template <typename Row>
  static VoxelBits made(bool isFlat, Row const& row) {
    return madeWithin(isFlat, 0, row);
  }
  /// Creates a set whose row i is row(i). The first and the last `margin` rows stay empty, so that
  /// row(i) can read rows that are up to `margin` before or behind row i.
  template <typename Row>
  static VoxelBits madeWithin(bool isFlat, std::size_t margin, Row const& row) {
    VoxelBits result(isFlat, Unset());
    std::fill_n(result.m_rows.begin(), margin, 0);
    for (std::size_t i = margin; i < result.m_rows.size() - margin; ++i) result.m_rows[i] = row(i);
    std::fill_n(result.m_rows.end() - static_cast<std::ptrdiff_t>(margin), margin, 0);
    return result;
  }

  VoxelBits withRowsBeside(std::size_t distance) const {
    return madeWithin(m_isFlat, distance, [&](std::size_t i) {
      return m_rows[i - distance] | m_rows[i] | m_rows[i + distance];
    });
  }

  template <typename Row>
  void addRows(Vec3<int> const& step, Row const& placedRow) {
    forEachRow(step,
               [&](std::size_t row, std::size_t inBlock) { m_rows[row] |= placedRow(inBlock); });
  }
  /// Calls visit(row, inBlock) for each row of this set that lies in the neighbouring block in
  /// direction `step`, or in the block itself when `step` is 0. `row` is the index of the row in
  /// m_rows. `inBlock` is the index 32 z + y that the same row has within its block.
  template <typename Visit>
  void forEachRow(Vec3<int> const& step, Visit const& visit) const {
    auto const first = [](int s) { return s < 0 ? 32 - RIM : 0; };
    auto const end = [](int s) { return s > 0 ? RIM : 32; };
    int const endZ = m_isFlat ? 1 : end(step.z);
    for (int z = first(step.z); z < endZ; ++z) {
      for (int y = first(step.y); y < end(step.y); ++y) {
        visit(index(y + 32 * step.y, z + 32 * step.z), static_cast<std::size_t>(z * 32 + y));
      }
    }
  }

  bool m_isFlat;
  std::array<std::uint64_t, WIDTH * WIDTH> m_rows;
};

/// A set of voxels of the whole domain. Blocks without voxels in the set take no memory.
class VoxelRows {
 public:
  explicit VoxelRows(DomainBlocks const& blocks) : m_rows(blocks.size()) {}
  VoxelRows(DomainBlocks const& blocks, VoxelLists const& voxels) : VoxelRows(blocks) {
    for (auto const& [key, addresses] : voxels) {
      if (addresses.empty()) continue;
      m_rows[blocks.find(key)] = std::make_unique<BlockRows>(rowsOf(addresses));
    }
  }

  /// Returns the voxels of a block, or null when it has none.
  BlockRows const* of(unsigned int block) const { return m_rows[block].get(); }
  /// Replaces the voxels of a block. Different threads may do this for different blocks at the same
  /// time.
  void set(unsigned int block, BlockRows const& rows) {
    bool const isEmpty = rows == BlockRows{};
    m_rows[block] = isEmpty ? nullptr : std::make_unique<BlockRows>(rows);
  }
  /// Returns the blocks that have voxels in the set, in ascending order.
  std::vector<unsigned int> blocks() const {
    std::vector<unsigned int> found;
    for (unsigned int block = 0; block < m_rows.size(); ++block) {
      if (m_rows[block]) found.push_back(block);
    }
    return found;
  }

  template <int RIM>
  VoxelBits<RIM> around(DomainBlocks const& blocks, unsigned int block) const {
    VoxelBits<RIM> bits(blocks.isFlat());
    blocks.visitAround(block, [&](unsigned int neighbor, Vec3<int> const& step) {
      BlockRows const* const rows = of(neighbor);
      if (rows) bits.addRowsOfNeighbor(step, [rows](std::size_t row) { return (*rows)[row]; });
    });
    return bits;
  }

 private:
  std::vector<std::unique_ptr<BlockRows>> m_rows;
};

/// The states of all voxels in a block and in a rim around it. Voxels outside the domain count as
/// outer void.
template <int RIM>
class StatesAround {
 public:
  /// Reads the states. The block and all blocks around it must be unpacked.
  StatesAround(DomainBlocks const& blocks, unsigned int block)
      : m_low(blocks.isFlat()), m_high(blocks.isFlat()), m_inside(blocks.isFlat()) {
    blocks.visitAround(block, [&](unsigned int neighbor, Vec3<int> const& step) {
      addBlock(*blocks[neighbor].statesField(), step);
      m_inside.addRowsOfNeighbor(step, [](std::size_t) { return ~std::uint32_t(0); });
    });
  }

  VoxelBits<RIM> is(VoxelShrinkWrap::State state) const {
    switch (state) {
      case VoxelShrinkWrap::OUTER_VOID:
        return ~(m_low | m_high);
      case VoxelShrinkWrap::INNER_VOID:
        return m_low & ~m_high;
      case VoxelShrinkWrap::GEOMETRY:
        return m_high & ~m_low;
      default:
        return m_low & m_high;
    }
  }
  VoxelBits<RIM> const& isInDomain() const { return m_inside; }

 private:
  void addBlock(VoxelBlock4StatesField const& field, Vec3<int> const& step) {
    if (field.isHomogeneous()) {
      unsigned char const state = field.state(0);
      auto const all = [](std::size_t) { return ~std::uint32_t(0); };
      if (state & 1) m_low.addRowsOfNeighbor(step, all);
      if (state & 2) m_high.addRowsOfNeighbor(step, all);
      return;
    }
    unsigned char const* const states = field.stateData();
    auto const word = [states](std::size_t row) {
      std::uint64_t value;
      std::memcpy(&value, states + 8 * row, 8);
      return value;
    };
    m_low.addRowsOfNeighbor(step, [&](std::size_t row) { return evenBits(word(row)); });
    m_high.addRowsOfNeighbor(step, [&](std::size_t row) { return evenBits(word(row) >> 1); });
  }

  VoxelBits<RIM> m_low, m_high, m_inside;
};

}  // namespace pxg::geometry
