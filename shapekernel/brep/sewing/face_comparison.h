// Tests that compare faces, to find duplicates within a body and to compare two bodies.

#pragma once

#include "shapekernel/brep/body_face.h"

namespace pxg::geometry {

/// Returns whether two faces have exactly the same numbers in the definition of their surfaces and
/// curves.
bool areIdentical(Face const& a, Face const& b);

/// Returns the squared distance in space from a point to a loop. The search stops at the first
/// segment that is within the tolerance, even if a later segment is closer. Returns the largest
/// double when no segment has a curve.
///
/// Each search for a closest point starts from samples of the segment. sampleTolerance is the
/// tolerance of these samples.
SHAPEKERNEL_EXPORT double sqrDistToTrimLoop(Vec3<double> const& p, Face::Surface const* surface,
                                            Face::TrimLoop const* loop, double tolerance,
                                            double sampleTolerance);

/// Returns whether a point lies on a surface, within the tolerance. `uv` receives the parameters of
/// the closest point. With useStart, the search begins at the value that uv has before the call.
SHAPEKERNEL_EXPORT bool pointOnSurface(Vec2<double>& uv, Face::Surface const* surface,
                                       Vec3<double> const& p, double tolerance, bool useStart);

/// Returns whether a surface covers a region of another surface's domain. Only the middle half of
/// the region is tested.
bool coversRegion(Face::Surface const& surface, Face::Surface const& other,
                  BoundingBox<Vec2<double>> const& region, double tolerance);

/// Returns whether the boxes of two surfaces in space are equal within the tolerance.
bool haveEqualBoxes(Face::Surface const& a, Face::Surface const& b, double tolerance);

/// The box and the length of a loop in space.
struct LoopOutline {
  BoundingBox<Vec3<double>> box;
  double length = 0;
};
/// Samples a loop to measure its outline. To compare outlines within a tolerance, use a tenth of
/// that tolerance as sampleTolerance.
LoopOutline measureOutline(Face::TrimLoop const& loop, double sampleTolerance);
/// Returns whether the corners of the boxes differ by no more than the tolerance, and the lengths
/// by no more than ten times the tolerance.
bool isEqual(LoopOutline const& a, LoopOutline const& b, double tolerance);

/// Returns whether all samples of a loop lie on another loop, within the tolerance. Also returns
/// true when one of the two loops has no curves.
bool runsAlong(Face::TrimLoop const& loop, Face::TrimLoop const& other, double tolerance);

}  // namespace pxg::geometry
