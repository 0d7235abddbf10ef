// What counts as one place, in the parameter plane of a surface and in space.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/tessellation/tessellator_config.h"

namespace pxg::geometry {

/// What the distance within which points merge in space amounts to in the parameter plane.
inline double mergeDistanceInDomain(Face::Surface const& surface, TessellatorConfig const& config) {
  double const most = lengths::MERGE_SHARE * config.maxDist();
  return surface.domainEpsilon(surface.boundingBox2D(),
                               std::min(config.mergePointsEpsilon(), most));
}

/// The step of the raster on which places in the parameter plane lie.
inline double domainTolerance(Face::Surface const& surface, TessellatorConfig const& config) {
  constexpr double MOST = 1e-5;
  Vec2<double> const size = surface.boundingBox2D().max - surface.boundingBox2D().min;
  return std::min(MOST * std::min({1.0, size.x, size.y}), mergeDistanceInDomain(surface, config));
}

/// Whether two places in space are one in a mesh. It has float coordinates: nothing is finer there
/// than their last bits.
inline bool isOnePoint(Vec3<double> const& a, Vec3<double> const& b, double mergeDistance) {
  constexpr double LAST_BITS = 2 * std::numeric_limits<float>::epsilon();
  double const sqrDistance =
      std::max(mergeDistance * mergeDistance, LAST_BITS * LAST_BITS * a.squaredLength());
  return (a - b).squaredLength() <= sqrDistance;
}

/// The nearest multiple of a step; halves go away from zero.
inline double snapped(double x, double step) { return std::round(x / step) * step; }

inline Vec2<double> snapped(Vec2<double> const& uv, double step) {
  return {snapped(uv.x, step), snapped(uv.y, step)};
}

/// The place at which to evaluate a surface for one on the raster. The ends of the domain lie a
/// little beside the raster, and a collapsed side is one point only at its very end.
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
