// Closest points: the nearest chord of a polyline along the curve, then Newton steps.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/nurbs_curve.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace detail {

/// The best of a series of tries; among equals the first.
struct Best {
  double distance = std::numeric_limits<double>::max();
  double t;

  void offer(double d, double at) {
    if (d < distance) *this = {d, at};
  }
};

/// No point in the box is nearer, in squared distance; coordinate -1 stands for all.
template <typename Point>
double distanceToBox(Point const& p, BoundingBox<Point> const& box, int coordinate) {
  double sum = 0;
  for (int c = 0; c < Point::DIMENSION; ++c) {
    double const d = std::max({0.0, box.min[c] - p[c], p[c] - box.max[c]});
    if (coordinate < 0) sum += d * d;
    if (coordinate == c) return d;
  }
  return sum;
}

}  // namespace detail

/// Samples every interval that may come nearer to the target than the best sample so far, the most
/// promising one first. sample(interval, n, best) offers its n steps.
template <typename V>
template <typename Sample>
double NURBSCurve<V>::findSample(Point const& target, int coordinate, double sampleTolerance,
                                 int first, int last, Sample sample) const {
  first = std::clamp(first, 0, numKnotIntervals() - 1);
  last = std::clamp(last, first + 1, numKnotIntervals());
  SmallArray<double, 64> bounds(last - first);
  for (int i = first; i < last; ++i) {
    bounds[i - first] = detail::distanceToBox(target, estimate(i).box, coordinate);
  }
  int const promising = int(std::min_element(bounds.begin(), bounds.end()) - bounds.begin());

  detail::Best best{.t = m_knots[first]};
  auto const visit = [&](int i) {
    detail::Best own{.t = m_knots[i]};
    sample(i, numSamplesForInterval(i, sampleTolerance), own);
    // Of equally near ones the first wins, whatever the order of visits.
    if (own.distance < best.distance || (own.distance == best.distance && own.t < best.t)) {
      best = own;
    }
  };
  visit(first + promising);
  for (int i = first; i < last; ++i) {
    if (i != first + promising && bounds[i - first] <= best.distance) visit(i);
  }
  return best.t;
}

template <typename V>
double NURBSCurve<V>::findInitialParameter(Point const& target, double sampleTolerance,
                                           int firstInterval, int lastInterval) const {
  return findSample(target, -1, sampleTolerance, firstInterval, lastInterval,
                    [&](int interval, int n, detail::Best& best) {
                      double const start = m_knots[interval], end = m_knots[interval + 1];
                      double previous = 0;
                      Point a, b;
                      bezierPlainEval(a, 0, interval);
                      for (int i = 1; i <= n; ++i, a = b) {
                        double const s = double(i) / n;
                        bezierPlainEval(b, s, interval);
                        double along;
                        double const distance = sqrDistToSegment(target, a, b, along);
                        along = std::clamp(along, 0.0, 1.0);
                        double const at = (1 - along) * previous + along * s;
                        best.offer(distance, (1 - at) * start + at * end);
                        previous = s;
                      }
                    });
}

template <typename V>
double NURBSCurve<V>::findInitialParameterOrd(Point const& target, int ord, double sampleTolerance,
                                              int firstInterval, int lastInterval) const {
  return findSample(target, ord, sampleTolerance, firstInterval, lastInterval,
                    [&](int interval, int n, detail::Best& best) {
                      double const start = m_knots[interval], end = m_knots[interval + 1];
                      for (int i = 0; i <= n; ++i) {
                        double const s = double(i) / n;
                        Point point;
                        bezierPlainEval(point, s, interval);
                        best.offer(std::abs(point[ord] - target[ord]), (1 - s) * start + s * end);
                      }
                    });
}

/// Newton steps from t within the domain; t and point become the best that was evaluated.
/// tryAt(t, point, distance) evaluates the curve and returns the next parameter, or t when it is
/// content.
template <typename V>
template <typename TryAt>
void NURBSCurve<V>::refine(double& t, Point& point, int maxTries, TryAt tryAt) const {
  Vec2<double> const domain = domainRange();
  // Also brings what is no number into the domain.
  auto const inDomain = [&](double at) { return std::min(std::max(domain.x, at), domain.y); };
  t = inDomain(wrapped(t));
  detail::Best best{.t = t};
  for (int i = 0; i < maxTries; ++i) {
    Point here;
    double distance;
    double const next = inDomain(tryAt(t, here, distance));
    if (i == 0 || distance < best.distance) point = here;
    best.offer(distance, t);
    if (!(std::abs(t - next) > m_nurbsEpsilon)) break;
    t = next;
  }
  t = best.t;
}

template <typename V>
void NURBSCurve<V>::findParameter(double& t, Point& point, Point const& target, double,
                                  double sampleTolerance, bool startGiven) const {
  point = Point();
  if (isEmpty()) return;
  if (!startGiven) {
    t = findInitialParameter(target, sampleTolerance, firstValidKnot(), lastValidKnot());
  }
  double const eps = m_nurbsEpsilon, pointEps = m_nurbsPointEpsilon;
  refine(t, point, 17, [&](double at, Point& here, double& distance) {
    Point d1, d2;
    evalD2(here, d1, d2, at);
    Point const offset = here - target;
    distance = offset.squaredLength();
    if (distance <= pointEps * pointEps) return at;
    double const slope = offset.dot(d1), speed = d1.squaredLength();
    if (slope * slope / (speed * distance) <= eps * eps) return at;  // at a right angle
    double const bend = offset.dot(d2) + speed;
    return std::abs(bend) <= eps ? at : at - slope / bend;
  });
}

template <typename V>
void NURBSCurve<V>::findParameterOrd(double& t, Point& point, Point const& target, int ord,
                                     double ordTolerance, double sampleTolerance,
                                     bool startGiven) const {
  point = Point();
  if (isEmpty()) return;
  if (!startGiven) {
    t = findInitialParameterOrd(target, ord, sampleTolerance, firstValidKnot(), lastValidKnot());
  }
  refine(t, point, 33, [&](double at, Point& here, double& distance) {
    Point d1;
    evalD1(here, d1, at);
    double const offset = here[ord] - target[ord];
    distance = std::abs(offset);
    return distance <= ordTolerance ? at : at - offset / d1[ord];
  });
}

template <typename V>
bool NURBSCurve<V>::intersect(double&, double&, NURBSCurve const&, NURBSCurve const&, double) {
  return false;
}

}  // namespace pxg::geometry
