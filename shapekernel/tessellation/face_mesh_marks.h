#pragma once

namespace pxg::geometry {

/// Point feature of a face mesh: the point is the end of a trim segment.
constexpr unsigned int TRIM_CORNER = 1;
/// Point feature of a face mesh: the point lies on a sample line or on a UV cut. The seam
/// reduction, which removes needless points along shared edges, must keep it.
constexpr unsigned int KEPT_IN_SEAM_REDUCTION = 2;

/// Feature of a face mesh for edges that run along a UV cut, and for the ends of these edges.
constexpr unsigned int UV_CUT = 4;
/// Edge feature of a face mesh: the edge runs along a trim segment without a neighbour.
constexpr unsigned int OPEN_BORDER = 8;

}  // namespace pxg::geometry
