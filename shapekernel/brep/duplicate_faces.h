// Tests by which faces are compared: for duplicates within a body, and between two bodies.

#pragma once

#include <span>

#include "shapekernel/brep/body_face.h"

namespace pxg::geometry {

/// The squared distance from a point to the image of a loop: the first one below the tolerance,
/// else the smallest. The largest double when the loop has no segment. sampleTolerance says how
/// densely the search for the closest point begins.
double sqrDistToTrimLoop(Vec3<double> const& p, Face::Surface const* surface,
                         Face::TrimLoop const* loop, double tolerance, double sampleTolerance);

/// Whether a point lies on the surface. uv is where the search starts if useStart, and the closest
/// point afterwards.
bool pointOnSurface(Vec2<double>& uv, Face::Surface const* surface, Vec3<double> const& p,
                    double tolerance, bool useStart);

/// Whether all points lie on the image of a loop; any do on a loop without segments.
bool pointsOnTrimLoop(std::span<Vec3<double> const> points, Face::Surface const* surface,
                      Face::TrimLoop const* loop, double tolerance);

/// The image of a loop in space: its box and its length.
struct LoopOutline {
  BoundingBox<Vec3<double>> box;
  double length = 0;
};
LoopOutline measureOutline(Face::TrimLoop const& loop, double tolerance);
/// Corners closer than the tolerance, lengths that differ by no more than ten times as much.
bool isEqual(LoopOutline const& a, LoopOutline const& b, double tolerance);

}  // namespace pxg::geometry
