// Finds the segments without neighbour that run along another one, however they are divided.

#pragma once

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/surface_samples.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

class PassingSegments {
 public:
  /// The tolerance says how densely they are sampled. The list may not change meanwhile.
  PassingSegments(BodySegments<Body> const& segments, double tolerance);

  /// Whether one of another face, still without neighbour and not the partner, comes within a
  /// distance of the middle of a segment.
  bool isPassed(unsigned int segment, unsigned int partner, double distance) const;

 private:
  BodySegments<Body> const& m_segments;
  double m_tolerance;
  std::vector<CurveSamples> m_samples;
  IndexedPrimitiveBVH<Vec3<double>> m_boxes;
};

}  // namespace pxg::geometry
