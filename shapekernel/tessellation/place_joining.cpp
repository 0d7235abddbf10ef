// Merges close points on all threads, with the same result as one after the other.
//
// Space is divided into cells that are much larger than the merge distance. Points of different
// cells can only merge when they are close to a border between cells. The cells at such a border
// are called open. All points in open cells are merged one after the other, by a single job. The
// other cells are distributed over 32 further jobs, which are independent of each other.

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

/// The number of ranges of points, one for each job. A range is small enough for the cache of a
/// core. Points in open cells form one more range, OPEN.
constexpr unsigned char NUM_SHARES = 32;
constexpr unsigned char OPEN = NUM_SHARES;

class Cells {
 public:
  Cells(float distance, std::size_t numPlaces)
      : m_distance(std::abs(distance)),
        m_cellsPerUnit(1 / (1024 * m_distance)),
        m_isOpen(std::bit_ceil(numPlaces + 1)) {}

  /// If a point is close to the border of its cell, marks all cells around it as open. Several
  /// threads may call this at the same time.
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

  /// Returns the range that a point belongs to. Call it when all points have been passed to
  /// openAround.
  unsigned char shareOf(Place const& place) {
    std::size_t const hash = hashOf(cellOf(place.x), cellOf(place.y), cellOf(place.z));
    return slotOf(hash) ? OPEN : hash % NUM_SHARES;
  }

 private:
  struct Axis {
    double low, high;
  };

  /// Returns the index of the cell along one axis. The offset of 0.37 moves the borders between
  /// cells away from round coordinates, at which many models have points.
  double cellOf(double coordinate) const {
    double const cell = coordinate * m_cellsPerUnit + 0.37;
    if (!(std::abs(cell) < 0x1p53)) return cell;
    auto const truncated = static_cast<double>(static_cast<long long>(cell));
    return truncated - (truncated > cell);
  }
  static std::size_t hashOf(double x, double y, double z) {
    std::uint64_t hash = 0;
    for (double const cell : {x, y, z}) {
      // Makes -0 equal to 0.
      hash = (hash ^ std::bit_cast<std::uint64_t>(cell + 0.0)) * 0x9E3779B97F4A7C15;
      hash ^= hash >> 32;
    }
    // The low bits of the doubles of small whole numbers are all 0, so the high bits of the hash
    // are used.
    return (hash * 0x9E3779B97F4A7C15) >> 32;
  }
  std::atomic<bool>& slotOf(std::size_t hash) {
    return m_isOpen[(hash / NUM_SHARES) % m_isOpen.size()];
  }

  double m_distance, m_cellsPerUnit;
  // Whether cells are open, by their hash. Cells with equal hashes have a common entry, so some are
  // marked needlessly.
  std::vector<std::atomic<bool>> m_isOpen;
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

  // For each point, the one that replaces it, or itself.
  UnsetArray<unsigned int> joined(places.size());
  // Starts with the largest ranges, so that no thread is left alone with one at the end.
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
      // Successive points are often equal, and then merge with the same point.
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
