// Finds unlinked trim segments that run along a given segment, even if they begin and end at other
// positions.

#pragma once

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/surface_samples.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

class PassingSegments {
 public:
  /// Samples all unlinked segments with the tolerance. The list of segments must stay unchanged as
  /// long as this object exists.
  PassingSegments(BodySegments<Body> const& segments, double tolerance);

  /// Returns whether the middle of a segment has an unlinked segment of another face within the
  /// given distance. Ignores the segment `partner`.
  bool isPassed(unsigned int segment, unsigned int partner, double distance) const;

 private:
  BodySegments<Body> const& m_segments;
  double m_tolerance;
  std::vector<CurveSamples> m_samples;
  IndexedPrimitiveBVH<Vec3<double>> m_boxes;
};

}  // namespace pxg::geometry
