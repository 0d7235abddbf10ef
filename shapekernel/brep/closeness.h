// Closeness of points, in space and in the domain of a surface.

#pragma once

#include <algorithm>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

/// Whether two points are no farther apart than the tolerance.
template <typename Point>
bool isWithin(Point const& a, Point const& b, double tolerance) {
  return (a - b).squaredLength() <= tolerance * tolerance;
}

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

/// The widths in u and in v that stand for a distance in space. The surface tells a single one, for
/// the longer side of its domain: around a tall cylinder that may be more than the whole turn.
inline Vec2<double> domainWidths(NURBSSurface const& surface, double distance) {
  BoundingBox<Vec2<double>> const& domain = surface.boundingBox2D();
  Vec2<double> const size = domain.max - domain.min;
  double const share = surface.domainEpsilon(domain, distance) / std::max(size.x, size.y),
               least = surface.nurbsEpsilon();
  return {std::max(share * size.x, least), std::max(share * size.y, least)};
}

}  // namespace pxg::geometry
