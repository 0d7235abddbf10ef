// Points, derivatives and tangents of a curve.
//
// A point is a sum of control points multiplied by factors that depend only on the parameter. With
// the feature EVAL_BEZIER the factors are Bernstein polynomials, otherwise B-spline basis
// functions. Derivatives are sums with other factors. For a rational curve the weights are summed
// in the same way.

#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <type_traits>

#include "shapekernel/curves/bspline_bases.h"
#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

namespace detail {

/// Storage for the factors by which control points are multiplied: a row for the point and one for
/// each derivative. Ordinary degrees fit without an allocation.
using FactorRows = SmallArray<double, 48>;

/// Returns the point at s of the Bezier segment with the given degree + 1 control points.
template <typename Degree, typename H>
[[gnu::always_inline]] inline H bernsteinSum(Degree degree, H const* points,
                                             double const* binomials, double s) {
  if (degree < 1) return points[0];
  double const u = 1 - s;
  H sum = u * points[0];
  double f = s;
  for (int i = 1; i < degree; ++i, f *= s) sum = (sum + (f * binomials[i]) * points[i]) * u;
  return sum + f * points[degree];
}

/// Computes the point and the derivatives of a Bezier segment, by the last steps of de Casteljau's
/// algorithm. The degree must be at least Order. `binomials` is the row of binomial coefficients
/// for degree - Order.
template <int Order, typename Degree, typename H>
[[gnu::always_inline]] inline std::array<H, Order + 1> evalBezier(Degree degree, H const* points,
                                                                  double const* binomials,
                                                                  double s) {
  double const u = 1 - s;
  int const low = degree - Order;
  H const a = bernsteinSum(low, points, binomials, s);
  if constexpr (Order == 0) {
    return {a};
  } else {
    H const b = bernsteinSum(low, points + 1, binomials, s), ab = u * a + s * b;
    if constexpr (Order == 1) {
      return {ab, double(degree) * (b - a)};
    } else {
      H const c = bernsteinSum(low, points + 2, binomials, s), bc = u * b + s * c;
      return {u * ab + s * bc, double(degree) * (bc - ab),
              double(degree) * (degree - 1) * (c - 2.0 * b + a)};
    }
  }
}

template <int Order, typename H>
[[gnu::noinline]] std::array<H, Order + 1> evalAnyBezier(int degree, H const* points,
                                                         BinomialFactors<double>& binomials,
                                                         double s) {
  if (degree >= Order) {
    return evalBezier<Order>(degree, points, binomials.row(degree - Order), s);
  }
  std::array<H, Order + 1> out;  // derivatives above the degree are 0
  if constexpr (Order > 0) {
    auto const lower = evalAnyBezier<Order - 1>(degree, points, binomials, s);
    std::copy(lower.begin(), lower.end(), out.begin());
  }
  return out;
}

inline Vec2<double> coordinates(Vec3<double> const& v) { return {v.x, v.y}; }
inline Vec3<double> coordinates(Vec4<double> const& v) { return {v.x, v.y, v.z}; }
inline double weight(Vec3<double> const& v) { return v.z; }
inline double weight(Vec4<double> const& v) { return v.w; }

/// Converts the point and derivatives of a homogeneous curve to those of the curve itself, by the
/// quotient rule.
template <std::size_t N, typename V>
inline auto divideByWeight(std::array<V, N> const& h) {
  double const w = weight(h[0]), inverse = 1 / w;
  auto const point = coordinates(h[0]) / w;
  if constexpr (N == 1) {
    return std::array{point};
  } else {
    double const w1 = weight(h[1]);
    auto const d1 = (coordinates(h[1]) - w1 * point) * inverse;
    if constexpr (N == 2) {
      return std::array{point, d1};
    } else {
      return std::array{point, d1,
                        (coordinates(h[2]) - 2 * w1 * d1 - weight(h[2]) * point) * inverse};
    }
  }
}

}  // namespace detail

template <typename V>
double NURBSCurve<V>::wrapped(double t) const {
  if (!m_periodic || m_knots.empty()) return t;
  double const first = m_knots.front(), last = m_knots.back(), range = last - first;
  // A parameter just outside the knots is left unchanged: it may come from rounding, and wrapping
  // would move it to the other end. If the curve was cut out of a periodic curve, that end is a
  // different point.
  if (t >= first - m_nurbsEpsilon && t <= last + m_nurbsEpsilon) return t;
  if (!(range > 0)) return t;
  if (std::abs(t - first) > 8 * range) t = first + std::fmod(t - first, range);
  // Adds or subtracts the length of the knot range until t lies between the knots. This takes at
  // most 8 steps, because a parameter that was farther away has already been moved closer. The
  // limit of 9 ends the loop if the range is too small to change t.
  for (int i = 0; i < 9 && t < first; ++i) t += range;
  for (int i = 0; i < 9 && t > last; ++i) t -= range;
  return t;
}

template <typename V>
int NURBSCurve<V>::findSegment(double t) const {
  std::size_t const numBreaks = isBezierEvalEnabled() ? m_bezier.numIntervals + 1 : 0;
  return findIntervalBefore(t, {m_bezier.values.data(), numBreaks});
}

template <typename V>
template <int Order>
auto NURBSCurve<V>::evalAt(double t, int likelySegment) const -> Derivatives<Order> {
  t = wrapped(t);
  if (!isBezierEvalEnabled()) return evalPiece<Order>(t, t);
  double const* const breaks = m_bezier.values.data();
  int i = likelySegment;
  if (!(breaks[i] < t && t <= breaks[i + 1])) i = findSegment(t);
  double const length = breaks[i + 1] - breaks[i], inverse = 1 / length;
  Derivatives<Order> out = evalSegment<Order>((t - breaks[i]) / length, i);
  if constexpr (Order >= 1) out[1] *= inverse;
  if constexpr (Order >= 2) out[2] *= inverse * inverse;
  return out;
}

template <typename V>
template <int Order>
auto NURBSCurve<V>::evalSegment(double s, int segment) const -> Derivatives<Order> {
  if (m_bezier.isRational) return detail::divideByWeight(evalSegmentAs<V, Order>(s, segment));
  return evalSegmentAs<Point, Order>(s, segment);
}

/// Evaluates a Bezier segment whose cached points have the type H. For degrees 1 to 3 the compiler
/// generates separate, faster code, because nearly all curves have one of these.
template <typename V>
template <typename H, int Order>
inline std::array<H, Order + 1> NURBSCurve<V>::evalSegmentAs(double s, int segment) const {
  static constexpr double LOW[][4] = {{1}, {1, 1}, {1, 2, 1}, {1, 3, 3, 1}};
  int const degree = m_bezier.degree;
  H const* const points =
      reinterpret_cast<H const*>(m_bezier.values.data() + m_bezier.numIntervals + 1) +
      std::size_t(segment) * (degree + 1);
  auto const evalKnown = [&]<int DEGREE>(std::integral_constant<int, DEGREE> known) {
    return detail::evalBezier<Order>(known, points, LOW[DEGREE - Order], s);
  };
  if (degree == 3) return evalKnown(std::integral_constant<int, 3>());
  if (degree == 2) return evalKnown(std::integral_constant<int, 2>());
  if constexpr (Order < 2) {
    if (degree == 1) return evalKnown(std::integral_constant<int, 1>());
  }
  return detail::evalAnyBezier<Order>(degree, points, m_staticBinomialFactors, s);
}

template <typename V>
template <int Order>
auto NURBSCurve<V>::evalPiece(double t, double start) const -> Derivatives<Order> {
  Derivatives<Order> out;
  if (isEmpty()) return out;
  int position;  // index of the piece's first knot in the unrolled knots
  double const* knot;
  detail::FactorRows around;
  // Uses the knots that the feature EVAL_NURBS has stored, if they still fit the curve. A running
  // edit may have changed the curve since they were stored.
  if (m_unrolled.degree == m_degree && m_unrolled.knots.size() == m_points.size() + order()) {
    double const* const knots = m_unrolled.knots.data();
    int const first = m_unrolled.first, last = m_unrolled.last;
    position = first + findInterval(start, {knots + first, knots + last + 1});
    knot = knots + position;
  } else {
    around.resize(2 * m_degree + 1);
    position = knotVector().unrolledPosition(knotVector().findValidInterval(start));
    knotVector().unroll(position - m_degree, {around.data(), around.size()});
    knot = around.data() + m_degree;
  }

  detail::FactorRows rows((Order + 1) * order());
  geometry::computeBSplineBases(t, m_degree, knot, Order, rows.data());
  int const first = position - m_degree;
  std::array<V, Order + 1> sums;
  for (int k = 0; k <= Order; ++k) {
    double const* const row = rows.data() + k * order();
    for (int i = 0; i <= m_degree; ++i) out[k] += row[i] * m_points[first + i];
    if (!m_rational) continue;
    for (int c = 0; c < DIMENSION; ++c) sums[k][c] = out[k][c];
    for (int i = 0; i <= m_degree; ++i) sums[k][DIMENSION] += row[i] * m_weights[first + i];
  }
  return m_rational ? detail::divideByWeight(sums) : out;
}

template <typename V>
void NURBSCurve<V>::eval(Point& point, double t) const {
  point = evalAt<0>(t)[0];
}

template <typename V>
void NURBSCurve<V>::evalD1(Point& point, Point& d1, double t) const {
  Derivatives<1> const out = evalAt<1>(t);
  point = out[0];
  d1 = out[1];
}

template <typename V>
void NURBSCurve<V>::evalD2(Point& point, Point& d1, Point& d2, double t) const {
  Derivatives<2> const out = evalAt<2>(t);
  point = out[0];
  d1 = out[1];
  d2 = m_degree < 2 ? Point() : out[2];
}

template <typename V>
void NURBSCurve<V>::bezierPlainEval(Point& point, double s, int interval) const {
  if (isBezierEvalEnabled()) {
    int const segment = interval - m_bezier.firstInterval;
    point = evalSegment<0>(s, std::clamp(segment, 0, m_bezier.numIntervals - 1))[0];
  } else if (isEmpty()) {
    point = Point();
  } else {
    interval = std::clamp(interval, 0, numKnots() - 2);
    double const start = m_knots[interval];
    point = evalPiece<0>(start + s * (m_knots[interval + 1] - start), start)[0];
  }
}

template <typename V>
void NURBSCurve<V>::computeBSplineBasesDN(int interval, double t, int numDerivatives,
                                          double* rows) const {
  detail::FactorRows around(2 * m_degree + 1);
  knotVector().unroll(interval - m_degree, {around.data(), around.size()});
  geometry::computeBSplineBases(t, m_degree, around.data() + m_degree, numDerivatives, rows);
}

template <typename V>
void NURBSCurve<V>::domainRange(double& start, double& end) const {
  start = isEmpty() ? 0 : m_knots[firstValidKnot()];
  end = isEmpty() ? 0 : m_knots[lastValidKnot()];
}

template <typename V>
Vec2<double> NURBSCurve<V>::domainRange() const {
  Vec2<double> range;
  domainRange(range);
  return range;
}

template <typename V>
unsigned int NURBSCurve<V>::findInterval2(double t, std::span<double const> knots) const {
  if (knots.size() < 2) return 0;
  unsigned int const i = findInterval(t, knots);
  bool const isNearNext = i + 2 < knots.size() && std::abs(t - knots[i + 1]) <= m_nurbsEpsilon;
  return isNearNext && std::abs(t - knots[i]) > m_nurbsEpsilon ? i + 1 : i;
}

template <typename V>
void NURBSCurve<V>::knotTangentsCommon(int* intervals, double* parameters, int knot) const {
  int const last = numKnots() - 1;
  intervals[0] = knot - 1;
  intervals[1] = knot < last ? knot : -1;
  parameters[0] = parameters[1] = m_knots[knot];
  if (m_periodic && knot == 0) {
    intervals[0] = last - 1;
    parameters[0] = m_knots[last];
  }
  if (m_periodic && knot >= last) {
    intervals[1] = 0;
    parameters[1] = m_knots[0];
  }
}

template <typename V>
void NURBSCurve<V>::knotTangents(Point& left, Point& right, int knot) const {
  left = right = Point();
  if (isEmpty() || knot < firstValidKnot() || knot > lastValidKnot()) return;
  int intervals[2];
  double parameters[2];
  knotTangentsCommon(intervals, parameters, knot);
  if (intervals[0] >= 0) left = unitTangent(parameters[0], intervals[0]);
  if (0 < knot && knot < numKnots() - 1 && m_knotMultiplicities[knot] < m_degree) {
    right = left;
  } else if (intervals[1] >= 0) {
    right = unitTangent(parameters[1], intervals[1]);
  }
}

/// Returns the unit tangent at t of the polynomials of one knot interval. For an interval outside
/// the domain, the nearest one in the domain is used.
template <typename V>
typename NURBSCurve<V>::Point NURBSCurve<V>::unitTangent(double t, int interval) const {
  constexpr double EPSILON = std::numeric_limits<double>::epsilon();
  if (!isBezierEvalEnabled()) {
    return evalPiece<1>(t, m_knots[interval])[1].normalized(std::max(EPSILON, m_nurbsEpsilon));
  }
  double const* const breaks = m_bezier.values.data();
  int const i = std::clamp(interval - m_bezier.firstInterval, 0, m_bezier.numIntervals - 1);
  double const s = (t - breaks[i]) / (breaks[i + 1] - breaks[i]);
  return evalSegment<1>(s, i)[1].normalized(EPSILON * m_degree);
}

template <typename V>
Array<double> const& NURBSCurve<V>::g1Discontinuities() const {
  if (!m_g1DiscontinuitiesValid) checkAndSetG1Discontinuities();
  return m_g1Discontinuities;
}

template <typename V>
void NURBSCurve<V>::checkAndSetG1Discontinuities() const {
  constexpr double EPSILON = std::numeric_limits<double>::epsilon();
  double const maxAngle = m_nurbsG1MaxAngle * std::numbers::pi / 180;
  ManyPoints const manyPoints(*this);
  m_g1Discontinuities.clear();
  for (int i = 1; i < numKnots() - 1; ++i) {
    // The curve is smooth at knots with a multiplicity below the degree.
    if (m_knotMultiplicities[i] < m_degree) continue;
    Point left, right;
    knotTangents(left, right, i);
    if (left.squaredLength() <= EPSILON * EPSILON && right.squaredLength() <= EPSILON * EPSILON) {
      continue;
    }
    if (left.angle(right, true) > maxAngle) m_g1Discontinuities.push_back(m_knots[i]);
  }
  m_g1DiscontinuitiesValid = true;
}

}  // namespace pxg::geometry
