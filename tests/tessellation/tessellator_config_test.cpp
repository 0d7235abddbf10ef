#include "shapekernel/tessellation/tessellator_config.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

using pxg::geometry::soundLimits;
using pxg::geometry::TessellatorConfig;

constexpr double UNLIMITED = 4294967295.0;
constexpr double NO_NUMBER = std::numeric_limits<double>::quiet_NaN();

TEST(TessellatorConfig, TakesZeroAsNoLimitAndKeepsAllOtherValues) {
  struct Limit {
    double (TessellatorConfig::*get)() const;
    void (TessellatorConfig::*set)(double);
    double none;
  };
  using C = TessellatorConfig;
  for (Limit const& limit :
       {Limit{&C::maxDist, &C::setMaxDist, UNLIMITED},
        {&C::maxTangentDist, &C::setMaxTangentDist, UNLIMITED},
        {&C::maxLength, &C::setMaxLength, UNLIMITED},
        {&C::maxLengthOfArcLengthSamples, &C::setMaxLengthOfArcLengthSamples, UNLIMITED},
        {&C::maxNormalAngle, &C::setMaxNormalAngle, 180},
        {&C::maxTangentNormalAngle, &C::setMaxTangentNormalAngle, 180}}) {
    for (double const value : {0.0, 1e-17, -1e-17}) {
      TessellatorConfig config;
      (config.*limit.set)(value);
      EXPECT_EQ((config.*limit.get)(), limit.none);
    }
    TessellatorConfig config;
    (config.*limit.set)(-2);
    EXPECT_EQ((config.*limit.get)(), -2);
  }
}

TEST(TessellatorConfig, UpdatesTheCosineAndTheSquareWithTheirValues) {
  TessellatorConfig config;
  EXPECT_EQ(config.maxNormalAngleCos(), -1);
  EXPECT_EQ(config.sqrPointEpsilon(), 1e-8);
  EXPECT_EQ(config.mergePointsEpsilon(), 1.9073486328125e-07);
  config.setMaxNormalAngle(60);
  EXPECT_EQ(config.maxNormalAngleCos(), 0.4999999701976776);
  config.setMaxNormalAngle(90);
  EXPECT_EQ(config.maxNormalAngleCos(), -4.371138828673793e-08);
  config.setMaxNormalAngle(0);
  EXPECT_EQ(config.maxNormalAngleCos(), -1);
  config.setPointEpsilon(0.001);
  EXPECT_EQ(TessellatorConfig(config).sqrPointEpsilon(), 1e-6);
}

TEST(TessellatorConfig, CopiesEverythingExceptRelaxSurfaceSamples) {
  TessellatorConfig relaxed, target;
  relaxed.setRelaxSurfaceSamples(true);
  relaxed.setMaxDist(7);
  EXPECT_FALSE(TessellatorConfig(relaxed).relaxSurfaceSamples());
  target = relaxed;
  EXPECT_FALSE(target.relaxSurfaceSamples());
  EXPECT_EQ(target.maxDist(), 7);
  relaxed = TessellatorConfig();
  EXPECT_TRUE(relaxed.relaxSurfaceSamples());
}

TEST(TessellatorConfig, IsEqualWhenFacesAreSampledAlike) {
  TessellatorConfig const standard;
  auto const equals = [&](auto set, auto value) {
    TessellatorConfig config;
    (config.*set)(value);
    EXPECT_EQ(config != standard, !(config == standard));
    return config == standard;
  };
  using C = TessellatorConfig;
  EXPECT_TRUE(equals(&C::setMaxDist, 0.1 + 5e-7));
  EXPECT_TRUE(equals(&C::setApplySeamReduction, false));
  EXPECT_TRUE(equals(&C::setMaxLengthOfArcLengthSamples, 5.0));
  EXPECT_FALSE(equals(&C::setMaxDist, 0.1 + 2e-6));
  EXPECT_FALSE(equals(&C::setMinConsideredCurvature, NO_NUMBER));
  EXPECT_FALSE(equals(&C::setAdaptiveParams, false));
  EXPECT_FALSE(equals(&C::setQuality, 3));
}

TEST(TessellatorConfig, InvalidLimitsAreReplacedForSampling) {
  for (double const value : {-1.0, NO_NUMBER}) {
    TessellatorConfig config;
    config.setMaxDist(value);
    config.setMaxLength(value);
    config.setMaxNormalAngle(value);
    config.setAdaptiveResolution(0);
    config.setMergePointsEpsilon(value);
    TessellatorConfig const sound = soundLimits(config);
    EXPECT_EQ(sound.maxDist(), UNLIMITED);
    EXPECT_EQ(sound.maxLength(), UNLIMITED);
    EXPECT_EQ(sound.maxNormalAngle(), 90);
    EXPECT_EQ(sound.mergePointsEpsilon(), TessellatorConfig().mergePointsEpsilon());
    EXPECT_EQ(sound.adaptiveResolution(), 1);
  }
  TessellatorConfig wide;
  wide.setMaxNormalAngle(NO_NUMBER);
  EXPECT_EQ(soundLimits(wide).maxNormalAngle(), 180);
  TessellatorConfig fine;
  fine.setMaxDist(0.01);
  fine.setMaxNormalAngle(15);
  fine.setAdaptiveResolution(4);
  EXPECT_TRUE(soundLimits(fine) == fine);
  fine.setMaxDist(1e-5);
  EXPECT_DOUBLE_EQ(soundLimits(fine).pointEpsilon(), 1e-7);
}

}  // namespace
