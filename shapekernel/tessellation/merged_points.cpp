// Merges close points on all threads, with the same result as one after the other.
//
// Space is divided into cells that are much larger than the merge distance. Points of different
// cells can only merge when they are close to a border between cells. The cells at such a border
// are called open. All points in open cells are merged one after the other, by a single job. The
// other cells are distributed over 32 further jobs, which are independent of each other.

#include "shapekernel/tessellation/merged_points.h"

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

using Point = math::Vec3<float>;

/// The number of ranges into which the points are divided, one for each job. A range is small
/// enough for the cache of a core. Points in open cells, which are close to a border between cells,
/// form one more range: OPEN.
constexpr unsigned char NUM_RANGES = 32;
constexpr unsigned char OPEN = NUM_RANGES;

class Cells {
 public:
  Cells(float distance, std::size_t numPoints)
      : m_distance(std::abs(distance)),
        m_cellsPerUnit(1 / (1024 * m_distance)),
        m_isOpen(std::bit_ceil(numPoints + 1)) {}

  /// If a point is close to the border of its cell, marks this cell and the cells beyond the border
  /// as open: their points are merged by a single job. Several threads may call this at the same
  /// time.
  void openAround(Point const& point) {
    std::array<Axis, 3> axes;
    bool isAtBorder = false;
    for (int i = 0; i < 3; ++i) {
      axes[i] = {cellOf(point[i] - m_distance), cellOf(point[i] + m_distance)};
      isAtBorder |= axes[i].low != axes[i].high;
    }
    if (!isAtBorder) return;
    for (double const x : {axes[0].low, axes[0].high}) {
      for (double const y : {axes[1].low, axes[1].high}) {
        for (double const z : {axes[2].low, axes[2].high}) slotOf(hashOf(x, y, z)) = true;
      }
    }
  }

  /// Returns the range that a point belongs to: OPEN, or a number below NUM_RANGES. Points merge
  /// only with others of the same range. Call openAround for all points first, because it decides
  /// which cells are open.
  unsigned char rangeOf(Point const& point) {
    std::size_t const hash = hashOf(cellOf(point.x), cellOf(point.y), cellOf(point.z));
    return slotOf(hash) ? OPEN : hash % NUM_RANGES;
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
      // Adding 0 turns -0 into 0, so that equal cells have equal hashes.
      hash = (hash ^ std::bit_cast<std::uint64_t>(cell + 0.0)) * 0x9E3779B97F4A7C15;
      hash ^= hash >> 32;
    }
    // The low bits of the doubles of small whole numbers are all 0, so the high bits of the hash
    // are used.
    return (hash * 0x9E3779B97F4A7C15) >> 32;
  }
  std::atomic<bool>& slotOf(std::size_t hash) {
    return m_isOpen[(hash / NUM_RANGES) % m_isOpen.size()];
  }

  double m_distance, m_cellsPerUnit;
  // For each hash of a cell, whether the cell is open. Cells with equal hashes have a common entry,
  // so some cells count as open without need. This costs time but doesn't change the result.
  std::vector<std::atomic<bool>> m_isOpen;
};

}  // namespace

MergedPoints mergeClosePoints(std::span<Point const> points, float distance, StageRunner& stage) {
  MergedPoints result;
  if (points.empty()) return result;

  constexpr std::size_t POINTS_FOR_A_JOB = 1 << 14;
  std::size_t const numJobs = (points.size() - 1) / POINTS_FOR_A_JOB + 1;
  auto const inRanges = [&](auto const& visit) {
    stage.runInRanges(points.size(), POINTS_FOR_A_JOB, visit);
  };
  Cells cells(distance, points.size());
  UnsetArray<unsigned char> ranges(points.size());
  inRanges([&](std::size_t first, std::size_t end) {
    for (std::size_t i = first; i < end; ++i) cells.openAround(points[i]);
  });
  inRanges([&](std::size_t first, std::size_t end) {
    for (std::size_t i = first; i < end; ++i) ranges[i] = cells.rangeOf(points[i]);
  });

  // For each point, the one that replaces it, or itself.
  UnsetArray<unsigned int> replacement(points.size());
  // Starts with the largest ranges, so that no thread is left alone with one at the end.
  struct Range {
    std::size_t id, size;
  };
  std::array<Range, NUM_RANGES + 1> bySize;
  stage.runSilently(bySize.size(), [&](std::size_t range) {
    bySize[range] = {range, static_cast<std::size_t>(std::ranges::count(ranges, range))};
  });
  std::ranges::sort(bySize, std::greater(), &Range::size);
  using Index = NearestIndex<Point>;
  stage.runSilentlyWith<Index>(bySize.size(), [&](Index& index, std::size_t k) {
    auto const [range, size] = bySize[k];
    index.reset(distance, size);
    unsigned char const* const end = ranges.data() + ranges.size();
    unsigned int last = NO_ID;
    for (unsigned char const* next = ranges.data();; ++next) {
      next = static_cast<unsigned char const*>(std::memchr(next, int(range), end - next));
      if (!next) return;
      auto const i = static_cast<unsigned int>(next - ranges.data());
      // Skips the search for a point that equals the one before, because both merge with the same
      // point. Successive points are often equal.
      if (last != NO_ID && points[i] == points[last] && math::isFinite(points[i])) {
        replacement[i] = replacement[last];
        continue;
      }
      last = i;
      unsigned int const nearest = index.nearest(points[i]);
      replacement[i] = nearest == NO_ID ? i : nearest;
      if (nearest == NO_ID) index.insert(points[i], i);
    }
  });

  std::vector<unsigned int> firstKept(numJobs + 1);
  inRanges([&](std::size_t first, std::size_t end) {
    unsigned int count = 0;
    for (std::size_t i = first; i < end; ++i) count += replacement[i] == i;
    firstKept[first / POINTS_FOR_A_JOB + 1] = count;
  });
  std::partial_sum(firstKept.begin(), firstKept.end(), firstKept.begin());
  result.kept = UnsetArray<unsigned int>(firstKept.back());
  result.ids = UnsetArray<unsigned int>(points.size());
  inRanges([&](std::size_t first, std::size_t end) {
    unsigned int next = firstKept[first / POINTS_FOR_A_JOB];
    for (std::size_t i = first; i < end; ++i) {
      if (replacement[i] != i) continue;
      result.ids[i] = next;
      result.kept[next++] = static_cast<unsigned int>(i);
    }
  });
  inRanges([&](std::size_t first, std::size_t end) {
    for (std::size_t i = first; i < end; ++i) {
      if (replacement[i] != i) result.ids[i] = result.ids[replacement[i]];
    }
  });
  return result;
}

}  // namespace pxg::geometry
