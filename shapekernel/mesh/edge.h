// How a mesh numbers its edges, and the words in which it notes what lies around edges and points.
//
// Edge 3t + c runs from corner c of triangle t to the next corner. An array with a triple for each
// triangle, read as a flat array, therefore holds a word for each edge.

#pragma once

#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

// What the neighbour word of an edge holds when it does not name the edge that runs the other way.

/// More than two edges join the two points, or two of them run the same way.
constexpr unsigned int NEIGHBOR_NONMANIFOLD = 0xFFFFFFFC;
/// The edge ends where it starts.
constexpr unsigned int NEIGHBOR_DEGENERATED = 0xFFFFFFFD;
/// No other edge joins the two points.
constexpr unsigned int NEIGHBOR_BOUNDARY = 0xFFFFFFFE;
/// Not looked for yet.
constexpr unsigned int NEIGHBOR_NONE = 0xFFFFFFFF;

/// The state of a point: bits 24 to 29 of its state word, alone or combined. All other bits of the
/// word are features of the point.
enum PointState : unsigned int {
  POINT_REGULAR = 0,               ///< one closed fan of triangles
  POINT_UNUSED = 0x01000000,       ///< no triangle
  POINT_BOUNDARY = 0x02000000,     ///< an open fan
  POINT_NONMANIFOLD = 0x04000000,  ///< more than one fan
  POINT_PINNED = 0x08000000,       ///< set by the host alone, and never part of a point's state
  POINT_DEGENERATED = 0x10000000,  ///< two corners of one triangle
  POINT_SINGULARITY = 0x20000000,  ///< all three corners of one triangle
};

constexpr unsigned int POINT_STATE_BITS = 0x37000000;
constexpr unsigned int POINT_FEATURE_BITS = 0xC0FFFFFF;

namespace edge {

constexpr unsigned int next(unsigned int e) { return e % 3 == 2 ? e - 2 : e + 1; }
constexpr unsigned int prev(unsigned int e) { return e % 3 == 0 ? e + 2 : e - 1; }
constexpr unsigned int triangle(unsigned int e) { return e / 3; }

/// Whether a neighbour word names an edge.
constexpr bool isEdge(unsigned int neighbor) { return neighbor < NEIGHBOR_NONMANIFOLD; }

}  // namespace edge

}  // namespace pxg::geometry
