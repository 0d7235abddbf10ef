// What a triangulation works on. For the sources of DelaunayMesh.

#pragma once

#include <vector>

#include "shapekernel/spatial/delaunay_mesh.h"
#include "shapekernel/spatial/predicates.h"

namespace pxg::geometry {

/// A vertex as it was added; the position comes first, for pointers to it stand for the vertex.
struct DelaunayMesh::Vertex {
  double x, y;
  int number;
  int type;  // 0, or -1 for a dropped vertex
  union {
    Point* point;      // of a live vertex, while the triangulation is made
    Vertex* survivor;  // the vertex in whose place a dropped one lies, or null
  };

  bool isDropped() const { return type == -1; }
};

/// A live vertex while the triangulation is made: stretched and, together with the others, in an
/// order in which neighbours lie close in memory. Until the end triangles have these as corners.
struct DelaunayMesh::Point {
  double x, y;
  Vertex* vertex;
  double** triangle;  // one of those around the point, which is its origin

  static Point* of(double* position) { return reinterpret_cast<Point*>(position); }
};

/// An outline, by the edges beyond it at its leftmost and rightmost points.
///
/// While the triangulation grows, triangles without an apex lie around it, one on each edge of the
/// outline. Here left leads away from the leftmost point and right arrives at the rightmost one.
struct DelaunayMesh::Hull {
  Triangle left, right;
};

/// A segment to lay, and its place in the order in which they were added.
struct DelaunayMesh::Ends {
  double *a, *b;
  std::size_t order;
};

/// An edge around a cavity, as seen from inside.
struct DelaunayMesh::CavityEdge {
  double* end;  // the border leads there, round the cavity clockwise
  Triangle inside, outside;
  double** segment;
  CavityEdge* twin = nullptr;  // the same edge, where the cavity lies on both sides
};

/// A step along what is left of a cavity: on its border, or else on a triangle that fills it.
struct DelaunayMesh::Link {
  double* end;
  CavityEdge* border;
  Triangle edge;
};

/// Kept for its memory.
struct DelaunayMesh::Workspace {
  std::vector<Point> points;
  MemoryPool crossings{sizeof(Point), 508, alignof(Point)};
  Vec2<double> scale;  // from vertices to points

  std::vector<Ends> segments;
  std::vector<double*> goals;
  std::vector<CavityEdge> left, right;
  std::vector<CavityEdge*> leadingThere;
  std::vector<double***> crossed;
  std::vector<Link> chain;
  std::vector<Triangle> suspects;  // edges that may have to turn
  std::vector<double***> cleared;
};

/// Positive when the points turn left.
inline double ccw(double const* a, double const* b, double const* c) {
  return DelaunayPredicates::counterclockwise(a, b, c);
}

/// Whether d lies inside the circle through the others, which turn left.
inline bool isInCircle(double const* a, double const* b, double const* c, double const* d) {
  return DelaunayPredicates::incircle(a, b, c, d) > 0;
}

/// Words of a triangle's record, for one of its edges.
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

/// Turns the edge, on which lies no segment, into the other diagonal of the quadrilateral around
/// it. The handle then leads from the same origin to the corner that lay behind the edge, and the
/// one that saw it from there leads from the old destination to the old apex.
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
