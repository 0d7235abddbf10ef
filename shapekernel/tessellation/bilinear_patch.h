// Fast tests for the simplest shapes, which are the most frequent ones: surfaces that are one
// bilinear patch or one curve moved along a line, and trim segments that are one straight line.

#pragma once

#include <array>
#include <limits>
#include <optional>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_segment.h"

namespace pxg::geometry {

/// A surface that is one bilinear patch, described by its derivatives at the lower corner of the
/// domain.
///
/// `mixed` is the second derivative by u and v. It is 0 for a flat parallelogram. Over a part of
/// the domain of size du by dv, the patch is at most |mixed| du dv / 4 away from the two flat
/// triangles between the corners of this part. The image of a straight line across the part is at
/// most as far from its own chord.
struct BilinearPatch {
  Vec2<double> corner;
  Vec3<double> alongU, alongV, mixed;

  /// Returns nothing when the surface isn't a single bilinear patch.
  static std::optional<BilinearPatch> of(Face::Surface const& surface) {
    bool const isBilinear = surface.degreeU() == 1 && surface.degreeV() == 1 &&
                            surface.knotsU().size() == 2 && surface.knotsV().size() == 2 &&
                            !surface.isRational() && !surface.isPeriodic();
    if (!isBilinear) return std::nullopt;
    Vec2<double> const u = surface.domainRangeU(), v = surface.domainRangeV();
    std::array<Vec3<double>, 4> const c = cornersOf(surface);
    double const sizeU = u.y - u.x, sizeV = v.y - v.x;
    return BilinearPatch{{u.x, v.x},
                         (c[2] - c[0]) / sizeU,
                         (c[1] - c[0]) / sizeV,
                         (c[0] - c[1] - c[2] + c[3]) / (sizeU * sizeV)};
  }
};

/// Returns the length of the mixed derivative of a bilinear patch, or infinity for any other
/// surface.
inline double bilinearTwist(Face::Surface const& surface) {
  auto const patch = BilinearPatch::of(surface);
  return patch ? patch->mixed.length() : std::numeric_limits<double>::infinity();
}

/// Calls visit(start, end) for each line of control points that runs along u, or along v if alongV.
/// Returns true if all these lines are straight and have evenly spaced parameters. Stops at the
/// first line that isn't, and returns false.
template <typename Visit>
bool forEachStraightLine(Face::Surface const& surface, bool alongV, Visit const& visit) {
  if ((alongV ? surface.numPointsV() : surface.numPointsU()) != 2) return false;
  int const numLines = alongV ? surface.numPointsU() : surface.numPointsV();
  for (int i = 0; i < numLines; ++i) {
    Vec2<int> const start = alongV ? Vec2<int>(i, 0) : Vec2<int>(0, i);
    Vec2<int> const end = alongV ? Vec2<int>(i, 1) : Vec2<int>(1, i);
    double const weight = surface.pointWeight(start.x, start.y);
    if (!(weight > 0) || weight != surface.pointWeight(end.x, end.y)) return false;
    visit(surface.point(start.x, start.y), surface.point(end.x, end.y));
  }
  return true;
}

/// True when a surface is one curve moved along a straight line, as walls and cylinders are. It is
/// then enough to measure one line of constant u and one of constant v, because all others have the
/// same shape.
inline bool isExtruded(Face::Surface const& surface) {
  constexpr double ROUNDING = 8 * std::numeric_limits<double>::epsilon();
  for (bool const alongV : {true, false}) {
    std::optional<Vec3<double>> direction;
    bool areAlike = true;
    bool const areStraight =
        forEachStraightLine(surface, alongV, [&](auto const& a, auto const& b) {
          if (!direction) direction = b - a;
          double const most = ROUNDING * ROUNDING * (a.squaredLength() + b.squaredLength());
          areAlike = areAlike && (b - a - *direction).squaredLength() <= most;
        });
    if (areStraight && areAlike) return true;
  }
  return false;
}

/// True when a trim segment is one straight line in the domain, with evenly spaced parameters.
inline bool isLine(Face::TrimLoopSegment const& segment) {
  return segment.degree() == 1 && segment.numKnots() == 2 && !segment.isRational();
}

/// Returns the point at parameter t of a segment for which isLine is true. segment.eval would
/// return the same point, but it would take longer, because it also loads data that was cached for
/// the evaluation. This function reads only the two control points.
inline Vec2<double> pointOnLine(Face::TrimLoopSegment const& segment, double t) {
  double const first = segment.knot(0), s = (t - first) / (segment.knot(1) - first);
  return (1 - s) * segment.points()[0] + s * segment.points()[1];
}

}  // namespace pxg::geometry
