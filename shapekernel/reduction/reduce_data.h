// The settings of a reduction: the limits for each removal, and the weights that decide which
// removal comes first.

#pragma once

#include <cmath>
#include <numbers>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/progress_reporter.h"

namespace pxg::geometry {

/// Holds the settings of a reduction. Angles are in radians; weights must not be negative. The
/// Reducer keeps a pointer to this object. So the object must not change until
/// Reducer::cleanUpReduction() has been called.
class SHAPEKERNEL_EXPORT ReduceData {
 public:
  struct ProgressData {
    // Written by the reducer. `current` is the number of points evaluated so far, and later the
    // number of points removed so far. `total` is the expected number of removals. It is set when
    // all points have been evaluated.
    unsigned int current = 0;
    unsigned int total = 0;
    // Not used by the reducer; free for the owner of the callback.
    ProgressReporter* reporter = nullptr;
    unsigned int lastTotal = 0;
  };
  /// Called with the data that was set together with the callback. Returns false to stop the
  /// reduction.
  using ProgressCallback = bool (*)(ProgressData*);

  // Limits for each removal. Distances and lengths are unlimited by default.

  /// The largest distance from the points of the original surface to the reduced surface. Between
  /// its points, the original surface can be up to a third farther away. To keep a tolerance
  /// everywhere, set 0.7 times the tolerance.
  ///
  /// With a distance of 0, no points are removed, not even those inside a plane. To remove only
  /// these, set about a millionth of the size of the mesh.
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

  /// The largest length of an edge that a removal may collapse.
  float getMaxEdgeLength() const { return std::sqrt(m_maxSqrEdgeLength); }
  float const& getMaxSqrEdgeLength() const { return m_maxSqrEdgeLength; }
  void setMaxEdgeLength(float const& length) { m_maxSqrEdgeLength = length * length; }

  /// The largest distortion of a new triangle: 1 for an equilateral triangle, more for a flatter
  /// one. Unlimited by default.
  float const& getMaxRoundnessDistortion() const { return m_maxRoundnessDistortion; }
  void setMaxRoundnessDistortion(float const& distortion) { m_maxRoundnessDistortion = distortion; }

  /// The largest angle between the normals of triangles that become neighbours; a right angle by
  /// default. Points at sharper edges, and the points beside them, are kept. Because of rounding,
  /// many right angles are slightly sharper than the default: with 1.7 instead, shapes with square
  /// edges lose far more triangles.
  float getMaxDihedralAngle() const { return m_maxDihedralAngle; }
  void setMaxDihedralAngle(float const& angle) { m_maxDihedralAngle = angle; }

  /// Has no effect: the reducer doesn't read this value. It is there so that existing hosts
  /// compile.
  float const& getMaxDihedralAngleDiff() const { return m_maxDihedralAngleDiff; }
  void setMaxDihedralAngleDiff(float const& angle) { m_maxDihedralAngleDiff = angle; }

  /// The largest angle between the normals that the mesh stores for the removed point and for the
  /// neighbour into which it moves; a right angle by default. The same limit holds for the normals
  /// of points that become neighbours.
  float getMaxNormalDeviation() const { return std::acos(m_maxNormalDeviationCos); }
  float const& getMaxNormalDeviationCos() const { return m_maxNormalDeviationCos; }
  void setMaxNormalDeviation(float const& angle) { m_maxNormalDeviationCos = std::cos(angle); }

  /// The largest change of the angle between the normals at the two ends of an edge, when one of
  /// its ends moves; a right angle by default.
  float getMaxNormalDeviationDiff() const { return std::acos(m_maxNormalDeviationDiffCos); }
  float const& getMaxNormalDeviationDiffCos() const { return m_maxNormalDeviationDiffCos; }
  void setMaxNormalDeviationDiff(float const& angle) {
    m_maxNormalDeviationDiffCos = std::cos(angle);
  }

  /// The largest difference between the mean curvatures of points that become neighbours. Unlimited
  /// by default. Has no effect when the feature angle is 0, unless the Reducer is given curvatures:
  /// it only computes them itself to look for features.
  float const& getMaxCurvatureDiff() const { return m_maxCurvatureDiff; }
  void setMaxCurvatureDiff(float const& difference) { m_maxCurvatureDiff = difference; }

  // Settings that decide which edges are features.

  /// An edge is a feature when the normals on its two sides differ by more than this angle, in
  /// radians. The default is a right angle, for which the edges of a cube aren't features yet: set
  /// about 0.5 for shapes with edges. With 0, no features are looked for.
  float getFeatureAngle() const { return std::acos(m_featureAngleCos); }
  float const& getFeatureAngleCos() const { return m_featureAngleCos; }
  void setFeatureAngle(float const& angle) { m_featureAngleCos = std::cos(angle); }

  /// An edge that bends sharply isn't a feature when the mean curvatures of the points around it
  /// differ by less than this value. The shape is then taken for a smooth one with a coarse mesh.
  /// The default is 0.01.
  float const& getFeatureCurvatureDiff() const { return m_featureCurvatureDiff; }
  void setFeatureCurvatureDiff(float const& difference) { m_featureCurvatureDiff = difference; }

  // The weights of the different costs of a removal, 1 by default. RemovalInfo::computeCosts()
  // combines these costs.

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

  /// The reduction ends when fewer triangles are left than this percentage of the original number;
  /// 1 by default. With 0, the reduction only ends when no removal is within the other limits.
  ///
  /// To reach a given number of triangles on any shape, allow sharp edges to be removed: set a
  /// dihedral angle of 3.2 and a feature angle of 0. Otherwise the triangles at sharp edges are
  /// kept, and the rest of the mesh loses more triangles instead. Without a limit for the distance,
  /// components with a border can vanish completely.
  float percentage() const { return m_percentage; }
  void setPercentage(float percentage) {
    m_percentage = percentage > 100 ? 100 : percentage >= 0 ? percentage : 0;
  }

  // Permissions: which points may be removed, and which edges may collapse.
  //
  // A point on a border only moves along the border. A point on a feature only moves along the
  // feature, unless allowFeatureVertexMoveToRegular() lets it move to points without a feature,
  // too.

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

  // These two pairs of functions read and write the same permission.
  bool const& isFeatureVertexMoveToRegularAllowed() const { return m_vertexMoveToRegular; }
  void allowFeatureVertexMoveToRegular(bool allowed) { m_vertexMoveToRegular = allowed; }
  bool const& isBoundaryVertexMoveToRegularAllowed() const { return m_vertexMoveToRegular; }
  void allowBoundaryVertexMoveToRegular(bool allowed) { m_vertexMoveToRegular = allowed; }

  /// True when a hole with three edges may be closed by a collapse.
  bool const& isClosingHolesAllowed() const { return m_closingHoles; }
  void allowClosingHoles(bool allowed) { m_closingHoles = allowed; }

  /// When false, the squared distance alone decides which removal comes first, and the weights are
  /// ignored.
  bool const& areWeightCostsAllowed() const { return m_weightCosts; }
  void allowWeightCosts(bool allowed) { m_weightCosts = allowed; }

  // Texture seams are edges at which texture coordinates or colours jump, or normals at a crease.
  // The reduction treats texture seams as features: points on a texture seam only move along it, so
  // that no triangle spans separate regions of a texture. The feature edges that prepareReduction()
  // returns don't include texture seams.
  //
  // With very many texture seams, many triangles remain. So delete attributes that you don't need
  // before a reduction.

  /// Selects sets of texture coordinates: bit i stands for set i, from 0 to 15. Points on the
  /// texture seams of the selected sets are kept when isBoundaryUVsRemovalAllowed() is false.
  /// Otherwise the selection has no effect.
  unsigned int consideredUVSets() const { return m_consideredUVSets; }
  void setConsideredUVSets(unsigned int sets) { m_consideredUVSets = sets; }
  /// When false, points on texture seams aren't removed. This only applies to the sets of texture
  /// coordinates that setConsideredUVSets() has selected.
  bool const& isBoundaryUVsRemovalAllowed() const { return m_boundaryUVsRemoval; }
  void allowBoundaryUVsRemoval(bool allowed) { m_boundaryUVsRemoval = allowed; }

  ProgressCallback getProgressCallback() const { return m_progressCallback; }
  ProgressData* getProgessCallbackData() const { return m_progressCallbackData; }
  /// Sets the function that is called after each evaluated point and after each removal. It isn't
  /// called when data is null. The reduction stops when it returns false.
  void setProgressCallback(ProgressCallback callback, ProgressData* data) {
    m_progressCallback = callback;
    m_progressCallbackData = data;
  }
  void setProgressCallbackData(ProgressData* data) { m_progressCallbackData = data; }
  /// Calls the progress callback. Returns false when the callback stops the reduction, and also
  /// when no callback is set.
  bool progress() const { return m_progressCallback && m_progressCallback(m_progressCallbackData); }

 private:
  /// UNLIMITED is the largest length whose square is still a finite float. COS_RIGHT_ANGLE isn't
  /// exactly 0, because RIGHT_ANGLE is rounded to a float.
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
