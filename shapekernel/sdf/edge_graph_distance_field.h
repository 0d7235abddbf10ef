#pragma once

#include <vector>

#include "shapekernel/sdf/compute_signed_distance_field.h"

namespace pxg::geometry {

/// Measures the distance to a solid made of round bars, negative inside. All voxels of the box get
/// one: run it with a size.
class SHAPEKERNEL_EXPORT ComputeSignedDistanceFieldOfSolidEdgeGraph
    : public ComputeSignedDistanceField {
 public:
  using ComputeSignedDistanceField::ComputeSignedDistanceField;

  /// A bar between two places, with the radii that it has there. A run takes all bars.
  void addInputEdge(Vec3<float> const& p0, float radius0, Vec3<float> const& p1, float radius1) {
    m_inputEdges.push_back({p0, p1, radius0, radius1});
  }

 protected:
  struct InputEdge {
    Vec3<float> p0, p1;
    float radius0, radius1;
  };

  void computeDistanceFields(BoundingBox<Vec3<int>> const& domain) override;

  std::vector<InputEdge> m_inputEdges;
};

}  // namespace pxg::geometry
