#pragma once

namespace pxg::geometry {

/// Marks of points in face meshes: that end a trim segment.
constexpr unsigned int TRIM_CORNER = 1;
/// And that stay when seams are reduced: those on sample lines and on UV cuts.
constexpr unsigned int KEPT_ON_SEAMS = 2;

/// Marks of edges: along UV cuts, whose points have it as well.
constexpr unsigned int UV_CUT = 4;
/// And along trim segments that have no neighbour.
constexpr unsigned int OPEN_BORDER = 8;

}  // namespace pxg::geometry
