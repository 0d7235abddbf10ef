/*
 * Turns B-spline control points into Bezier points, for a whole net or a single row. Points shared
 * by neighboring knot intervals are first copied to each interval, since makeSegments then
 * overwrites every group of degree + 1 points in place.
 */
#include "shapekernel/surfaces/bezier_patches.h"

#include <algorithm>

#include "shapekernel/curves/knot_edits.h"

namespace pxg::geometry {

namespace {

/// Converts the points of each knot interval of an axis to Bezier points, in all rows at once.
void makeSegments(Axis const& along, WeightedPoint* points, std::ptrdiff_t step,
                  std::ptrdiff_t rowStep, int rows) {
  for (int i = 0; i < along.numIntervals(); ++i) {
    // Treats a WeightedPoint as four consecutive doubles, hence the factor 4 in the strides.
    double* const first = reinterpret_cast<double*>(points + i * (along.degree + 1) * step);
    makeBezierSegment(along.degree, along.knots, along.multiplicities, i,
                      {.points = {first, 4, 4 * step, 4 * rowStep}, .rows = rows});
  }
}

}  // namespace

BezierPatches::BezierPatches(ControlNet const& net) {
  if (net.isEmpty()) return;
  Axis const &u = net.axes[0], &v = net.axes[1];
  auto const firstU = u.firstPoints(), firstV = v.firstPoints();
  rowLength = firstU.size() * (u.degree + 1);

  // First converts all rows of the control net along u, then the result along v.
  SmallArray<WeightedPoint, 16> rows(rowLength * v.numPoints);
  WeightedPoint* out = rows.data();
  for (int j = 0; j < v.numPoints; ++j) {
    // For degree 2 and multiplicities 3, 1, 3, the intervals start at points 0 and 1, so 4 points
    // become 6.
    for (int first : firstU) {
      for (int k = 0; k <= u.degree; ++k) *out++ = weightedPoint(net, net.index(first + k, j));
    }
  }
  makeSegments(u, rows.data(), 1, rowLength, v.numPoints);

  points.resize(rowLength * firstV.size() * (v.degree + 1));
  out = points.data();
  // Copies whole rows: with degree 2 and first = 1, rows 1 to 3.
  for (int first : firstV) {
    out = std::copy_n(rows.data() + first * rowLength, (v.degree + 1) * rowLength, out);
  }
  // Along v, successive points are rowLength apart, and each column counts as a row.
  makeSegments(v, points.data(), rowLength, 1, int(rowLength));
}

Array<WeightedPoint> makeBezierRow(ControlNet const& net, int axis, int row) {
  Axis const& along = net.axes[axis];
  auto const firstPoints = along.firstPoints();
  Array<WeightedPoint> points;
  points.reserve(firstPoints.size() * (along.degree + 1));
  for (int first : firstPoints) {
    for (int k = first; k <= first + along.degree; ++k) {
      points.push_back(weightedPoint(net, k * net.step(axis) + row * net.step(1 - axis)));
    }
  }
  makeSegments(along, points.data(), 1, 0, 1);
  return points;
}

}  // namespace pxg::geometry
