// Knot vectors of curves and surfaces, stored as distinct rising values, each with its
// multiplicity.
//
// An unrolled knot vector repeats each value as often as its multiplicity says. It has degree + 1
// more entries than there are control points.

#pragma once

#include <span>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Returns the number of control points that a curve of this degree needs: the sum of the
/// multiplicities, less degree + 1. Returns 0 if the degree or the multiplicities are invalid.
///
/// Code that reads a curve from a file must compare this number with the number of points in the
/// file before it passes pointers to setCurve.
SHAPEKERNEL_EXPORT int numDefinedPoints(int degree, std::span<int const> multiplicities);

/// Moves a knot up by four tolerances if it lies within the tolerance of the knot before it, and
/// moves all later knots by the same amount. Returns false if the result doesn't rise strictly or
/// isn't finite.
bool separateKnots(std::span<double> knots, double tolerance);

namespace detail {
/// Returns the index of the last knot for which isBefore is true, leaving out the final knot; 0 if
/// there is none. The binary search has no branch that depends on a knot, because the processor
/// can't predict where a parameter lies.
template <typename IsBefore>
inline unsigned int lastIntervalStart(std::span<double const> knots, IsBefore isBefore) {
  std::size_t first = 0;
  for (std::size_t count = knots.size(); count > 2;) {
    std::size_t const half = (count - 1) / 2;
    first += isBefore(knots[first + half]) ? half : 0;
    count -= half;
  }
  return static_cast<unsigned int>(first);
}
}  // namespace detail

/// Returns the index i of the knot interval with knots[i] <= t < knots[i + 1]. For t outside the
/// knots, returns the nearest interval.
inline unsigned int findInterval(double t, std::span<double const> knots) {
  return detail::lastIntervalStart(knots, [t](double knot) { return knot <= t; });
}
/// Returns the index i of the knot interval with knots[i] < t <= knots[i + 1]. For t outside the
/// knots, returns the nearest interval.
inline unsigned int findIntervalBefore(double t, std::span<double const> knots) {
  return detail::lastIntervalStart(knots, [t](double knot) { return knot < t; });
}

/// Returns the index of the first knot within the tolerance of t, or 0xFFFFFFFF if there is none.
SHAPEKERNEL_EXPORT unsigned int findKnot(double t, std::span<double const> knots, double tolerance);

/// A view of the knots of a curve, or of one direction of a surface. It doesn't own the arrays.
struct SHAPEKERNEL_EXPORT KnotVector {
  int degree;
  std::span<double const> knots;
  std::span<int const> multiplicities;

  // Return the index of the knot at which the domain begins or ends. In a clamped knot vector these
  // are the first and the last knot.
  int firstValid() const;
  int lastValid() const;

  /// Returns the largest useful multiplicity of a knot: degree + 1 for the first and last knot, the
  /// degree for the others, but at least 1. With more copies an inner knot would only break the
  /// curve in two.
  int maxMultiplicity(int knot) const;

  /// Returns the index of the knot interval that contains t. Only intervals of the domain are
  /// considered. For t outside the domain, returns the nearest one.
  int findValidInterval(double t) const;

  /// Returns the index of a knot's last copy in the unrolled vector. This index less the degree is
  /// the index of the first control point that affects the interval after the knot.
  int unrolledPosition(int knot) const;

  /// Copies the unrolled knots to `out`: all of them, or with `first` those from this index on,
  /// until the span is full.
  void unroll(int first, std::span<double> out) const;
  void unroll(Array<double>& out) const;
};

}  // namespace pxg::geometry
