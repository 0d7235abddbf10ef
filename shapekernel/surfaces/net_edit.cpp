#include "shapekernel/surfaces/net_edit.h"

#include <algorithm>

namespace pxg::geometry {

namespace {

/// Lengthens the rows along an axis; their points come first.
template <typename T>
void lengthenRows(Array<T>& values, int axis, int length, int rows, int by) {
  values.resize(values.size() + std::size_t(rows) * by);
  for (int row = axis == 0 ? rows - 1 : 0; row > 0; --row) {
    T* const old = values.data() + std::size_t(row) * length;
    std::copy_backward(old, old + length, old + length + std::size_t(row) * by);
  }
}

/// Keeps some of the points along an axis.
template <typename T>
void keepPoints(Array<T>& values, int axis, int numPointsU, int numPointsV, int first, int count) {
  if (values.empty()) return;
  T* out = values.data();
  int const startU = axis == 0 ? first : 0, startV = axis == 1 ? first : 0;
  int const countU = axis == 0 ? count : numPointsU, countV = axis == 1 ? count : numPointsV;
  for (int j = startV; j < startV + countV; ++j) {
    T const* const row = values.data() + std::size_t(j) * numPointsU;
    out = std::copy(row + startU, row + startU + countU, out);
  }
  values.resize(out - values.data());
}

}  // namespace

void insertKnots(ControlNet& net, int axis, std::span<KnotCopies const> added) {
  Axis& along = net.axes[axis];
  int total = 0;
  for (KnotCopies const& entry : added) total += entry.copies;
  int const rows = net.axes[1 - axis].numPoints;
  lengthenRows(net.points, axis, along.numPoints, rows, total);
  if (net.isRational()) lengthenRows(net.weights, axis, along.numPoints, rows, total);
  along.numPoints += total;
  insertKnots(along.degree, along.knots, along.multiplicities, added, net.rowsAlong(axis));
}

void keepKnotRange(ControlNet& net, int axis, int first, int last) {
  Axis& along = net.axes[axis];
  KnotVector const all = along.vector();
  int const start = all.unrolledPosition(first) - along.degree;
  int const count = all.unrolledPosition(last) - along.multiplicities[last] + 1 - start;
  keepPoints(net.points, axis, net.axes[0].numPoints, net.axes[1].numPoints, start, count);
  keepPoints(net.weights, axis, net.axes[0].numPoints, net.axes[1].numPoints, start, count);
  along.numPoints = count;

  auto const keep = [&](auto& values) {
    values.erase(values.begin() + last + 1, values.end());
    values.erase(values.begin(), values.begin() + first);
  };
  keep(along.knots);
  keep(along.multiplicities);
  along.multiplicities.front() = along.multiplicities.back() = along.degree + 1;
}

void clampEnds(ControlNet& net, int axis) {
  Axis const& along = net.axes[axis];
  int const first = along.vector().firstValid(), last = along.vector().lastValid();
  KnotCopies missing[2];
  int count = 0;
  for (int knot : {first, last}) {
    int const copies = along.degree - along.multiplicities[knot];
    if (copies > 0) missing[count++] = {knot, copies};
  }
  if (count > 0) insertKnots(net, axis, {missing, std::size_t(count)});
  keepKnotRange(net, axis, first, last);
}

}  // namespace pxg::geometry
