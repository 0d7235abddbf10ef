#pragma once

#include "shapekernel/curves/knot_vector.h"
#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// One parameter direction of a surface: its knots, and how parameters find their way to them.
struct SHAPEKERNEL_EXPORT Axis {
  int degree = 0;
  int numPoints = 0;  ///< control points along the direction
  Array<double> knots;
  Array<int> multiplicities;
  double period = 0;  ///< 0 unless the direction is periodic

  /// False when the definition is malformed; the axis is then of no use.
  bool set(int newDegree, int numKnots, double const* newKnots, int const* newMultiplicities,
           double tolerance);

  KnotVector vector() const { return {degree, knots, multiplicities}; }
  int numIntervals() const { return int(knots.size()) - 1; }
  double range() const { return knots.empty() ? 0 : knots.back() - knots.front(); }
  /// From the first to the last valid knot; zeros without knots.
  math::Vec2<double> domain() const;

  /// Every knot has the degree as multiplicity or more, the first and last one more than that.
  bool isBezierSpline() const;
  /// The first and the last knot have the order as multiplicity or more.
  bool isClamped() const;

  /// Moves t by whole periods to between the first and the last knot, or as near as it gets.
  double wrapped(double t) const {
    if (!(period > 0) || knots.empty()) return t;
    return knots.front() <= t && t <= knots.back() ? t : wrappedByPeriod(t);
  }

  /// The first control point that acts on each knot interval; degree more follow it.
  SmallArray<int, 16> firstPoints() const;

  /// Writes how much the control points contribute at t, a row of degree + 1 factors for the value
  /// and one for each derivative, and returns the first of these points. The unrolled knots may be
  /// missing: that takes longer.
  int computeFactors(double t, int numDerivatives, Array<double> const& unrolled,
                     double* rows) const;

 private:
  double wrappedByPeriod(double t) const;
};

}  // namespace pxg::geometry
