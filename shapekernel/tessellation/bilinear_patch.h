// The simplest shapes, which most faces of most models have: surfaces that are one bilinear patch,
// and trim segments that are one straight line.

#pragma once

#include <array>
#include <limits>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_segment.h"

namespace pxg::geometry {

/// The length of the mixed derivative, which is all that keeps a bilinear patch from being flat:
/// over a part of the domain as wide as du and dv, it strays from flat triangles, and a straight
/// line in the domain from its chord, by up to a quarter of it times du dv. Infinite for every
/// other surface.
inline double bilinearTwist(Face::Surface const& surface) {
  bool const isBilinear = surface.degreeU() == 1 && surface.degreeV() == 1 &&
                          surface.knotsU().size() == 2 && surface.knotsV().size() == 2 &&
                          !surface.isRational() && !surface.isPeriodic();
  if (!isBilinear) return std::numeric_limits<double>::infinity();
  Vec2<double> const u = surface.domainRangeU(), v = surface.domainRangeV();
  std::array<Vec3<double>, 4> const corners = cornersOf(surface);
  return (corners[0] - corners[1] - corners[2] + corners[3]).length() / ((u.y - u.x) * (v.y - v.x));
}

/// Whether a trim segment is one straight line in the domain, run through evenly.
inline bool isLine(Face::TrimLoopSegment const& segment) {
  return segment.degree() == 1 && segment.numKnots() == 2 && !segment.isRational();
}

}  // namespace pxg::geometry
