// How much control points contribute to a surface at a parameter.
//
// Along one direction that is a row of factors for the value and one for each derivative: B-spline
// bases on the control net, Bernstein polynomials on Bezier patches. Across both directions the
// factors multiply, so a point is a sum of rows, each of them a sum of points.

#pragma once

#include <array>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/surfaces/weighted_point.h"

namespace pxg::geometry {

/// Rows of factors; ordinary degrees need no allocation.
using FactorRows = SmallArray<double, 24>;

/// The Bernstein polynomials of a degree at s in [0, 1], and their derivatives with respect to a
/// parameter that s follows at the given rate.
template <int Order, typename Degree>
inline void computeBernsteinFactors(Degree degree, double s, double rate, double* rows) {
  int const length = degree + 1;
  // Each row starts with the polynomials whose degree is lower by its order: derivatives are
  // differences of these.
  int n = Order;
  for (; n > degree; --n) std::fill_n(rows + n * length, length, 0.0);
  double* row = rows + n * length;
  row[0] = 1;
  for (int d = 1; d <= degree - n; ++d) {
    double previous = 0;
    for (int i = 0; i < d; ++i) {
      double const value = row[i];
      row[i] = (1 - s) * value + s * previous;
      previous = value;
    }
    row[d] = s * previous;
  }
  for (; n > 0; --n) {
    double* const next = row - length;
    int const d = degree - n;
    next[0] = (1 - s) * row[0];
    for (int i = 1; i <= d; ++i) next[i] = (1 - s) * row[i] + s * row[i - 1];
    next[d + 1] = s * row[d];
    for (int k = d + 1; k <= degree; ++k) {
      double previous = 0;
      for (int i = 0; i < k; ++i) {
        double const share = k * rate * row[i];
        row[i] = previous - share;
        previous = share;
      }
      row[k] = previous;
    }
    row = next;
  }
}

/// A point and its derivatives along u, v, uv, uu and vv, as far as the order goes.
template <int Order>
using Derivatives = std::array<math::Vec3<double>, (Order + 1) * (Order + 2) / 2>;

/// The weighted sums of control points that they are made of.
template <int Order>
struct DerivativeSums {
  std::array<WeightedPoint, (Order + 1) * (Order + 2) / 2> sums;

  /// Adds a row of which the sums for the value and the derivatives along u are known. factors
  /// points to the row's factor along v; those for derivatives follow at the given distance.
  void add(WeightedPoint const* row, double const* factors, int distance) {
    sums[0] += factors[0] * row[0];
    if constexpr (Order >= 1) {
      sums[1] += factors[0] * row[1];
      sums[2] += factors[distance] * row[0];
    }
    if constexpr (Order >= 2) {
      sums[3] += factors[distance] * row[1];
      sums[4] += factors[0] * row[2];
      sums[5] += factors[2 * distance] * row[0];
    }
  }

  /// Divides by the weight, by the quotient rule.
  Derivatives<Order> values(bool isRational) const {
    Derivatives<Order> d;
    for (std::size_t i = 0; i < d.size(); ++i) d[i] = sums[i].coordinates();
    if (!isRational) return d;
    auto const w = [&](int i) { return sums[i].weight(); };
    double const share = 1 / w(0);
    d[0] /= w(0);
    if constexpr (Order >= 1) {
      d[1] = (d[1] - w(1) * d[0]) * share;
      d[2] = (d[2] - w(2) * d[0]) * share;
    }
    if constexpr (Order >= 2) {
      d[3] = (d[3] - w(1) * d[2] - w(2) * d[1] - w(3) * d[0]) * share;
      d[4] = (d[4] - 2 * w(1) * d[1] - w(4) * d[0]) * share;
      d[5] = (d[5] - 2 * w(2) * d[2] - w(5) * d[0]) * share;
    }
    return d;
  }
};

}  // namespace pxg::geometry
