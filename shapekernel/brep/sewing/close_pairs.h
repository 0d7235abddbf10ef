// Pairs of places that are close, as few as it takes.
//
// Where very many lie together, each with each would be too many. There each place only gets the
// closest, and those that can't be told apart get none.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// No part that people made has as many edges in one place.
constexpr unsigned int MANY_EDGES = 64;

/// Two numbers, the lower one first.
struct NumberedPair {
  unsigned int a, b;

  auto operator<=>(NumberedPair const&) const = default;
};

struct ClosePairs {
  std::vector<NumberedPair> pairs;    // in rising order
  std::vector<unsigned int> crowded;  // those with very many others in their crowd
};

/// Each place says how far its crowd reaches.
ClosePairs findClosePairs(std::vector<math::Vec3<double>> const& places, double reach,
                          std::vector<double> const& crowdWidths);

/// Half way along a line through points. Curves that lie on each other have it in common, however
/// they are parametrised.
math::Vec3<double> halfWay(std::span<math::Vec3<double> const> points);

}  // namespace pxg::geometry
