#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "shapekernel/foundation/finite.h"
#include "shapekernel/foundation/large_vector.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

template <typename V>
double squaredDistance(V const& a, V const& b) {
  double sum = 0;
  for (int i = 0; i < V::DIMENSION; ++i) {
    double const d = static_cast<double>(a[i]) - b[i];
    sum += d * d;
  }
  return sum;
}

/// Finds the nearest of many positions, among those closer than a fixed distance. It is made for
/// merging, where an equal position is often in the index already.
///
/// The positions are stored in a hash table under the grid cell in which they lie. Cells are four
/// times as wide as the distance, so that a search looks at no more than two cells along each axis.
/// Searches are fast as long as few positions in the index lie closer together than the distance.
template <typename V>
class NearestIndex {
 public:
  /// Sets the distance. Only positions that are closer than this are found: with 0, not even equal
  /// ones. With the largest float or more, there is no limit.
  explicit NearestIndex(float distance = 0) { reset(distance, 32); }

  /// Removes all positions, sets a new distance, and makes room for `count` positions. Uses the old
  /// memory again if it is large enough.
  void reset(float distance, std::size_t count) {
    m_slots.assign(std::bit_ceil(std::max<std::size_t>(2 * count, 16)), {});
    m_size = 0;
    constexpr float UNLIMITED = std::numeric_limits<float>::max();
    m_distance = std::min(std::abs(distance), UNLIMITED);
    m_cellsPerUnit = 1 / (4 * m_distance);
    m_squaredDistance =
        m_distance < UNLIMITED ? m_distance * m_distance : std::numeric_limits<double>::infinity();
  }

  /// Makes room for `count` positions, so that the index doesn't have to grow. The index must be
  /// empty.
  void reserve(std::size_t count) {
    std::size_t const numSlots = std::bit_ceil(std::max<std::size_t>(2 * count, 64));
    m_slots = {};
    reserveLarge(m_slots, numSlots);
    m_slots.resize(numSlots);
  }

  /// Returns the id of the stored position that is nearest to the given one; the lowest id when
  /// several are equally near. Returns NO_ID when no stored position is closer than the distance
  /// that was set for the index, or when the given position has infinite or NaN coordinates.
  unsigned int nearest(V const& position) const {
    unsigned int nearestId = NO_ID;
    double nearestDistance = m_squaredDistance;
    forEachAround(position, [&](V const& other, unsigned int id) {
      double const distance = squaredDistance(position, other);
      bool const isTie = distance == nearestDistance && nearestId != NO_ID;
      if (distance < nearestDistance || (isTie && id < nearestId)) {
        nearestDistance = distance;
        nearestId = id;
      }
      return distance > 0;
    });
    return nearestId;
  }

  /// Calls f(other, id) for all stored positions that are closer to the given one than the distance
  /// that was set for the index, and for some that are further away. Stops when f returns false.
  template <typename F>
  void forEachAround(V const& position, F f) const {
    if (!hasSurroundings(position)) return;
    auto const finishes = [&](Cell const& cell) {
      for (std::size_t s = slotOf(cell); m_slots[s].id != NO_ID; s = next(s)) {
        if (!f(m_slots[s].position, m_slots[s].id)) return false;
      }
      return true;
    };
    // Searches the cell of the given position first. An equal position would lie in this cell, and
    // f can end the search when it gets one.
    Cell const home = cellOf(position);
    if (!finishes(home)) return;

    Cell beyond;
    // Bit i is set when positions within m_distance of the given one can lie in two different cells
    // along axis i.
    unsigned int splitAxes = 0;
    for (int i = 0; i < DIMENSION; ++i) {
      long long const low = cellOf(position[i] - m_distance),
                      high = cellOf(position[i] + m_distance);
      beyond[i] = home[i] == low ? high : low;
      splitAxes |= static_cast<unsigned int>(low != high) << i;
    }
    unsigned int changed = 0;
    // Searches the other cells that can contain positions within m_distance of the given one. Each
    // round takes another combination of the axes in splitAxes, and moves to the second cell along
    // these axes.
    while ((changed = (changed - splitAxes) & splitAxes) != 0) {
      Cell cell = home;
      for (int i = 0; i < DIMENSION; ++i) {
        if (changed >> i & 1) cell[i] = beyond[i];
      }
      if (!finishes(cell)) return;
    }
  }

  /// Adds a position. It must not equal a position in the index, because `nearest` stops at the
  /// first equal one. Positions with infinite or NaN coordinates are ignored.
  void insert(V const& position, unsigned int id) {
    if (!hasSurroundings(position)) return;
    if (2 * ++m_size > m_slots.size()) {
      std::vector<Slot> const old = std::exchange(m_slots, std::vector<Slot>(2 * m_slots.size()));
      for (Slot const& slot : old) {
        if (slot.id != NO_ID) put(slot);
      }
    }
    put({position, id});
  }

  /// The address at which a search around the given position starts to read, for prefetching.
  void const* memoryAround(V const& position) const { return &m_slots[slotOf(cellOf(position))]; }

 private:
  static constexpr int DIMENSION = V::DIMENSION;
  using Cell = std::array<long long, DIMENSION>;
  struct Slot {
    V position;
    unsigned int id = NO_ID;
  };

  bool hasSurroundings(V const& position) const {
    return m_distance > 0 && math::isFinite(position);
  }

  long long cellOf(double coordinate) const {
    double const cell = coordinate * m_cellsPerUnit;
    // Gives each coordinate a cell of its own if its cell number would be too large to be exact.
    // Neighbouring floats of this size are further apart than m_distance.
    if (!(std::abs(cell) < 0x1p53)) return std::bit_cast<long long>(coordinate);
    long long const truncated = static_cast<long long>(cell);
    return truncated - (static_cast<double>(truncated) > cell);
  }
  Cell cellOf(V const& position) const {
    Cell cell;
    for (int i = 0; i < DIMENSION; ++i) cell[i] = cellOf(static_cast<double>(position[i]));
    return cell;
  }

  std::size_t slotOf(Cell const& cell) const {
    unsigned long long hash = 0;
    for (long long const c : cell) {
      hash = (hash ^ static_cast<unsigned long long>(c)) * 0x9E3779B97F4A7C15;
      hash ^= hash >> 32;
    }
    return hash & (m_slots.size() - 1);
  }
  std::size_t next(std::size_t slot) const { return (slot + 1) & (m_slots.size() - 1); }
  void put(Slot const& slot) {
    std::size_t s = slotOf(cellOf(slot.position));
    while (m_slots[s].id != NO_ID) s = next(s);
    m_slots[s] = slot;
  }

  double m_distance;
  double m_squaredDistance;
  double m_cellsPerUnit;
  // The hash table. Its size is a power of two, and at most half of its slots are taken.
  std::vector<Slot> m_slots;
  std::size_t m_size = 0;
};

}  // namespace pxg::geometry
