#pragma once

#include <compare>
#include <limits>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/reduction/reduce_data.h"

namespace pxg::geometry {

/// The cheapest way to remove a point, and what makes it so expensive.
class SHAPEKERNEL_EXPORT RemovalInfo {
 public:
  /// data decides how the costs combine; null stands for the distance alone.
  RemovalInfo(ReduceData const* data_, float const& distance, float const& distortion,
              float const& dihedral, float const& normalDeviation, float const& curvature)
      : data(data_),
        distanceCosts(distance),
        distortionCosts(distortion),
        dihedralCosts(dihedral),
        normalDeviationCosts(normalDeviation),
        curvatureCosts(curvature) {}

  /// The distance, raised by each of the other costs.
  float computeCosts() const {
    if (!data || !data->areWeightCostsAllowed()) return distanceCosts;
    return (1 + distortionCosts) * distanceCosts * (1 + dihedralCosts) *
           (1 + normalDeviationCosts) * (1 + curvatureCosts);
  }

  /// No way to remove the point is known any more. The mesh stays.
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

  // By the combined costs.
  bool operator==(RemovalInfo const& other) const { return computeCosts() == other.computeCosts(); }
  std::partial_ordering operator<=>(RemovalInfo const& other) const {
    return computeCosts() <=> other.computeCosts();
  }

  ReduceData const* data;
  float distanceCosts;  // a squared distance
  float distortionCosts;
  float dihedralCosts;
  float normalDeviationCosts;
  float curvatureCosts;
  unsigned int collapseEdge = NO_ID;  // NO_ID when the point can't go
  float collapseValue = 1;            // 1 keeps the end of the edge, 0 its start
  RawMesh* mesh = nullptr;
  unsigned int meshIndex = NO_ID;
};

}  // namespace pxg::geometry
