#pragma once

#include <cstddef>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/surfaces/axis.h"

namespace pxg::geometry {

struct PointRows;

/// The definition of a surface: its knots along u (axis 0) and v (axis 1), and a grid of control
/// points. Functions that work in both directions take the index of the axis.
struct ControlNet {
  Axis axes[2];
  /// Control points multiplied by their weights; u changes fastest.
  Array<math::Vec3<double>> points;
  Array<double> weights;  ///< empty if the surface isn't rational

  bool isEmpty() const { return points.empty(); }
  bool isRational() const { return !weights.empty(); }

  /// Returns the distance in `points` from a control point to the next one along an axis.
  std::size_t step(int axis) const { return axis == 0 ? 1 : axes[0].numPoints; }
  std::size_t index(int i, int j) const { return i + j * step(1); }

  double weight(std::size_t k) const { return isRational() ? weights[k] : 1.0; }
  math::Vec3<double> point(std::size_t k) const {
    return isRational() ? points[k] / weights[k] : points[k];
  }

  /// Describes all control points as rows along an axis, for the functions of knot_edits.h.
  PointRows rowsAlong(int axis);

  /// Removes the weights if all of them are 1. The surface then isn't rational.
  void dropUnitWeights(double tolerance);
  /// Removes all points and knots. The degrees and the periods stay.
  void clear();
};

}  // namespace pxg::geometry
