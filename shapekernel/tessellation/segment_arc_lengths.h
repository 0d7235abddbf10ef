// The settings and the dense samples from which the arc-length samples of trim segments are
// selected.

#pragma once

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/tessellation/tessellator_config.h"

namespace pxg::geometry {

using math::Vec2;
using math::Vec3;

/// A configuration, and the values that the sampling of trim segments derives from it.
struct SHAPEKERNEL_EXPORT SegmentArcLengthSettings {
  double unit = 1;  // length of a millimetre in the body; set it before setConfig
  TessellatorConfig config;
  double sqrMaxDist = 0;
  double maxLength = 0;
  int samplesPerLength = 0;  // number of dense samples for each millimetre

  void setConfig(TessellatorConfig const& newConfig);
};

/// Densely spaced points along a trim segment, from knot span to knot span. Where two spans meet,
/// the point occurs twice.
struct DenseSegmentSamples {
  Array<double> params;
  Array<Vec2<double>> uvs;
  Array<Vec3<double>> points;
  Array<double> chordLengths;  // distance from each point to the next
};

/// True when all dense samples between two given ones are within the distance limit of the straight
/// line through these two. False when both are the same sample.
SHAPEKERNEL_EXPORT bool testChordDistance(SegmentArcLengthSettings const& settings,
                                          DenseSegmentSamples const& dense, unsigned int first,
                                          unsigned int last);

}  // namespace pxg::geometry
