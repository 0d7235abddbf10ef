// Insertion and removal of knots, and conversions of a curve: to a clamped knot vector, to Bezier
// segments, to another degree, domain or weights.
//
// Insertions and conversions keep the shape. The removal of knots may change it by up to a given
// tolerance. Only rebuildUniformly may change it by more.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/knot_edits.h"
#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

template <typename V>
PointRows NURBSCurve<V>::pointRows() {
  return {
      {&m_points[0][0], DIMENSION, DIMENSION}, {m_weights.data(), m_rational, 1}, 1, m_rational};
}

template <typename V>
void NURBSCurve<V>::resizePoints(std::size_t count) {
  m_points.resize(count);
  if (m_rational) m_weights.resize(count);
}

template <typename V>
void NURBSCurve<V>::insertCopies(std::span<KnotCopies const> added) {
  std::size_t count = m_points.size();
  for (KnotCopies const& entry : added) count += entry.copies;
  resizePoints(count);
  geometry::insertKnots(m_degree, knots(),
                        {m_knotMultiplicities.data(), m_knotMultiplicities.size()}, added,
                        pointRows());
}

template <typename V>
void NURBSCurve<V>::removeCopies(std::span<KnotCopies const> surplus, double tolerance) {
  if (m_rational) {
    // removeKnots compares the tolerance with the movement of control points that are multiplied by
    // their weights. The curve itself may move farther if it is large or a weight is small. So the
    // tolerance is reduced.
    BoundingBox<Point> const& box = boundingBox();
    double const minWeight = *std::min_element(m_weights.begin(), m_weights.end());
    tolerance *= minWeight / (1 + (box.max - box.min).length() / 2);
  }
  resizePoints(geometry::removeKnots(m_degree, knots(),
                                     {m_knotMultiplicities.data(), m_knotMultiplicities.size()},
                                     surplus, tolerance, pointRows()));
  dropVanishedKnots(m_knots, m_knotMultiplicities);
}

template <typename V>
void NURBSCurve<V>::addCopies(int knot, int count) {
  KnotCopies const added{
      knot, std::min(count, knotVector().maxMultiplicity(knot) - m_knotMultiplicities[knot])};
  if (added.copies > 0) insertCopies({&added, 1});
}

template <typename V>
int NURBSCurve<V>::insertKnotAt(double t, int count) {
  int k;
  if (findOrAddKnot(t, this->m_doubleEpsilon, m_knots, m_knotMultiplicities, k)) {
    addCopies(k, count);
  }
  return k;
}

template <typename V>
double NURBSCurve<V>::insertKnot(double t, int count) {
  if (count < 1 || isEmpty()) {
    unsigned int const k = findKnotIdx(t, this->m_doubleEpsilon);
    return k < m_knots.size() ? m_knots[k] : t;
  }
  std::size_t const before = m_points.size();
  double const used = m_knots[insertKnotAt(t, count)];
  if (m_points.size() != before) updateCommon(true);
  return used;
}

template <typename V>
void NURBSCurve<V>::insertKnots(Array<int> const& knotIndices, Array<int> const& counts) {
  Array<KnotCopies> const added = copiesThatFit(knotVector(), knotIndices, counts);
  if (added.empty()) return;
  insertCopies(added);
  updateCommon(true);
}

template <typename V>
void NURBSCurve<V>::removeKnot(int knotIndex, int count, double tolerance) {
  if (count < 1 || knotIndex < firstValidKnot() || knotIndex > lastValidKnot()) return;
  if (numPoints() < 2) {
    clear();
    return;
  }
  KnotCopies const surplus{knotIndex, count};
  removeCopies({&surplus, 1}, tolerance);
  updateCommon(true);
}

template <typename V>
void NURBSCurve<V>::removeKnotToMultiplicity(int knotIndex, int multiplicity, double tolerance) {
  CompoundEdit const edit(*this);
  removeKnot(knotIndex, m_knotMultiplicities[knotIndex] - multiplicity, tolerance);
  rebuildUniformly();
}

/// Makes the curve valid again if a knot still has more copies than allowed, because their removal
/// would have moved the curve too far. Replaces all knots by equally spaced ones over [0, 1], so
/// that the curve consists of Bezier segments. This changes the shape.
template <typename V>
void NURBSCurve<V>::rebuildUniformly() {
  bool isWithinLimits = true;
  for (int i = 0; i < numKnots(); ++i) {
    isWithinLimits = isWithinLimits && m_knotMultiplicities[i] <= knotVector().maxMultiplicity(i);
  }
  if (isWithinLimits || m_degree == 0) return;

  while ((numPoints() - 1) % m_degree != 0) {
    m_points.push_back(m_points.back());
    if (m_rational) m_weights.push_back(m_weights.back());
  }
  int const intervals = (numPoints() - 1) / m_degree;
  m_knots.resize(intervals + 1);
  for (int i = 0; i < intervals; ++i) m_knots[i] = i * (1.0 / intervals);
  m_knots.back() = 1;
  m_knotMultiplicities.clear();
  m_knotMultiplicities.resize(intervals + 1, m_degree);
  m_knotMultiplicities.front() = m_knotMultiplicities.back() = order();
}

template <typename V>
void NURBSCurve<V>::minimizeKnots(double tolerance) {
  if (isEmpty()) return;
  CompoundEdit const edit(*this);
  SmallArray<KnotCopies, 8> surplus;
  for (int i = firstValidKnot(); i <= lastValidKnot(); ++i) {
    bool const isEnd = i == 0 || i == numKnots() - 1;
    surplus.push_back({i, m_knotMultiplicities[i] - (isEnd ? order() : 0)});
  }
  removeCopies({surplus.data(), surplus.size()}, tolerance);
  rebuildUniformly();
}

template <typename V>
void NURBSCurve<V>::limitKnotMultiplicity(double tolerance) {
  SmallArray<KnotCopies, 8> surplus;
  for (int i = 0; i < numKnots(); ++i) {
    int const copies = m_knotMultiplicities[i] - knotVector().maxMultiplicity(i);
    if (copies > 0) surplus.push_back({i, copies});
  }
  if (surplus.empty()) return;
  CompoundEdit const edit(*this);
  removeCopies({surplus.data(), surplus.size()}, tolerance);
  rebuildUniformly();
}

template <typename V>
NURBSCurve<V>& NURBSCurve<V>::makeEndPointInterpolation() {
  if (isEmpty() ||
      (m_knotMultiplicities.front() == order() && m_knotMultiplicities.back() == order())) {
    return *this;
  }
  CompoundEdit const edit(*this);
  int const first = firstValidKnot(), last = lastValidKnot();
  addCopies(last, order());
  cutAtKnot(last, TRIM_END);
  addCopies(first, order());
  cutAtKnot(first, TRIM_START);
  return *this;
}

template <typename V>
NURBSCurve<V>& NURBSCurve<V>::makeBezierSpline() {
  if (isBezierSpline()) return *this;
  CompoundEdit const edit(*this);
  makeEndPointInterpolation();
  limitKnotMultiplicity(m_nurbsEpsilon);
  SmallArray<KnotCopies, 8> added;
  for (int i = 1; i < numKnots() - 1; ++i) {
    int const copies = m_degree - m_knotMultiplicities[i];
    if (copies > 0) added.push_back({i, copies});
  }
  insertCopies({added.data(), added.size()});
  return *this;
}

template <typename V>
void NURBSCurve<V>::increaseDegree(int by) {
  if (by < 1 || by > BinomialFactors<double>::MAX_ROW - m_degree || isEmpty()) return;
  CompoundEdit const edit(*this);
  makeBezierSpline();
  int const degree = m_degree + by, segments = numKnotIntervals();
  // Leaves the degree unchanged if there would be too many control points, or if the curve couldn't
  // be converted to Bezier segments. The conversion fails for several pieces of degree 0, because
  // they aren't connected with each other.
  if (!isBezierSpline() || segments > std::numeric_limits<int>::max() / degree - 1) return;
  resizePoints(std::size_t(segments) * degree + 1);
  elevateSegments(m_degree, by, segments, pointRows());
  m_degree = degree;
  for (int& multiplicity : m_knotMultiplicities) multiplicity += by;
  minimizeKnots(this->m_doubleEpsilon);
}

template <typename V>
void NURBSCurve<V>::reparametrize(double a, double b) {
  if (isEmpty() || !(a < b)) return;
  CompoundEdit const edit(*this);
  makeEndPointInterpolation();
  limitKnotMultiplicity(m_nurbsEpsilon);

  SmallArray<double, 4> mapped = m_knots;
  double const scale = (b - a) / (m_knots.back() - m_knots.front());
  for (double& knot : mapped) knot = (knot - m_knots.front()) * scale + a;
  mapped.front() = a;
  mapped.back() = b;
  for (std::size_t i = 1; i < mapped.size(); ++i) {
    if (!(mapped[i - 1] < mapped[i]) || !std::isfinite(mapped[i] - mapped[i - 1])) return;
  }
  m_knots = mapped;
  m_period *= scale;
  minimizeKnots(this->m_doubleEpsilon);
}

/// A Bezier segment keeps its shape if each weight w[i] is multiplied by c * r^i, for any positive
/// c and r. They are chosen so that both end weights become 1.
///
/// This isn't possible if a weight of the segment is 0 or less. Such a segment stays unchanged, and
/// so do the end weights that its neighbours share with it.
template <typename V>
void NURBSCurve<V>::normalizeWeights() {
  if (!m_rational || m_degree < 2) return;
  CompoundEdit const edit(*this);
  makeBezierSpline();
  if (!isBezierSpline()) return;

  SmallArray<double, 4> const old = m_weights;
  int const segments = numKnotIntervals();
  auto const isFixed = [&](int segment) {
    if (segment < 0 || segment >= segments) return false;
    double const* const first = old.data() + segment * m_degree;
    return std::any_of(first, first + order(), [](double w) { return !(w > 0); });
  };
  for (int s = 0; s < segments; ++s) {
    if (isFixed(s)) continue;
    double const w0 = old[s * m_degree], w1 = old[(s + 1) * m_degree];
    double const atStart = isFixed(s - 1) ? w0 : 1, atEnd = isFixed(s + 1) ? w1 : 1;
    for (int i = 0; i <= m_degree; ++i) {
      int const at = s * m_degree + i;
      double const fraction = double(i) / m_degree;
      double const weight = i == 0          ? atStart
                            : i == m_degree ? atEnd
                                            : old[at] * std::pow(atStart / w0, 1 - fraction) *
                                                  std::pow(atEnd / w1, fraction);
      m_points[at] *= weight / m_weights[at];
      m_weights[at] = weight;
    }
  }
}

}  // namespace pxg::geometry
