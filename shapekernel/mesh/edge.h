// How a mesh numbers its edges, and the words in which it stores the neighbour of each edge and the
// state of each point.
//
// Edge 3t + c runs from corner c of triangle t to the next corner. An array with three words for
// each triangle, read as a flat array, therefore holds one word for each edge.

#pragma once

#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

// Special values of an edge's neighbour word. All other values are the id of the neighbour: the
// edge that joins the same two points in the opposite direction, in the adjacent triangle.

/// The edge is non-manifold: more than two edges join its two points, or two edges run between them
/// in the same direction.
constexpr unsigned int NEIGHBOR_NONMANIFOLD = 0xFFFFFFFC;
/// The edge starts and ends at the same point.
constexpr unsigned int NEIGHBOR_DEGENERATED = 0xFFFFFFFD;
/// The edge is a boundary edge: no other edge joins its two points.
constexpr unsigned int NEIGHBOR_BOUNDARY = 0xFFFFFFFE;
/// The neighbour has not been searched for yet.
constexpr unsigned int NEIGHBOR_NONE = 0xFFFFFFFF;

/// How the triangles around a point are connected. The state of a point is stored in bits 24 to 29
/// of its state word; several values can be combined. All other bits of the word are features of
/// the point.
enum PointState : unsigned int {
  POINT_REGULAR = 0,            ///< the triangles around the point form one closed fan
  POINT_UNUSED = 0x01000000,    ///< no triangle uses the point
  POINT_BOUNDARY = 0x02000000,  ///< the triangles form an open fan
  /// The triangles form several fans, or an edge at the point is non-manifold. There is one
  /// exception: a point with one open fan and any number of closed ones has the state
  /// POINT_BOUNDARY instead if the open fan contains the edge with the lowest id that starts at the
  /// point.
  POINT_NONMANIFOLD = 0x04000000,
  /// The reduction must not remove the point. Other operations ignore this bit. It is set with
  /// setPointPinned, and stays as it is when the state of the point is computed anew. pointState()
  /// doesn't return it.
  POINT_PINNED = 0x08000000,
  POINT_DEGENERATED = 0x10000000,  ///< the point is two corners of one triangle
  POINT_SINGULARITY = 0x20000000,  ///< the point is all three corners of one triangle
};

constexpr unsigned int POINT_STATE_BITS = 0x37000000;
constexpr unsigned int POINT_FEATURE_BITS = 0xC0FFFFFF;

namespace edge {

constexpr unsigned int next(unsigned int e) { return e % 3 == 2 ? e - 2 : e + 1; }
constexpr unsigned int prev(unsigned int e) { return e % 3 == 0 ? e + 2 : e - 1; }
constexpr unsigned int triangle(unsigned int e) { return e / 3; }

/// Returns true when a neighbour word is the id of an edge and not one of the NEIGHBOR constants.
constexpr bool isEdge(unsigned int neighbor) { return neighbor < NEIGHBOR_NONMANIFOLD; }

}  // namespace edge

}  // namespace pxg::geometry
