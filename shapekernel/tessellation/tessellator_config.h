// How fine the meshes of a body become: limits and switches of its tessellation.

#pragma once

#include "shapekernel/curves/parametric_base.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// A plain value: lengths in the unit of the body, angles in degrees. One serves the whole body, or
/// one each face.
class SHAPEKERNEL_EXPORT TessellatorConfig {
 public:
  /// From here on a distance or length is no limit.
  static constexpr double UNLIMITED = 4294967295.0;

  // Limits. Where a distance or length is 0, it becomes unlimited; where an angle is 0, 180.

  /// Between the mesh and the surface or trim curve.
  double maxDist() const { return m_maxDist; }
  void setMaxDist(double distance) { m_maxDist = orUnlimited(distance); }

  /// Of an edge.
  double maxLength() const { return m_maxLength; }
  void setMaxLength(double length) { m_maxLength = orUnlimited(length); }

  /// Between the surface normals along an edge; at 180 normals don't count.
  double maxNormalAngle() const { return m_maxNormalAngle; }
  double maxNormalAngleCos() const { return m_maxNormalAngleCos; }
  void setMaxNormalAngle(double angle);

  // How surfaces and trim curves are sampled.

  bool adaptIndividualQuads() const { return m_adaptIndividualQuads; }
  void setAdaptIndividualQuads(bool adapt) { m_adaptIndividualQuads = adapt; }
  /// With 0, faces don't regard their neighbours, which leaves cracks between them.
  int quality() const { return m_quality; }
  void setQuality(int quality) { m_quality = quality; }
  int adaptiveResolution() const { return m_adaptiveResolution; }
  void setAdaptiveResolution(int resolution) { m_adaptiveResolution = resolution; }
  double minConsideredCurvature() const { return m_minConsideredCurvature; }
  void setMinConsideredCurvature(double curvature) { m_minConsideredCurvature = curvature; }
  /// Between arc-length samples; 0 means unlimited.
  double maxLengthOfArcLengthSamples() const { return m_maxLengthOfArcLengthSamples; }
  void setMaxLengthOfArcLengthSamples(double length) {
    m_maxLengthOfArcLengthSamples = orUnlimited(length);
  }

  // When points are one.

  /// Points of different faces or trim curves that are nearer become one.
  double mergePointsEpsilon() const { return m_mergePointsEpsilon; }
  void setMergePointsEpsilon(double epsilon) { m_mergePointsEpsilon = epsilon; }
  /// The point tolerance on trim curves.
  double pointEpsilon() const { return m_pointEpsilon; }
  double sqrPointEpsilon() const { return m_sqrPointEpsilon; }
  void setPointEpsilon(double epsilon) {
    m_pointEpsilon = epsilon;
    m_sqrPointEpsilon = epsilon * epsilon;
  }

  // Whether points along the seams of faces are thinned in the global mesh. Its edges there grow no
  // longer than factor 1 times maxDist and factor 2 times maxLength.

  bool applySeamReduction() const { return m_applySeamReduction; }
  void setApplySeamReduction(bool apply) { m_applySeamReduction = apply; }
  double seamReductionFactor1() const { return m_seamReductionFactor1; }
  void setSeamReductionFactor1(double factor) { m_seamReductionFactor1 = factor; }
  double seamReductionFactor2() const { return m_seamReductionFactor2; }
  void setSeamReductionFactor2(double factor) { m_seamReductionFactor2 = factor; }

  // Kept for hosts; no step reads these. Set them for all faces or none: they count in comparisons,
  // and a face whose settings differ from its neighbours' is sampled apart, with more triangles.

  double maxTangentDist() const { return m_maxTangentDist; }
  void setMaxTangentDist(double distance) { m_maxTangentDist = orUnlimited(distance); }
  double lengthTolerance() const { return m_lengthTolerance; }
  void setLengthTolerance(double tolerance) { m_lengthTolerance = tolerance; }
  double maxTangentNormalAngle() const { return m_maxTangentNormalAngle; }
  void setMaxTangentNormalAngle(double angle) { m_maxTangentNormalAngle = orStraight(angle); }
  bool mergeBoundaries() const { return m_mergeBoundaries; }
  void setMergeBoundaries(bool merge) { m_mergeBoundaries = merge; }
  bool adaptiveParams() const { return m_adaptiveParams; }
  void setAdaptiveParams(bool adaptive) { m_adaptiveParams = adaptive; }
  int orthogonalSamples() const { return m_orthogonalSamples; }
  void setOrthogonalSamples(int samples) { m_orthogonalSamples = samples; }
  int arcLengthSamples() const { return m_arcLengthSamples; }
  void setArcLengthSamples(int samples) { m_arcLengthSamples = samples; }
  double maxFlatnessRatio() const { return m_maxFlatnessRatio; }
  void setMaxFlatnessRatio(double ratio) { m_maxFlatnessRatio = ratio; }
  double flatnessPeakRange() const { return m_flatnessPeakRange; }
  void setFlatnessPeakRange(double range) { m_flatnessPeakRange = range; }
  /// This one doesn't count, and copies don't take it over.
  bool relaxSurfaceSamples() const { return m_relaxSurfaceSamples.isOn; }
  void setRelaxSurfaceSamples(bool relax) { m_relaxSurfaceSamples.isOn = relax; }

  /// Whether both sample faces alike, numbers compared to 1e-6. The seam reduction, its switch and
  /// not its factors, the length of arc-length samples and relaxSurfaceSamples don't count.
  bool operator==(TessellatorConfig const& other) const;
  bool operator!=(TessellatorConfig const& other) const { return !(*this == other); }

 private:
  /// A switch that stays with its object.
  struct OwnSwitch {
    bool isOn = false;

    OwnSwitch() = default;
    OwnSwitch(OwnSwitch const&) noexcept {}
    OwnSwitch& operator=(OwnSwitch const&) noexcept { return *this; }
  };

  static double orUnlimited(double length);
  static double orStraight(double angle);

  double m_maxDist = 0.1;
  double m_maxTangentDist = 0.1;
  double m_maxLength = UNLIMITED;
  double m_lengthTolerance = 1;
  double m_maxNormalAngle = 180;
  double m_maxNormalAngleCos = -1;
  double m_maxTangentNormalAngle = 180;
  bool m_mergeBoundaries = true;
  OwnSwitch m_relaxSurfaceSamples;
  bool m_adaptIndividualQuads = true;
  bool m_adaptiveParams = true;
  int m_orthogonalSamples = 5;
  int m_arcLengthSamples = 256;
  int m_quality = 2;
  double m_mergePointsEpsilon = 0.1 * ParametricBase::m_floatEpsilon;
  int m_adaptiveResolution = 1;
  bool m_applySeamReduction = true;
  double m_seamReductionFactor1 = 100;
  double m_seamReductionFactor2 = 0.25;
  double m_maxFlatnessRatio = 0.05;
  double m_flatnessPeakRange = 100;
  double m_pointEpsilon = 1e-4;
  double m_sqrPointEpsilon = 1e-4 * 1e-4;
  double m_maxLengthOfArcLengthSamples = 1;
  double m_minConsideredCurvature = -1;
};

/// For the library's own sampling, which takes its limits from here alone: settings come from hosts
/// and files as they like. Lengths and distances that are not above 0 are unlimited, angles outside
/// 0 to 180 are 180, the resolution is at least 1. Where the distance is unlimited, normals turn by
/// a right angle at most. Points that coincide merge whatever the setting: its default is made for
/// millimetres, and smaller where a small distance tells of a larger unit. The point tolerance is
/// at most a hundredth of the distance.
TessellatorConfig soundLimits(TessellatorConfig const& config);

}  // namespace pxg::geometry
