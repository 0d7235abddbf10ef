// The factors by which control points are multiplied to get a point of a surface.
//
// In one direction, there is a row of factors for the value and one for each derivative. They are
// B-spline basis functions if the control net is used, and Bernstein polynomials on a Bezier patch.
// A point of the surface is a double sum: first along u within each row of control points, then
// along v over these sums.

#pragma once

#include <array>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/surfaces/derivatives.h"
#include "shapekernel/surfaces/weighted_point.h"

namespace pxg::geometry {

/// A degree that is known at compile time. Nearly all surfaces have degrees from 1 to 3, for which
/// the compiler can generate faster code.
template <int N>
using Degree = std::integral_constant<int, N>;

/// Calls the function with the degree as a compile-time constant if it is 1, 2 or 3, otherwise as
/// an int. Always inlined, because a call would often take longer than the computation.
template <typename Function>
[[gnu::always_inline]] inline auto withKnownDegree(int degree, Function function) {
  if (degree == 1) return function(Degree<1>());
  if (degree == 2) return function(Degree<2>());
  if (degree == 3) return function(Degree<3>());
  return function(degree);
}

/// Creates storage for degree + 1 values and as many for each derivative. Ordinary degrees need no
/// allocation.
template <typename T, int Order, int N>
std::array<T, (Order + 1) * (N + 1)> makeRows(Degree<N>) {
  return {};
}
template <typename T, int Order>
SmallArray<T, 48> makeRows(int degree) {
  return SmallArray<T, 48>((Order + 1) * (degree + 1));
}

/// Computes the Bernstein polynomials of a degree at s in [0, 1]. T may be a vector type, which
/// computes several values of s at once.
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

/// Computes the Bernstein polynomials of a degree at s in [0, 1], and their derivatives with
/// respect to a parameter t, where `rate` is ds/dt.
template <int Order, typename D>
inline void computeBernsteinFactors(D degree, double s, double rate, double* rows) {
  int const length = degree + 1;
  // The n-th derivatives are differences of the Bernstein polynomials of degree - n. So these
  // polynomials are computed at the start of row n, and then converted to derivatives.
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
        double const term = k * rate * row[i];
        row[i] = previous - term;
        previous = term;
      }
      row[k] = previous;
    }
    row = next;
  }
}

/// A point and its derivatives as sums of weighted control points, not yet divided by the weight.
template <int Order>
using DerivativeSums = std::array<WeightedPoint, (Order + 1) * (Order + 2) / 2>;

/// Computes a surface point and its derivatives: adds up along v the sums that have already been
/// computed along u.
///
/// `points` holds one sum along u for each row of control points. The sums for the n-th derivative
/// along u begin at the index n * distance. `factors` are the factors for v.
template <int Order, typename D>
inline DerivativeSums<Order> sumRows(D degree, WeightedPoint const* points, std::size_t distance,
                                     double const* factors) {
  auto const sum = [&](int orderU, int orderV) {
    WeightedPoint const* const row = points + orderU * distance;
    double const* const rowFactors = factors + orderV * (degree + 1);
    WeightedPoint result = rowFactors[0] * row[0];
    for (int j = 1; j <= degree; ++j) result += rowFactors[j] * row[j];
    return result;
  };
  if constexpr (Order == 0) return {sum(0, 0)};
  if constexpr (Order == 1) return {sum(0, 0), sum(1, 0), sum(0, 1)};
  if constexpr (Order == 2) {
    return {sum(0, 0), sum(1, 0), sum(0, 1), sum(1, 1), sum(2, 0), sum(0, 2)};
  }
}

/// Divides a point by its weight and converts its derivatives by the quotient rule.
template <int Order>
inline Derivatives<Order> divideByWeight(DerivativeSums<Order> const& sums, bool isRational) {
  DerivativeSums<Order> d = sums;
  if (isRational) {
    double const inverse = 1 / sums[0].weight();
    for (std::size_t i = 1; i < d.size(); ++i) d[i] = inverse * d[i];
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
