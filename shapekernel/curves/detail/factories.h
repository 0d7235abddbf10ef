// Creates lines, circles, ellipses and arcs, and curves that follow given control points or pass
// through given points.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createPieces(int degree, Point const* points, double const* weights,
                                          int numPieces, int innerMultiplicity, double t0,
                                          double t1) {
  SmallArray<double, 5> knots(numPieces + 1);
  SmallArray<int, 5> multiplicities;
  multiplicities.resize(numPieces + 1, innerMultiplicity);
  double const step = (t1 - t0) / numPieces;
  for (int i = 0; i < numPieces; ++i) knots[i] = i * step + t0;
  knots.back() = t1;
  multiplicities.front() = multiplicities.back() = degree + 1;
  return {degree, points, weights, numPieces + 1, knots.data(), multiplicities.data()};
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createLine(Point const& p0, Point const& p1, double t0, double t1) {
  Point const points[] = {p0, p1};
  return createPieces(1, points, nullptr, 1, 1, t0, t1);
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createPolyLine(Array<Point> const& points, double t0, double t1) {
  return createBezierSpline(1, points, t0, t1);
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createBezierCurve(Array<Point> const& points, double t0, double t1) {
  if (points.empty()) return {};
  return createPieces(int(points.size()) - 1, points.data(), nullptr, 1, 1, t0, t1);
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createBezierSpline(int degree, Array<Point> const& points, double t0,
                                                double t1) {
  int const last = int(points.size()) - 1;
  if (degree < 1 || last < degree || last % degree != 0) return {};
  return createPieces(degree, points.data(), nullptr, last / degree, degree, t0, t1);
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createUniformCurve(int degree, Array<Point> const& points, double t0,
                                                double t1) {
  int const pieces = int(points.size()) - degree;
  if (degree < 1 || pieces < 1) return {};
  return createPieces(degree, points.data(), nullptr, pieces, 1, t0, t1);
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createInterpolant(int type, Array<Point> const& points,
                                               Array<Point> const& tangents,
                                               Array<Vec2<double>> const& handleLengths) {
  return createInterpolant(type, 0, 1, points, tangents, handleLengths);
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createInterpolant(int type, double t0, double t1,
                                               Array<Point> const& points,
                                               Array<Point> const& tangents,
                                               Array<Vec2<double>> const& handleLengths) {
  if (type != 1) return {};
  return createCubicBezierInterpolant(t0, t1, points, tangents, handleLengths);
}

template <typename V>
NURBSCurve<V> NURBSCurve<V>::createCubicBezierInterpolant(
    double t0, double t1, Array<Point> const& points, Array<Point> const& tangents,
    Array<Vec2<double>> const& handleLengths) {
  std::size_t const n = points.size();
  bool const hasLengths = !handleLengths.empty();
  if (n < 2 || tangents.size() != n || (hasLengths && handleLengths.size() != n)) return {};

  Array<Point> controlPoints;
  Array<double> knots;
  controlPoints.reserve(3 * n - 2);
  knots.reserve(n);
  double const step = (t1 - t0) / double(n - 1);
  for (std::size_t i = 0; i < n; ++i) {
    Point tangent = tangents[i];
    if (hasLengths) tangent.normalize(std::numeric_limits<double>::epsilon());
    if (i > 0) {
      controlPoints.push_back(points[i] - (hasLengths ? handleLengths[i].x : 1) * tangent);
    }
    controlPoints.push_back(points[i]);
    if (i + 1 < n) {
      controlPoints.push_back(points[i] + (hasLengths ? handleLengths[i].y : 1) * tangent);
    }
    knots.push_back(i == 0 ? t0 : knots.back() + step);
  }
  knots.back() = t1;
  Array<int> multiplicities(n, 3);
  multiplicities.front() = multiplicities.back() = 4;
  return {3, controlPoints, {}, knots, multiplicities};
}

/// The circle consists of three arcs of 120 degrees. The control points between them are the
/// corners of the equilateral triangle around the circle.
template <typename V>
NURBSCurve<V> NURBSCurve<V>::createCircle(Point const& centre, Point const& axisA,
                                          Point const& axisB, double t0, double t1) {
  static constexpr double WEIGHTS[] = {1, 0.5, 1, 0.5, 1, 0.5, 1};
  Point const start = centre + axisA, side = std::numbers::sqrt3 * axisB;
  Point const corners[] = {start + side, centre - 2.0 * axisA, start - side};
  Point const points[] = {start,
                          corners[0],
                          (corners[0] + corners[1]) / 2.0,
                          corners[1],
                          (corners[2] + corners[1]) / 2.0,
                          corners[2],
                          start};
  NURBSCurve circle = createPieces(2, points, WEIGHTS, 3, 2, t0, t1);
  circle.m_closed = !circle.isEmpty();
  circle.setPeriodic(circle.m_closed, circle.m_closed ? t1 - t0 : 0);
  return circle;
}

/// The ellipse consists of four quarters. The control points between them are the corners of the
/// parallelogram around the ellipse.
template <typename V>
NURBSCurve<V> NURBSCurve<V>::createEllipse(Point const& centre, Point const& axisX,
                                           Point const& axisY, double t0, double t1) {
  static constexpr double S = 1 / std::numbers::sqrt2;
  static constexpr double WEIGHTS[] = {1, S, 1, S, 1, S, 1, S, 1};
  Point const points[] = {centre + axisX,         centre + axisX + axisY, centre + axisY,
                          centre - axisX + axisY, centre - axisX,         centre - axisX - axisY,
                          centre - axisY,         centre + axisX - axisY, centre + axisX};
  NURBSCurve ellipse = createPieces(2, points, WEIGHTS, 4, 2, t0, t1);
  ellipse.m_closed = !ellipse.isEmpty();
  ellipse.setPeriodic(ellipse.m_closed, ellipse.m_closed ? t1 - t0 : 0);
  return ellipse;
}

/// The arc is computed on the unit circle, where a tolerance means the same for arcs of every size
/// and shape. Then it is mapped onto the two axes and moved to its centre.
template <typename V>
NURBSCurve<V> NURBSCurve<V>::createArc(Point const& centre, Point const& axisX, Point const& axisY,
                                       double a0, double a1, double t0, double t1) {
  constexpr double LONGEST_LINE = 0.1;
  auto const pointAt = [](double x, double y) {
    Point p;
    p.x = x;
    p.y = y;
    return p;
  };
  double const middle = (a0 + a1) * 0.5;
  Point const p0 = pointAt(std::cos(a0), std::sin(a0)), tangent0 = pointAt(-p0.y, p0.x);
  Point const p2 = pointAt(std::cos(a1), std::sin(a1)), tangent2 = pointAt(-p2.y, p2.x);
  auto const onAxes = [&](Point const& p) { return p.x * axisX + p.y * axisY; };
  if (std::abs(a1 - a0) <= LONGEST_LINE) {
    return createLine(centre + onAxes(p0), centre + onAxes(p2), t0, t1);
  }

  Point p1;
  double w1 = 0;
  makeOneArc(p0, tangent0, p2, tangent2, pointAt(std::cos(middle), std::sin(middle)), p1, w1);
  if (w1 <= -1) {
    NURBSCurve ellipse = createEllipse(centre, onAxes(p0), onAxes(tangent0), t0, t1);
    if (!ellipse.isEmpty()) ellipse.setPoint(8, centre + onAxes(p2), 1);
    return ellipse;
  }
  NURBSCurve arc = createArcCommon(onAxes(p0), onAxes(p1), onAxes(p2), w1, t0, t1);
  arc.translate(centre);
  return arc;
}

/// Computes the middle control point p1 and its weight w1 for a conic arc from p0 to p2. The arc
/// starts in the direction of the unit vector tangent0 and passes through p at the middle of its
/// domain.
///
/// If w1 is 0, the arc is half an ellipse, and p1 is a direction rather than a point. If w1 is -1,
/// the arc is a whole ellipse, and p1 isn't set.
///
/// The formulas follow from p = (p0 + 2 w1 p1 + p2) / (2 + 2 w1), and from p1 lying on the tangent
/// at p0.
template <typename V>
void NURBSCurve<V>::makeOneArc(Point const& p0, Point const& tangent0, Point const& p2,
                               Point const& /*tangent2*/, Point const& p, Point& p1, double& w1) {
  constexpr double CLOSED = 0x1p-14;
  constexpr double EPSILON = std::numeric_limits<double>::epsilon();
  auto const awayFromTangent = [&](Point const& v) { return v - v.dot(tangent0) * tangent0; };
  Point const middle = (p0 + p2) / 2.0, rise = awayFromTangent(p - p0);
  if ((p2 - p0).length() <= CLOSED * (p - p0).length()) {
    w1 = -1;
  } else if (rise.length() <= EPSILON * (p - p0).length()) {
    w1 = 1;
    p1 = middle;
  } else {
    w1 = awayFromTangent(middle - p).dot(rise) / rise.squaredLength();
    if (std::abs(w1) <= EPSILON) w1 = 0;
    p1 = (1 + w1) * p - middle;
    if (w1 != 0) p1 /= w1;
  }
}

/// Creates the arc from p0 to p2 with the middle control point p1 of weight w1. An arc that spans a
/// large angle is halved once or twice, so that it has two or four pieces.
template <typename V>
NURBSCurve<V> NURBSCurve<V>::createArcCommon(Point const& p0, Point const& p1, Point const& p2,
                                             double w1, double t0, double t1) {
  Point points[9] = {p0, p1, p2};
  double weights[9] = {1, w1, 1};
  double const corner = (p0 - p1).angle(p2 - p1) * 180 / std::numbers::pi;
  int const pieces = w1 >= 1 || (w1 > 0 && corner > 60) ? 1 : w1 < 0 && corner > 90 ? 4 : 2;
  for (int have = 1; have < pieces; have *= 2) {
    for (int i = have - 1; i >= 0; --i) {
      Point const start = points[2 * i], middle = points[2 * i + 1], end = points[2 * i + 2];
      double weight;
      splitArc(start, middle, weights[2 * i + 1], end, points[4 * i + 1], points[4 * i + 2],
               points[4 * i + 3], weight);
      points[4 * i + 4] = end;
      weights[4 * i + 1] = weights[4 * i + 3] = weight;
      weights[4 * i + 2] = weights[4 * i + 4] = 1;
    }
  }
  return createPieces(2, points, weights, pieces, 2, t0, t1);
}

/// Halves an arc at its middle point s. q and r are the middle control points of the halves, w is
/// their weight.
template <typename V>
void NURBSCurve<V>::splitArc(Point const& p0, Point const& p1, double w1, Point const& p2, Point& q,
                             Point& s, Point& r, double& w) {
  bool const isHalfTurn = std::abs(w1) <= std::numeric_limits<double>::epsilon();
  Point const pull = isHalfTurn ? p1 : w1 * p1;
  double const sum = isHalfTurn ? 1 : 1 + w1;
  q = (p0 + pull) / sum;
  r = (p2 + pull) / sum;
  s = (q + r) / 2.0;
  w = std::sqrt(sum / 2);
}

template <typename V>
int NURBSCurve<V>::intersectLines(Point const& a, Point const& directionA, Point const& b,
                                  Point const& directionB, double& alpha, double& beta,
                                  Point& point) {
  constexpr double TOLERANCE = 0x1p-26;
  auto const inSpace = [](Point const& p) {
    Vec3<double> result;
    for (int c = 0; c < DIMENSION; ++c) result[c] = p[c];
    return result;
  };
  Vec3<double> const u = inSpace(directionA), v = inSpace(directionB), between = inSpace(b - a);
  Vec3<double> const normal = u.cross(v);
  double const squared = normal.squaredLength();
  if (std::abs(normal.dot(between)) > TOLERANCE) return -1;
  if (squared <= TOLERANCE) return 1;
  alpha = between.cross(v).dot(normal) / squared;
  beta = between.cross(u).dot(normal) / squared;
  point = a + alpha * directionA;
  return 0;
}

}  // namespace pxg::geometry
