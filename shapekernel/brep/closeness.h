// Closeness of points, in space and in the domain of a surface.

#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

/// Whether two curves have their ends in common, either way round.
template <typename Point>
bool doEndsMeet(Point const& startA, Point const& endA, Point const& startB, Point const& endB,
                double tolerance) {
  return (isWithin(startA, startB, tolerance) && isWithin(endA, endB, tolerance)) ||
         (isWithin(startA, endB, tolerance) && isWithin(endA, startB, tolerance));
}

/// Whether two points are close in a domain, with a width for each direction.
inline bool isWithin(Vec2<double> const& a, Vec2<double> const& b, Vec2<double> const& widths) {
  return Vec2<double>((a.x - b.x) / widths.x, (a.y - b.y) / widths.y).squaredLength() <= 1;
}

/// How long a surface is in space along u (0) or v (1), by three rows of its control points. Those
/// with a point at infinity don't count.
inline double lengthAlong(NURBSSurface const& surface, int axis) {
  int const sizes[] = {surface.numPointsU(), surface.numPointsV()};
  double longest = 0;
  for (int const row : {0, sizes[1 - axis] / 2, sizes[1 - axis] - 1}) {
    double length = 0;
    for (int i = 1; i < sizes[axis]; ++i) {
      length += axis == 0 ? (surface.point(i, row) - surface.point(i - 1, row)).length()
                          : (surface.point(row, i) - surface.point(row, i - 1)).length();
    }
    if (std::isfinite(length)) longest = std::max(longest, length);
  }
  return longest;
}

/// No distance stands for more than this share of a domain.
inline constexpr double MOST_OF_DOMAIN = 0.05;

/// The widths in u and in v that stand for a distance in space. The surface tells a single one, for
/// whatever direction needs the larger: around a tall cylinder that may be more than the whole
/// turn.
inline Vec2<double> domainWidths(NURBSSurface const& surface, double distance) {
  BoundingBox<Vec2<double>> const& domain = surface.boundingBox2D();
  double const epsilon = surface.domainEpsilon(domain, distance);
  Vec2<double> widths;
  for (int const axis : {0, 1}) {
    double const size = domain.max[axis] - domain.min[axis];
    double const share = std::min(MOST_OF_DOMAIN, distance / lengthAlong(surface, axis));
    widths[axis] = std::max(std::min(epsilon, share * size), surface.nurbsEpsilon());
  }
  return widths;
}

/// test(domainWidths(surface, distance)) of a test that holds for larger widths too when it holds
/// for some. Mostly the least or the largest of all widths tells, which cost nothing.
template <typename Test>
bool holdsWithinWidths(NURBSSurface const& surface, double distance, Test const& test) {
  double const least = surface.nurbsEpsilon();
  if (test(Vec2<double>(least, least))) return true;
  BoundingBox<Vec2<double>> const& domain = surface.boundingBox2D();
  Vec2<double> const most = (domain.max - domain.min) * MOST_OF_DOMAIN;
  return test(Vec2<double>(std::max(least, most.x), std::max(least, most.y))) &&
         test(domainWidths(surface, distance));
}

}  // namespace pxg::geometry
