#pragma once

#include "shapekernel/surfaces/basis.h"
#include "shapekernel/surfaces/control_net.h"

namespace pxg::geometry {

/// A surface as Bezier patches, one for each pair of knot intervals along u and v.
///
/// The control points of all patches form a single grid. Along each axis, interval i has the degree
/// + 1 points that begin at the index i * (degree + 1).
struct BezierPatches {
  BezierPatches() = default;
  explicit BezierPatches(ControlNet const& net);

  bool isEmpty() const { return points.empty(); }
  std::size_t step(int axis) const { return axis == 0 ? 1 : rowLength; }

  Array<WeightedPoint> points;  ///< control points row by row; u changes fastest
  std::size_t rowLength = 0;
};

inline WeightedPoint weightedPoint(ControlNet const& net, std::size_t k) {
  return {net.points[k], net.weight(k)};
}
inline WeightedPoint const& weightedPoint(BezierPatches const& patches, std::size_t k) {
  return patches.points[k];
}

/// Computes the factors by which the Bezier points of one direction are multiplied at the parameter
/// t, and returns the index of the first of these points. `rows` receives degree + 1 factors for
/// the value, then a row for each derivative.
///
/// A parameter on a knot belongs to the interval before the knot, not to the one after it.
template <int Order, typename D>
int computeBezierFactors(Axis const& axis, double t, D knownDegree, double* rows) {
  int const i = findIntervalBefore(t, axis.knots);
  double const length = axis.knots[i + 1] - axis.knots[i];
  computeBernsteinFactors<Order>(knownDegree, (t - axis.knots[i]) / length, 1 / length, rows);
  return i * (knownDegree + 1);
}

/// Converts one row of control points along an axis to Bezier segments. Each knot interval gets its
/// own degree + 1 points.
Array<WeightedPoint> makeBezierRow(ControlNet const& net, int axis, int row);

/// A curve on a surface along which one parameter is constant, and the derivatives with respect to
/// that parameter.
struct Isoline {
  int fixedAxis = 0;
  double value = 0;             ///< the constant parameter, as the caller gave it
  int numDerivatives = -1;      ///< number of stored derivatives; -1 if there is no isoline yet
  bool isBezier = false;        ///< whether the control points are those of Bezier segments
  std::size_t numPoints = 0;    ///< number of control points of the curve
  Array<WeightedPoint> points;  ///< the control points of the curve, then those of each derivative
};

/// The factors by which control points are multiplied at a list of parameters. They are computed
/// once, and then used for many isolines that are sampled at these parameters.
struct PreparedParameters {
  PreparedParameters(Axis const& axis, std::span<double const> parameters);

  int length;
  Array<int> starts;
  Array<double> factors;
};

}  // namespace pxg::geometry
