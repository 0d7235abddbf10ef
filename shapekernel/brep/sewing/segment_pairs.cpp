// Finds pairs of segments that have the same ends, so that they may be the same edge.
//
// If two segments have the same ends, the points half way between their ends also coincide. So a
// search for such middle points that are close to each other finds all pairs. Where very many
// middle points are close together, the points half way along the curves are compared instead.
// These also differ for different curves with the same ends, such as the meridians of a ball.

#include "shapekernel/brep/sewing/segment_pairs.h"

#include <algorithm>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/surface_samples.h"

namespace pxg::geometry {

namespace {

/// An unlinked segment with its two ends.
struct FreeSegment {
  unsigned int number;
  Vec3<double> start, end;
};

}  // namespace

ClosePairs findSegmentPairs(BodySegments<Body> const& segments,
                            std::vector<unsigned int> const& among, double endTolerance,
                            double crowdWidth) {
  std::vector<FreeSegment> free;
  std::vector<Vec3<double>> middles;
  for (unsigned int const i : among) {
    Face::TrimLoopSegment const& segment = *segments.all[i];
    if (isLinked(segment) || !isOnSurface(segment)) continue;
    FreeSegment f{i, {}, {}};
    segment.boundaryPoints(f.start, f.end);
    free.push_back(f);
    middles.push_back(0.5 * (f.start + f.end));
  }

  ClosePairs found;
  auto const add = [&](ClosePairs const& close) {
    for (auto const [i, j] : close.pairs) {
      FreeSegment const &a = free[i], &b = free[j];
      if (!doEndsMeet(a.start, a.end, b.start, b.end, endTolerance)) continue;
      found.pairs.push_back({std::min(a.number, b.number), std::max(a.number, b.number)});
    }
    std::vector<FreeSegment> crowded;
    for (unsigned int const i : close.crowded) crowded.push_back(free[i]);
    free.swap(crowded);
  };
  std::vector<double> crowdWidths(free.size(), endTolerance);
  add(findClosePairs(middles, endTolerance, crowdWidths));
  if (free.empty()) return found;

  double const unit = unitOf(*segments.all[free.front().number]->surface());
  middles.clear();
  crowdWidths.clear();
  for (FreeSegment const& f : free) {
    CurveSamples const samples =
        sampleSegment(*segments.all[f.number], samplingTolerance(endTolerance, unit));
    middles.push_back(halfWay(samples.points));
    // A segment is crowded if very many others are within its crowd width. The crowd width is
    // limited to a tenth of the segment's length, because edges that are farther apart than that
    // can't be the same edge.
    crowdWidths.push_back(std::min(crowdWidth, 0.1 * samples.length));
  }
  // The points half way along two curves can be farther apart than their ends, because the lengths
  // of the curves may differ. Therefore the distance is doubled.
  add(findClosePairs(middles, 2 * endTolerance, crowdWidths));
  for (FreeSegment const& f : free) found.crowded.push_back(f.number);
  std::ranges::sort(found.pairs);
  return found;
}

}  // namespace pxg::geometry
