// Functions that look at larger regions of a mesh: fans of triangles around a point, chains of
// edges, a check for consistency, and the repair of non-manifold points.

#pragma once

#include <list>
#include <vector>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry::RawMeshUtils {

// Defined in triangle_fan.cpp:
/// A sequence of triangles around a point, each the neighbour of the next. Each triangle is given
/// by its edge e that starts at the point. The next triangle lies across edge::prev(e).
class SHAPEKERNEL_EXPORT TriangleFan {
 public:
  TriangleFan() = default;
  TriangleFan(std::vector<unsigned int> const& edges, RawMesh const& mesh);

  /// Tells how the surface bends at the edges between the triangles. At a convex edge the triangles
  /// bend away from the side of their normals, at a concave edge towards it.
  enum Type : int {
    NEITHER = 0,  ///< the edges are flat, or some are convex and others concave
    CONVEX = 1,   ///< no edge is concave, and at least one is convex
    CONCAVE = 2,  ///< no edge is convex, and at least one is concave
  };
  /// How the surface bends at the edges between the triangles: one of the values of Type.
  int type() const { return m_type; }
  std::vector<unsigned int> const& fanEdges() const { return m_edges; }
  unsigned long long size() const { return m_edges.size(); }

  /// Orders fans by their type.
  bool operator<(TriangleFan const& other) const { return m_type < other.m_type; }

 protected:
  void determineFanType(RawMesh const& mesh);

 private:
  int m_type = NEITHER;
  std::vector<unsigned int> m_edges;
};

/// Measures the angle in radians between the normals of two triangles that meet at an edge. edge1
/// and edge2 are this edge in the two triangles; they run in opposite directions. With signedAngle,
/// the angle is larger by pi where the surface is convex, so that convex and concave edges differ.
///
/// Returns false and sets the angle to FLT_MAX when the ends of the two edges are more than maxDist
/// apart, or when a triangle has no normal.
SHAPEKERNEL_EXPORT bool dihedralAngle(float& angle, RawMesh const& mesh, unsigned int edge1,
                                      unsigned int edge2, float maxDist, bool signedAngle);

/// Replaces the content of `fans` by the fans of triangles around a point. Where more than two
/// triangles meet at an edge, a fan continues with the triangle at the smallest signed
/// dihedralAngle.
SHAPEKERNEL_EXPORT void getTriangleFans(std::list<TriangleFan>& fans, RawMesh const& mesh,
                                        unsigned int point);

// Defined in feature_chains.cpp:
/// Appends chains of edges that have all bits of `feature`. Each chain lists its edges from one end
/// to the other. Of two neighbouring edges, which are the same line in two triangles, it contains
/// only one. Where several edges could continue a chain, it takes the first one around the point.
SHAPEKERNEL_EXPORT void getFeatureEdgeLists(std::list<std::list<unsigned int>>& chains,
                                            RawMesh const& mesh, unsigned int feature);

// Return the edge with the feature that continues a chain: after the end of `edge`, or before its
// start. Return 0xFFFFFFFF when there is none. `visited` has a bit for each edge; the search sets
// the bits of the edges that it passes.
SHAPEKERNEL_EXPORT unsigned int getNextFeatureEdge(RawMesh const& mesh, unsigned int edge,
                                                   unsigned int feature, BitField& visited);
SHAPEKERNEL_EXPORT unsigned int getPrevFeatureEdge(RawMesh const& mesh, unsigned int edge,
                                                   unsigned int feature, BitField& visited);

// Defined in consistency_check.cpp:
/// Returns true when a mesh passes three tests. Neighbouring edges must name each other. Edges that
/// are neighbours or non-manifold in the texture plane must be so in the mesh, too. In sets with
/// index triples, no texture coordinate may be used at two different points.
SHAPEKERNEL_EXPORT bool consistencyCheck(RawMesh const& mesh);

// Defined in simple_nonmanifolds.cpp:
/// Duplicates points until the triangles around each point form a single fan. Made for meshes of
/// regular pieces that touch each other, such as the faces of voxels. Returns the number of points
/// that still have several fans.
SHAPEKERNEL_EXPORT int resolveSimpleNonManifolds(RawMesh& mesh);

}  // namespace pxg::geometry::RawMeshUtils
