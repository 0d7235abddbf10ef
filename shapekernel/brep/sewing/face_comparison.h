// Tests by which faces are compared: for duplicates within a body, and between two bodies.

#pragma once

#include "shapekernel/brep/body_face.h"

namespace pxg::geometry {

/// Whether two faces consist of the same surface and the same curves, number by number.
bool areIdentical(Face const& a, Face const& b);

/// The squared distance from a point to the image of a loop: the first one below the tolerance,
/// else the smallest. The largest double when no segment has a curve. sampleTolerance says how
/// densely the search for the closest point begins.
SHAPEKERNEL_EXPORT double sqrDistToTrimLoop(Vec3<double> const& p, Face::Surface const* surface,
                                            Face::TrimLoop const* loop, double tolerance,
                                            double sampleTolerance);

/// Whether a point lies on the surface. uv is where the search starts if useStart, and the closest
/// point afterwards.
SHAPEKERNEL_EXPORT bool pointOnSurface(Vec2<double>& uv, Face::Surface const* surface,
                                       Vec3<double> const& p, double tolerance, bool useStart);

/// Whether a surface covers a region of another one, as far as the middle of the region tells.
bool coversRegion(Face::Surface const& surface, Face::Surface const& other,
                  BoundingBox<Vec2<double>> const& region, double tolerance);

/// Whether the boxes of two surfaces in space agree.
bool haveEqualBoxes(Face::Surface const& a, Face::Surface const& b, double tolerance);

/// The image of a loop in space: its box and its length.
struct LoopOutline {
  BoundingBox<Vec3<double>> box;
  double length = 0;
};
/// To compare loops within a tolerance, sample them with a tenth of it.
LoopOutline measureOutline(Face::TrimLoop const& loop, double sampleTolerance);
/// Corners closer than the tolerance, lengths that differ by no more than ten times as much.
bool isEqual(LoopOutline const& a, LoopOutline const& b, double tolerance);

/// Whether a loop runs along another one, by samples of the former. A loop without curves does.
bool runsAlong(Face::TrimLoop const& loop, Face::TrimLoop const& other, double tolerance);

}  // namespace pxg::geometry
