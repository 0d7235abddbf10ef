#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// How much and in which directions a mesh bends at each of its points. Where normals point out of
/// a ball, its curvatures are positive: one over its radius.
///
/// The mesh must outlive the object. What is asked for a point is there once compute has run.
class SHAPEKERNEL_EXPORT MeshCurvature {
 public:
  explicit MeshCurvature(RawMesh const& mesh) : m_mesh(&mesh) {}

  /// Does nothing for fewer than three points, nor a second time unless it is forced. With
  /// useMeshNormals the mesh's own normals tell how it bends, if it has any.
  void compute(bool useMeshNormals, bool computeDirections, bool force);

  /// The product of both curvatures.
  float gaussian(unsigned int const& point) const {
    return m_maxCurvature[point] * m_minCurvature[point];
  }
  /// Their mean.
  float mean(unsigned int const& point) const {
    return (m_maxCurvature[point] + m_minCurvature[point]) * 0.5f;
  }

  // For these and the directions themselves, compute must have been told to find directions.
  float gaussian(unsigned int const& point, Vec3<float>& minDirection,
                 Vec3<float>& maxDirection) const;
  float mean(unsigned int const& point, Vec3<float>& minDirection, Vec3<float>& maxDirection) const;
  /// In which the surface bends least; of length 1 and at right angles to the normal.
  Vec3<float> const& minDirection(unsigned int const& point) const {
    return m_minDirections[point];
  }
  Vec3<float> const& maxDirection(unsigned int const& point) const {
    return m_maxDirections[point];
  }
  bool hasComputedEigenVectors() const { return !m_minDirections.empty(); }

 private:
  RawMesh const* m_mesh;
  // For each point; 0 where there is none.
  Array<float> m_minCurvature;
  Array<float> m_maxCurvature;
  Array<Vec3<float>> m_minDirections;
  Array<Vec3<float>> m_maxDirections;
  bool m_computed = false;
};

}  // namespace pxg::geometry
