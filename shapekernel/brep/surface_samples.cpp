#include "shapekernel/brep/surface_samples.h"

#include <algorithm>

#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/segment_list.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

void thinOut(Array<double>& parameters, std::size_t most) {
  while (parameters.size() > std::max<std::size_t>(most, 2)) {
    std::size_t const numSteps = parameters.size() / 2;
    for (std::size_t i = 1; i < numSteps; ++i) parameters[i] = parameters[2 * i];
    parameters[numSteps] = parameters.back();
    parameters.resize(numSteps + 1);
  }
}

namespace {

/// Fills an array with parameters from start to end, along u (axis 0) or v (axis 1).
///
/// A surface can only tell inside its domain how dense samples have to be. So where the range
/// crosses the seam of a closed surface, the part beyond the seam is sampled at the opposite end of
/// the domain.
void sampleRange(Array<double>& parameters, Face::Surface const& surface, int axis, double start,
                 double end, double tolerance) {
  parameters.clear();
  auto const add = [&](double from, double to) {
    axis == 0 ? surface.parametrizationU(parameters, from, to, tolerance, false)
              : surface.parametrizationV(parameters, from, to, tolerance, false);
  };
  Vec2<double> const domain = axis == 0 ? surface.domainRangeU() : surface.domainRangeV();
  double const period = axis == 0 ? surface.periodU() : surface.periodV(),
               width = domain.y - domain.x;
  // Only counts the surface as closed if its period is as long as its domain. The period alone
  // doesn't tell, because surfaces from files may have any value there.
  bool const isClosed = std::abs(width - period) < 1e-9 * width;
  if (!isClosed || (domain.x <= start && end <= domain.y)) return add(start, end);

  double const offset = std::fmod(start - domain.x, period);
  double const first = domain.x + (offset < 0 ? offset + period : offset),
               last = first + std::min(end - start, period);
  add(first, std::min(last, domain.y));
  if (last - domain.y > surface.nurbsEpsilon()) add(domain.x, last - period);
}

}  // namespace

void sampleRegion(Array<double> (&parameters)[2], Face::Surface const& surface,
                  BoundingBox<Vec2<double>> const& region, double tolerance,
                  std::size_t mostPoints) {
  for (int const axis : {0, 1}) {
    sampleRange(parameters[axis], surface, axis, region.min[axis], region.max[axis], tolerance);
  }
  while (parameters[0].size() * parameters[1].size() > mostPoints) {
    Array<double>& longer = parameters[parameters[0].size() < parameters[1].size() ? 1 : 0];
    thinOut(longer, longer.size() - 1);
  }
}

CurveSamples sampleSegment(Face::TrimLoopSegment const& segment, double tolerance) {
  CurveSamples samples;
  if (isOnSurface(segment)) {
    samples.length = segment.surface()->arcLength(samples.parameters, samples.points,
                                                  samples.longestChord, segment, tolerance);
  }
  return samples;
}

double largestSagitta(std::span<Vec3<double> const> samples) {
  double largest = 0;
  for (std::size_t i = 2; i < samples.size(); ++i) {
    double along;
    largest =
        std::max(largest, sqrDistToSegment(samples[i - 1], samples[i - 2], samples[i], along));
  }
  return std::sqrt(largest);
}

PointOnSamples findOnSamples(std::span<Vec3<double> const> points,
                             std::span<double const> parameters, Vec3<double> const& query) {
  PointOnSamples nearest;
  for (std::size_t i = 1; i < points.size(); ++i) {
    double along;
    double const distance = sqrDistToSegment(query, points[i - 1], points[i], along);
    if (distance >= nearest.sqrDist) continue;
    along = std::clamp(along, 0.0, 1.0);
    nearest = {(1 - along) * parameters[i - 1] + along * parameters[i], distance};
  }
  return nearest;
}

double samplingTolerance(double tolerance, double unit) {
  return std::min(std::clamp(0.01 * tolerance, lengths::FINEST_SAMPLING * unit,
                             lengths::COARSEST_SAMPLING * unit),
                  std::max(0.1 * tolerance, 1e-6 * unit));
}

}  // namespace pxg::geometry
