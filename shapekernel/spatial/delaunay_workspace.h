// Data structures and helper functions for the sources of DelaunayMesh.

#pragma once

#include <vector>

#include "shapekernel/spatial/delaunay_mesh.h"
#include "shapekernel/spatial/predicates.h"

namespace pxg::geometry {

/// A vertex as the caller has added it. The position is the first member, because pointers to the
/// position are used as pointers to the vertex.
struct DelaunayMesh::Vertex {
  double x, y;
  int number;
  int type;  // -1 for a dropped vertex, otherwise 0
  union {
    Point* point;  // for a vertex that isn't dropped: its copy while the triangulation is computed
    Vertex* survivor;  // for a dropped vertex: the vertex with the same position, or null
  };

  bool isDropped() const { return type == -1; }
};

/// The copy of a vertex on which the triangulation works, with scaled coordinates. Points are
/// stored in an order in which neighbours lie close together in memory. The corners of triangles
/// are points until the end, when vertices replace them.
struct DelaunayMesh::Point {
  double x, y;
  Vertex* vertex;
  double** triangle;  // one of the edges that start at this point

  /// Returns the point whose coordinates are at this address.
  static Point* of(double* position) { return reinterpret_cast<Point*>(position); }
};

/// Two handles on the outline of a partial triangulation.
///
/// While the triangulation is built, a triangle without an apex lies outside each edge of the
/// outline. In these triangles, `left` is an edge that leads away from the leftmost point, and
/// `right` is an edge that arrives at the rightmost point.
struct DelaunayMesh::Hull {
  Triangle left, right;
};

/// The ends of a segment that is to be inserted, and its index in the order of adding.
struct DelaunayMesh::Ends {
  double *a, *b;
  std::size_t order;
};

/// An edge on the border of a cavity: the hole that is left when the triangles that a new segment
/// crosses have been removed.
struct DelaunayMesh::CavityEdge {
  double* end;  // the point to which the edge leads, clockwise around the cavity
  Triangle inside, outside;
  double** segment;
  // the border edge between the same points in the opposite direction; null if there is none
  CavityEdge* twin = nullptr;
};

/// An edge around the part of a cavity that has not been filled with new triangles yet. Either the
/// edge lies on the border of the cavity, or it belongs to a new triangle and `border` is null.
struct DelaunayMesh::Link {
  double* end;
  CavityEdge* border;
  Triangle edge;
};

/// Work memory, kept so that the next triangulation needs no new allocations.
struct DelaunayMesh::Workspace {
  std::vector<Point> points;
  MemoryPool crossings{sizeof(Point), 508, alignof(Point)};
  Vec2<double> scale;  // factors that convert coordinates of vertices to those of points

  std::vector<Ends> segments;
  std::vector<double*> goals;
  std::vector<CavityEdge> left, right;
  std::vector<CavityEdge*> unmatchedEdges;
  std::vector<double***> crossed;
  std::vector<Link> chain;
  std::vector<Triangle> suspects;  // edges that may have to be flipped
  std::vector<double***> cleared;
};

/// Returns a positive number when a, b and c run counterclockwise, a negative one when they run
/// clockwise, and 0 when they lie on a line.
inline double ccw(double const* a, double const* b, double const* c) {
  return DelaunayPredicates::counterclockwise(a, b, c);
}

/// Returns true when d lies inside the circle through a, b and c, which must run counterclockwise.
inline bool isInCircle(double const* a, double const* b, double const* c, double const* d) {
  return DelaunayPredicates::incircle(a, b, c, d) > 0;
}

/// neighborWord returns the word of a triangle's record that refers to the neighbour across the
/// edge. segmentWord returns the word that refers to the segment on the edge.
inline double**& neighborWord(DelaunayMesh::Triangle const& edge) {
  return edge.trianglePtr()[edge.orientation()];
}
inline double**& segmentWord(DelaunayMesh::Triangle const& edge) {
  return edge.trianglePtr()[6 + edge.orientation()];
}

inline bool isOnSegment(DelaunayMesh::Triangle const& edge) {
  return DelaunayMesh::Segment(segmentWord(edge)).origin() != nullptr;
}

template <typename Visitor>
void forEachEdge(DelaunayMesh::Triangle t, Visitor const& visit) {
  for (int i = 0; i < 3; ++i, t.nextEdge()) visit(t);
}

/// Flips an edge, on which no segment may lie: replaces it by the other diagonal of the
/// quadrilateral that its two triangles form.
///
/// Afterwards, the handle that the caller has passed no longer means the diagonal, but a side of
/// the quadrilateral. This side starts at the old origin of the edge and ends at the corner that
/// was opposite to the edge in the neighbouring triangle.
inline void flipEdge(DelaunayMesh::Triangle edge) {
  DelaunayMesh::Triangle behind, next, nextBehind;
  edge.reverseEdge(behind);
  edge.nextEdge(next);
  behind.nextEdge(nextBehind);
  DelaunayMesh::Triangle const outside(neighborWord(next)), outsideBehind(neighborWord(nextBehind));
  edge.setDestination(behind.apex());
  behind.setDestination(edge.apex());
  edge.bond(outsideBehind);
  behind.bond(outside);
  next.bond(nextBehind);

  double** const none = segmentWord(edge);
  segmentWord(edge) = segmentWord(nextBehind);
  segmentWord(behind) = segmentWord(next);
  segmentWord(next) = segmentWord(nextBehind) = none;
}

}  // namespace pxg::geometry
