#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/curves/knot_vector.h"

namespace pxg::geometry {

/// The largest number of samples of a curve. It ends the sampling when a tolerance is too small to
/// be reached.
inline constexpr int MOST_SAMPLES = 1 << 20;

/// Calls add(parameter) with rising parameters from start to end.
///
/// countOf(interval) returns the number of steps for a whole knot interval. An interval that lies
/// only partly between start and end gets fewer steps.
template <typename CountOf, typename Add>
void sampleIntervals(std::span<double const> knots, double start, double end, CountOf countOf,
                     Add add) {
  int const first = int(findInterval(start, knots)), last = int(findInterval(end, knots));
  double const most = std::max(1, MOST_SAMPLES / (last - first + 1));
  for (int i = first; i <= last; ++i) {
    double const a = knots[i], b = knots[i + 1];
    double const from = i == first ? start : a, to = i == last ? end : b;
    double count = countOf(i);
    if (i == first) count = std::floor((b - from) / (b - a) * count + 0.5);
    if (i == last) count = std::floor((to - a) / (b - a) * count + 0.5);
    int const n = from < to ? int(std::min(std::max(1.0, count), most)) : 0;
    for (int k = 0; k < n; ++k) add(from + k * ((to - from) / n));
  }
  add(end);
}

}  // namespace pxg::geometry
