// Merges places in their order, on all threads at once.
//
// Space is cut into cells that are wide against the distance. Places of different cells can only
// join where one of them lies at the border of its cell. Cells with such places are open: these
// come one after the other. All others are dealt out by cell, so that each share is a small problem
// of its own.

#include "shapekernel/tessellation/place_joining.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstring>
#include <numeric>

#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/mesh/nearest_index.h"

namespace pxg::geometry {

namespace {

using Place = math::Vec3<float>;

/// Shares that fit into the caches of a core. The last one holds the open cells.
constexpr unsigned char NUM_SHARES = 32;
constexpr unsigned char OPEN = NUM_SHARES;

class Cells {
 public:
  Cells(float distance, std::size_t numPlaces)
      : m_distance(std::abs(distance)),
        m_cellsPerUnit(1 / (1024 * m_distance)),
        m_isOpen(std::bit_ceil(numPlaces + 1)) {}

  /// Opens the cells around a place at a border. Threads may do so at once.
  void openAround(Place const& place) {
    std::array<Axis, 3> axes;
    bool isAtBorder = false;
    for (int i = 0; i < 3; ++i) {
      axes[i] = {cellOf(place[i] - m_distance), cellOf(place[i] + m_distance)};
      isAtBorder |= axes[i].low != axes[i].high;
    }
    if (!isAtBorder) return;
    for (double const x : {axes[0].low, axes[0].high}) {
      for (double const y : {axes[1].low, axes[1].high}) {
        for (double const z : {axes[2].low, axes[2].high}) slotOf(hashOf(x, y, z)) = true;
      }
    }
  }

  unsigned char shareOf(Place const& place) {
    std::size_t const hash = hashOf(cellOf(place.x), cellOf(place.y), cellOf(place.z));
    return slotOf(hash) ? OPEN : hash % NUM_SHARES;
  }

 private:
  struct Axis {
    double low, high;
  };

  /// Much of what is built lies at round coordinates: there are no borders there.
  double cellOf(double coordinate) const { return std::floor(coordinate * m_cellsPerUnit + 0.37); }
  static std::size_t hashOf(double x, double y, double z) {
    std::uint64_t hash = 0;
    for (double const cell : {x, y, z}) {
      hash = (hash ^ std::bit_cast<std::uint64_t>(cell + 0.0)) * 0x9E3779B97F4A7C15;  // -0 is 0
      hash ^= hash >> 32;
    }
    return hash;
  }
  std::atomic<bool>& slotOf(std::size_t hash) {
    return m_isOpen[(hash / NUM_SHARES) % m_isOpen.size()];
  }

  double m_distance, m_cellsPerUnit;
  std::vector<std::atomic<bool>> m_isOpen;  // found by hash: some cells are open without need
};

}  // namespace

std::vector<unsigned int> joinNearest(std::span<Place const> places, float distance,
                                      StageRunner& stage) {
  std::vector<unsigned int> joined(places.size());
  std::iota(joined.begin(), joined.end(), 0u);
  if (places.empty()) return joined;

  constexpr std::size_t PLACES_FOR_A_JOB = 1 << 14;
  auto const forAll = [&](auto const& visit) {
    stage.runSilently(places.size() / PLACES_FOR_A_JOB + 1, [&](std::size_t job) {
      std::size_t const first = job * PLACES_FOR_A_JOB;
      std::size_t const end = std::min(first + PLACES_FOR_A_JOB, places.size());
      for (std::size_t i = first; i < end; ++i) visit(i);
    });
  };
  Cells cells(distance, places.size());
  std::vector<unsigned char> shares(places.size());
  forAll([&](std::size_t i) { cells.openAround(places[i]); });
  forAll([&](std::size_t i) { shares[i] = cells.shareOf(places[i]); });

  stage.runSilently(NUM_SHARES + 1, [&](std::size_t share) {
    NearestIndex<Place> index(distance);
    index.reserve(std::ranges::count(shares, share));
    unsigned char const* const end = shares.data() + shares.size();
    for (unsigned char const* next = shares.data();; ++next) {
      next = static_cast<unsigned char const*>(std::memchr(next, int(share), end - next));
      if (!next) return;
      auto const i = static_cast<unsigned int>(next - shares.data());
      unsigned int const nearest = index.nearest(places[i]);
      nearest == NO_ID ? index.insert(places[i], i) : void(joined[i] = nearest);
    }
  });
  return joined;
}

}  // namespace pxg::geometry
