// The distances within which two points count as one: in the domain of a surface, and in space.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/tessellation/tessellator_config.h"

namespace pxg::geometry {

/// Returns the distance in the domain that corresponds to the merge distance, within which points
/// in space count as one. The merge distance is mergePointsEpsilon, but at most a fraction of
/// maxDist.
inline double mergeDistanceInDomain(Face::Surface const& surface, TessellatorConfig const& config) {
  double const most = lengths::MERGE_FRACTION * config.maxDist();
  return surface.domainEpsilon(surface.boundingBox2D(),
                               std::min(config.mergePointsEpsilon(), most));
}

/// Returns the step of the raster onto which domain points are rounded.
inline double domainTolerance(Face::Surface const& surface, TessellatorConfig const& config) {
  constexpr double MOST = 1e-5;
  Vec2<double> const size = surface.boundingBox2D().max - surface.boundingBox2D().min;
  return std::min(MOST * std::min({1.0, size.x, size.y}), mergeDistanceInDomain(surface, config));
}

/// True when two positions become the same point of a mesh: they are within mergeDistance of each
/// other, or closer than the rounding error of the float coordinates that meshes have.
inline bool isOnePoint(Vec3<double> const& a, Vec3<double> const& b, double mergeDistance) {
  constexpr double LAST_BITS = 2 * std::numeric_limits<float>::epsilon();
  double const sqrDistance =
      std::max(mergeDistance * mergeDistance, LAST_BITS * LAST_BITS * a.squaredLength());
  return (a - b).squaredLength() <= sqrDistance;
}

/// Rounds x to the nearest multiple of a step, halves away from zero.
inline double snapped(double x, double step) { return std::round(x / step) * step; }

inline Vec2<double> snapped(Vec2<double> const& uv, double step) {
  return {snapped(uv.x, step), snapped(uv.y, step)};
}

/// Returns the parameters at which to evaluate a surface for a domain point that was rounded to the
/// raster.
///
/// The ends of the domain mostly lie between two steps of the raster, so a point close to an end is
/// moved exactly onto it. This matters at a side that is collapsed to one point in space:
/// parameters beside the end would give several points.
inline Vec2<double> withExactEnds(Face::Surface const& surface, Vec2<double> uv, double tolerance) {
  Vec2<double> const ends[] = {surface.domainRangeU(), surface.domainRangeV()};
  for (int axis : {0, 1}) {
    for (double const end : {ends[axis].x, ends[axis].y}) {
      if (std::abs(uv[axis] - end) <= tolerance) uv[axis] = end;
    }
  }
  return uv;
}

}  // namespace pxg::geometry
