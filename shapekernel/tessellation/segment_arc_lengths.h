// What the arc-length samples of trim segments are chosen by, and from.

#pragma once

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/tessellation/tessellator_config.h"

namespace pxg::geometry {

using math::Vec2;
using math::Vec3;

/// A configuration with what the sampling of segments derives from it.
struct SHAPEKERNEL_EXPORT SegmentArcLengthSettings {
  double unit = 1;  // the length of a millimetre, to be set before the configuration
  TessellatorConfig config;
  double sqrMaxDist = 0;
  double maxLength = 0;
  int samplesPerLength = 0;  // dense ones, for each millimetre

  void setConfig(TessellatorConfig const& newConfig);
};

/// Points on the image of a segment, span by span: where two spans meet, there are two of them.
struct DenseSegmentSamples {
  Array<double> params;
  Array<Vec2<double>> uvs;
  Array<Vec3<double>> points;
  Array<double> chordLengths;  // from each point to the next
};

/// Whether the points between two others lie close to the line through these. False for one point.
SHAPEKERNEL_EXPORT bool testChordDistance(SegmentArcLengthSettings const& settings,
                                          DenseSegmentSamples const& dense, unsigned int first,
                                          unsigned int last);

}  // namespace pxg::geometry
