#include "shapekernel/surfaces/net_edit.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "shapekernel/foundation/bounding_box.h"

namespace pxg::geometry {

namespace {

/// Adds room for `by` points to each row along an axis. The old values are moved to the start of
/// their row.
template <typename T>
void lengthenRows(Array<T>& values, int axis, int length, int rows, int by) {
  values.resize(values.size() + std::size_t(rows) * by);
  for (int row = axis == 0 ? rows - 1 : 0; row > 0; --row) {
    T* const old = values.data() + std::size_t(row) * length;
    std::copy_backward(old, old + length, old + length + std::size_t(row) * by);
  }
}

template <typename T>
void keepValues(Array<T>& values, int axis, int numPointsU, int numPointsV, int first, int count) {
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

/// Keeps `count` points along an axis, from the index `first` on, and removes all others.
void keepPoints(ControlNet& net, int axis, int first, int count) {
  keepValues(net.points, axis, net.axes[0].numPoints, net.axes[1].numPoints, first, count);
  keepValues(net.weights, axis, net.axes[0].numPoints, net.axes[1].numPoints, first, count);
  net.axes[axis].numPoints = count;
}

/// Converts a tolerance for points of the surface to one for control points that are multiplied by
/// their weights. The result depends on the smallest weight and on the size of the surface, because
/// the surface may move farther than such a control point.
double toleranceOfWeightedPoints(ControlNet const& net, double tolerance) {
  if (!net.isRational() || tolerance == std::numeric_limits<double>::max()) return tolerance;
  BoundingBox<math::Vec3<double>> box;
  for (std::size_t i = 0; i < net.points.size(); ++i) box.extend(net.point(i));
  double const minWeight = *std::min_element(net.weights.begin(), net.weights.end());
  return tolerance * minWeight / (1 + (box.max - box.min).length() / 2);
}

/// Allocates as many points as the axes need.
void makeRoom(ControlNet& net, bool isRational) {
  net.points.resize(net.step(1) * net.axes[1].numPoints);
  if (isRational) net.weights.resize(net.points.size());
}

/// Copies `count` points along an axis to another net, from the index `first` to the index
/// `firstTo`. Both nets must have the same number of points in the other direction.
void copyPoints(ControlNet const& from, int first, int count, ControlNet& to, int firstTo,
                int axis) {
  for (int row = 0; row < from.axes[1 - axis].numPoints; ++row) {
    std::size_t i = first * from.step(axis) + row * from.step(1 - axis);
    std::size_t j = firstTo * to.step(axis) + row * to.step(1 - axis);
    for (int k = 0; k < count; ++k, i += from.step(axis), j += to.step(axis)) {
      to.points[j] = from.points[i];
      if (to.isRational()) to.weights[j] = from.weight(i);
    }
  }
}

/// Raises the multiplicity of the knots from `first` to `last` to the degree, where it is lower.
void raiseToDegree(ControlNet& net, int axis, int first, int last) {
  Axis const& along = net.axes[axis];
  Array<KnotCopies> missing;
  for (int k = first; k <= last; ++k) {
    int const copies = along.degree - along.multiplicities[k];
    if (copies > 0) missing.push_back({k, copies});
  }
  if (!missing.empty()) insertKnots(net, axis, missing);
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

void removeKnots(ControlNet& net, int axis, std::span<KnotCopies const> surplus, double tolerance) {
  Axis& along = net.axes[axis];
  tolerance = toleranceOfWeightedPoints(net, tolerance);
  int const left = removeKnots(along.degree, along.knots, along.multiplicities, surplus, tolerance,
                               net.rowsAlong(axis));
  keepPoints(net, axis, 0, left);
  dropVanishedKnots(along.knots, along.multiplicities);
}

Array<KnotCopies> surplusCopies(Axis const& axis) {
  Array<KnotCopies> surplus;
  for (int k = 1; k < axis.numIntervals(); ++k) {
    int const copies = axis.multiplicities[k] - axis.degree;
    if (copies > 0) surplus.push_back({k, copies});
  }
  return surplus;
}

void minimizeKnots(ControlNet& net, int axis, double tolerance) {
  Axis const& along = net.axes[axis];
  Array<KnotCopies> inner;
  for (int k = 1; k < along.numIntervals(); ++k) inner.push_back({k, along.multiplicities[k]});
  if (!inner.empty()) removeKnots(net, axis, inner, tolerance);
}

bool hasBezierKnots(Axis const& axis) {
  for (int k = 1; k < axis.numIntervals(); ++k) {
    if (axis.multiplicities[k] != axis.degree) return false;
  }
  return true;
}

void makeBezierSpline(ControlNet& net, int axis, double tolerance) {
  Axis const& along = net.axes[axis];
  Array<KnotCopies> const surplus = surplusCopies(along);
  if (!surplus.empty()) removeKnots(net, axis, surplus, tolerance);
  raiseToDegree(net, axis, 1, along.numIntervals() - 1);
}

// The degree of each segment is raised separately. Two neighbouring segments share the control
// points where they meet: both compute the same values for these, and the second overwrites the
// first.
void increaseDegree(ControlNet& net, int axis, int by, double tolerance) {
  makeBezierSpline(net, axis, tolerance);
  ControlNet raised;
  for (int i : {0, 1}) raised.axes[i] = net.axes[i];
  Axis& along = raised.axes[axis];
  along.degree += by;
  along.numPoints += by * along.numIntervals();
  for (int& multiplicity : along.multiplicities) multiplicity += by;
  makeRoom(raised, net.isRational());

  int const degree = net.axes[axis].degree;
  auto const from = net.axes[axis].firstPoints(), to = along.firstPoints();
  for (std::size_t i = 0; i < from.size(); ++i) {
    copyPoints(net, from[i], degree + 1, raised, to[i], axis);
    PointRows segment = raised.rowsAlong(axis);
    segment.points.first += to[i] * segment.points.step;
    segment.weights.first += to[i] * segment.weights.step;
    elevateSegments(degree, by, 1, segment);
  }
  net = std::move(raised);
}

void keepKnotRange(ControlNet& net, int axis, int first, int last) {
  Axis& along = net.axes[axis];
  KnotVector const all = along.vector();
  int const start = all.unrolledPosition(first) - along.degree;
  keepPoints(net, axis, start, all.unrolledPosition(last) - along.multiplicities[last] + 1 - start);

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
  raiseToDegree(net, axis, first, first);
  raiseToDegree(net, axis, last, last);
  keepKnotRange(net, axis, first, last);
}

void dropEndInterval(ControlNet& net, int axis, bool isFirst) {
  Axis& along = net.axes[axis];
  int const last = along.numIntervals(), inner = isFirst ? 1 : last - 1;
  double const end = isFirst ? along.knots.front() : along.knots.back();
  raiseToDegree(net, axis, inner, inner);
  int const position = along.vector().unrolledPosition(inner);
  if (isFirst) {
    copyPoints(net, 0, 1, net, position - along.degree, axis);
    keepKnotRange(net, axis, inner, last);
    along.knots.front() = end;
  } else {
    copyPoints(net, along.numPoints - 1, 1, net, position - along.multiplicities[inner], axis);
    keepKnotRange(net, axis, 0, inner);
    along.knots.back() = end;
  }
}

void reversePoints(ControlNet& net, int axis) {
  std::size_t const step = net.step(axis), rowStep = net.step(1 - axis);
  for (int row = 0; row < net.axes[1 - axis].numPoints; ++row) {
    std::size_t i = row * rowStep, j = i + (net.axes[axis].numPoints - 1) * step;
    for (; i < j; i += step, j -= step) {
      std::swap(net.points[i], net.points[j]);
      if (net.isRational()) std::swap(net.weights[i], net.weights[j]);
    }
  }
}

bool shareKnots(ControlNet& first, ControlNet& second, int axis, double tolerance) {
  Axis &a = first.axes[axis], &b = second.axes[axis];
  double const start = b.knots.front(), scale = a.range() / b.range();
  for (double& knot : b.knots) knot = a.knots.front() + (knot - start) * scale;
  b.knots.front() = a.knots.front();
  b.knots.back() = a.knots.back();
  int k;
  for (double& knot : b.knots) {
    if (!findOrAddKnot(knot, tolerance, a.knots, a.multiplicities, k)) return false;
    knot = a.knots[k];
  }
  if (std::adjacent_find(b.knots.begin(), b.knots.end(), std::greater_equal<double>()) !=
      b.knots.end()) {
    return false;
  }
  for (double knot : a.knots) findOrAddKnot(knot, 0, b.knots, b.multiplicities, k);

  Array<KnotCopies> missingInFirst, missingInSecond;
  for (k = 0; k < int(a.knots.size()); ++k) {
    int const more = b.multiplicities[k] - a.multiplicities[k];
    if (more > 0) missingInFirst.push_back({k, more});
    if (more < 0) missingInSecond.push_back({k, -more});
  }
  insertKnots(first, axis, missingInFirst);
  insertKnots(second, axis, missingInSecond);
  return true;
}

bool doMeet(ControlNet const& first, ControlNet const& second, int axis, double distance,
            double weightTolerance) {
  std::size_t const last = (first.axes[axis].numPoints - 1) * first.step(axis);
  double const scale = first.weight(last) / second.weight(0);
  for (int row = 0; row < first.axes[1 - axis].numPoints; ++row) {
    std::size_t const i = last + row * first.step(1 - axis), j = row * second.step(1 - axis);
    double const weight = first.weight(i);
    if (!((first.point(i) - second.point(j)).squaredLength() <= distance * distance) ||
        !(std::abs(scale * second.weight(j) - weight) <= weightTolerance * std::abs(weight))) {
      return false;
    }
  }
  return true;
}

void append(ControlNet& net, ControlNet next, int axis) {
  std::size_t const last = (net.axes[axis].numPoints - 1) * net.step(axis);
  if (net.isRational() && !next.isRational()) next.weights.assign(next.points.size(), 1.0);
  // Scales all weights of the second net by one factor, which doesn't change its shape, so that
  // both nets have the same weights at the joint.
  double const scale = net.weight(last) / next.weight(0);
  if (next.isRational() && std::isfinite(scale) && scale != 0) {
    for (math::Vec3<double>& point : next.points) point *= scale;
    for (double& weight : next.weights) weight *= scale;
  }

  ControlNet joined;
  for (int i : {0, 1}) joined.axes[i] = net.axes[i];
  Axis& along = joined.axes[axis];
  Axis const& more = next.axes[axis];
  int const joint = along.numPoints;
  along.numPoints += more.numPoints - 1;
  along.knots.insert(along.knots.end(), more.knots.begin() + 1, more.knots.end());
  along.multiplicities.back() = along.degree;
  along.multiplicities.insert(along.multiplicities.end(), more.multiplicities.begin() + 1,
                              more.multiplicities.end());
  makeRoom(joined, net.isRational() || next.isRational());
  copyPoints(net, 0, joint, joined, 0, axis);
  copyPoints(next, 1, more.numPoints - 1, joined, joint, axis);
  net = std::move(joined);
}

}  // namespace pxg::geometry
