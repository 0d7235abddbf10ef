#pragma once

#include <compare>
#include <limits>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/reduction/reduce_data.h"

namespace pxg::geometry {

/// The cheapest known way to remove a point, and what it costs.
class SHAPEKERNEL_EXPORT RemovalInfo {
 public:
  /// The data decides how the costs are combined: when it is null or doesn't allow weights, only
  /// the distance counts.
  RemovalInfo(ReduceData const* data_, float const& distance, float const& distortion,
              float const& dihedral, float const& normalDeviation, float const& curvature)
      : data(data_),
        distanceCosts(distance),
        distortionCosts(distortion),
        dihedralCosts(dihedral),
        normalDeviationCosts(normalDeviation),
        curvatureCosts(curvature) {}

  /// Returns the combined costs: the distance costs, multiplied by a factor for each of the other
  /// costs.
  float computeCosts() const {
    if (!data || !data->areWeightCostsAllowed()) return distanceCosts;
    return (1 + distortionCosts) * distanceCosts * (1 + dihedralCosts) *
           (1 + normalDeviationCosts) * (1 + curvatureCosts);
  }

  /// Forgets the collapse and sets the costs to their largest value, as for a point that can't be
  /// removed. The mesh and its index are kept.
  void reset(ReduceData const* newData) {
    data = newData;
    distanceCosts = std::numeric_limits<float>::max();
    distortionCosts = dihedralCosts = normalDeviationCosts = curvatureCosts = 1;
    setCollapseInfo(NO_ID, 1);
  }
  void reset() { reset(data); }

  void setCollapseInfo(unsigned int const& edge, float const& value) {
    collapseEdge = edge;
    collapseValue = value;
  }
  void getCollapseInfo(unsigned int& edge, float& value) const {
    edge = collapseEdge;
    value = collapseValue;
  }

  float const& getDistanceCosts() const { return distanceCosts; }
  float const& getDistortionCosts() const { return distortionCosts; }
  float const& getDihedralCosts() const { return dihedralCosts; }
  float const& getNormalDeviationCosts() const { return normalDeviationCosts; }
  float const& getCurvatureCosts() const { return curvatureCosts; }
  void setDistanceCosts(float const& costs) { distanceCosts = costs; }
  void setDistortionCosts(float const& costs) { distortionCosts = costs; }
  void setDihedralCosts(float const& costs) { dihedralCosts = costs; }
  void setNormalDeviationCosts(float const& costs) { normalDeviationCosts = costs; }
  void setCurvatureCosts(float const& costs) { curvatureCosts = costs; }

  // Compare the combined costs.
  bool operator==(RemovalInfo const& other) const { return computeCosts() == other.computeCosts(); }
  std::partial_ordering operator<=>(RemovalInfo const& other) const {
    return computeCosts() <=> other.computeCosts();
  }

  ReduceData const* data;
  // squared distance between the old and the new surface; multiplied by the distance weight of
  // ReduceData when weights are allowed
  float distanceCosts;
  float distortionCosts;
  float dihedralCosts;
  float normalDeviationCosts;
  float curvatureCosts;
  unsigned int collapseEdge = NO_ID;  // edge that collapses; NO_ID when the point can't be removed
  // 1 when the end point of the edge remains, 0 when its start point remains
  float collapseValue = 1;
  RawMesh* mesh = nullptr;
  unsigned int meshIndex = NO_ID;
};

}  // namespace pxg::geometry
