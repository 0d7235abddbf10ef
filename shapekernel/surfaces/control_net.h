#pragma once

#include <cstddef>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/surfaces/axis.h"

namespace pxg::geometry {

struct PointRows;

/// What defines a surface: its knots along u (axis 0) and v (axis 1) and the control points between
/// them. Code for both directions takes the number of the axis.
struct ControlNet {
  Axis axes[2];
  Array<math::Vec3<double>> points;  ///< times their weights; u runs fastest
  Array<double> weights;             ///< empty unless the surface is rational

  bool isEmpty() const { return points.empty(); }
  bool isRational() const { return !weights.empty(); }

  /// From a control point to the next one along an axis.
  std::size_t step(int axis) const { return axis == 0 ? 1 : axes[0].numPoints; }
  std::size_t index(int i, int j) const { return i + j * step(1); }

  double weight(std::size_t k) const { return isRational() ? weights[k] : 1.0; }
  math::Vec3<double> point(std::size_t k) const {
    return isRational() ? points[k] / weights[k] : points[k];
  }

  /// All points as rows that run along an axis.
  PointRows rowsAlong(int axis);

  /// Makes the surface non-rational if all weights are 1.
  void dropUnitWeights(double tolerance);
  /// Removes points and knots; degrees and periods stay.
  void clear();
};

}  // namespace pxg::geometry
