// Deletes, splits and joins the segments of a loop.

#include <algorithm>
#include <span>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

namespace {

using Segments = std::span<SmartPtr<Face::TrimLoopSegment> const>;

double widthOf(Face::DomainCurve const& curve) {
  Vec2<double> const range = curve.domainRange();
  return range.y - range.x;
}

/// Returns whether the second segment begins exactly where the first one ends, and neither has a
/// neighbour.
bool canJoin(Face::TrimLoopSegment const& first, Face::TrimLoopSegment const& second) {
  if (first.isEmpty() || second.isEmpty() || first.neighbor() || second.neighbor()) return false;
  Vec2<double> start, end, nextStart, nextEnd;
  first.boundaryPoints2D(start, end);
  second.boundaryPoints2D(nextStart, nextEnd);
  return isWithin(end, nextStart, std::numeric_limits<double>::epsilon());
}

double totalWidth(Segments segments) {
  double sum = 0;
  for (auto const& segment : segments) sum += widthOf(*segment);
  return sum;
}

/// Reparametrizes segments so that their ranges follow each other from 0 to 1. Each range gets the
/// fraction of the total width that it had before. `total` is the sum of all widths.
void distributeOverUnitRange(Segments segments, double total) {
  double start = 0;
  for (auto const& segment : segments) {
    double const end = &segment == &segments.back() ? 1 : start + widthOf(*segment) / total;
    segment->reparametrize(start, end);
    start = end;
  }
}

/// Joins segments into one curve; the curve is empty when they don't fit together. Joins the two
/// halves of the list first, because adding one segment after the other would copy the growing
/// curve each time.
Face::DomainCurve join(Segments segments) {
  if (segments.size() == 1) return *segments[0];
  std::size_t const half = segments.size() / 2;
  Face::DomainCurve const first = join(segments.first(half)), second = join(segments.subspan(half));
  if (first.isEmpty() || second.isEmpty()) return {};
  return Face::DomainCurve::concat(first, second, false);
}

}  // namespace

void Face::TrimLoop::deleteSegment(int const& i) {
  SmartPtr<TrimLoopSegment> const segment = m_segments[i];
  m_segments.erase(m_segments.begin() + i);
  release(*segment);
}

void Face::TrimLoop::deleteSegment(TrimLoopSegment* segment) {
  unsigned int const i = segmentIdx(segment);
  if (i < m_segments.size()) deleteSegment(static_cast<int>(i));
}

void Face::TrimLoop::release(TrimLoopSegment& segment) {
  segment.setNeighbor(nullptr);
  if (segment.m_trimmingLoop == this) segment.m_trimmingLoop = nullptr;
  outdateOwnBoxes(true);
}

Face::TrimLoopSegment* Face::TrimLoop::splitSegment(TrimLoopSegment* segment, double const& t) {
  unsigned int const i = segmentIdx(segment);
  if (i >= m_segments.size() || segment->isEmpty()) return nullptr;
  double const at = t, epsilon = segment->nurbsEpsilon();
  Vec2<double> const range = segment->domainRange();
  if (!(at >= range.x + epsilon && at <= range.y - epsilon)) return nullptr;

  segment->setNeighbor(nullptr);
  segment->clearSamples();
  SmartPtr<TrimLoopSegment> const rest = segment->getCopy();
  double const shortest =
      surface() ? surface()->domainEpsilon(segment->boundingBox2D(), segment->nurbsPointEpsilon())
                : 0;
  auto const cutAway = [&](TrimLoopSegment& piece, TrimLoopSegment::TrimSide side) {
    piece.trimSide(at, side);
    if (!piece.isEmpty()) piece.fixTrimming(side, shortest);
  };
  cutAway(*segment, TrimLoopSegment::TRIM_END);
  cutAway(*rest, TrimLoopSegment::TRIM_START);

  if (!rest->isEmpty()) {
    rest->m_trimmingLoop = this;
    m_segments.insert(m_segments.begin() + i + 1, rest);
    outdateOwnBoxes(true);
  }
  if (!segment->isEmpty()) return rest->isEmpty() ? segment : rest.get();
  deleteSegment(static_cast<int>(i));
  return rest->isEmpty() ? nullptr : rest.get();
}

/// Replaces each run of segments that can be joined by the first segment of the run, which gets the
/// joined curve.
void Face::TrimLoop::simplify() {
  std::size_t const count = m_segments.size();
  if (count < 2) return;
  std::vector<bool> goesOn(count);
  for (std::size_t i = 0; i < count; ++i) {
    goesOn[i] = canJoin(*m_segments[i], *m_segments[(i + 1) % count]);
  }
  if (std::find(goesOn.begin(), goesOn.end(), false) == goesOn.end()) goesOn.back() = false;

  Array<SmartPtr<TrimLoopSegment>> const segments = m_segments;
  m_segments.clear();
  for (std::size_t first = 0; first < count; ++first) {
    if (goesOn[(first + count - 1) % count]) continue;
    Array<SmartPtr<TrimLoopSegment>> run = {segments[first]};
    for (std::size_t i = first; goesOn[i]; i = (i + 1) % count) {
      run.push_back(segments[(i + 1) % count]);
    }
    if (run.size() > 1) {
      distributeOverUnitRange(run, totalWidth(run));
      DomainCurve const joined = join(run);
      if (!joined.isEmpty()) {
        run[0]->copy(joined);
        for (std::size_t i = 1; i < run.size(); ++i) release(*run[i]);
        run.resize(1);
      }
    }
    m_segments.insert(m_segments.end(), run.begin(), run.end());
  }
}

void Face::TrimLoop::normalize() {
  double const total = totalWidth(m_segments);
  if (std::abs(1 - total) <= std::numeric_limits<double>::epsilon()) return;
  distributeOverUnitRange(m_segments, total);
  invalidateBoundingBox(BOXES_2D);
}

void Face::TrimLoop::trimIntersectingSegments() {}

}  // namespace pxg::geometry
