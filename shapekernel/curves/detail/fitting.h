// Creates a smooth curve that follows a sequence of points.
//
// Each range of points gets the cubic Bezier segment that fits it best with given end tangents. If
// the segment is too far from a point, the range is split at the worst point, and both halves get
// the same tangent there.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

namespace detail {

/// Fits Bezier segments to a sequence of points. Curve is the class NURBSCurve<...> that is to be
/// created.
template <typename Curve>
class SegmentFit {
  using Point = typename Curve::Point;

 public:
  SegmentFit(std::span<Point const> points, double tolerance)
      : m_points(points), m_squaredTolerance(tolerance * tolerance), m_parameters(points.size()) {}

  Curve run() {
    std::size_t const n = m_points.size();
    Array<Point> corners{m_points[0]}, controlPoints{m_points[0]};
    bool isStraight = true;

    // The ranges that still need a segment. The leftmost is on top of the stack.
    Array<Range> ranges{
        {0, n - 1, unit(m_points[1] - m_points[0]), unit(m_points[n - 2] - m_points[n - 1])}};
    while (!ranges.empty()) {
      Range const range = ranges.back();
      ranges.pop_back();
      Point segment[4];
      std::size_t const worst = fit(range, segment);
      if (worst != ACCEPTED) {
        Point const tangent =
            unit((m_points[worst - 1] - m_points[worst] + (m_points[worst] - m_points[worst + 1])) /
                 2.0);
        ranges.push_back({worst, range.last, -tangent, range.endTangent});
        ranges.push_back({range.first, worst, range.startTangent, tangent});
        continue;
      }
      controlPoints.insert(controlPoints.end(), segment + 1, segment + 4);
      corners.push_back(segment[3]);
      isStraight = isStraight && followsChord(range);
    }
    return isStraight ? Curve::createBezierSpline(1, corners, 0, 1)
                      : Curve::createBezierSpline(3, controlPoints, 0, 1);
  }

 private:
  struct Range {
    std::size_t first, last;
    Point startTangent, endTangent;  // tangents at the two ends, each directed into the range
  };
  struct Miss {
    double squared;
    std::size_t index;
  };

  static constexpr std::size_t ACCEPTED = std::size_t(-1);
  static constexpr double EPSILON = std::numeric_limits<double>::epsilon();

  static Point unit(Point const& v) { return v.normalized(EPSILON); }

  /// Fits one segment to a range. Returns ACCEPTED if all points lie within the tolerance,
  /// otherwise the index of the point at which the range should be split.
  std::size_t fit(Range const& range, Point* segment) {
    std::size_t const first = range.first, last = range.last;
    if (last == first + 1) {
      placeAtThirds(range, segment);
      return ACCEPTED;
    }
    double* const u = m_parameters.data();
    u[first] = 0;
    for (std::size_t i = first + 1; i <= last; ++i) {
      u[i] = u[i - 1] + (m_points[i] - m_points[i - 1]).length();
    }
    double const length = u[last];
    for (std::size_t i = first + 1; i <= last; ++i) u[i] /= length;

    constexpr int MAX_REFINEMENTS = 4;
    fitLeastSquares(range, segment);
    Miss miss = findWorst(range, segment);
    bool const isNear = miss.squared < m_squaredTolerance * m_squaredTolerance;
    for (int i = 0; i < MAX_REFINEMENTS && isNear && !(miss.squared < m_squaredTolerance); ++i) {
      refineParameters(range, segment);
      fitLeastSquares(range, segment);
      miss = findWorst(range, segment);
    }
    return miss.squared < m_squaredTolerance ? ACCEPTED : miss.index;
  }

  void placeAtThirds(Range const& range, Point* segment) const {
    Point const& start = m_points[range.first];
    Point const& end = m_points[range.last];
    double const third = (end - start).length() / 3;
    segment[0] = start;
    segment[1] = start + third * range.startTangent;
    segment[2] = end + third * range.endTangent;
    segment[3] = end;
  }

  /// Places the inner control points on the end tangents, so that the sum of squared distances
  /// between points and segment is smallest.
  void fitLeastSquares(Range const& range, Point* segment) const {
    Point const start = m_points[range.first], end = m_points[range.last];
    Point const &t1 = range.startTangent, &t2 = range.endTangent;
    double c11 = 0, c12 = 0, c22 = 0, x1 = 0, x2 = 0;
    for (std::size_t i = range.first; i <= range.last; ++i) {
      double const u = m_parameters[i], v = 1 - u;
      double const b1 = 3 * u * v * v, b2 = 3 * u * u * v;
      Point const a1 = b1 * t1, a2 = b2 * t2;
      Point const rest = m_points[i] - ((v * v * v + b1) * start + (b2 + u * u * u) * end);
      c11 += a1.dot(a1);
      c12 += a1.dot(a2);
      c22 += a2.dot(a2);
      x1 += rest.dot(a1);
      x2 += rest.dot(a2);
    }
    double determinant = c11 * c22 - c12 * c12;
    if (std::abs(determinant) <= EPSILON) determinant = 1e-11;
    double const length1 = (x1 * c22 - x2 * c12) / determinant;
    double const length2 = (c11 * x2 - c12 * x1) / determinant;

    placeAtThirds(range, segment);
    if (length1 < 0 || length2 < 0) return;
    Point const handle1 = start + length1 * t1, handle2 = end + length2 * t2;
    // With an inner control point beyond an end of the chord, the segment would double back. In
    // this case both inner control points stay where placeAtThirds has put them.
    Point const chord = end - start;
    double const squared = chord.squaredLength();
    auto const isWithinChord = [&](Point const& p) {
      double const fraction = squared <= EPSILON ? 0 : (p - start).dot(chord) / squared;
      return 0 < fraction && fraction < 1;
    };
    if (!isWithinChord(handle1) || !isWithinChord(handle2)) return;
    segment[1] = handle1;
    segment[2] = handle2;
  }

  /// Finds the point with the greatest distance from the segment. If any distance is NaN, the
  /// returned distance is infinite.
  Miss findWorst(Range const& range, Point const* segment) const {
    Miss worst{0, range.first + (range.last - range.first + 1) / 2};
    bool isBroken = false;
    for (std::size_t i = range.first + 1; i < range.last; ++i) {
      Point p;
      Curve::evalLowDegreeBezier(p, 3, segment, m_parameters[i]);
      double const squared = (m_points[i] - p).squaredLength();
      if (squared > worst.squared) worst = {squared, i};
      isBroken = isBroken || std::isnan(squared);
    }
    if (isBroken) worst.squared = std::numeric_limits<double>::infinity();
    return worst;
  }

  /// Moves the parameter of each point one Newton step towards the closest point of the segment.
  void refineParameters(Range const& range, Point const* segment) {
    Point d1[3], d2[2];
    for (int i = 0; i < 3; ++i) d1[i] = 3.0 * (segment[i + 1] - segment[i]);
    for (int i = 0; i < 2; ++i) d2[i] = 2.0 * (d1[i + 1] - d1[i]);
    for (std::size_t i = range.first; i <= range.last; ++i) {
      double& u = m_parameters[i];
      Point p, speed, bend;
      Curve::evalLowDegreeBezier(p, 3, segment, u);
      Curve::evalLowDegreeBezier(speed, 2, d1, u);
      Curve::evalLowDegreeBezier(bend, 1, d2, u);
      Point const away = p - m_points[i];
      double const slope = speed.squaredLength() + away.dot(bend);
      if (slope != 0) u -= away.dot(speed) / slope;
    }
  }

  /// Returns whether every point of the range lies within the tolerance of the straight line
  /// between its ends.
  bool followsChord(Range const& range) const {
    Point const start = m_points[range.first], chord = m_points[range.last] - start;
    double const squared = chord.squaredLength();
    for (std::size_t i = range.first + 1; i < range.last; ++i) {
      Point const p = m_points[i] - start;
      double const fraction = squared > 0 ? std::clamp(p.dot(chord) / squared, 0.0, 1.0) : 0;
      if (!((p - fraction * chord).squaredLength() <= m_squaredTolerance)) return false;
    }
    return true;
  }

  std::span<Point const> m_points;
  double m_squaredTolerance;
  // For each point, the parameter at which the fitted Bezier segment is compared with it.
  Array<double> m_parameters;
};

}  // namespace detail

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createFittingSpline(Array<Point> const& points, double tolerance) {
  if (points.size() < 2) return {};
  return detail::SegmentFit<NURBSCurve>(points, tolerance).run();
}

}  // namespace pxg::geometry
