// Finds pairs of points that are close to each other.
//
// If each of n points in one position were paired with all others, there would be about n * n / 2
// pairs. So where very many points lie together, each point is only paired with the few that are
// closest to it. If even these can't be told apart by their distance, the point gets no pairs and
// is reported as crowded.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// A point with at least this many points within reach, itself included, is only paired with the
/// closest ones. In real models, fewer edges lie together.
constexpr unsigned int CROWD_SIZE = 64;

/// Two indices, the lower one first.
struct NumberedPair {
  unsigned int a, b;

  auto operator<=>(NumberedPair const&) const = default;
};

struct ClosePairs {
  std::vector<NumberedPair> pairs;  // in rising order, without repetitions
  // Indices of the points that got no pairs, because too many other points are very close to them.
  std::vector<unsigned int> crowded;
};

/// Finds all pairs of points that are closer to each other than `reach`, except where very many
/// points lie together. crowdWidths holds a distance for each point: if CROWD_SIZE points or more
/// lie within it, the point gets no pairs and is listed as crowded.
ClosePairs findClosePairs(std::vector<math::Vec3<double>> const& points, double reach,
                          std::vector<double> const& crowdWidths);

/// Returns the point half way along a polyline, by length. Curves that lie on each other have the
/// same point there, even if they are parametrized differently.
math::Vec3<double> halfWay(std::span<math::Vec3<double> const> points);

}  // namespace pxg::geometry
