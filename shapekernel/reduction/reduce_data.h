// What a reduction may do to a mesh, and how it weighs one removal against another.

#pragma once

#include <cmath>
#include <numbers>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/progress_reporter.h"

namespace pxg::geometry {

/// Angles are in radians, weights are not negative. The reducer keeps a pointer to the object,
/// which must stay as it is until the reduction has been cleaned up.
class SHAPEKERNEL_EXPORT ReduceData {
 public:
  struct ProgressData {
    // Written by the reducer: first points, then removals.
    unsigned int current = 0;
    unsigned int total = 0;
    // For whoever owns the callback.
    ProgressReporter* reporter = nullptr;
    unsigned int lastTotal = 0;
  };
  /// False stops the reduction. The data is what was set with the callback.
  using ProgressCallback = bool (*)(ProgressData*);

  // Limits of what a removal may do. Distances and lengths are not limited unless they are set.

  /// From the points of the surface before the reduction to what remains of it. Between them the
  /// new surface can lie a third farther off: where a tolerance counts everywhere, set 0.7 of it.
  float getMaxDistance() const { return std::sqrt(m_maxSqrDistance); }
  float const& getMaxSqrDistance() const { return m_maxSqrDistance; }
  void setMaxDistance(float const& distance) { m_maxSqrDistance = distance * distance; }

  float getMaxBoundaryDistance() const { return std::sqrt(m_maxSqrBoundaryDistance); }
  float const& getMaxSqrBoundaryDistance() const { return m_maxSqrBoundaryDistance; }
  void setMaxBoundaryDistance(float const& distance) {
    m_maxSqrBoundaryDistance = distance * distance;
  }

  float getMaxFeatureDistance() const { return std::sqrt(m_maxSqrFeatureDistance); }
  float const& getMaxSqrFeatureDistance() const { return m_maxSqrFeatureDistance; }
  void setMaxFeatureDistance(float const& distance) {
    m_maxSqrFeatureDistance = distance * distance;
  }

  /// Of the edge that vanishes.
  float getMaxEdgeLength() const { return std::sqrt(m_maxSqrEdgeLength); }
  float const& getMaxSqrEdgeLength() const { return m_maxSqrEdgeLength; }
  void setMaxEdgeLength(float const& length) { m_maxSqrEdgeLength = length * length; }

  /// Of the new triangles: 1 for equilateral ones, more for flatter ones. Not limited by default.
  float const& getMaxRoundnessDistortion() const { return m_maxRoundnessDistortion; }
  void setMaxRoundnessDistortion(float const& distortion) { m_maxRoundnessDistortion = distortion; }

  /// Between the normals of triangles that come to lie side by side; a right angle by default.
  /// Sharper edges keep their points, and those beside them. After rounding, many right angles are
  /// sharper, too: with 1.7, parts with square edges lose far more triangles.
  float getMaxDihedralAngle() const { return m_maxDihedralAngle; }
  void setMaxDihedralAngle(float const& angle) { m_maxDihedralAngle = angle; }

  /// Kept for hosts; no reduction reads it.
  float const& getMaxDihedralAngleDiff() const { return m_maxDihedralAngleDiff; }
  void setMaxDihedralAngleDiff(float const& angle) { m_maxDihedralAngleDiff = angle; }

  /// Between the mesh's own normals at the points that come together; a right angle by default.
  float getMaxNormalDeviation() const { return std::acos(m_maxNormalDeviationCos); }
  float const& getMaxNormalDeviationCos() const { return m_maxNormalDeviationCos; }
  void setMaxNormalDeviation(float const& angle) { m_maxNormalDeviationCos = std::cos(angle); }

  /// By how much the normals at the ends of an edge may deviate more, or less, than before; a right
  /// angle by default.
  float getMaxNormalDeviationDiff() const { return std::acos(m_maxNormalDeviationDiffCos); }
  float const& getMaxNormalDeviationDiffCos() const { return m_maxNormalDeviationDiffCos; }
  void setMaxNormalDeviationDiff(float const& angle) {
    m_maxNormalDeviationDiffCos = std::cos(angle);
  }

  /// Between the mean curvatures at points that come to be neighbours. Not limited by default.
  float const& getMaxCurvatureDiff() const { return m_maxCurvatureDiff; }
  void setMaxCurvatureDiff(float const& difference) { m_maxCurvatureDiff = difference; }

  // What is a feature.

  /// Edges are features where the surface bends by more, in radians. By default that is a right
  /// angle, for which the edges of a cube are still smooth: set about 0.5 for parts with edges.
  /// With 0 none are looked for.
  float getFeatureAngle() const { return std::acos(m_featureAngleCos); }
  float const& getFeatureAngleCos() const { return m_featureAngleCos; }
  void setFeatureAngle(float const& angle) { m_featureAngleCos = std::cos(angle); }

  /// Where the mean curvature differs by less, 0.01 by default, features are none.
  float const& getFeatureCurvatureDiff() const { return m_featureCurvatureDiff; }
  void setFeatureCurvatureDiff(float const& difference) { m_featureCurvatureDiff = difference; }

  // The weights of what makes a removal expensive, 1 by default.

  float const& getDistanceWeight() const { return m_distanceWeight; }
  void setDistanceWeight(float const& weight) { m_distanceWeight = weight; }
  float const& getRoundnessWeight() const { return m_roundnessWeight; }
  void setRoundnessWeight(float const& weight) { m_roundnessWeight = weight; }
  float const& getDihedralWeight() const { return m_dihedralWeight; }
  void setDihedralWeight(float const& weight) { m_dihedralWeight = weight; }
  float const& getNormalDeviationWeight() const { return m_normalDeviationWeight; }
  void setNormalDeviationWeight(float const& weight) { m_normalDeviationWeight = weight; }
  float const& getCurvatureWeight() const { return m_curvatureWeight; }
  void setCurvatureWeight(float const& weight) { m_curvatureWeight = weight; }

  /// The reduction ends when fewer triangles are left, in percent of those at the start: 1 by
  /// default. With 0 the limits alone decide. To come to a number whatever the shape, let sharp
  /// edges go: set a dihedral angle of 3.2 and a feature angle of 0. Otherwise the rest of the mesh
  /// loses the triangles that they keep. Without a distance, open pieces can vanish as a whole.
  float percentage() const { return m_percentage; }
  void setPercentage(float percentage) {
    m_percentage = percentage > 100 ? 100 : percentage >= 0 ? percentage : 0;
  }

  // Which points may go, and along which edges. A point of a border or a feature may only go to
  // another one of the same, unless it may move to regular points.

  bool const& isBoundaryVertexRemovalAllowed() const { return m_boundaryVertexRemoval; }
  void allowBoundaryVertexRemoval(bool allowed) { m_boundaryVertexRemoval = allowed; }
  bool const& isFeatureVertexRemovalAllowed() const { return m_featureVertexRemoval; }
  void allowFeatureVertexRemoval(bool allowed) { m_featureVertexRemoval = allowed; }
  bool const& isRegularVertexRemovalAllowed() const { return m_regularVertexRemoval; }
  void allowRegularVertexRemoval(bool allowed) { m_regularVertexRemoval = allowed; }

  bool const& isBoundaryEdgeCollapseAllowed() const { return m_boundaryEdgeCollapse; }
  void allowBoundaryEdgeCollapse(bool allowed) { m_boundaryEdgeCollapse = allowed; }
  bool const& isFeatureEdgeCollapseAllowed() const { return m_featureEdgeCollapse; }
  void allowFeatureEdgeCollapse(bool allowed) { m_featureEdgeCollapse = allowed; }
  bool const& isRegularEdgeCollapseAllowed() const { return m_regularEdgeCollapse; }
  void allowRegularEdgeCollapse(bool allowed) { m_regularEdgeCollapse = allowed; }

  // One permission under two names.
  bool const& isFeatureVertexMoveToRegularAllowed() const { return m_vertexMoveToRegular; }
  void allowFeatureVertexMoveToRegular(bool allowed) { m_vertexMoveToRegular = allowed; }
  bool const& isBoundaryVertexMoveToRegularAllowed() const { return m_vertexMoveToRegular; }
  void allowBoundaryVertexMoveToRegular(bool allowed) { m_vertexMoveToRegular = allowed; }

  /// Whether a hole of three edges may shrink to nothing.
  bool const& isClosingHolesAllowed() const { return m_closingHoles; }
  void allowClosingHoles(bool allowed) { m_closingHoles = allowed; }

  /// Without it the distance alone decides what goes first, and the weights don't count.
  bool const& areWeightCostsAllowed() const { return m_weightCosts; }
  void allowWeightCosts(bool allowed) { m_weightCosts = allowed; }

  // Seams are edges at which a texture, colours, or the normals at a crease break off. They count
  // as features, though they aren't reported: their points only go along them, so that no triangle
  // reaches over parts of a texture that lie apart. With very many seams, many triangles remain:
  // delete attributes that don't matter before a reduction.

  /// A bit for each of the first 16 texture-coordinate sets whose seams can be kept as they are.
  unsigned int consideredUVSets() const { return m_consideredUVSets; }
  void setConsideredUVSets(unsigned int sets) { m_consideredUVSets = sets; }
  /// Whether points on the seams of those sets may go at all.
  bool const& isBoundaryUVsRemovalAllowed() const { return m_boundaryUVsRemoval; }
  void allowBoundaryUVsRemoval(bool allowed) { m_boundaryUVsRemoval = allowed; }

  ProgressCallback getProgressCallback() const { return m_progressCallback; }
  ProgressData* getProgessCallbackData() const { return m_progressCallbackData; }
  /// Asked after each point that is prepared and each removal, unless the data is null. When it
  /// answers false, the reduction stops.
  void setProgressCallback(ProgressCallback callback, ProgressData* data) {
    m_progressCallback = callback;
    m_progressCallbackData = data;
  }
  void setProgressCallbackData(ProgressData* data) { m_progressCallbackData = data; }
  /// What the callback answers; false without one.
  bool progress() const { return m_progressCallback && m_progressCallback(m_progressCallbackData); }

 private:
  /// The square root of the largest float: its square is finite.
  static constexpr float UNLIMITED = 0x1.fffffep63f;
  static constexpr float RIGHT_ANGLE = std::numbers::pi_v<float> / 2;
  static constexpr float COS_RIGHT_ANGLE = -4.37113883e-8f;

  float m_maxSqrDistance = UNLIMITED * UNLIMITED;
  float m_maxSqrBoundaryDistance = UNLIMITED * UNLIMITED;
  float m_maxSqrFeatureDistance = UNLIMITED * UNLIMITED;
  float m_maxSqrEdgeLength = UNLIMITED * UNLIMITED;
  float m_maxRoundnessDistortion = UNLIMITED;
  float m_maxDihedralAngle = RIGHT_ANGLE;
  float m_maxDihedralAngleDiff = RIGHT_ANGLE;
  float m_maxNormalDeviationCos = COS_RIGHT_ANGLE;
  float m_maxNormalDeviationDiffCos = COS_RIGHT_ANGLE;
  float m_maxCurvatureDiff = std::numeric_limits<float>::max();
  float m_featureAngleCos = COS_RIGHT_ANGLE;
  float m_featureCurvatureDiff = 0.01f;
  float m_distanceWeight = 1;
  float m_roundnessWeight = 1;
  float m_dihedralWeight = 1;
  float m_normalDeviationWeight = 1;
  float m_curvatureWeight = 1;
  float m_percentage = 1;
  bool m_boundaryVertexRemoval = true;
  bool m_featureVertexRemoval = true;
  bool m_regularVertexRemoval = true;
  bool m_boundaryEdgeCollapse = true;
  bool m_featureEdgeCollapse = true;
  bool m_regularEdgeCollapse = true;
  bool m_vertexMoveToRegular = false;
  bool m_closingHoles = false;
  bool m_weightCosts = true;
  bool m_boundaryUVsRemoval = true;
  unsigned int m_consideredUVSets = 0;
  ProgressCallback m_progressCallback = nullptr;
  ProgressData* m_progressCallbackData = nullptr;
};

}  // namespace pxg::geometry
