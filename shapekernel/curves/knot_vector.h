// Knots as curves and surfaces store them: distinct rising values, each with its multiplicity.
//
// The unrolled vector repeats every value as often as its multiplicity says. It has one entry for
// each control point and degree + 1 more.

#pragma once

#include <span>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// The control points that a definition needs: the multiplicities' sum less the order. 0 when the
/// definition is malformed. Whoever reads one from a file compares this with what the file holds
/// before handing over pointers.
SHAPEKERNEL_EXPORT int numDefinedPoints(int degree, std::span<int const> multiplicities);

/// Pushes a knot that lies within the tolerance of its predecessor away by four tolerances, and all
/// later knots with it. False when the result doesn't rise or is not finite.
bool separateKnots(std::span<double> knots, double tolerance);

namespace detail {
/// The last knot but one for which isBefore holds, else 0. Halves without a branch: where a
/// parameter lies can't be predicted.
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

/// The interval i with knots[i] <= t < knots[i + 1]; outside the knots the nearest one.
inline unsigned int findInterval(double t, std::span<double const> knots) {
  return detail::lastIntervalStart(knots, [t](double knot) { return knot <= t; });
}
/// The interval i with knots[i] < t <= knots[i + 1]; outside the knots the nearest one.
inline unsigned int findIntervalBefore(double t, std::span<double const> knots) {
  return detail::lastIntervalStart(knots, [t](double knot) { return knot < t; });
}

/// The first knot within the tolerance of t, 0xFFFFFFFF when there is none.
SHAPEKERNEL_EXPORT unsigned int findKnot(double t, std::span<double const> knots, double tolerance);

/// A view of the knots of one parameter direction.
struct SHAPEKERNEL_EXPORT KnotVector {
  int degree;
  std::span<double const> knots;
  std::span<int const> multiplicities;

  // The knots at which the domain begins and ends: the first and the last one of a clamped vector.
  int firstValid() const;
  int lastValid() const;

  /// What a knot needs at most: its copies beyond that only take the shape apart. Pieces of degree
  /// 0 are apart anyway.
  int maxMultiplicity(int knot) const;

  /// The interval of the domain that holds t, or the nearest one.
  int findValidInterval(double t) const;

  /// The position in the unrolled vector of the last copy of a knot; degree less of it is the first
  /// control point that acts on the interval after the knot.
  int unrolledPosition(int knot) const;

  /// Copies the unrolled knots from a position on.
  void unroll(int first, std::span<double> out) const;
  void unroll(Array<double>& out) const;
};

}  // namespace pxg::geometry
