#include "shapekernel/brep/sewing/close_pairs.h"

#include <algorithm>

#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

using Point = math::Vec3<double>;

/// If a point has at least CROWD_SIZE points within reach, it is only paired with the closest ones.
/// NUM_CLOSEST is the number of these closest points, including the point itself.
constexpr int NUM_CLOSEST = 9;

ClosePairs findClosePairs(std::vector<Point> const& points, double reach,
                          std::vector<double> const& crowdWidths) {
  KdTreeDSAndSearcher<Point, std::vector<Point>> tree(32, &points, true);
  ClosePairs found;
  std::vector<std::uint32_t> close;
  std::vector<double> distances;  // distances of the points in `close`, the largest first
  for (std::uint32_t i = 0; i < points.size(); ++i) {
    close.clear();
    distances.clear();
    tree.kNearest(points[i], close, distances, CROWD_SIZE, reach);
    if (close.size() == CROWD_SIZE) {
      if (distances.front() <= crowdWidths[i]) {
        found.crowded.push_back(i);
        continue;
      }
      close.erase(close.begin(), close.end() - NUM_CLOSEST);
    }
    for (std::uint32_t const j : close) {
      if (i != j) found.pairs.push_back({std::min(i, j), std::max(i, j)});
    }
  }
  std::ranges::sort(found.pairs);
  found.pairs.erase(std::unique(found.pairs.begin(), found.pairs.end()), found.pairs.end());
  return found;
}

Point halfWay(std::span<Point const> points) {
  double left = 0;
  for (std::size_t i = 1; i < points.size(); ++i) left += (points[i] - points[i - 1]).length() / 2;
  for (std::size_t i = 1; i < points.size(); ++i) {
    Point const chord = points[i] - points[i - 1];
    double const length = chord.length();
    if (left <= length && length > 0) return points[i - 1] + (left / length) * chord;
    left -= length;
  }
  return points.empty() ? Point() : points.back();
}

}  // namespace pxg::geometry
