// Cutting, reversing and joining of curves, and the removal of very short pieces at their ends.
//
// To cut a curve, copies of a knot are inserted until the curve passes through a control point
// there. Then the points and knots on one side are removed.

#pragma once

#include <algorithm>
#include <cmath>
#include <numeric>

#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

template <typename V>
void NURBSCurve<V>::cutAtKnot(int knot, TrimSide side) {
  int const before =
      std::accumulate(m_knotMultiplicities.begin(), m_knotMultiplicities.begin() + knot, 0);
  auto const keep = [](auto& values, int begin, int end) {
    values.erase(values.begin() + end, values.end());
    values.erase(values.begin(), values.begin() + begin);
  };
  bool const atStart = side == TRIM_START;
  // Selects the control points that stay. If the multiplicity of the knot is the degree, both sides
  // share the control point at the cut. If it is greater, each side has a control point of its own
  // there.
  int const firstPoint = atStart ? before + m_knotMultiplicities[knot] - order() : 0;
  int const endPoint = atStart ? numPoints() : before;
  int const firstKnot = atStart ? knot : 0;
  int const endKnot = atStart ? numKnots() : knot + 1;
  keep(m_points, firstPoint, endPoint);
  if (m_rational) keep(m_weights, firstPoint, endPoint);
  keep(m_knots, firstKnot, endKnot);
  keep(m_knotMultiplicities, firstKnot, endKnot);
  (atStart ? m_knotMultiplicities.front() : m_knotMultiplicities.back()) = order();
}

template <typename V>
void NURBSCurve<V>::trimSide(double t, TrimSide side) {
  if (isEmpty() || std::isnan(t)) return;
  bool const atStart = side == TRIM_START;
  double const start = m_knots.front(), end = m_knots.back();
  if (atStart ? start + m_nurbsEpsilon > t : t > end - m_nurbsEpsilon) return;
  if (atStart ? t >= end - m_nurbsEpsilon : start + m_nurbsEpsilon >= t) {
    clear();
    return;
  }

  CompoundEdit const edit(*this);
  Vec2<double> const domain = domainRange();
  int const knot = insertKnotAt(std::clamp(t, domain.x, domain.y), order());
  if (atStart ? knot >= lastValidKnot() : knot <= firstValidKnot()) {
    clear();
    return;
  }
  cutAtKnot(knot, side);
  makeNonRational();
  m_closed = false;
}

/// Keeps the part from a to b. On a closed periodic curve, this part may extend across the point
/// where the two ends meet. The result then starts up to one period before the old domain.
///
/// A curve that was cut out of a periodic one is still marked as periodic, but its ends don't meet.
/// So it is cut like an open curve.
template <typename V>
void NURBSCurve<V>::trimRange(double a, double b) {
  if (isEmpty() || std::isnan(a) || std::isnan(b)) return;
  if (a >= b) {
    clear();
    return;
  }
  CompoundEdit const edit(*this);
  if (m_periodic) makeEndPointInterpolation();
  double const start = m_knots.front(), end = m_knots.back(), period = end - start;
  if (m_periodic &&
      point(0).isEqual(point(numPoints() - 1), m_nurbsPointEpsilon, math::EQUAL_DISTANCE)) {
    if (b - a > period + m_nurbsEpsilon) return;
    double shift = 0;
    if (a < start - m_nurbsEpsilon) shift = std::ceil((start - a) / period) * period;
    if (a > end + m_nurbsEpsilon) shift = -std::ceil((a - end) / period) * period;
    a += shift;
    b += shift;
    if (b > end + m_nurbsEpsilon) {
      NURBSCurve rest;
      rest.copyWithoutStuff(*this);
      rest.trimSide(b - period, TRIM_END);
      trimSide(a, TRIM_START);
      for (double& knot : m_knots) knot -= period;
      if (!isEmpty()) m_knots.back() = start;
      copyWithoutStuff(concat(*this, rest, true));
      return;
    }
  }
  trimSide(b, TRIM_END);
  trimSide(a, TRIM_START);
}

template <typename V>
void NURBSCurve<V>::split(NURBSCurve& first, NURBSCurve& second, double t) const {
  // Both parts are computed before the outputs are written, because an output may be this curve.
  auto const without = [&](TrimSide side) {
    NURBSCurve part;
    part.copyWithoutStuff(*this);
    part.trimSide(t, side);
    part.enableStuff(getEnabledStuff());
    return part;
  };
  NURBSCurve before = without(TRIM_END);
  second = without(TRIM_START);
  first = std::move(before);
}

template <typename V>
void NURBSCurve<V>::swapDirection() {
  std::reverse(m_knots.begin(), m_knots.end());
  for (double& knot : m_knots) knot = -knot;
  std::reverse(m_knotMultiplicities.begin(), m_knotMultiplicities.end());
  std::reverse(m_points.begin(), m_points.end());
  std::reverse(m_weights.begin(), m_weights.end());
  updateCommon(true);
}

template <typename V>
void NURBSCurve<V>::fixTrimming(int mode, double tolerance) {
  constexpr double SHORTEST_INTERVAL = 0.0001;
  if (numKnots() < 3 || (mode != 0 && mode != 1)) return;
  bool const atStart = mode == 0;
  CompoundEdit const edit(*this);
  makeEndPointInterpolation();

  while (numKnots() >= 3) {
    int const end = atStart ? 0 : numKnots() - 1, inner = atStart ? 1 : end - 1;
    double const endKnot = m_knots[end];
    if (!(std::abs(m_knots[inner] - endKnot) < SHORTEST_INTERVAL)) break;
    double length = 0;
    for (int i = atStart ? 0 : numPoints() - order(), n = m_degree; n > 0; ++i, --n) {
      length += (point(i + 1) - point(i)).length();
    }
    if (!(length < tolerance)) break;

    // The piece that remains takes over the end point and end knot of the removed piece.
    int const endPoint = atStart ? 0 : numPoints() - 1;
    Point const position = m_points[endPoint];
    double const weight = pointWeight(endPoint);
    addCopies(inner, order());
    cutAtKnot(inner, atStart ? TRIM_START : TRIM_END);
    (atStart ? m_knots.front() : m_knots.back()) = endKnot;
    (atStart ? m_points.front() : m_points.back()) = position;
    if (m_rational) (atStart ? m_weights.front() : m_weights.back()) = weight;
  }
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::concat(NURBSCurve const& first, NURBSCurve const& second,
                                    bool skipEndPointTest) {
  if (first.isEmpty()) return second;
  if (second.isEmpty()) return first;
  NURBSCurve a, b;
  a.copyWithoutStuff(first);
  b.copyWithoutStuff(second);
  if (a.m_knotMultiplicities.back() != a.order()) a.makeEndPointInterpolation();
  if (b.m_knotMultiplicities.front() != b.order()) b.makeEndPointInterpolation();
  // The end knot of the first curve and the start knot of the second may differ slightly, and so
  // may the two control points there. The result gets the knot and the control point of the curve
  // with the lower degree.
  bool const keepsFirst = a.m_degree <= b.m_degree;
  int const degree = std::max({a.m_degree, b.m_degree, 1});
  a.increaseDegree(degree - a.m_degree);
  b.increaseDegree(degree - b.m_degree);

  double const epsilon = first.m_nurbsEpsilon;
  int const lastPoint = a.numPoints() - 1, lastKnot = a.numKnots() - 1;
  double const joint = keepsFirst ? a.m_knots.back() : b.m_knots.front();
  if (a.m_degree != degree || b.m_degree != degree ||
      !(std::abs(b.m_knots.front() - a.m_knots.back()) <= epsilon) ||
      !(a.m_knots[lastKnot - 1] < joint && joint < b.m_knots[1]) ||
      !(skipEndPointTest ||
        a.point(lastPoint).isEqual(b.point(0), epsilon, math::EQUAL_DISTANCE))) {
    return {};
  }

  if (a.m_rational || b.m_rational) {
    a.makeRational();
    b.makeRational();
    // Scales all weights of the second curve by one factor, which doesn't change its shape, so that
    // both curves have the same weight at the joint.
    double const scale = a.m_weights.back() / b.m_weights.front();
    if (scale != 0 && std::isfinite(scale)) {
      for (Point& point : b.m_points) point *= scale;
      for (double& weight : b.m_weights) weight *= scale;
    }
  }

  NURBSCurve result;
  result.copyWithoutStuff(keepsFirst ? a : b);
  auto const join = [&](auto& out, auto const& front, auto const& back) {
    out = front;
    out.resize(front.size() - !keepsFirst);
    out.insert(out.end(), back.begin() + keepsFirst, back.end());
  };
  join(result.m_points, a.m_points, b.m_points);
  if (a.m_rational) join(result.m_weights, a.m_weights, b.m_weights);
  join(result.m_knots, a.m_knots, b.m_knots);
  join(result.m_knotMultiplicities, a.m_knotMultiplicities, b.m_knotMultiplicities);
  result.m_knotMultiplicities[lastKnot] = result.m_degree;
  result.updateCommon(true);
  result.enableStuff(first.getEnabledStuff() | second.getEnabledStuff());
  return result;
}

}  // namespace pxg::geometry
