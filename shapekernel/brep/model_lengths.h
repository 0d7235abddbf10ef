// Lengths that the library chooses itself when it compares, links and tessellates bodies.
//
// They are given in millimetres, the unit of most bodies. Callers multiply them by the unit: the
// length of a millimetre in the coordinates of the body. Hosts don't state the unit. It is
// estimated from lengths that hosts choose to suit it: the point tolerance of a body, the shortest
// segment of a conversion, or the largest distance that a mesh may have from its surface (maxDist).

#pragma once

#include <algorithm>

#include "shapekernel/curves/unit.h"

namespace pxg::geometry {

namespace lengths {

// Lengths for comparing, linking and sampling the edges between faces.

/// Edges that are no farther apart than this are the same edge, even if another edge is closer.
constexpr double SAME_EDGE = 1e-4;
/// If two edges are at least this far apart, they are only linked after a search for a closer edge.
constexpr double LOOSE_EDGE = 1e-3;
/// Edges that are closer than this lie on each other, so their distances can't tell which two
/// belong together.
constexpr double AMBIGUOUS_EDGES = 0.01;
/// Accuracy with which the closest point on a curve is searched when edges are compared.
constexpr double EDGE_SEARCH = 5e-4;
/// Sides of surfaces that are shorter than this get no neighbours.
constexpr double SHORTEST_SIDE = 0.5;
/// Links along edges that are shorter than this are often wrong. When faces are grouped by their
/// orientation, such a link only counts if all edges of one of its two faces are that short.
constexpr double SHORTEST_ORIENTING_EDGE = 0.25;
/// The angle between two faces isn't measured across edges that are shorter than this.
constexpr double SHORTEST_MEASURED_EDGE = 0.01;
/// Sampling tolerance for edges of which only the approximate length or box is needed.
constexpr double ROUGH_SAMPLING = 0.1;
/// Edges that are compared with each other are sampled with a tolerance between these two bounds.
/// If they are compared within very small distances, the sampling is even finer; see
/// samplingTolerance.
constexpr double FINEST_SAMPLING = 5e-4, COARSEST_SAMPLING = 0.01;

// Lengths for faces, their surfaces and their trim curves.

/// A surface is closed when its opposite sides are closer than this.
constexpr double CLOSED_SURFACE = 1e-4;
/// Faces that are closer than this are duplicates.
constexpr double SAME_FACE = 0.01;
/// A trim loop that stays closer to the sides of its surface than this doesn't trim the face.
constexpr double DEFAULT_LOOP = 0.1;
/// Point tolerance while a conversion normalizes the surfaces and orients the loops of a body.
constexpr double WIDE_POINT = 1e-3;
/// Trim curves that lead farther away from their surface than this are moved back onto it.
constexpr double FAR_FROM_SURFACE = 100;

// Lengths for the tessellation of surfaces into meshes.

/// If a trim curve crosses a sample line closer to an existing sample than this, the existing
/// sample is moved to the crossing, and no new sample is added. Used only for meshes whose distance
/// from the surface isn't limited; for all others see NEAR_SAMPLE_FRACTION.
constexpr double NEAR_SAMPLE = 0.01;
/// When a body is meshed, a surface row ends where the sides of two neighbouring surfaces are
/// farther apart than this. Sample lines and cuts count as continued in the next surface if the gap
/// is no larger. The mesh of a closed surface has no gap at the seam if the sides of the surface
/// are no farther apart than this, or than maxDist.
constexpr double SIDE_GAP = 0.1;
/// For cells of a surface that are folded in space: the points of such a cell are rounded onto a
/// raster with the step CELL_RASTER, and points within SAME_CELL_POINT of each other are merged.
constexpr double CELL_RASTER = 0.01, SAME_CELL_POINT = 1e-3;
/// Pieces of trim curves that are shorter than this are neglected when samples are distributed over
/// a curve.
constexpr double SHORTEST_PIECE = 1e-3;

// Upper limits for two tolerances of a mesh: the tolerance for points on trim curves, and the
// distance within which points are merged. They are fractions of maxDist, the largest distance that
// the mesh may have from its surface. Hosts often leave both tolerances at their defaults, which
// may be far too large for the unit of the body.
constexpr double POINT_FRACTION = 0.01, MERGE_FRACTION = 5e-6;
/// If a mesh has to stay closer to its surface than this, the coordinates are assumed to be in a
/// unit that is larger than a millimetre.
constexpr double FINE_MESH = 0.01;
/// Trim curves touch each other if they are closer than this fraction of maxDist, the largest
/// distance that a mesh may have from its surface.
constexpr double TOUCH_FRACTION = 1e-3;
/// If a trim curve crosses a sample line close to an existing sample, that sample is moved to the
/// crossing, and no new one is added. "Close" means this fraction of maxDist, the largest distance
/// that a mesh may have from its surface, or of the largest length of a mesh edge if that is
/// smaller.
constexpr double NEAR_SAMPLE_FRACTION = 0.1;

}  // namespace lengths

/// Estimates the unit of a conversion from two lengths that the host has set: the shortest segment
/// to keep, and the distance within which edges are linked. A host that works in another unit
/// scales both lengths, but a host may also change one of them for other reasons. So each length
/// gives one estimate, and the result is the value between the two that is closest to `usual`.
inline double unitForConversion(double minSegmentLength, double neighborTolerance, double usual) {
  constexpr double USUAL_SEGMENT = 1e-3, USUAL_TOLERANCE = 0.05;
  auto const [low, high] =
      std::minmax({minSegmentLength / USUAL_SEGMENT, neighborTolerance / USUAL_TOLERANCE});
  // No length was set, so there is nothing to estimate the unit from.
  if (!(high > 0)) return usual;
  return std::clamp(usual, low, high);
}

/// Estimates the unit for the mesh of a body or surface, from its point tolerance and from maxDist,
/// the largest distance that the mesh may have from the surface. Many hosts leave the point
/// tolerance at its default; then a small maxDist shows that the unit is larger than a millimetre.
template <typename Shape>
double unitForMesh(Shape const& shape, double maxDist) {
  return std::min(unitOf(shape), maxDist / lengths::FINE_MESH);
}

}  // namespace pxg::geometry
