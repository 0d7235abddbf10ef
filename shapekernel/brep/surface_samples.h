// Samples of surfaces and of curves on surfaces.

#pragma once

#include <limits>
#include <span>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_segment.h"

namespace pxg::geometry {

/// Drops every second parameter, except the last one, until no more than `most` are left. The first
/// and the last parameter always stay.
void thinOut(Array<double>& parameters, std::size_t most);

/// Fills two arrays with the u and v parameters of a grid over a region of the parameter plane. The
/// grid is dense enough for the tolerance, but has no more than mostPoints points. The limit
/// matters for regions that reach far beyond the surface.
void sampleRegion(Array<double> (&parameters)[2], Face::Surface const& surface,
                  BoundingBox<Vec2<double>> const& region, double tolerance,
                  std::size_t mostPoints);

/// Samples of a domain curve's image on the surface, from the start of the curve to its end.
struct CurveSamples {
  Array<double> parameters;
  Array<Vec3<double>> points;
  double length = 0;
  double longestChord = 0;
};

/// Samples a trim segment on its surface. The result is empty when the segment has no curve or no
/// surface.
CurveSamples sampleSegment(Face::TrimLoopSegment const& segment, double tolerance);

/// Estimates the largest distance between a curve and the chords of its samples. The result is the
/// largest distance of a sample from the line between the two samples next to it. This is usually
/// more than the true distance, because that line skips a sample. Returns 0 for fewer than three
/// samples.
double largestSagitta(std::span<Vec3<double> const> samples);

/// The point on a polyline of samples that is closest to a query point.
struct PointOnSamples {
  double parameter = 0;
  double sqrDist = std::numeric_limits<double>::max();
};

/// Finds the point on a polyline of curve samples that is closest to a query point. The curve
/// parameter is interpolated between the samples.
PointOnSamples findOnSamples(std::span<Vec3<double> const> points,
                             std::span<double const> parameters, Vec3<double> const& query);

/// Returns how densely edges have to be sampled so that they can be compared within a tolerance.
/// The result is finer than the tolerance, but at least 1e-6 mm. `unit` is the length of a
/// millimetre.
double samplingTolerance(double tolerance, double unit);

}  // namespace pxg::geometry
