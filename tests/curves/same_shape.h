// Curves of many kinds for the tests, and a comparison of two curves by their points.

#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

using Curve2D = NURBSCurve<Vec3<double>>;
using Curve3D = NURBSCurve<Vec4<double>>;

/// Creates a curve with irregular control points and weights.
template <typename Curve>
Curve makeCurve(int degree, std::vector<double> const& knots,
                std::vector<int> const& multiplicities, bool rational = false) {
  using Point = typename Curve::Point;
  int const n = numDefinedPoints(degree, multiplicities);
  Array<Point> points;
  Array<double> weights;
  for (int i = 0; i < n; ++i) {
    Point p;
    for (int c = 0; c < Point::DIMENSION; ++c) p[c] = c == 0 ? i : std::sin(5.0 * i + c);
    points.push_back(p);
    weights.push_back(rational ? 1 + 0.5 * std::cos(3.0 * i) : 1);
  }
  return Curve(degree, points.data(), weights.data(), int(knots.size()), knots.data(),
               multiplicities.data());
}

template <typename Curve>
std::vector<Curve> sampleCurves() {
  using Point = typename Curve::Point;
  Point x, y;
  x.x = 2;
  y.y = 2;
  return {makeCurve<Curve>(1, {0, 0.5, 1.5, 2}, {2, 1, 1, 2}),
          makeCurve<Curve>(2, {0, 1, 3}, {3, 2, 3}, true),
          makeCurve<Curve>(3, {-1, 0, 0.25, 1, 2}, {4, 1, 2, 3, 4}),
          makeCurve<Curve>(3, {0, 1, 2, 3, 4, 5.5, 6, 7, 8}, {1, 1, 1, 1, 1, 1, 1, 1, 1}, true),
          // The end knots lack one copy, so the curve isn't clamped.
          makeCurve<Curve>(3, {0, 1, 2, 3}, {3, 1, 1, 3}),
          makeCurve<Curve>(5, {0, 1, 2, 3}, {6, 2, 1, 6}, true),
          Curve::createCircle(x, x, y, 0, 1)};
}

/// Checks that two curves have the same points. The parameter t of the first curve corresponds to
/// scale * t + shift on the second. Only the part of the first curve from `start` to `end` is
/// compared.
template <typename Curve>
void expectSameShape(Curve const& expected, Curve const& actual, double start = -1e9,
                     double end = 1e9, double scale = 1, double shift = 0) {
  Vec2<double> const domain = expected.domainRange();
  start = std::max(start, domain.x);
  end = std::min(end, domain.y);
  ASSERT_FALSE(actual.isEmpty());
  ASSERT_NEAR(actual.domainRange().x, scale * start + shift, 1e-9);
  ASSERT_NEAR(actual.domainRange().y, scale * end + shift, 1e-9);
  for (int i = 0; i <= 60; ++i) {
    double const t = start + (end - start) * i / 60;
    typename Curve::Point p, q;
    expected.eval(p, t);
    actual.eval(q, scale * t + shift);
    ASSERT_LT((p - q).length(), 1e-6) << "at " << t << " of " << start << " to " << end;
  }
}

}  // namespace pxg::geometry
