// The lengths that the library chooses itself where bodies are compared, linked and meshed.
//
// They are written down for millimetres, in which most bodies come. In other units each of them is
// multiplied by the length that a millimetre has there. Nobody names the unit, so it is told by
// what hosts set with the unit in mind: the point tolerance of a body, the shortest segment of a
// conversion, the distance that a mesh keeps.

#pragma once

#include <algorithm>

#include "shapekernel/curves/unit.h"

namespace pxg::geometry {

namespace lengths {

// Edges that meet.

/// Up to here edges count as the same one, however close others are.
constexpr double SAME_EDGE = 1e-4;
/// From here on a closer edge is looked for.
constexpr double LOOSE_EDGE = 1e-3;
/// Edges that are closer lie on each other: distances can't tell which two belong together.
constexpr double COINCIDENT_EDGES = 0.01;
/// How closely the closest point of a curve is searched when edges are compared.
constexpr double EDGE_SEARCH = 5e-4;
/// Sides of surfaces that are shorter have no neighbours.
constexpr double SHORTEST_SIDE = 0.5;
/// Links along shorter edges don't tell how the faces beside them are turned.
constexpr double SHORTEST_WITNESS = 0.25;
/// Across shorter edges no angle between the faces is measured.
constexpr double SHORTEST_HINGE = 0.01;
/// How closely an edge is sampled where only its length counts.
constexpr double ROUGH_SAMPLING = 0.1;
/// The finest samples that any tolerance asks for, and those that any gets.
constexpr double FINEST_SAMPLING = 5e-4, COARSEST_SAMPLING = 0.01;

// Faces.

/// Surfaces whose ends are closer are closed.
constexpr double CLOSED_SURFACE = 1e-4;
/// Faces that are closer are duplicates.
constexpr double SAME_FACE = 0.01;
/// Points are one while a conversion brings faces into shape.
constexpr double WIDE_POINT = 1e-3;
/// Trim curves that lead farther away from their surface are pulled back onto it.
constexpr double FAR_FROM_SURFACE = 100;

// Meshes.

/// A crossing that is closer to a sample moves the sample, where the mesh keeps no distance.
constexpr double NEAR_SAMPLE = 0.01;
/// Rows of surfaces end where the sides of two are farther apart.
constexpr double SIDE_GAP = 0.1;
/// The raster on which the points of a folded cell are joined, and the distance between them.
constexpr double CELL_RASTER = 0.01, SAME_CELL_POINT = 1e-3;
/// Pieces of trim curves that are shorter don't count when their length is shared out.
constexpr double SHORTEST_PIECE = 1e-3;

// Shares of the distance that a mesh keeps. Hosts leave its tolerances at their defaults in any
// unit, so these count up to here: that of points on trim curves, and that of points that merge.
constexpr double POINT_SHARE = 0.01, MERGE_SHARE = 5e-6;
/// Smaller distances tell that the unit is larger than a millimetre.
constexpr double FINE_MESH = 0.01;
/// Trim curves that are closer touch each other.
constexpr double TOUCH_SHARE = 1e-3;
/// A crossing that is closer to a sample moves the sample.
constexpr double NEAR_SAMPLE_SHARE = 0.1;

}  // namespace lengths

/// The unit of a conversion, by the shortest segment that it leaves and the distance up to which
/// edges are one. With the unit in mind, hosts scale both, while they may well change one of them
/// alone: so it is the value nearest to the usual unit that lies between what the two tell.
inline double unitForConversion(double minSegmentLength, double neighborTolerance, double usual) {
  constexpr double USUAL_SEGMENT = 1e-3, USUAL_TOLERANCE = 0.05;
  auto const [low, high] =
      std::minmax({minSegmentLength / USUAL_SEGMENT, neighborTolerance / USUAL_TOLERANCE});
  // Neither tells anything.
  if (!(high > 0)) return usual;
  return std::clamp(usual, low, high);
}

/// The same for a mesh of a body or surface. Many hosts leave the point tolerance alone: a small
/// distance tells then that the unit is larger.
template <typename Shape>
double unitForMesh(Shape const& shape, double maxDist) {
  return std::min(unitOf(shape), maxDist / lengths::FINE_MESH);
}

}  // namespace pxg::geometry
