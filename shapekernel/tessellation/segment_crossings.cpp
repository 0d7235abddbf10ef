// Adds samples to trim segments where these cross the sample lines of their surface or the UV cuts
// of their face.

#include <algorithm>
#include <cmath>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/foundation/finite.h"
#include "shapekernel/tessellation/body_tessellator.h"
#include "shapekernel/tessellation/domain_tolerance.h"

namespace pxg::geometry {

namespace {

using Sample = Face::TrimLoopSegmentSample;

/// Returns the sample lines that a segment crosses between two coordinates, in ascending order. A
/// line exactly at `from` counts, one exactly at `to` doesn't.
std::span<double const> linesBetween(Array<double> const& lines, double from, double to) {
  auto const first =
      from < to ? std::ranges::lower_bound(lines, from) : std::ranges::upper_bound(lines, to);
  auto const last =
      from < to ? std::ranges::lower_bound(lines, to) : std::ranges::upper_bound(lines, from);
  return first < last ? std::span(first, last) : std::span<double const>();
}

bool isBetween(double line, double from, double to) {
  return (from >= line && line > to) || (from <= line && line < to);
}

/// Finds by bisection the parameter between `low` and `high` at which a segment crosses a sample
/// line. `axis` is 0 for a line of constant u, 1 for one of constant v. `rises` tells whether this
/// coordinate of the segment increases there.
double findCrossing(Face::TrimLoopSegment const& segment, double low, double high, int axis,
                    double line, bool rises) {
  for (;;) {
    double const middle = 0.5 * (low + high);
    if (!(low < middle && middle < high)) return middle;
    Vec2<double> uv;
    segment.eval(uv, middle);
    ((uv[axis] < line) == rises ? low : high) = middle;
  }
}

/// Returns the distance within which a crossing moves an existing sample instead of adding a new
/// one. Without a distance limit this is a small fixed length: moving a sample farther could lose a
/// corner of the segment.
double nearSample(TessellatorConfig const& config) {
  double const byLength = lengths::NEAR_SAMPLE_FRACTION * config.maxLength();
  return std::min(byLength, config.maxDist() < TessellatorConfig::UNLIMITED
                                ? lengths::NEAR_SAMPLE_FRACTION * config.maxDist()
                                : lengths::NEAR_SAMPLE);
}

/// Returns how far apart the ends of two segments may be that meet in a corner. This is the point
/// tolerance, but at least a small fraction of maxDist: many hosts keep the default tolerance,
/// which is too small for a body in micrometres, for example.
double widthOfCorners(TessellatorConfig const& config) {
  bool const isLimited = config.maxDist() < TessellatorConfig::UNLIMITED;
  return std::max(config.pointEpsilon(),
                  isLimited ? lengths::TOUCH_FRACTION * config.maxDist() : 0);
}

/// Moves a coordinate onto a sample line within the tolerance. If the next line is within the
/// tolerance of the new coordinate, moves it on to that line.
void snapToLines(double& coordinate, Array<double> const& lines, double tolerance) {
  auto line = std::ranges::lower_bound(lines, coordinate - tolerance);
  for (; line != lines.end() && !(*line > coordinate + tolerance); ++line) {
    if (std::abs(*line - coordinate) <= tolerance) coordinate = *line;
  }
}

}  // namespace

void BodyTessellator::insertSurfaceIsoValues(SegmentSamples& samples,
                                             Array<double> const& isoValues, int const& direction,
                                             TrimLoopSegment const* segment,
                                             double const& eps) const {
  int const d = direction;
  Surface const& surface = *segment->surface();
  if (samples.size() < 2 || isoValues.size() < 2) return;
  // Moves ends that lie slightly beyond the outermost line onto this line. Otherwise the segment
  // would get another sample right beside its end, where it crosses the line.
  for (Sample* const end : {&samples.front(), &samples.back()}) {
    Vec2<double> uv = end->point2D();
    double const inside = std::clamp(uv[d], isoValues.front(), isoValues.back());
    if (uv[d] == inside) continue;
    double const width = domainWidths(surface, widthOfCorners(m_config))[d];
    if (std::abs(uv[d] - inside) <= width) uv[d] = inside;
    end->setPoint2D(uv);
  }
  auto const markCrossing = [](Sample& sample) {
    sample.setOnIsoline(true);
    sample.setMandatory(true);
  };
  // Most segments cross no sample line between their samples. Skips all samples before the first
  // such crossing.
  auto first = samples.begin();
  for (; std::next(first) != samples.end(); ++first) {
    double const from = first->point2D()[d], to = std::next(first)->point2D()[d];
    std::span<double const> const lines = linesBetween(isoValues, from, to);
    if (lines.size() > 1 || (lines.size() == 1 && lines.front() != from)) break;
    if (!lines.empty() && std::abs(to - from) > eps) markCrossing(*first);
  }
  if (std::next(first) == samples.end()) return;
  double const near = nearSample(m_config);
  // The samples that are still to be handled, in reverse order.
  SegmentSamples coming(std::make_move_iterator(samples.rbegin()),
                        std::make_move_iterator(std::make_reverse_iterator(first)));
  samples.erase(first, samples.end());
  while (!coming.empty()) {
    samples.push_back(std::move(coming.back()));
    coming.pop_back();
    if (coming.empty()) return;
    std::span<double const> const lines =
        linesBetween(isoValues, samples.back().point2D()[d], coming.back().point2D()[d]);
    for (double const line : lines) {
      // An earlier pass of this loop may have replaced sample a or b by a crossing, so both are
      // read again.
      Sample &a = samples.back(), &b = coming.back();
      double const from = a.point2D()[d], to = b.point2D()[d];
      if (!isBetween(line, from, to) || std::abs(to - from) <= eps) continue;
      if (from == line) {
        markCrossing(a);
        continue;
      }

      double const fraction = (line - from) / (to - from);
      Vec2<double> guess = a.point2D() + (b.point2D() - a.point2D()) * fraction;
      guess[d] = line;
      double t = (1 - fraction) * a.t() + fraction * b.t();
      Vec2<double> uv;
      segment->findParameterOrd(t, uv, guess, d, eps, eps, true);
      if (!(a.t() < t && t < b.t() && std::abs(line - uv[d]) <= eps)) {
        t = findCrossing(*segment, a.t(), b.t(), d, line, to > from);
        segment->eval(uv, t);
      }
      uv[d] = line;
      Vec3<double> point;
      surface.eval(point, withExactEnds(surface, uv, eps));
      if (!isFinite(point)) continue;

      // The ends of the segment stay in their corners. An end becomes a crossing only if the line
      // goes exactly through it. A line that passes it very closely gets no sample at all.
      auto const isAtEnd = [&](Sample const& sample, bool isEnd) {
        return isEnd && std::abs(line - sample.point2D()[d]) > eps &&
               isOnePoint(sample.point(), point, 10 * m_config.mergePointsEpsilon());
      };
      bool const isStart = samples.size() == 1, isEnd = coming.size() == 1;
      if (isAtEnd(a, isStart) || isAtEnd(b, isEnd)) continue;
      double const sqrNear = std::min(near * near, 0.04 * (b.point() - a.point()).squaredLength());
      auto const isNear = [&](Sample const& sample, bool isFixed) {
        double const coordinate = sample.point2D()[d];
        if ((sample.point() - point).squaredLength() >= sqrNear) return false;
        if (isFixed) return std::abs(line - coordinate) <= eps;
        // A sample that already lies on another sample line must stay there, so it can't be moved
        // onto `line`.
        return !std::ranges::binary_search(isoValues, coordinate);
      };
      bool const isNearA = isNear(a, isStart), isNearB = isNear(b, isEnd);
      if (!isNearA && !isNearB) {
        Sample crossing(t, uv, point);
        markCrossing(crossing);
        coming.push_back(std::move(crossing));
        if (to > from) break;  // the next pass of the outer loop handles the remaining lines
        continue;
      }
      bool const takesA = isNearA && (!isNearB || std::abs(line - from) < std::abs(line - to));
      Sample& moved = takesA ? a : b;
      moved.setSample(t, uv, point, false);
      markCrossing(moved);
    }
  }
}

void BodyTessellator::removeSamplesOnSurfaceIsoValues(SegmentSamples& samples,
                                                      Array<double> const& isoValues,
                                                      int const& direction, TrimLoopSegment const*,
                                                      double const& eps) const {
  int const d = direction;
  auto const isOnLine = [&](double coordinate) {
    auto const line = std::ranges::lower_bound(isoValues, coordinate - eps);
    return line != isoValues.end() && *line <= coordinate + eps;
  };
  if (samples.size() < 3) return;
  std::size_t kept = 1;
  for (std::size_t i = 1; i + 1 < samples.size(); ++i) {
    double const coordinate = samples[i].point2D()[d];
    bool const runsAlong = std::abs(coordinate - samples[kept - 1].point2D()[d]) <= eps &&
                           std::abs(samples[i + 1].point2D()[d] - coordinate) <= eps;
    bool const isNeeded = samples[i].mandatory() || !samples[i].isOnIsoline();
    if (runsAlong && !isNeeded && isOnLine(coordinate)) continue;
    if (kept != i) samples[kept] = std::move(samples[i]);
    ++kept;
  }
  if (kept + 1 == samples.size()) return;
  samples[kept] = std::move(samples.back());
  samples.resize(kept + 1);
}

void BodyTessellator::adaptSegmentSamplesToSurfaceIsovalues(TrimLoopSegment const* segment,
                                                            TessellatorConfig const& config) const {
  Surface const& surface = *segment->surface();
  double const tolerance = domainTolerance(surface, config);
  for (Sample& sample : segment->sampleSlot(0)) {
    Vec2<double> uv = sample.point2D();
    snapToLines(uv.x, surface.sampleSlotU(0), tolerance);
    snapToLines(uv.y, surface.sampleSlotV(0), tolerance);
    sample.setPoint2D(uv);
  }
}

void BodyTessellator::insertUvCutSegmentIntersections(TrimLoopSegment const* segment,
                                                      double eps) const {
  auto const found = m_uvCutIntersections.find(segment);
  if (found == m_uvCutIntersections.end()) return;
  SegmentSamples& samples = segment->sampleSlot(0);
  for (double const t : found->second) {
    auto const next = std::ranges::upper_bound(samples, t, {}, &Sample::t);
    if (next == samples.begin() || next == samples.end() || std::prev(next)->t() == t) continue;
    Vec2<double> uv;
    segment->eval(uv, t);
    if (!((uv - std::prev(next)->point2D()).length() > eps)) continue;
    if (!((uv - next->point2D()).length() > eps)) continue;
    Vec3<double> point;
    segment->surface()->eval(point, uv);
    if (!isFinite(point)) continue;
    Sample crossing(t, uv, point);
    crossing.setMandatory(true);
    samples.insert(next, std::move(crossing));
  }
}

}  // namespace pxg::geometry
