// How much control points contribute to a surface at a parameter.
//
// Along one direction that is a row of factors for the value and one for each derivative: B-spline
// bases on the control net, Bernstein polynomials on Bezier patches. Across both directions the
// factors multiply, so a point is a sum of rows, each of them a sum of points.

#pragma once

#include <array>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/surfaces/derivatives.h"
#include "shapekernel/surfaces/weighted_point.h"

namespace pxg::geometry {

/// The degrees of nearly all surfaces are known to the compiler.
template <int N>
using Degree = std::integral_constant<int, N>;

/// Inlined wherever it is called: a call would take longer than many a sum.
template <typename Function>
[[gnu::always_inline]] inline auto withKnownDegree(int degree, Function function) {
  if (degree == 1) return function(Degree<1>());
  if (degree == 2) return function(Degree<2>());
  if (degree == 3) return function(Degree<3>());
  return function(degree);
}

/// A row of degree + 1 values, then one for each derivative. Ordinary degrees need no allocation.
template <typename T, int Order, int N>
std::array<T, (Order + 1) * (N + 1)> makeRows(Degree<N>) {
  return {};
}
template <typename T, int Order>
SmallArray<T, 48> makeRows(int degree) {
  return SmallArray<T, 48>((Order + 1) * (degree + 1));
}

/// The Bernstein polynomials of a degree at s in [0, 1], which may be several numbers side by side.
template <typename D, typename T>
inline void computeBernsteinPolynomials(D degree, T const& s, T* row) {
  row[0] = T() + 1.0;
  for (int d = 1; d <= degree; ++d) {
    T previous = T();
    for (int i = 0; i < d; ++i) {
      T const value = row[i];
      row[i] = (1.0 - s) * value + s * previous;
      previous = value;
    }
    row[d] = s * previous;
  }
}

/// The Bernstein polynomials of a degree at s in [0, 1], and their derivatives with respect to a
/// parameter that s follows at the given rate.
template <int Order, typename D>
inline void computeBernsteinFactors(D degree, double s, double rate, double* rows) {
  int const length = degree + 1;
  // Each row starts with the polynomials whose degree is lower by its order: derivatives are
  // differences of these.
  int n = Order;
  for (; n > degree; --n) std::fill_n(rows + n * length, length, 0.0);
  double* row = rows + n * length;
  computeBernsteinPolynomials(degree - n, s, row);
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

/// A point and its derivatives as weighted sums of control points.
template <int Order>
using DerivativeSums = std::array<WeightedPoint, (Order + 1) * (Order + 2) / 2>;

/// Sums points along v. Those of each derivative along u follow at a distance.
template <int Order, typename D>
inline DerivativeSums<Order> sumRows(D degree, WeightedPoint const* points, std::size_t distance,
                                     double const* factors) {
  auto const sum = [&](int orderU, int orderV) {
    WeightedPoint const* const row = points + orderU * distance;
    double const* const share = factors + orderV * (degree + 1);
    WeightedPoint result = share[0] * row[0];
    for (int j = 1; j <= degree; ++j) result += share[j] * row[j];
    return result;
  };
  if constexpr (Order == 0) return {sum(0, 0)};
  if constexpr (Order == 1) return {sum(0, 0), sum(1, 0), sum(0, 1)};
  if constexpr (Order == 2) {
    return {sum(0, 0), sum(1, 0), sum(0, 1), sum(1, 1), sum(2, 0), sum(0, 2)};
  }
}

/// Divides by the weight, by the quotient rule.
template <int Order>
inline Derivatives<Order> divideByWeight(DerivativeSums<Order> const& sums, bool isRational) {
  DerivativeSums<Order> d = sums;
  if (isRational) {
    double const share = 1 / sums[0].weight();
    for (std::size_t i = 1; i < d.size(); ++i) d[i] = share * d[i];
    std::array<double, std::tuple_size_v<DerivativeSums<Order>>> w;
    for (std::size_t i = 1; i < d.size(); ++i) w[i] = d[i].weight();
    d[0] = d[0] / sums[0].weight();
    if constexpr (Order >= 1) {
      d[1] = d[1] - w[1] * d[0];
      d[2] = d[2] - w[2] * d[0];
    }
    if constexpr (Order >= 2) {
      d[3] = d[3] - w[1] * d[2] - w[2] * d[1] - w[3] * d[0];
      d[4] = d[4] - (2 * w[1]) * d[1] - w[4] * d[0];
      d[5] = d[5] - (2 * w[2]) * d[2] - w[5] * d[0];
    }
  }
  Derivatives<Order> values;
  for (std::size_t i = 0; i < d.size(); ++i) values[i] = d[i].coordinates();
  return values;
}

}  // namespace pxg::geometry
