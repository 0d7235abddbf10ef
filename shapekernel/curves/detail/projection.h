// Search for the point of a curve that is closest to a query point. The start is the closest point
// of a polyline along the curve. Newton steps then improve it.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/interval_samples.h"
#include "shapekernel/curves/nurbs_curve.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace detail {

/// The smallest distance found so far, and its parameter. If several distances are equal, the one
/// that was found first is kept.
struct Best {
  double distance = std::numeric_limits<double>::max();
  double t;

  void keepBetter(double d, double at) {
    if (d < distance) *this = {d, at};
  }
};

/// Returns the distance from x to a range, or 0 if x lies inside. The code has no branch, because
/// the processor can't predict on which side x lies.
inline double distanceToRange(double x, double centre, double halfWidth) {
  double const e = std::abs(x - centre) - halfWidth;
  return 0.5 * (e + std::abs(e));
}

}  // namespace detail

/// Returns the parameter of the best sample between the knots with the indices `first` and `last`.
///
/// bound(estimate) returns a lower bound for the distances in an interval. The interval with the
/// smallest bound is sampled first. Others are sampled only if their bound is no greater than the
/// best distance so far. sample(interval, n, best) samples an interval with n steps and updates
/// `best`.
template <typename V>
template <typename Bound, typename Sample>
double NURBSCurve<V>::findSample(double sampleTolerance, int first, int last, Bound bound,
                                 Sample sample) const {
  if (!isNumSamplesEstimationEnabled()) enableNumSamplesEstimation();
  first = std::clamp(first, 0, numKnotIntervals() - 1);
  last = std::clamp(last, first + 1, numKnotIntervals());
  // Leaves out knot intervals without an estimate of the number of samples. Such intervals exist
  // only during an edit, when the estimates may still be those of the old curve.
  last = std::min(last, int(m_numSamplesEstimation.size()));
  SmallArray<double, 64> bounds(std::max(0, last - first));
  std::transform(m_numSamplesEstimation.data() + first,
                 m_numSamplesEstimation.data() + first + bounds.size(), bounds.begin(), bound);
  int const promising =
      first + int(std::min_element(bounds.begin(), bounds.end()) - bounds.begin());

  int const most = std::max(1, MOST_SAMPLES / std::max(1, last - first));
  detail::Best best{.t = m_knots[first]};
  auto const visit = [&](int i) {
    detail::Best own{.t = m_knots[i]};
    sample(i, std::min(numSamplesForInterval(i, sampleTolerance), most), own);
    // Of equally distant samples the one with the smallest parameter wins, so that the result
    // doesn't depend on the order in which intervals are sampled.
    if (own.distance < best.distance || (own.distance == best.distance && own.t < best.t)) {
      best = own;
    }
  };
  visit(promising);
  for (int i = first; i < last; ++i) {
    constexpr double ROUNDING = 1 + 1e-12;
    if (i != promising && bounds[i - first] <= best.distance * ROUNDING) visit(i);
  }
  return best.t;
}

template <typename V>
double NURBSCurve<V>::findInitialParameter(Point const& queryPoint, double sampleTolerance,
                                           int firstInterval, int lastInterval) const {
  auto const bound = [&](IntervalEstimate const& estimate) {
    Point outside;
    for (int c = 0; c < DIMENSION; ++c) {
      outside[c] = detail::distanceToRange(queryPoint[c], estimate.centre[c], estimate.halfSize[c]);
    }
    return outside.squaredLength();
  };
  auto const sample = [&](int interval, int n, detail::Best& best) {
    double const start = m_knots[interval], length = m_knots[interval + 1] - start;
    Point a, b;
    bezierPlainEval(a, 0, interval);
    for (int i = 0; i < n; ++i, a = b) {
      bezierPlainEval(b, (i + 1.0) / n, interval);
      double along;
      double const distance = sqrDistToSegment(queryPoint, a, b, along);
      best.keepBetter(distance, start + length * ((i + std::clamp(along, 0.0, 1.0)) / n));
    }
  };
  return findSample(sampleTolerance, firstInterval, lastInterval, bound, sample);
}

template <typename V>
double NURBSCurve<V>::findInitialParameterOrd(Point const& queryPoint, int ord,
                                              double sampleTolerance, int firstInterval,
                                              int lastInterval) const {
  auto const bound = [&](IntervalEstimate const& estimate) {
    return detail::distanceToRange(queryPoint[ord], estimate.centre[ord], estimate.halfSize[ord]);
  };
  auto const sample = [&](int interval, int n, detail::Best& best) {
    double const start = m_knots[interval], length = m_knots[interval + 1] - start;
    for (int i = 0; i <= n; ++i) {
      double const s = double(i) / n;
      Point point;
      bezierPlainEval(point, s, interval);
      best.keepBetter(std::abs(point[ord] - queryPoint[ord]), start + length * s);
    }
  };
  return findSample(sampleTolerance, firstInterval, lastInterval, bound, sample);
}

/// Improves t by Newton steps within the domain. Sets t and `point` to the best parameter and point
/// that were evaluated.
///
/// tryAt(t, segment, point, distance) evaluates the curve at t and returns the next parameter, or t
/// itself if no further step is needed.
template <typename V>
template <typename TryAt>
void NURBSCurve<V>::refine(double& t, Point& point, int maxTries, TryAt tryAt) const {
  Vec2<double> const domain = domainRange();
  // Moves a parameter into the domain. NaN becomes the start of the domain.
  auto const inDomain = [&](double at) { return std::min(std::max(domain.x, at), domain.y); };
  t = inDomain(wrapped(t));
  int const segment = findSegment(t);
  detail::Best best{.t = t};
  for (int i = 0; i < maxTries; ++i) {
    Point here;
    double distance;
    double const next = inDomain(tryAt(t, segment, here, distance));
    if (i == 0 || distance < best.distance) point = here;
    best.keepBetter(distance, t);
    if (!(std::abs(t - next) > m_nurbsEpsilon)) break;
    t = next;
  }
  t = best.t;
}

template <typename V>
void NURBSCurve<V>::findParameter(double& t, Point& point, Point const& queryPoint, double,
                                  double sampleTolerance, bool startGiven) const {
  point = Point();
  if (isEmpty()) return;
  if (!startGiven) {
    t = findInitialParameter(queryPoint, sampleTolerance, firstValidKnot(), lastValidKnot());
  }
  double const eps = m_nurbsEpsilon, pointEps = m_nurbsPointEpsilon;
  refine(t, point, 17, [&](double at, int segment, Point& here, double& distance) {
    Derivatives<2> const curve = evalAt<2>(at, segment);
    here = curve[0];
    Point const offset = here - queryPoint;
    distance = offset.squaredLength();
    if (distance <= pointEps * pointEps) return at;
    double const slope = offset.dot(curve[1]), speed = curve[1].squaredLength();
    // Stops if the line from the query point to the curve is perpendicular to the curve, because no
    // point nearby is closer then.
    if (slope * slope <= eps * eps * (speed * distance)) return at;
    double const bend = (m_degree < 2 ? 0 : offset.dot(curve[2])) + speed;
    return std::abs(bend) <= eps ? at : at - slope / bend;
  });
}

/// Finds a parameter at which one coordinate of the curve equals that of the query point. This
/// function is needed when Newton steps oscillate around such a parameter without reaching it.
///
/// The function looks for two neighbouring samples between which the coordinate passes the wanted
/// value; of several such pairs, it takes the one closest to t. Then it narrows the range between
/// them until the coordinate is reached. Returns false if there is no such pair.
template <typename V>
bool NURBSCurve<V>::findCrossing(double& t, Point& point, Point const& queryPoint, int ord,
                                 double ordTolerance, double sampleTolerance) const {
  struct Sample {
    double s, offset;
  };
  Sample before, after;
  int interval = -1;
  double nearest = std::numeric_limits<double>::max();
  auto const sampleAt = [&](double s, int i) -> Sample {
    bezierPlainEval(point, s, i);
    return {s, point[ord] - queryPoint[ord]};
  };
  for (int i = firstValidKnot(); i < lastValidKnot(); ++i) {
    IntervalEstimate const& reach = estimate(i);
    if (detail::distanceToRange(queryPoint[ord], reach.centre[ord], reach.halfSize[ord]) > 0)
      continue;
    double const start = m_knots[i], length = m_knots[i + 1] - start;
    int const n = std::min(numSamplesForInterval(i, sampleTolerance), MOST_SAMPLES);
    Sample a = sampleAt(0, i);
    for (int k = 1; k <= n; ++k) {
      Sample const b = sampleAt(double(k) / n, i);
      double const distance = std::max(start + length * a.s - t, t - (start + length * b.s));
      if ((a.offset < 0) != (b.offset < 0) && distance < nearest) {
        nearest = distance;
        interval = i;
        before = a;
        after = b;
      }
      a = b;
    }
  }
  if (interval < 0) return false;

  Sample middle;
  int step = 0;
  do {
    double const fraction = step % 2 ? 0.5 : before.offset / (before.offset - after.offset);
    middle = sampleAt(before.s + fraction * (after.s - before.s), interval);
    ((middle.offset < 0) == (before.offset < 0) ? before : after) = middle;
  } while (std::abs(middle.offset) > ordTolerance && ++step < 100);
  t = m_knots[interval] + middle.s * (m_knots[interval + 1] - m_knots[interval]);
  return true;
}

template <typename V>
void NURBSCurve<V>::findParameterOrd(double& t, Point& point, Point const& queryPoint, int ord,
                                     double ordTolerance, double sampleTolerance,
                                     bool startGiven) const {
  point = Point();
  if (isEmpty()) return;
  if (!startGiven) {
    t = findInitialParameterOrd(queryPoint, ord, sampleTolerance, firstValidKnot(),
                                lastValidKnot());
  }
  refine(t, point, 33, [&](double at, int segment, Point& here, double& distance) {
    Derivatives<1> const curve = evalAt<1>(at, segment);
    here = curve[0];
    double const offset = here[ord] - queryPoint[ord];
    distance = std::abs(offset);
    return distance <= ordTolerance ? at : at - offset / curve[1][ord];
  });
  double const left = std::abs(point[ord] - queryPoint[ord]);
  if (!(left > ordTolerance)) return;
  double found = t;
  Point crossing;
  if (findCrossing(found, crossing, queryPoint, ord, ordTolerance, sampleTolerance) &&
      std::abs(crossing[ord] - queryPoint[ord]) < left) {
    t = found;
    point = crossing;
  }
}

template <typename V>
bool NURBSCurve<V>::intersect(double&, double&, NURBSCurve const&, NURBSCurve const&, double) {
  return false;
}

}  // namespace pxg::geometry
