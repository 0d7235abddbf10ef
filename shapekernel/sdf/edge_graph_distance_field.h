#pragma once

#include <vector>

#include "shapekernel/sdf/compute_signed_distance_field.h"
#include "shapekernel/sdf/nearest_bar.h"

namespace pxg::geometry {

/// Measures the distance to a solid made of round bars, negative inside. All voxels of the box get
/// one: run it with a size.
class SHAPEKERNEL_EXPORT ComputeSignedDistanceFieldOfSolidEdgeGraph
    : public ComputeSignedDistanceField {
 public:
  using ComputeSignedDistanceField::ComputeSignedDistanceField;

  /// What distances are measured with. Any thread may read it.
  struct ComputeSDFThreadData {
    NearestBar nearest;
    /// The voxels that get a distance.
    BoundingBox<Vec3<int>> domain{};
  };

  /// A bar between two places, with the radii that it has there. A run takes all bars.
  void addInputEdge(Vec3<float> const& p0, float radius0, Vec3<float> const& p1, float radius1) {
    m_inputEdges.push_back({p0, p1, radius0, radius1});
  }

  // For single places; a run finds the same. False when there is no bar.

  /// The bars that can be nearest.
  static void getClosestBars(std::vector<unsigned int>& bars, Vec3<float> const& place,
                             ComputeSDFThreadData const* data);
  static bool getClosestPointCones(float& distance, std::vector<unsigned int> const& bars,
                                   Vec3<float> const& place, ComputeSDFThreadData const* data);
  /// Takes each bar's first radius for all of it.
  static bool getClosestPointCylinders(float& distance, std::vector<unsigned int> const& bars,
                                       Vec3<float> const& place, ComputeSDFThreadData const* data);

 protected:
  struct InputEdge {
    Vec3<float> p0, p1;
    float radius0, radius1;
  };

  void computeDistanceFields(BoundingBox<Vec3<int>> const& domain) override;
  /// Measures a block's voxels and puts them into the field.
  static void computeDistanceFieldBlock(BlockThreadData* block, ComputeSDFThreadData const* data);

  std::vector<InputEdge> m_inputEdges;
};

}  // namespace pxg::geometry
