#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Point features of the working mesh, the mesh that a remesher edits: points that stay in the
/// result, and points on feature lines. Edges on feature lines have the FEATURE bit, too.
constexpr unsigned int SPLIT_POINT = 1;
constexpr unsigned int FEATURE = 2;
/// The edge feature of edges that are the diagonal of a quad.
constexpr unsigned int QUAD_DIAGONAL = 4;

/// The largest number of points that a remesher creates. More would not fit into a mesh.
constexpr double MOST_POINTS = 1 << 28;

/// Returns true when all three corners have a vertex. The argument is a result of mappedTriangle.
inline bool isWhole(Vec3<unsigned int> const& vertices) {
  return vertices.x != NO_ID && vertices.y != NO_ID && vertices.z != NO_ID;
}

/// Returns true when the triangle and a single other triangle are neighbours at all three edges, so
/// that they form a closed surface without volume. Splitting such a pair would put four triangles
/// at one edge.
inline bool isClosedPair(Topology const& mesh, unsigned int t) {
  unsigned int const* const n = mesh.neighbors + 3 * t;
  return edge::isEdge(n[0]) && edge::isEdge(n[1]) && edge::isEdge(n[2]) && n[0] / 3 == n[1] / 3 &&
         n[0] / 3 == n[2] / 3;
}

/// Direct access to the arrays of the working mesh, for inner loops. Invalid after a point or a
/// triangle has been added.
struct WorkingMesh : Topology {
  explicit WorkingMesh(RawMesh const& mesh)
      : Topology(mesh.topology()), points(mesh.points()->data()) {}

  bool isSplitPoint(unsigned int p) const { return states[p] & SPLIT_POINT; }
  bool isOnLine(unsigned int p) const { return states[p] & FEATURE; }
  bool isBoundary(unsigned int p) const { return states[p] & POINT_BOUNDARY; }
  bool isFeature(unsigned int e) const { return features && features[e] & FEATURE; }

  Vec3<double> position(unsigned int p) const { return Vec3<double>(points[p]); }
  Vec3<double> vector(unsigned int e) const { return position(end(e)) - position(start(e)); }
  /// Returns the normal of the triangle (a, b, c). Its length is twice the area of the triangle.
  Vec3<double> normal(unsigned int a, unsigned int b, unsigned int c) const {
    Vec3<double> const origin = position(a);
    return (position(b) - origin).cross(position(c) - origin);
  }
  /// Returns the normal of the triangle that the edge belongs to. Its length is twice the area.
  Vec3<double> normal(unsigned int e) const {
    return normal(start(e), end(e), start(edge::prev(e)));
  }

  Vec3<float> const* points;
};

}  // namespace pxg::geometry
