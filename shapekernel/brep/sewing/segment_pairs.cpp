// If the ends of two segments meet, the middles of their chords are close too. In a crowd, places
// half way along the curves tell more of them apart: slices of a ball have chords in common.

#include "shapekernel/brep/sewing/segment_pairs.h"

#include <algorithm>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/surface_samples.h"

namespace pxg::geometry {

namespace {

/// A segment, and where it begins and ends.
struct Free {
  unsigned int number;
  Vec3<double> start, end;
};

}  // namespace

ClosePairs findSegmentPairs(BodySegments<Body> const& segments,
                            std::vector<unsigned int> const& among, double endTolerance,
                            double crowdWidth) {
  std::vector<Free> free;
  std::vector<Vec3<double>> places;
  for (unsigned int const i : among) {
    Face::TrimLoopSegment const& segment = *segments.all[i];
    if (isLinked(segment) || !isOnSurface(segment)) continue;
    Free f{i, {}, {}};
    segment.boundaryPoints(f.start, f.end);
    free.push_back(f);
    places.push_back(0.5 * (f.start + f.end));
  }

  ClosePairs found;
  auto const add = [&](ClosePairs const& close) {
    for (auto const [i, j] : close.pairs) {
      Free const &a = free[i], &b = free[j];
      if (!doEndsMeet(a.start, a.end, b.start, b.end, endTolerance)) continue;
      found.pairs.push_back({std::min(a.number, b.number), std::max(a.number, b.number)});
    }
    std::vector<Free> crowded;
    for (unsigned int const i : close.crowded) crowded.push_back(free[i]);
    free.swap(crowded);
  };
  std::vector<double> crowdWidths(free.size(), endTolerance);
  add(findClosePairs(places, endTolerance, crowdWidths));
  if (free.empty()) return found;

  double const unit = unitOf(*segments.all[free.front().number]->surface());
  places.clear();
  crowdWidths.clear();
  for (Free const& f : free) {
    CurveSamples const samples =
        sampleSegment(*segments.all[f.number], samplingTolerance(endTolerance, unit));
    places.push_back(halfWay(samples.points));
    // Edges that are as far apart as they are long don't lie on each other.
    crowdWidths.push_back(std::min(crowdWidth, 0.1 * samples.length));
  }
  // The curves may differ in length, too.
  add(findClosePairs(places, 2 * endTolerance, crowdWidths));
  for (Free const& f : free) found.crowded.push_back(f.number);
  std::ranges::sort(found.pairs);
  return found;
}

}  // namespace pxg::geometry
