#include "shapekernel/tessellation/tessellator_config.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "shapekernel/brep/model_lengths.h"

namespace pxg::geometry {
namespace {

bool isZero(double x) { return std::abs(x) <= std::numeric_limits<double>::epsilon(); }

}  // namespace

double TessellatorConfig::orUnlimited(double length) { return isZero(length) ? UNLIMITED : length; }

double TessellatorConfig::orStraight(double angle) { return isZero(angle) ? 180 : angle; }

void TessellatorConfig::setMaxNormalAngle(double angle) {
  m_maxNormalAngle = orStraight(angle);
  // The cosine of a float, not of a double: stored settings and the bytes of meshes depend on its
  // exact value.
  m_maxNormalAngleCos = std::cos(static_cast<float>(m_maxNormalAngle * std::numbers::pi / 180));
}

bool TessellatorConfig::operator==(TessellatorConfig const& other) const {
  auto const isClose = [&](auto member) { return std::abs(other.*member - this->*member) <= 1e-6; };
  auto const isSame = [&](auto member) { return other.*member == this->*member; };
  using C = TessellatorConfig;
  return isClose(&C::m_maxDist) && isClose(&C::m_maxTangentDist) && isClose(&C::m_maxLength) &&
         isClose(&C::m_lengthTolerance) && isClose(&C::m_maxNormalAngle) &&
         isClose(&C::m_maxTangentNormalAngle) && isClose(&C::m_mergePointsEpsilon) &&
         isClose(&C::m_seamReductionFactor1) && isClose(&C::m_seamReductionFactor2) &&
         isClose(&C::m_maxFlatnessRatio) && isClose(&C::m_flatnessPeakRange) &&
         isClose(&C::m_pointEpsilon) && isClose(&C::m_minConsideredCurvature) &&
         isSame(&C::m_mergeBoundaries) && isSame(&C::m_adaptIndividualQuads) &&
         isSame(&C::m_adaptiveParams) && isSame(&C::m_orthogonalSamples) &&
         isSame(&C::m_arcLengthSamples) && isSame(&C::m_quality) &&
         isSame(&C::m_adaptiveResolution);
}

TessellatorConfig soundLimits(TessellatorConfig const& config) {
  auto const length = [](double x) { return x > 0 ? x : TessellatorConfig::UNLIMITED; };
  auto const angle = [](double x) { return x >= 0 && x <= 180 ? x : 180; };
  TessellatorConfig sound = config;
  sound.setMaxDist(length(config.maxDist()));
  sound.setMaxTangentDist(length(config.maxTangentDist()));
  sound.setMaxLength(length(config.maxLength()));
  sound.setMaxLengthOfArcLengthSamples(length(config.maxLengthOfArcLengthSamples()));
  sound.setMaxNormalAngle(angle(config.maxNormalAngle()));
  sound.setMaxTangentNormalAngle(angle(config.maxTangentNormalAngle()));
  // Without a distance limit, allows at most 90 degrees between normals. Otherwise a closed surface
  // such as a sphere could collapse to a line or a point.
  if (sound.maxDist() >= TessellatorConfig::UNLIMITED) {
    sound.setMaxNormalAngle(std::min(sound.maxNormalAngle(), 90.0));
  }
  sound.setPointEpsilon(std::min(config.pointEpsilon(), lengths::POINT_FRACTION * sound.maxDist()));
  double const merge = config.mergePointsEpsilon();
  double const usual = TessellatorConfig().mergePointsEpsilon();
  if (!(merge > 0 && std::isfinite(merge)) || merge == usual) {
    sound.setMergePointsEpsilon(usual * std::min(1.0, sound.maxDist() / lengths::FINE_MESH));
  }
  sound.setAdaptiveResolution(std::max(config.adaptiveResolution(), 1));
  return sound;
}

}  // namespace pxg::geometry
