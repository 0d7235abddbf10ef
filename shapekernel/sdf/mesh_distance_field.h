#pragma once

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/sdf/compute_signed_distance_field.h"

namespace pxg::geometry {

/// Measures the distance to the primary triangles that have been added.
class SHAPEKERNEL_EXPORT ComputeSignedDistanceFieldOfTriangleMesh
    : public ComputeSignedDistanceField {
 public:
  using ComputeSignedDistanceField::ComputeSignedDistanceField;

 protected:
  void computeDistanceFields(BoundingBox<Vec3<int>> const& domain) override;
  /// Makes one mesh of all triangles; corners at nearly the same place become one point.
  void createMesh();

  std::shared_ptr<RawMesh> m_mesh;
};

}  // namespace pxg::geometry
