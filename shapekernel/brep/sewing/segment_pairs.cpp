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

ClosePairs findSegmentPairs(SegmentList const& segments, std::vector<unsigned int> const& among,
                            double endTolerance) {
  std::vector<Free> free;
  std::vector<Vec3<double>> places;
  for (unsigned int const i : among) {
    Face::TrimLoopSegment const& segment = *segments[i];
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
  add(findClosePairs(places, endTolerance, endTolerance));
  if (free.empty()) return found;

  double const unit = unitOf(*segments[free.front().number]->surface());
  places.clear();
  for (Free const& f : free) {
    double const accuracy = samplingTolerance(endTolerance, unit);
    places.push_back(halfWay(sampleSegment(*segments[f.number], accuracy).points));
  }
  // The curves may differ in length, too.
  add(findClosePairs(places, 2 * endTolerance, lengths::COINCIDENT_EDGES * unit));
  for (Free const& f : free) found.crowded.push_back(f.number);
  std::ranges::sort(found.pairs);
  return found;
}

}  // namespace pxg::geometry
