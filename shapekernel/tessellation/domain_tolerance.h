// What counts as one place in the parameter plane of a surface.

#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/tessellation/tessellator_config.h"

namespace pxg::geometry {

/// What the distance within which points merge in space amounts to in the parameter plane.
inline double domainTolerance(Face::Surface const& surface, TessellatorConfig const& config) {
  return std::min(1e-5,
                  surface.domainEpsilon(surface.boundingBox2D(), config.mergePointsEpsilon()));
}

/// The nearest multiple of a step; halves go away from zero.
inline double snapped(double x, double step) { return std::round(x / step) * step; }

inline Vec2<double> snapped(Vec2<double> const& uv, double step) {
  return {snapped(uv.x, step), snapped(uv.y, step)};
}

}  // namespace pxg::geometry
