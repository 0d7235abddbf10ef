// Search for the point of a surface that is closest to a query point. The search starts from a
// point near the query point, which is found by sampling the surface. Newton steps then improve the
// result (descent.h).

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/interval_samples.h"
#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/surfaces/descent.h"
#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/search_bounds.h"

namespace pxg::geometry {

namespace {

/// Returns the parameter of the point closest to the query point on a polyline. The polyline
/// follows a curve from the knot `first` to the knot `last`. countOf(interval) returns the number
/// of its chords on a knot interval, pointAt(t) returns a vertex.
template <typename CountOf, typename PointAt>
double findOnPolyline(Vec3<double> const& queryPoint, std::span<double const> knots, int first,
                      int last, CountOf countOf, PointAt pointAt) {
  // The start value `found` is the first knot, so that is the result if no distance compares as
  // smaller, for example if all distances are NaN.
  double nearest = std::numeric_limits<double>::max(), found = knots[first], previous = found;
  Vec3<double> a = pointAt(previous);
  sampleIntervals(knots, knots[first], knots[last], countOf, [&](double t) {
    Vec3<double> const b = pointAt(t);
    double along;
    double const distance = sqrDistToSegment(queryPoint, a, b, along);
    if (distance < nearest) {
      nearest = distance;
      // The fraction along the chord becomes a parameter by linear interpolation. On a chord from
      // 2 to 3, a fraction of 0.25 gives 2.25, and 1.4 is clamped and gives 3. The curve needn't
      // run evenly along the chord, so the result is only a start for the Newton steps.
      found = previous + std::clamp(along, 0.0, 1.0) * (t - previous);
    }
    a = b;
    previous = t;
  });
  return found;
}

/// The range of the second parameter in a search along a curve. A curve has only one parameter, so
/// this range is empty, and the search leaves the second parameter unchanged.
SearchRange const NO_SECOND_PARAMETER{};

}  // namespace

// A rectangular plane is solved directly. Otherwise the start comes from the caller or from
// findStart, and the descent refines it. If the surface is empty, uv keeps its value and only the
// point is reset.
void NURBSSurface::findParameter(Uv& uv, Vec& point, Vec const& queryPoint, double pointTolerance,
                                 double sampleTolerance, bool startGiven, double uMin, double uMax,
                                 double vMin, double vMax, bool seedFromUV) const {
  point = Vec();
  if (isEmpty()) return;
  BoundingBox<Uv> const within({uMin, vMin}, {uMax, vMax});
  if (findParameterForPlane(uv, point, queryPoint, within)) return;
  SearchBounds const u(m_net.axes[0], uMin, uMax), v(m_net.axes[1], vMin, vMax);
  // From here until the conversion back at the end, uv, both ranges and the descent use the
  // parameters of the search. A value in the caller's parameters must not be mixed in between.
  uv = {u.toSearch(uv.x), v.toSearch(uv.y)};
  // With a given start, uv itself is the start, and neither sampleTolerance nor seedFromUV has an
  // effect.
  if (!startGiven) findStart(uv, queryPoint, sampleTolerance, u, v, seedFromUV, true);
  Descent descent(queryPoint, u.range(), v.range(),
                  [&](double s, double t) { return derivativesAt<2>(s, t); });
  point = descent.run(uv, pointTolerance, m_nurbsEpsilon);
  uv = {u.toCaller(uv.x), v.toCaller(uv.y)};
}

// Does only the first half of findParameter: it finds the start but runs no descent, and it
// doesn't try the direct solution for planes. The result is therefore only as good as the
// sampling.
void NURBSSurface::findInitialParameter(Uv& uv, Vec const& queryPoint, double tolerance,
                                        BoundingBox<Uv> const& within, bool isNear) const {
  if (isEmpty()) return;
  SearchBounds const u(m_net.axes[0], within.min.x, within.max.x);
  SearchBounds const v(m_net.axes[1], within.min.y, within.max.y);
  uv = {u.toSearch(uv.x), v.toSearch(uv.y)};
  findStart(uv, queryPoint, tolerance, u, v, isNear, false);
  uv = {u.toCaller(uv.x), v.toCaller(uv.y)};
}

// Solves the search without iteration if the surface is a rectangle with equal weights. If it
// returns false, uv and point are still untouched, so the caller can go on with uv as its start.
bool NURBSSurface::findParameterForPlane(Uv& uv, Vec& point, Vec const& queryPoint,
                                         BoundingBox<Uv> const& within) const {
  if (!isSimplePlane()) return false;
  Vec corners[4] = {this->point(0, 0), this->point(1, 0), this->point(0, 1), this->point(1, 1)};
  for (Vec& corner : corners) applyTransforms({&corner, 1});
  Vec const& origin = corners[0];
  Vec const sides[2] = {corners[1] - origin, corners[2] - origin};
  // Equal weights cancel out, so the parameters advance evenly along the sides. With different
  // weights, half of the parameter range wouldn't be half of the side, and the linear formula
  // below would be wrong.
  auto const isOther = [&](double weight) {
    return std::abs(weight - m_net.weight(0)) > m_nurbsEpsilon;
  };
  // The last corner must lie where it would be in a rectangle. Its distance from there must not
  // exceed the accuracy of the float coordinates of a mesh.
  double const accuracy = 1e-7 * (sides[0].length() + sides[1].length());
  // The first test is written as a negated `<=` so that a NaN distance also rejects the shortcut.
  // The second limits the cosine of the angle between the sides to 1e-12, because the axes are
  // solved independently below, which needs a right angle.
  if (!((origin + sides[0] + sides[1] - corners[3]).length() <= accuracy) ||
      std::abs(sides[0].dot(sides[1])) > 1e-12 * sides[0].length() * sides[1].length() ||
      std::any_of(m_net.weights.begin(), m_net.weights.end(), isOther)) {
    return false;
  }
  point = origin;
  for (int axis : {0, 1}) {
    Axis const& along = m_net.axes[axis];
    // The projection onto a side as a fraction of its length. If the side has length 4 and the
    // query point lies 1 along it, this is 4 / 16 = 0.25. With a first knot of 2 and a range of 4,
    // the parameter is 3.
    double const fraction = (queryPoint - origin).dot(sides[axis]) / sides[axis].squaredLength();
    // The lower limit is applied last, so it wins if the limits are in the wrong order.
    uv[axis] = std::max(within.min[axis],
                        std::min(along.knots.front() + fraction * along.range(), within.max[axis]));
    // Uses the clamped parameter, not the fraction, so that point and uv still match if the
    // projection falls outside the limits.
    point += (uv[axis] - along.knots.front()) / along.range() * sides[axis];
  }
  return true;
}

// Searches along a curve in the domain of the surface. The only unknown is t; uv and point are
// derived from it at the end. If the surface or the curve is empty, t and uv keep their values.
void NURBSSurface::findParameter(double& t, Uv& uv, Vec& point, Vec const& queryPoint,
                                 DomainCurve const& curve, double pointTolerance,
                                 double sampleTolerance, bool startGiven) const {
  point = Vec();
  if (isEmpty() || curve.isEmpty()) return;
  int const first = curve.firstValidKnot(), last = curve.lastValidKnot();
  if (!startGiven) t = findInitialParameter(queryPoint, curve, sampleTolerance, first, last);
  // Derivatives of the surface point with respect to the curve parameter, by the chain rule. For a
  // curve with c1 = (1, 1) and c2 = (0, 0), d2 is duu + 2 * duv + dvv.
  auto const evaluate = [&](double at, double) -> Derivatives<2> {
    Uv c, c1, c2;
    curve.evalD2(c, c1, c2, at);
    auto const [p, du, dv, duv, duu, dvv] = derivativesAt<2>(c.x, c.y);
    Vec const d1 = c1.x * du + c1.y * dv;
    Vec const d2 =
        c2.x * du + c2.y * dv + c1.x * c1.x * duu + 2 * c1.x * c1.y * duv + c1.y * c1.y * dvv;
    // The order is point, du, dv, duv, duu, dvv. The curve takes the place of u, so d2 belongs in
    // the fifth slot and the slots that involve v stay empty.
    return {p, d1, {}, {}, d2, {}};
  };
  SearchRange const range{curve.knot(first),
                          curve.knot(last),
                          {curve.degree(), curve.knots(), curve.knotMultiplicities()},
                          true};
  Uv along(t, 0);
  Descent(queryPoint, range, NO_SECOND_PARAMETER, evaluate)
      .run(along, pointTolerance, m_nurbsEpsilon);
  // The point returned by the descent is dropped. Both outputs are evaluated from the final t, so
  // t, uv and point belong together.
  t = along.x;
  curve.eval(uv, t);
  eval(point, uv);
}

// Returns 0 if there is nothing to search. The tolerance is a distance in space, but the chords of
// the curve are measured in the domain, so it is converted first.
double NURBSSurface::findInitialParameter(Vec const& queryPoint, DomainCurve const& curve,
                                          double tolerance, int firstKnot, int lastKnot) const {
  if (isEmpty() || curve.isEmpty()) return 0;
  double const epsilon = domainEpsilon(curve, tolerance);
  // Leaves at least one interval to search. With 3 intervals, the knots 5 and 5 become 2 and 3.
  // The curve must have an interval, or the limits of the clamp would be reversed.
  firstKnot = std::clamp(firstKnot, 0, curve.numKnotIntervals() - 1);
  lastKnot = std::clamp(lastKnot, firstKnot + 1, curve.numKnotIntervals());
  auto const countOf = [&](int i) { return curve.surfaceCurveNumSamplesForInterval(i, epsilon); };
  auto const pointAt = [&](double t) {
    Uv uv;
    Vec point;
    curve.eval(uv, t);
    eval(point, uv);
    return point;
  };
  return findOnPolyline(queryPoint, curve.knots(), firstKnot, lastKnot, countOf, pointAt);
}

void NURBSSurface::findOnIsoline(int axis, double& t, Vec& point, Vec const& queryPoint,
                                 double pointTolerance, double sampleTolerance,
                                 bool startGiven) const {
  point = Vec();
  if (isEmpty()) return;
  Uv uv;
  if (findParameterForPlane(uv, point, queryPoint)) {
    t = uv[axis];
    return;
  }
  if (!startGiven) t = findStartOnIsoline(axis, queryPoint, sampleTolerance);
  auto const evaluate = [&](double at, double) -> Derivatives<2> {
    Derivatives<2> const d = derivativesAlong<2>(at);
    // Picks the derivatives along the axis and puts them in the slots for u, the only parameter of
    // this search. For axis 1 these are d[2] and d[5]; d[3] is the mixed derivative and isn't
    // needed.
    return {d[0], d[1 + axis], {}, {}, d[4 + axis], {}};
  };
  uv = {m_net.axes[axis].wrapped(t), 0};
  SearchBounds const bounds(m_net.axes[axis]);
  Descent descent(queryPoint, bounds.range(), NO_SECOND_PARAMETER, evaluate);
  point = descent.run(uv, pointTolerance, m_nurbsEpsilon);
  t = uv.x;
}

// Covers the axis from its first to its last knot. The number of chords follows from the largest
// bend of all patches in an interval, so it doesn't depend on where the isoline lies.
double NURBSSurface::findStartOnIsoline(int axis, Vec const& queryPoint, double tolerance) const {
  if (isEmpty()) return 0;
  auto const countOf = [&](int i) { return numSamplesForInterval(axis, i, tolerance); };
  auto const pointAt = [&](double t) {
    Vec point;
    evalFixedU(point, t);
    return point;
  };
  return findOnPolyline(queryPoint, m_net.axes[axis].knots, 0, m_net.axes[axis].numIntervals(),
                        countOf, pointAt);
}

// Variants of the functions above for u and v, or with other arguments.

void NURBSSurface::findParameterFixedU(double& v, Vec& point, Vec const& queryPoint,
                                       double pointTolerance, double sampleTolerance,
                                       bool startGiven) const {
  // If u is fixed, v varies, so the search runs along axis 1. For a fixed v it is axis 0.
  findOnIsoline(1, v, point, queryPoint, pointTolerance, sampleTolerance, startGiven);
}

void NURBSSurface::findParameterFixedV(double& u, Vec& point, Vec const& queryPoint,
                                       double pointTolerance, double sampleTolerance,
                                       bool startGiven) const {
  findOnIsoline(0, u, point, queryPoint, pointTolerance, sampleTolerance, startGiven);
}

// Here and in the FromUV variant, uv is converted before the search, so it must hold a value on
// entry.
void NURBSSurface::findInitialParameter(Uv& uv, Vec const& queryPoint, double tolerance,
                                        double uMin, double uMax, double vMin, double vMax) const {
  findInitialParameter(uv, queryPoint, tolerance, {{uMin, vMin}, {uMax, vMax}}, false);
}

void NURBSSurface::findInitialParameterFromUV(Uv& uv, Vec const& queryPoint, double tolerance,
                                              double uMin, double uMax, double vMin,
                                              double vMax) const {
  findInitialParameter(uv, queryPoint, tolerance, {{uMin, vMin}, {uMax, vMax}}, true);
}

double NURBSSurface::findInitialParameterFixedU(Vec const& queryPoint, double tolerance) const {
  return findStartOnIsoline(1, queryPoint, tolerance);
}

double NURBSSurface::findInitialParameterFixedV(Vec const& queryPoint, double tolerance) const {
  return findStartOnIsoline(0, queryPoint, tolerance);
}

}  // namespace pxg::geometry
