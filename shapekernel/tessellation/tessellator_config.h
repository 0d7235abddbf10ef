// The settings of a tessellation: how closely the meshes follow a body, and which steps run.

#pragma once

#include "shapekernel/curves/parametric_base.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// The settings for a whole body or for one of its faces. Lengths are in the unit of the body,
/// angles in degrees.
class SHAPEKERNEL_EXPORT TessellatorConfig {
 public:
  /// A distance or length of this value or more is no limit.
  static constexpr double UNLIMITED = 4294967295.0;

  // The limits. A distance or length of 0 is stored as UNLIMITED, an angle of 0 as 180.

  /// The largest distance between the mesh and the surface or trim curve.
  double maxDist() const { return m_maxDist; }
  void setMaxDist(double distance) { m_maxDist = orUnlimited(distance); }

  /// The largest length of a mesh edge.
  double maxLength() const { return m_maxLength; }
  void setMaxLength(double length) { m_maxLength = orUnlimited(length); }

  /// The largest angle between the surface normals at the two ends of an edge. At 180, normals are
  /// not looked at.
  double maxNormalAngle() const { return m_maxNormalAngle; }
  double maxNormalAngleCos() const { return m_maxNormalAngleCos; }
  void setMaxNormalAngle(double angle);

  // How surfaces and trim curves are sampled.

  /// Whether each quad between sample lines is split along its shorter diagonal. Otherwise all
  /// quads of a face are split in the same direction.
  bool adaptIndividualQuads() const { return m_adaptIndividualQuads; }
  void setAdaptIndividualQuads(bool adapt) { m_adaptIndividualQuads = adapt; }
  /// With 0, each face is sampled without regard to its neighbours, which leaves cracks between
  /// faces. All other values mean the same.
  int quality() const { return m_quality; }
  void setQuality(int quality) { m_quality = quality; }
  /// How densely fine samples are computed: their number on a length of maxDist grows with this
  /// value. Only a few of them are selected for the mesh. With a higher value, the selected samples
  /// lie more exactly where they are needed, but the sampling takes longer.
  int adaptiveResolution() const { return m_adaptiveResolution; }
  void setAdaptiveResolution(int resolution) { m_adaptiveResolution = resolution; }
  /// Samples are also placed where the curvature changes strongly; curvatures below this value are
  /// ignored there. At 0 or less, changes of the curvature don't matter.
  double minConsideredCurvature() const { return m_minConsideredCurvature; }
  void setMinConsideredCurvature(double curvature) { m_minConsideredCurvature = curvature; }
  /// The largest distance between neighbouring arc-length samples: the parameters at which lengths
  /// are measured. 0 means unlimited. On trim segments, the limit applies only where they bend.
  double maxLengthOfArcLengthSamples() const { return m_maxLengthOfArcLengthSamples; }
  void setMaxLengthOfArcLengthSamples(double length) {
    m_maxLengthOfArcLengthSamples = orUnlimited(length);
  }

  // The distances within which points count as one.

  /// Points of different faces or trim curves that are closer than this are merged.
  double mergePointsEpsilon() const { return m_mergePointsEpsilon; }
  void setMergePointsEpsilon(double epsilon) { m_mergePointsEpsilon = epsilon; }
  /// The tolerance for the position of trim curves: within this distance, their ends meet, and a
  /// curve lies on the border of the surface.
  double pointEpsilon() const { return m_pointEpsilon; }
  double sqrPointEpsilon() const { return m_sqrPointEpsilon; }
  void setPointEpsilon(double epsilon) {
    m_pointEpsilon = epsilon;
    m_sqrPointEpsilon = epsilon * epsilon;
  }

  // The seam reduction removes points along shared edges that the global mesh doesn't need. The
  // edges that it makes are no longer than seamReductionFactor1 times maxDist, and no longer than
  // seamReductionFactor2 times maxLength.

  bool applySeamReduction() const { return m_applySeamReduction; }
  void setApplySeamReduction(bool apply) { m_applySeamReduction = apply; }
  double seamReductionFactor1() const { return m_seamReductionFactor1; }
  void setSeamReductionFactor1(double factor) { m_seamReductionFactor1 = factor; }
  double seamReductionFactor2() const { return m_seamReductionFactor2; }
  void setSeamReductionFactor2(double factor) { m_seamReductionFactor2 = factor; }

  // No step of the tessellation reads the following settings. They exist for host applications that
  // set or store them. Set them for all faces or for none: operator== compares them, and a face
  // whose settings differ from those of its neighbours is sampled separately, which gives more
  // triangles.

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
  /// A switch that no step of the tessellation reads, and that operator== doesn't compare. In a
  /// copy of the configuration it is off. Assigning another configuration doesn't change it.
  bool relaxSurfaceSamples() const { return m_relaxSurfaceSamples.isOn; }
  void setRelaxSurfaceSamples(bool relax) { m_relaxSurfaceSamples.isOn = relax; }

  /// True when faces with these two configurations are sampled alike. Numbers may differ by 1e-6.
  /// Not compared are applySeamReduction, maxLengthOfArcLengthSamples and relaxSurfaceSamples.
  bool operator==(TessellatorConfig const& other) const;
  bool operator!=(TessellatorConfig const& other) const { return !(*this == other); }

 private:
  /// A switch that isn't copied: it is off in each new copy, and an assignment doesn't change it.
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

/// Returns a copy of a configuration in which every limit is usable. Hosts and files may set any
/// value, so the tessellation samples only with such copies:
///
///   - Lengths and distances that are not above 0 become unlimited, angles outside 0 to 180
///     become 180, and the resolution is at least 1.
///   - Without a distance limit, the normal angle is at most 90 degrees.
///   - The point tolerance is at most a hundredth of the distance limit.
///   - A merge distance that is unusable, or has its default value, becomes the default for
///     millimetres. If maxDist is below 0.01, the body is probably in a larger unit, such as
///     metres. The merge distance is then reduced in proportion to maxDist.
TessellatorConfig soundLimits(TessellatorConfig const& config);

}  // namespace pxg::geometry
