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
#include <functional>
#include <numeric>

#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/foundation/unset_array.h"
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
  double cellOf(double coordinate) const {
    double const cell = coordinate * m_cellsPerUnit + 0.37;
    if (!(std::abs(cell) < 0x1p53)) return cell;
    auto const truncated = static_cast<double>(static_cast<long long>(cell));
    return truncated - (truncated > cell);
  }
  static std::size_t hashOf(double x, double y, double z) {
    std::uint64_t hash = 0;
    for (double const cell : {x, y, z}) {
      hash = (hash ^ std::bit_cast<std::uint64_t>(cell + 0.0)) * 0x9E3779B97F4A7C15;  // -0 is 0
      hash ^= hash >> 32;
    }
    // The low bits of small whole numbers are all 0.
    return (hash * 0x9E3779B97F4A7C15) >> 32;
  }
  std::atomic<bool>& slotOf(std::size_t hash) {
    return m_isOpen[(hash / NUM_SHARES) % m_isOpen.size()];
  }

  double m_distance, m_cellsPerUnit;
  std::vector<std::atomic<bool>> m_isOpen;  // found by hash: some cells are open without need
};

}  // namespace

JoinedPlaces joinNearest(std::span<Place const> places, float distance, StageRunner& stage) {
  JoinedPlaces result;
  if (places.empty()) return result;

  constexpr std::size_t PLACES_FOR_A_JOB = 1 << 14;
  std::size_t const numJobs = (places.size() - 1) / PLACES_FOR_A_JOB + 1;
  auto const inRanges = [&](auto const& visit) {
    stage.runInRanges(places.size(), PLACES_FOR_A_JOB, visit);
  };
  Cells cells(distance, places.size());
  UnsetArray<unsigned char> shares(places.size());
  inRanges([&](std::size_t first, std::size_t end) {
    for (std::size_t i = first; i < end; ++i) cells.openAround(places[i]);
  });
  inRanges([&](std::size_t first, std::size_t end) {
    for (std::size_t i = first; i < end; ++i) shares[i] = cells.shareOf(places[i]);
  });

  UnsetArray<unsigned int> joined(places.size());  // itself for a place that stays
  // Large shares come first, so that no thread is left with one at the end.
  struct Share {
    std::size_t id, size;
  };
  std::array<Share, NUM_SHARES + 1> bySize;
  stage.runSilently(bySize.size(), [&](std::size_t share) {
    bySize[share] = {share, static_cast<std::size_t>(std::ranges::count(shares, share))};
  });
  std::ranges::sort(bySize, std::greater(), &Share::size);
  using Index = NearestIndex<Place>;
  stage.runSilentlyWith<Index>(bySize.size(), [&](Index& index, std::size_t turn) {
    auto const [share, size] = bySize[turn];
    index.reset(distance, size);
    unsigned char const* const end = shares.data() + shares.size();
    unsigned int last = NO_ID;
    for (unsigned char const* next = shares.data();; ++next) {
      next = static_cast<unsigned char const*>(std::memchr(next, int(share), end - next));
      if (!next) return;
      auto const i = static_cast<unsigned int>(next - shares.data());
      // Many come several times in a row.
      if (last != NO_ID && places[i] == places[last] && math::isFinite(places[i])) {
        joined[i] = joined[last];
        continue;
      }
      last = i;
      unsigned int const nearest = index.nearest(places[i]);
      joined[i] = nearest == NO_ID ? i : nearest;
      if (nearest == NO_ID) index.insert(places[i], i);
    }
  });

  std::vector<unsigned int> firstKept(numJobs + 1);
  inRanges([&](std::size_t first, std::size_t end) {
    unsigned int count = 0;
    for (std::size_t i = first; i < end; ++i) count += joined[i] == i;
    firstKept[first / PLACES_FOR_A_JOB + 1] = count;
  });
  std::partial_sum(firstKept.begin(), firstKept.end(), firstKept.begin());
  result.kept = UnsetArray<unsigned int>(firstKept.back());
  result.ids = UnsetArray<unsigned int>(places.size());
  inRanges([&](std::size_t first, std::size_t end) {
    unsigned int next = firstKept[first / PLACES_FOR_A_JOB];
    for (std::size_t i = first; i < end; ++i) {
      if (joined[i] != i) continue;
      result.ids[i] = next;
      result.kept[next++] = static_cast<unsigned int>(i);
    }
  });
  inRanges([&](std::size_t first, std::size_t end) {
    for (std::size_t i = first; i < end; ++i) {
      if (joined[i] != i) result.ids[i] = result.ids[joined[i]];
    }
  });
  return result;
}

}  // namespace pxg::geometry
