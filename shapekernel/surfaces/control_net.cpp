/*
 * Exposes a control net as strided rows of numbers, and frees arrays that are no longer needed.
 */
#include "shapekernel/surfaces/control_net.h"

#include <algorithm>
#include <cmath>

#include "shapekernel/curves/knot_edits.h"

namespace pxg::geometry {

PointRows ControlNet::rowsAlong(int axis) {
  auto const numbers = [&](double* first, int width) {
    return PointRows::Numbers{first, width, std::ptrdiff_t(width * step(axis)),
                              std::ptrdiff_t(width * step(1 - axis))};
  };
  // The pointers refer to the net's own arrays, so they become invalid when these reallocate.
  PointRows rows{.points = numbers(&points.data()->x, 3), .rows = axes[1 - axis].numPoints};
  if (isRational()) rows.weights = numbers(weights.data(), 1);
  rows.rational = isRational();
  return rows;
}

void ControlNet::dropUnitWeights(double tolerance) {
  // A single weight outside the tolerance keeps them all.
  if (std::all_of(weights.begin(), weights.end(),
                  [&](double w) { return std::abs(1 - w) <= tolerance; })) {
    weights.fullClear();
  }
}

// Leaves the degree and period of both axes unchanged.
void ControlNet::clear() {
  for (Axis& axis : axes) {
    axis.numPoints = 0;
    axis.knots.fullClear();
    axis.multiplicities.fullClear();
  }
  points.fullClear();
  weights.fullClear();
}

}  // namespace pxg::geometry
