#pragma once

#include <list>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry::RawMeshUtils {

/// Triangles around a point, each beside the next across an edge that ends there.
class SHAPEKERNEL_EXPORT TriangleFan {
 public:
  TriangleFan() = default;
  TriangleFan(std::vector<unsigned int> const& edges, RawMesh const& mesh);

  /// 1 when the fan bends away from the side of its normals at every fold, 2 when it bends towards
  /// it, 0 otherwise.
  int type() const { return m_type; }
  /// The edges that start at the point.
  std::vector<unsigned int> const& fanEdges() const { return m_edges; }
  unsigned long long size() const { return m_edges.size(); }

  bool operator<(TriangleFan const& other) const { return m_type < other.m_type; }

 protected:
  void determineFanType(RawMesh const& mesh);

 private:
  int m_type = 0;
  std::vector<unsigned int> m_edges;
};

/// Measures the angle between the triangles of two edges that are the sides of one, from 0 for a
/// flat surface on; signed ones exceed pi where the second triangle lies below the first. False,
/// and the largest float, when the edges lie further apart than maxDist or a triangle has no
/// normal.
SHAPEKERNEL_EXPORT bool dihedralAngle(float& angle, RawMesh const& mesh, unsigned int e1,
                                      unsigned int e2, float maxDist, bool signedAngle);

/// Finds the fans around a point. Across an edge with more than two triangles a fan goes on where
/// it bends least.
SHAPEKERNEL_EXPORT void getTriangleFans(std::list<TriangleFan>& fans, RawMesh const& mesh,
                                        unsigned int point);

/// Gives copies to points where solids on a grid touch along an edge or at a corner. Returns how
/// many non-manifold points the last pass still found.
SHAPEKERNEL_EXPORT int resolveSimpleNonManifolds(RawMesh& mesh);

}  // namespace pxg::geometry::RawMeshUtils
