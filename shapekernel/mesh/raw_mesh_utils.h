// Questions about a mesh that concern more than one element, and a repair that rests on them.

#pragma once

#include <list>
#include <vector>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry::RawMeshUtils {

// triangle_fan.cpp

/// Triangles that follow one another around a point, each given by its edge that starts there. The
/// triangle of an edge e comes before the one across edge::prev(e).
class SHAPEKERNEL_EXPORT TriangleFan {
 public:
  TriangleFan() = default;
  TriangleFan(std::vector<unsigned int> const& edges, RawMesh const& mesh);

  /// 1 when all folds between the triangles turn away from the side of the normals, 2 when all turn
  /// towards it, 0 otherwise.
  int type() const { return m_type; }
  std::vector<unsigned int> const& fanEdges() const { return m_edges; }
  unsigned long long size() const { return m_edges.size(); }

  /// By type.
  bool operator<(TriangleFan const& other) const { return m_type < other.m_type; }

 protected:
  void determineFanType(RawMesh const& mesh);

 private:
  int m_type = 0;
  std::vector<unsigned int> m_edges;
};

/// Measures the angle between the normals of two triangles along the edge that joins them, given
/// from both sides; with signedAngle it is above pi where they fold away from the normals. False,
/// and the angle FLT_MAX, when the edges' ends lie further apart than maxDist or a triangle has no
/// normal.
SHAPEKERNEL_EXPORT bool dihedralAngle(float& angle, RawMesh const& mesh, unsigned int edge1,
                                      unsigned int edge2, float maxDist, bool signedAngle);

/// Finds the fans of triangles around a point. Where more than two triangles meet at an edge, a fan
/// goes on with the one that turns least.
SHAPEKERNEL_EXPORT void getTriangleFans(std::list<TriangleFan>& fans, RawMesh const& mesh,
                                        unsigned int point);

// feature_chains.cpp

/// Appends chains of edges that have all bits of the feature. Each chain runs from end to end,
/// takes one of the two edges that run along each other, and goes on at branches with the first
/// edge around the point.
SHAPEKERNEL_EXPORT void getFeatureEdgeLists(std::list<std::list<unsigned int>>& chains,
                                            RawMesh const& mesh, unsigned int feature);

// The edge that continues a chain at the end of an edge or before its start, 0xFFFFFFFF without
// one. There is a visited bit for each edge; edges passed on the way get theirs.
SHAPEKERNEL_EXPORT unsigned int getNextFeatureEdge(RawMesh const& mesh, unsigned int edge,
                                                   unsigned int feature, BitField& visited);
SHAPEKERNEL_EXPORT unsigned int getPrevFeatureEdge(RawMesh const& mesh, unsigned int edge,
                                                   unsigned int feature, BitField& visited);

// consistency_check.cpp

/// Whether neighbours name each other, texture coordinates have neighbours only where points have
/// them, and no texture coordinate with an id of its own belongs to two points.
SHAPEKERNEL_EXPORT bool consistencyCheck(RawMesh const& mesh);

// simple_nonmanifolds.cpp

/// Gives points copies until every point has one fan, for meshes made of regular pieces such as the
/// faces of voxels. Returns how many points are left that have more.
SHAPEKERNEL_EXPORT int resolveSimpleNonManifolds(RawMesh& mesh);

}  // namespace pxg::geometry::RawMeshUtils
