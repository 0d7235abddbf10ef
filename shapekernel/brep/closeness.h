// Closeness of points and of the ends of curves.

#pragma once

namespace pxg::geometry {

/// Whether two points are no farther apart than the tolerance.
template <typename Point>
bool isWithin(Point const& a, Point const& b, double tolerance) {
  return (a - b).squaredLength() <= tolerance * tolerance;
}

}  // namespace pxg::geometry
