// Selects the arc-length samples of a trim segment: evaluates many points on the segment, then
// keeps only as many as are needed for chords that stay close to all points.

#include "shapekernel/tessellation/segment_arc_lengths.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

namespace {

/// The largest number of dense samples for a segment.
constexpr double MOST_DENSE_SAMPLES = 1e6;

/// Returns the dense sample at which to divide a chord that isn't close enough to the samples
/// between its ends.
unsigned int splitOf(SegmentArcLengthSettings const& settings, DenseSegmentSamples const& dense,
                     unsigned int first, unsigned int last) {
  // Bisects for a far sample whose chord from `first` is still close. For 0 to 10 with chords
  // close up to 7, it tries 5 (close), 8 (not) and 7 (close), ends with middle = 8, and the last
  // loop steps back to 7.
  unsigned int low = first, high = last, middle = (low + high + 1) / 2;
  while (high - low > 2) {
    bool const isClose = testChordDistance(settings, dense, first, middle);
    double length = 0;
    for (unsigned int k = first; k < middle; ++k) {
      length += dense.chordLengths[k];
      // Sample k is the last one within maxLength. With pieces of 3 and a limit of 10, the sum
      // passes the limit at k = 3, after a length of 9. If even the first piece is too long, first
      // + 1 still moves the caller on.
      if (length > settings.maxLength) return std::max(first + 1, k);
    }
    // Halving such a short piece further would gain nothing.
    if (length < lengths::SHORTEST_PIECE * settings.unit) break;
    (isClose ? low : high) = middle;
    middle = (low + high + 1) / 2;
  }
  while (middle > first + 1 && !testChordDistance(settings, dense, first, middle)) --middle;
  // This is at least first + 1, which the loop in reduceDenseSegmentSamples needs to come to an
  // end.
  return middle;
}

}  // namespace

void SegmentArcLengthSettings::setConfig(TessellatorConfig const& newConfig) {
  config = newConfig;
  maxLength = config.maxLength();
  // Squared, so that testChordDistance can compare without a square root.
  sqrMaxDist = config.maxDist() * config.maxDist();
  double const distance = config.maxDist() / unit, angle = config.maxNormalAngle();
  double samples = 10;
  if (angle < 3.01) {
    samples += std::trunc(std::pow(2 - angle, 4) * 5);
  } else {
    // A distance of 0.1 mm gives trunc(8.16) = 8 extra samples, an angle of 10 degrees trunc(4.1)
    // = 4. The larger one counts, so there are 18.
    double const byDistance = distance <= 0.5 ? std::trunc((0.5 - distance) / 0.49 * 10) : 0;
    // Negative for some angles above 17, but byDistance is at least 0 and then wins.
    double const byAngle = angle <= 20 ? std::trunc((17 - angle) / 17 * 10) : 0;
    samples += std::max(byDistance, byAngle);
  }
  // The limit comes before the cast, because converting a double that doesn't fit into an int is
  // undefined.
  samplesPerLength = static_cast<int>(std::min(samples, MOST_DENSE_SAMPLES));
}

bool testChordDistance(SegmentArcLengthSettings const& settings, DenseSegmentSamples const& dense,
                       unsigned int first, unsigned int last) {
  if (first == last) return false;
  Vec3<double> const start = dense.points[first];
  Vec3<double> const direction =
      (dense.points[last] - start).normalized(std::numeric_limits<double>::epsilon());
  auto const isClose = [&](unsigned int k) {
    // Subtracting the part along the chord leaves the distance from it. For direction (1, 0, 0)
    // and offset (3, 0.2, 0), (0, 0.2, 0) remains, with the square 0.04.
    Vec3<double> const offset = dense.points[k] - start;
    // Written with a negated > so that NaN counts as close and doesn't force a split.
    return !((offset - direction * offset.dot(direction)).squaredLength() > settings.sqrMaxDist);
  };
  // Starts in the middle, because most arcs are farthest from their chord there. So a chord that
  // fails does so early.
  unsigned int const middle = (first + last) / 2;
  for (unsigned int k = middle; k < last; ++k) {
    if (!isClose(k)) return false;
  }
  // Compares before it decrements, so k runs from middle - 1 down to first + 1 and can't wrap
  // around. For 0 to 10, the first loop tests 5 to 9, this one 4 to 1.
  for (unsigned int k = middle; k-- > first + 1;) {
    if (!isClose(k)) return false;
  }
  return true;
}

void BodyTessellator::createDenseSegmentSamples(SegmentArcLengthSettings const& settings,
                                                DenseSegmentSamples& dense,
                                                std::vector<Vec2<unsigned int>>& spans,
                                                TrimLoopSegment const* segment,
                                                Surface const* surface) {
  dense = {};
  spans.clear();
  if (segment->isEmpty() || surface->isEmpty()) return;
  double const length = surface->arcLength(*segment, settings.config.maxDist()) / settings.unit;
  std::span<double const> const knots = segment->knots();
  // Shares the limit among the knot spans: with 5 knots, a span gets at most 200000 pieces.
  double const most = MOST_DENSE_SAMPLES / static_cast<double>(knots.size());
  for (std::size_t i = 0; i + 1 < knots.size(); ++i) {
    bool const isLast = i + 2 == knots.size();
    // A tiny segment needs no inner spans. The first and the last stay, because they hold its
    // ends.
    if (i > 0 && !isLast && length < lengths::SHORTEST_PIECE) continue;
    double const wished = std::trunc(settings.samplesPerLength * length) + isLast;
    // At least two pieces, so that each span has a sample between its ends.
    int const count = static_cast<int>(std::max(2.0, std::min(wished, most)));
    auto const first = static_cast<unsigned int>(dense.params.size());
    for (int k = 0; k <= count; ++k) {
      // Takes the knot itself at the end, since the formula may miss it by rounding. So the next
      // span starts at exactly the same parameter.
      double const t = k == count ? knots[i + 1] : knots[i] + k * (knots[i + 1] - knots[i]) / count;
      Vec2<double> uv;
      Vec3<double> point;
      segment->eval(uv, t);
      surface->eval(point, uv);
      // Entry k is the distance from point k to k + 1, also across spans, so there is one entry
      // fewer than points. splitOf relies on this numbering.
      if (!dense.points.empty()) {
        dense.chordLengths.push_back((point - dense.points.back()).length());
      }
      dense.params.push_back(t);
      dense.uvs.push_back(uv);
      dense.points.push_back(point);
    }
    // Both ends are included: 45 pieces make the span 0 to 45, and the next one starts at 46.
    spans.push_back({first, first + static_cast<unsigned int>(count)});
  }
}

void BodyTessellator::reduceDenseSegmentSamples(SegmentArcLengthSettings const& settings,
                                                LineSet& pointLines, LineSet* uvLines,
                                                Array<double>& arcLengthSamples,
                                                DenseSegmentSamples const& dense,
                                                std::vector<Vec2<unsigned int>> const& spans) {
  arcLengthSamples.clear();
  pointLines.beginStrip();
  if (uvLines) uvLines->beginStrip();
  // Adds to all outputs together, so that parameters, points and UVs stay in the same order.
  auto const select = [&](unsigned int i) {
    arcLengthSamples.push_back(dense.params[i]);
    pointLines.addIndex(pointLines.addPoint(Vec3<float>(dense.points[i])));
    if (!uvLines) return;
    Vec2<float> const uv(dense.uvs[i]);
    uvLines->addIndex(uvLines->addPoint({uv.x, uv.y, 0}));
  };
  for (auto const& [first, last] : spans) {
    // Selects the start of each chord but not the end of the span, which the next span normally
    // repeats as its first point.
    for (unsigned int a = first; a < last;) {
      select(a);
      bool const isClose = testChordDistance(settings, dense, a, last);
      a = isClose ? last : std::min(splitOf(settings, dense, a, last), last);
    }
  }
  // No span follows the last one, so its end is added here.
  if (!spans.empty()) select(spans.back().y);
  pointLines.endStrip(true);
  if (uvLines) uvLines->endStrip(true);
}

void BodyTessellator::computeSegmentArcLengthSamples(SegmentArcLengthSettings const& settings,
                                                     LineSet& pointLines, LineSet* uvLines,
                                                     Array<double>& arcLengthSamples,
                                                     TrimLoopSegment const* segment,
                                                     Surface const* surface) {
  DenseSegmentSamples dense;
  std::vector<Vec2<unsigned int>> spans;
  // An empty segment or surface gives no spans. The step after it then clears the samples and adds
  // no points.
  createDenseSegmentSamples(settings, dense, spans, segment, surface);
  reduceDenseSegmentSamples(settings, pointLines, uvLines, arcLengthSamples, dense, spans);
}

}  // namespace pxg::geometry
