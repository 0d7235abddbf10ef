// Insertion and removal of knots, and conversions of a surface to Bezier segments, to higher
// degrees or to another domain. All of them keep the shape.

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "shapekernel/surfaces/net_edit.h"
#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

int NURBSSurface::insertKnotAt(int axis, double t, int count) {
  Axis& along = m_net.axes[axis];
  int k;
  if (!findOrAddKnot(t, m_nurbsEpsilon, along.knots, along.multiplicities, k)) return k;
  KnotCopies const added{
      k, std::min(count, along.vector().maxMultiplicity(k) - along.multiplicities[k])};
  if (added.copies > 0) {
    CompoundEdit const edit(*this);
    geometry::insertKnots(m_net, axis, {&added, 1});
  }
  return k;
}

double NURBSSurface::insertKnot(int axis, double t, int count) {
  if (isEmpty() || count < 1) return t;
  return m_net.axes[axis].knots[insertKnotAt(axis, t, count)];
}

void NURBSSurface::insertKnots(int axis, Array<int> const& knotIndices, Array<int> const& counts) {
  Array<KnotCopies> const added = copiesThatFit(m_net.axes[axis].vector(), knotIndices, counts);
  if (added.empty()) return;
  CompoundEdit const edit(*this);
  geometry::insertKnots(m_net, axis, added);
}

void NURBSSurface::removeKnot(int axis, int knotIndex, int count, double tolerance) {
  if (count < 1 || knotIndex < 1 || knotIndex >= m_net.axes[axis].numIntervals()) return;
  CompoundEdit const edit(*this);
  KnotCopies const surplus{knotIndex, count};
  removeKnots(m_net, axis, {&surplus, 1}, tolerance);
}

void NURBSSurface::minimizeKnots(double tolerance) {
  CompoundEdit const edit(*this);
  minimizeKnotsU(tolerance);
  minimizeKnotsV(tolerance);
}

void NURBSSurface::minimizeKnots(int axis, double tolerance) {
  if (m_net.axes[axis].numIntervals() < 2) return;
  CompoundEdit const edit(*this);
  geometry::minimizeKnots(m_net, axis, tolerance);
}

void NURBSSurface::limitKnotMultiplicity(double tolerance) {
  limitKnotUMultiplicity(tolerance);
  limitKnotVMultiplicity(tolerance);
}

void NURBSSurface::limitKnotMultiplicity(int axis, double tolerance) {
  Array<KnotCopies> const surplus = surplusCopies(m_net.axes[axis]);
  if (surplus.empty()) return;
  CompoundEdit const edit(*this);
  removeKnots(m_net, axis, surplus, tolerance);
}

NURBSSurface& NURBSSurface::makeBezierSpline() {
  if (hasBezierKnots(m_net.axes[0]) && hasBezierKnots(m_net.axes[1])) return *this;
  CompoundEdit const edit(*this);
  return makeBezierSplineU().makeBezierSplineV();
}

NURBSSurface& NURBSSurface::makeBezierSpline(int axis) {
  if (hasBezierKnots(m_net.axes[axis])) return *this;
  CompoundEdit const edit(*this);
  geometry::makeBezierSpline(m_net, axis, m_nurbsEpsilon);
  return *this;
}

void NURBSSurface::increaseDegree(int byU, int byV) {
  CompoundEdit const edit(*this);
  increaseDegreeU(byU);
  increaseDegreeV(byV);
}

void NURBSSurface::raiseDegree(int axis, int by) {
  Axis const& along = m_net.axes[axis];
  if (by < 1 || by > BinomialFactors<double>::MAX_ROW - along.degree || isEmpty() ||
      along.numIntervals() > std::numeric_limits<int>::max() / (along.degree + by + 1)) {
    return;
  }
  CompoundEdit const edit(*this);
  geometry::makeBezierSpline(m_net, 1 - axis, m_nurbsEpsilon);
  geometry::increaseDegree(m_net, axis, by, m_nurbsEpsilon);
  geometry::minimizeKnots(m_net, axis, m_nurbsEpsilon);
}

void NURBSSurface::reparametrize(double startU, double endU, double startV, double endV) {
  CompoundEdit const edit(*this);
  reparametrizeU(startU, endU);
  reparametrizeV(startV, endV);
}

void NURBSSurface::reparametrize(int axis, double start, double end) {
  if (isEmpty()) return;
  Axis& along = m_net.axes[axis];
  double const first = along.knots.front(), scale = (end - start) / along.range();
  Array<double> mapped = along.knots;
  for (double& knot : mapped) knot = start + (knot - first) * scale;
  mapped.front() = start;
  mapped.back() = end;
  bool const isRising = std::adjacent_find(mapped.begin(), mapped.end(),
                                           std::greater_equal<double>()) == mapped.end();
  if (!std::isfinite(scale) || !isRising) return;
  CompoundEdit const edit(*this);
  along.knots = mapped;
  along.period *= scale;
  geometry::makeBezierSpline(m_net, axis, m_nurbsEpsilon);
}

// Variants of the functions above for u and v.

double NURBSSurface::insertKnotU(double t, int count) { return insertKnot(0, t, count); }
double NURBSSurface::insertKnotV(double t, int count) { return insertKnot(1, t, count); }

double NURBSSurface::insertKnotU(int knotIndex, int count) {
  return insertKnot(0, knotU(knotIndex), count);
}

double NURBSSurface::insertKnotV(int knotIndex, int count) {
  return insertKnot(1, knotV(knotIndex), count);
}

void NURBSSurface::insertKnotsU(Array<int> const& knotIndices, Array<int> const& counts) {
  insertKnots(0, knotIndices, counts);
}

void NURBSSurface::insertKnotsV(Array<int> const& knotIndices, Array<int> const& counts) {
  insertKnots(1, knotIndices, counts);
}

void NURBSSurface::removeKnotU(int knotIndex, int count, double tolerance) {
  removeKnot(0, knotIndex, count, tolerance);
}

void NURBSSurface::removeKnotV(int knotIndex, int count, double tolerance) {
  removeKnot(1, knotIndex, count, tolerance);
}

void NURBSSurface::minimizeKnotsU(double tolerance) { minimizeKnots(0, tolerance); }
void NURBSSurface::minimizeKnotsV(double tolerance) { minimizeKnots(1, tolerance); }
void NURBSSurface::limitKnotUMultiplicity(double tolerance) { limitKnotMultiplicity(0, tolerance); }
void NURBSSurface::limitKnotVMultiplicity(double tolerance) { limitKnotMultiplicity(1, tolerance); }
NURBSSurface& NURBSSurface::makeBezierSplineU() { return makeBezierSpline(0); }
NURBSSurface& NURBSSurface::makeBezierSplineV() { return makeBezierSpline(1); }
void NURBSSurface::increaseDegreeU(int by) { raiseDegree(0, by); }
void NURBSSurface::increaseDegreeV(int by) { raiseDegree(1, by); }
void NURBSSurface::reparametrizeU(double start, double end) { reparametrize(0, start, end); }
void NURBSSurface::reparametrizeV(double start, double end) { reparametrize(1, start, end); }

}  // namespace pxg::geometry
