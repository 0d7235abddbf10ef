#pragma once

#include "shapekernel/curves/knot_vector.h"
#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// One parameter direction of a surface: its knots and its period. Converts parameters to knot
/// intervals and to factors of control points.
struct SHAPEKERNEL_EXPORT Axis {
  int degree = 0;
  int numPoints = 0;  ///< number of control points along the direction
  Array<double> knots;
  Array<int> multiplicities;
  double period = 0;  ///< the period, or 0 if the direction isn't periodic

  /// Sets the degree and the knots. Returns false if they are invalid; the axis must not be used
  /// then.
  bool set(int newDegree, int numKnots, double const* newKnots, int const* newMultiplicities,
           double tolerance);

  KnotVector vector() const { return {degree, knots, multiplicities}; }
  int numIntervals() const { return int(knots.size()) - 1; }
  double range() const { return knots.empty() ? 0 : knots.back() - knots.front(); }
  /// Returns the first and the last parameter of the domain, or zeros if there are no knots.
  math::Vec2<double> domain() const;

  /// Returns whether each knot has at least the degree as its multiplicity, and the first and last
  /// knot at least degree + 1.
  bool isBezierSpline() const;
  /// Returns whether the first and the last knot have at least the multiplicity degree + 1.
  bool isClamped() const;

  /// Moves t by whole periods until it lies between the first and last knot. If the knots cover
  /// less than a period, there may be no such value; then t is moved as close to the knots as
  /// possible. Returns t unchanged if the direction isn't periodic.
  double wrapped(double t) const {
    if (!(period > 0) || knots.empty()) return t;
    return knots.front() <= t && t <= knots.back() ? t : wrappedByPeriod(t);
  }

  /// Returns for each knot interval the index of the first control point that affects it. The next
  /// `degree` control points affect the interval, too.
  SmallArray<int, 16> firstPoints() const;

  /// Computes the factors by which the control points are multiplied at the parameter t, and
  /// returns the index of the first of these points. `rows` receives degree + 1 factors for the
  /// value, then a row for each derivative.
  ///
  /// `unrolled` holds the knots of this axis, each repeated as often as its multiplicity says. It
  /// may be empty, but the function is slower then.
  int computeFactors(double t, int numDerivatives, Array<double> const& unrolled,
                     double* rows) const;

 private:
  double wrappedByPeriod(double t) const;
};

}  // namespace pxg::geometry
