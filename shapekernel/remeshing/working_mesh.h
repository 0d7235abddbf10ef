#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Marks of the working mesh's points; those of edges that lie on feature lines are FEATURE, too.
constexpr unsigned int SPLIT_POINT = 1;
constexpr unsigned int FEATURE = 2;
/// The mark of edges that are the diagonal of a quad.
constexpr unsigned int QUAD_DIAGONAL = 4;

/// More points than this are never made: they would not fit into a mesh.
constexpr double MOST_POINTS = 1 << 28;

/// Whether a triangle has all its vertices, as mappedTriangle tells them.
inline bool isWhole(Vec3<unsigned int> const& vertices) {
  return vertices.x != NO_ID && vertices.y != NO_ID && vertices.z != NO_ID;
}

/// Whether a triangle and another one close each other, with nothing between them. Divided, such a
/// pair would have four triangles at an edge.
inline bool isFilm(Topology const& mesh, unsigned int t) {
  unsigned int const* const n = mesh.neighbors + 3 * t;
  return edge::isEdge(n[0]) && edge::isEdge(n[1]) && edge::isEdge(n[2]) && n[0] / 3 == n[1] / 3 &&
         n[0] / 3 == n[2] / 3;
}

/// The working mesh for inner loops; good until a point or triangle is added.
struct WorkingMesh : Topology {
  explicit WorkingMesh(RawMesh const& mesh)
      : Topology(mesh.topology()), points(mesh.points()->data()) {}

  bool isSplitPoint(unsigned int p) const { return states[p] & SPLIT_POINT; }
  bool isOnLine(unsigned int p) const { return states[p] & FEATURE; }
  bool isBoundary(unsigned int p) const { return states[p] & POINT_BOUNDARY; }
  bool isFeature(unsigned int e) const { return features && features[e] & FEATURE; }

  Vec3<double> place(unsigned int p) const { return Vec3<double>(points[p]); }
  Vec3<double> vector(unsigned int e) const { return place(end(e)) - place(start(e)); }
  /// The normal of the triangle on three points, as long as twice its area.
  Vec3<double> normal(unsigned int a, unsigned int b, unsigned int c) const {
    Vec3<double> const origin = place(a);
    return (place(b) - origin).cross(place(c) - origin);
  }
  /// That of the triangle in which the edge is.
  Vec3<double> normal(unsigned int e) const {
    return normal(start(e), end(e), start(edge::prev(e)));
  }

  Vec3<float> const* points;
};

}  // namespace pxg::geometry
