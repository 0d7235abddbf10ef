// Samples of surfaces and of the curves on them.

#pragma once

#include <limits>
#include <span>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_segment.h"

namespace pxg::geometry {

/// Drops every second parameter, but not the last, until there are few enough.
void thinOut(Array<double>& parameters, std::size_t most);

/// The parameters, in u and in v, of a grid over a part of the plane. The tolerance decides how
/// dense it is, unless that takes too many points: a loop may stray far from its surface.
void sampleRegion(Array<double> (&parameters)[2], Face::Surface const& surface,
                  BoundingBox<Vec2<double>> const& region, double tolerance,
                  std::size_t mostPoints);

/// The image of a domain curve on its surface: samples from its start to its end.
struct CurveSamples {
  Array<double> parameters;
  Array<Vec3<double>> points;
  double length = 0;
  double longestChord = 0;
};

/// Empty when the segment has no curve or no surface.
CurveSamples sampleSegment(Face::TrimLoopSegment const& segment, double tolerance);

/// No chord is farther from its curve: how far the samples lie from lines that leave them out.
double largestSagitta(std::span<Vec3<double> const> samples);

/// A place on the polyline of a curve's samples.
struct PlaceOnSamples {
  double parameter = 0;
  double sqrDist = std::numeric_limits<double>::max();
};

/// The place nearest to a point.
PlaceOnSamples findOnSamples(std::span<Vec3<double> const> points,
                             std::span<double const> parameters, Vec3<double> const& target);

/// How densely edges are sampled to be compared within a tolerance: finer than it, down to 1e-6.
/// The unit is the length of a millimetre.
double samplingTolerance(double tolerance, double unit);

}  // namespace pxg::geometry
