#pragma once

#include <vector>

#include "shapekernel/sdf/compute_signed_distance_field.h"
#include "shapekernel/sdf/nearest_bar.h"

namespace pxg::geometry {

/// Computes the distance to a solid made of round bars; it is negative inside. Every voxel of the
/// box gets a distance, so call the run() that takes a size.
class SHAPEKERNEL_EXPORT ComputeSignedDistanceFieldOfSolidEdgeGraph
    : public ComputeSignedDistanceField {
 public:
  using ComputeSignedDistanceField::ComputeSignedDistanceField;

  /// The data for measuring distances. Several threads can read it at the same time.
  struct ComputeSDFThreadData {
    NearestBar nearest;
    /// The voxels that get a distance.
    BoundingBox<Vec3<int>> domain{};
  };

  /// Adds a bar between two points, with its radius at each of them. The next run() uses all bars
  /// that were added, and removes them from the list.
  void addInputEdge(Vec3<float> const& p0, float radius0, Vec3<float> const& p1, float radius1) {
    m_inputEdges.push_back({p0, p1, radius0, radius1});
  }

  // Compute distances for single positions, with the same results as run(). The functions for
  // closest points return false when there is no bar.

  /// Finds the bars that can be nearest to the position.
  static void getClosestBars(std::vector<unsigned int>& bars, Vec3<float> const& position,
                             ComputeSDFThreadData const* data);
  static bool getClosestPointCones(float& distance, std::vector<unsigned int> const& bars,
                                   Vec3<float> const& position, ComputeSDFThreadData const* data);
  /// Does the same as getClosestPointCones(), but treats each bar as a cylinder with the radius of
  /// its first end.
  static bool getClosestPointCylinders(float& distance, std::vector<unsigned int> const& bars,
                                       Vec3<float> const& position,
                                       ComputeSDFThreadData const* data);

 protected:
  struct InputEdge {
    Vec3<float> p0, p1;
    float radius0, radius1;
  };

  void computeDistanceFields(BoundingBox<Vec3<int>> const& domain) override;
  /// Computes the distances of the voxels in a block and stores them in the field.
  static void computeDistanceFieldBlock(BlockThreadData* block, ComputeSDFThreadData const* data);

  std::vector<InputEdge> m_inputEdges;
};

}  // namespace pxg::geometry
