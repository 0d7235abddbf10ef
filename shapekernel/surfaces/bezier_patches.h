#pragma once

#include "shapekernel/surfaces/basis.h"
#include "shapekernel/surfaces/control_net.h"

namespace pxg::geometry {

/// A surface as Bezier patches, one for each pair of knot intervals.
///
/// Their control points form one net, in which interval i of an axis has the degree + 1 points from
/// i (degree + 1) on.
struct BezierPatches {
  BezierPatches() = default;
  explicit BezierPatches(ControlNet const& net);

  bool isEmpty() const { return points.empty(); }
  std::size_t step(int axis) const { return axis == 0 ? 1 : rowLength; }

  Array<WeightedPoint> points;  ///< u runs fastest
  std::size_t rowLength = 0;
};

inline WeightedPoint weightedPoint(ControlNet const& net, std::size_t k) {
  return {net.points[k], net.weight(k)};
}
inline WeightedPoint const& weightedPoint(BezierPatches const& patches, std::size_t k) {
  return patches.points[k];
}

/// What Axis::computeFactors does, for Bezier segments, each of them with degree + 1 points of its
/// own. A knot belongs to the interval before it, not after it.
template <int Order, typename D>
int computeBezierFactors(Axis const& axis, double t, D knownDegree, double* rows) {
  int const i = findIntervalBefore(t, axis.knots);
  double const length = axis.knots[i + 1] - axis.knots[i];
  computeBernsteinFactors<Order>(knownDegree, (t - axis.knots[i]) / length, 1 / length, rows);
  return i * (knownDegree + 1);
}

/// The Bezier points of one row of control points along an axis, those of each interval on their
/// own.
Array<WeightedPoint> makeBezierRow(ControlNet const& net, int axis, int row);

/// The curve on which one parameter of a surface is constant, and its derivatives across.
struct Isoline {
  int fixedAxis = 0;
  double value = 0;             ///< of the constant parameter, as the caller gave it
  int numDerivatives = -1;      ///< -1 while nothing is stored
  bool isBezier = false;        ///< control points as in BezierPatches, else as in the control net
  std::size_t numPoints = 0;    ///< of one curve
  Array<WeightedPoint> points;  ///< those of the curve, then those of each derivative
};

/// Parameters whose factors are known, for isolines that are all sampled at the same places.
struct PreparedParameters {
  PreparedParameters(Axis const& axis, std::span<double const> parameters);

  int length;
  Array<int> starts;
  Array<double> factors;
};

}  // namespace pxg::geometry
