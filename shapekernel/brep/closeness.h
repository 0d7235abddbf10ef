// Tests whether points are close to each other, in space or in the domain of a surface.

#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

/// Returns whether two points in a domain are close. The widths are the tolerances in u and in v,
/// the half axes of an ellipse around a point.
inline bool isWithin(Vec2<double> const& a, Vec2<double> const& b, Vec2<double> const& widths) {
  return Vec2<double>((a.x - b.x) / widths.x, (a.y - b.y) / widths.y).squaredLength() <= 1;
}

/// Returns whether two curves have the same two end points within the tolerance, in either
/// direction. The tolerance is a distance, or widths in u and in v for points in a domain.
template <typename Point, typename Tolerance>
bool doEndsMeet(Point const& startA, Point const& endA, Point const& startB, Point const& endB,
                Tolerance const& tolerance) {
  return (isWithin(startA, startB, tolerance) && isWithin(endA, endB, tolerance)) ||
         (isWithin(startA, endB, tolerance) && isWithin(endA, startB, tolerance));
}

/// Returns the length of a surface in space along u (axis 0) or v (axis 1). Measures the first, the
/// middle and the last row of control points and returns the longest; rows with a point at infinity
/// are skipped.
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

/// The largest fraction of a domain's width that domainWidths returns for a distance in space.
inline constexpr double MAX_DOMAIN_FRACTION = 0.05;

/// Converts a distance in space into tolerances in u and in v.
///
/// NURBSSurface::domainEpsilon returns one number for both directions, large enough for the
/// direction that needs more. On a tall cylinder that number could exceed the whole range of the
/// angle, so each direction is limited by the length of the surface in that direction.
inline Vec2<double> domainWidths(NURBSSurface const& surface, double distance) {
  BoundingBox<Vec2<double>> const& domain = surface.boundingBox2D();
  double const epsilon = surface.domainEpsilon(domain, distance);
  Vec2<double> widths;
  for (int const axis : {0, 1}) {
    double const size = domain.max[axis] - domain.min[axis];
    double const fraction = std::min(MAX_DOMAIN_FRACTION, distance / lengthAlong(surface, axis));
    widths[axis] = std::max(std::min(epsilon, fraction * size), surface.nurbsEpsilon());
  }
  return widths;
}

/// Returns test(domainWidths(surface, distance)), but mostly without computing the widths, which is
/// slow. The test must be monotonic: if it holds for some widths, it also holds for larger ones.
/// Then the smallest or the largest possible widths often decide already.
template <typename Test>
bool holdsWithinWidths(NURBSSurface const& surface, double distance, Test const& test) {
  double const least = surface.nurbsEpsilon();
  if (test(Vec2<double>(least, least))) return true;
  BoundingBox<Vec2<double>> const& domain = surface.boundingBox2D();
  Vec2<double> const most = (domain.max - domain.min) * MAX_DOMAIN_FRACTION;
  return test(Vec2<double>(std::max(least, most.x), std::max(least, most.y))) &&
         test(domainWidths(surface, distance));
}

}  // namespace pxg::geometry
