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

/// Finds what lies closer to a place than one fixed distance: for merging, where most places that
/// are asked for have been seen before.
///
/// The places lie in one hash table, found by the cell of a grid in which they are. Cells are so
/// wide that the surroundings of a place meet at most two along each axis. This is fast as long as
/// few of the places in the index lie closer together than the distance.
template <typename V>
class NearestIndex {
 public:
  /// Nothing is closer than 0. From the largest float on, everything is close.
  explicit NearestIndex(float distance = 0) { reset(distance, 32); }

  /// Forgets all places, but not their memory. So many new ones have room before it grows.
  void reset(float distance, std::size_t count) {
    m_slots.assign(std::bit_ceil(std::max<std::size_t>(2 * count, 16)), {});
    m_size = 0;
    constexpr float UNLIMITED = std::numeric_limits<float>::max();
    m_distance = std::min(std::abs(distance), UNLIMITED);
    m_cellsPerUnit = 1 / (4 * m_distance);
    m_squaredDistance =
        m_distance < UNLIMITED ? m_distance * m_distance : std::numeric_limits<double>::infinity();
  }

  /// For an index that is still empty: what so many places take, so that it needn't grow.
  void reserve(std::size_t count) {
    std::size_t const numSlots = std::bit_ceil(std::max<std::size_t>(2 * count, 64));
    m_slots = {};
    reserveLarge(m_slots, numSlots);
    m_slots.resize(numSlots);
  }

  /// The id of the nearest place, the lowest of several; NO_ID when none is close, as for places
  /// that are infinite or no numbers.
  unsigned int nearest(V const& place) const {
    unsigned int nearestId = NO_ID;
    double nearestDistance = m_squaredDistance;
    forEachAround(place, [&](V const& other, unsigned int id) {
      double const distance = squaredDistance(place, other);
      bool const isTie = distance == nearestDistance && nearestId != NO_ID;
      if (distance < nearestDistance || (isTie && id < nearestId)) {
        nearestDistance = distance;
        nearestId = id;
      }
      return distance > 0;
    });
    return nearestId;
  }

  /// Calls f(place, id) for all that are close and some that are not, until it returns false.
  template <typename F>
  void forEachAround(V const& place, F f) const {
    if (!hasSurroundings(place)) return;
    auto const finishes = [&](Cell const& cell) {
      for (std::size_t s = slotOf(cell); m_slots[s].id != NO_ID; s = next(s)) {
        if (!f(m_slots[s].place, m_slots[s].id)) return false;
      }
      return true;
    };
    // The cell of the place comes first: most often it holds the same place.
    Cell const home = cellOf(place);
    if (!finishes(home)) return;

    Cell beyond;
    unsigned int twoCells = 0;  // a bit for each axis along which the surroundings leave the cell
    for (int i = 0; i < DIMENSION; ++i) {
      long long const low = cellOf(place[i] - m_distance), high = cellOf(place[i] + m_distance);
      beyond[i] = home[i] == low ? high : low;
      twoCells |= static_cast<unsigned int>(low != high) << i;
    }
    unsigned int changed = 0;
    while ((changed = (changed - twoCells) & twoCells) != 0) {  // each subset of these axes
      Cell cell = home;
      for (int i = 0; i < DIMENSION; ++i) {
        if (changed >> i & 1) cell[i] = beyond[i];
      }
      if (!finishes(cell)) return;
    }
  }

  /// A place that is in the index already must not be added again.
  void insert(V const& place, unsigned int id) {
    if (!hasSurroundings(place)) return;
    if (2 * ++m_size > m_slots.size()) {
      std::vector<Slot> const old = std::exchange(m_slots, std::vector<Slot>(2 * m_slots.size()));
      for (Slot const& slot : old) {
        if (slot.id != NO_ID) put(slot);
      }
    }
    put({place, id});
  }

  /// Where a search for the place will begin to read, for prefetching.
  void const* memoryAround(V const& place) const { return &m_slots[slotOf(cellOf(place))]; }

 private:
  static constexpr int DIMENSION = V::DIMENSION;
  using Cell = std::array<long long, DIMENSION>;
  struct Slot {
    V place;
    unsigned int id = NO_ID;
  };

  bool hasSurroundings(V const& place) const { return m_distance > 0 && math::isFinite(place); }

  long long cellOf(double coordinate) const {
    double const cell = coordinate * m_cellsPerUnit;
    // So far out floats lie further apart than the distance: each has a cell of its own.
    if (!(std::abs(cell) < 0x1p53)) return std::bit_cast<long long>(coordinate);
    long long const truncated = static_cast<long long>(cell);
    return truncated - (static_cast<double>(truncated) > cell);
  }
  Cell cellOf(V const& place) const {
    Cell cell;
    for (int i = 0; i < DIMENSION; ++i) cell[i] = cellOf(static_cast<double>(place[i]));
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
    std::size_t s = slotOf(cellOf(slot.place));
    while (m_slots[s].id != NO_ID) s = next(s);
    m_slots[s] = slot;
  }

  double m_distance;
  double m_squaredDistance;
  double m_cellsPerUnit;
  std::vector<Slot> m_slots;  // a power of two, at most half of them taken
  std::size_t m_size = 0;
};

}  // namespace pxg::geometry
