// Deletes very short segments of loops, and closes gaps between segments.

#include <algorithm>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/brep/segment_list.h"

namespace pxg::geometry {

namespace {

using Uv = Vec2<double>;
using Point = Vec3<double>;
using Surface = Face::Surface;
using Segment = Face::TrimLoopSegment;

Point eval(Surface const& surface, Uv const& uv) {
  Point point;
  surface.eval(point, uv);
  return point;
}

Uv eval(Segment const& segment, double t) {
  Uv uv;
  segment.eval(uv, t);
  return uv;
}

/// Returns whether a segment is shorter in space than the given length. Segments on a collapsed
/// side of the domain have no length in space, but they don't count as short, because the loop
/// needs them to get around the pole.
///
/// Measures a few chords first, which is fast and mostly enough. The length is reduced by a tiny
/// fraction: for segments of exactly this length, rounding errors could otherwise give different
/// answers for the two sides of an edge.
bool isShort(Segment const& segment, Surface const& surface, double length) {
  double const minLength = (1 - 1e-6) * length;
  Vec2<double> const range = segment.domainRange();
  int const numSteps = segment.numPoints() - 1;
  bool isCollapsed = surface.hasDegeneratedSides();
  Point previous = eval(surface, segment.point(0));
  double sum = 0;
  for (int k = 1; k <= numSteps; ++k) {
    Uv const uv = eval(segment, range.x + k * (range.y - range.x) / numSteps);
    Point const point = eval(surface, uv);
    sum += (point - previous).length();
    if (!(sum < minLength)) return false;
    isCollapsed &= surface.isOnDegeneratedSide(uv, ParametricBase::doubleEpsilon()) != 0;
    previous = point;
  }
  return !isCollapsed && surface.arcLength(segment, range.x, range.y, 0.5 * minLength) < minLength;
}

/// The first or the last control point of a segment.
struct End {
  Segment* segment;
  bool isLast;

  int index() const { return isLast ? segment->numPoints() - 1 : 0; }
  Uv uv() const { return segment->point(index()); }
  void move(Uv const& uv) const { segment->setPoint(index(), uv, segment->pointWeight(index())); }
  /// Returns the parameter in the middle of the knot interval next to this end.
  double nearbyParameter() const {
    int const knot = isLast ? segment->lastValidKnot() - 1 : segment->firstValidKnot();
    return 0.5 * (segment->knot(knot) + segment->knot(knot + 1));
  }
};

/// Closes the gap that a deleted short segment leaves in a loop, by moving the ends of the segments
/// before and after the gap. These two segments may still run in the wrong direction, so the class
/// finds out which of their ends are at the gap.
class GapClosing {
 public:
  GapClosing(Surface const& surface, Segment const& deleted, double minLength)
      : m_surface(surface),
        m_minLength(minLength),
        m_uvs{deleted.point(0), deleted.point(deleted.numPoints() - 1)},
        m_points{eval(surface, m_uvs[0]), eval(surface, m_uvs[1])} {}

  void join(Segment& previous, Segment& next) {
    End before{&previous, true}, after{&next, false};
    if (&previous != &next) {
      before = nearerEnd(before);
      after = nearerEnd(after);
    }
    Point const p = eval(m_surface, before.uv()), n = eval(m_surface, after.uv());
    auto const distances = [&](int start) {
      return (m_points[start] - p).length() + (m_points[1 - start] - n).length();
    };
    int const start = distances(1) < distances(0) ? 1 : 0, end = 1 - start;
    bool const isStartJoined = isWithin(m_points[start], p, 0.5 * m_minLength);
    bool const isEndJoined = isWithin(m_points[end], n, 0.5 * m_minLength);
    if (isStartJoined && isEndJoined) {
      Uv const middle = 0.5 * (m_uvs[0] + m_uvs[1]);
      moveUnlessBent(before, 0.5 * (before.uv() + middle));
      moveUnlessBent(after, 0.5 * (after.uv() + middle));
    } else if (isStartJoined) {
      after.move(m_uvs[start]);
    } else if (isEndJoined) {
      before.move(m_uvs[end]);
    }
  }

 private:
  double distance(End const& end) const {
    Point const point = eval(m_surface, end.uv());
    return std::min((point - m_points[0]).length(), (point - m_points[1]).length());
  }
  /// Returns which end of the segment is at the gap. That is the expected end, unless the other end
  /// is clearly nearer (less than half as far). The condition keeps the expected end of a closed
  /// curve, both ends of which are equally near.
  End nearerEnd(End const& expected) const {
    End const other{expected.segment, !expected.isLast};
    return 2 * distance(other) < distance(expected) ? other : expected;
  }
  /// Moves an end of a segment to a new domain point. Moves it back if this has shifted the curve
  /// next to the end too far in space. That happens near poles and seams, where points that are
  /// close in space can be far apart in the domain.
  void moveUnlessBent(End const& end, Uv const& newUv) const {
    double const t = end.nearbyParameter();
    Uv const former = end.uv();
    Point const before = eval(m_surface, eval(*end.segment, t));
    end.move(newUv);
    Point const after = eval(m_surface, eval(*end.segment, t));
    if (!isWithin(before, after, m_minLength)) end.move(former);
  }

  Surface const& m_surface;
  double m_minLength;
  Uv m_uvs[2];
  Point m_points[2];
};

}  // namespace

// Visits each segment once, and moves the segments that stay to the front of the list. `kept` is
// their number.
bool Face::TrimLoop::deleteShortSegments(double const& minLength, bool keepLinked) {
  Surface const* const surface = this->surface();
  if (!surface || surface->isEmpty()) return false;
  Array<TrimLoopSegment*> segments = segmentsWithCurve(*this);
  std::size_t kept = 0;
  for (std::size_t i = 0; i < segments.size(); ++i) {
    bool const stays = keepLinked && isLinked(*segments[i]);
    if (stays || !isShort(*segments[i], *surface, minLength)) {
      segments[kept++] = segments[i];
      continue;
    }
    GapClosing gap(*surface, *segments[i], minLength);
    bool const isLast = i + 1 == segments.size();
    if (kept > 0 || !isLast) {
      gap.join(kept > 0 ? *segments[kept - 1] : *segments.back(),
               isLast ? *segments[0] : *segments[i + 1]);
    }
    release(*segments[i]);
  }
  if (kept == segments.size()) return false;
  std::size_t next = 0;
  std::erase_if(m_segments, [&](SmartPtr<TrimLoopSegment> const& segment) {
    if (segment->isEmpty()) return false;
    bool const stays = next < kept && segment == segments[next];
    next += stays;
    return !stays;
  });
  return true;
}

void Face::TrimLoop::forceClosed(double tolerance) {
  Surface const* const surface = this->surface();
  if (!surface || surface->isEmpty()) return;
  Array<TrimLoopSegment*> const withCurve = segmentsWithCurve(*this);
  Array<SmartPtr<TrimLoopSegment>> const segments = m_segments;
  m_segments.clear();
  std::size_t position = 0;
  for (SmartPtr<TrimLoopSegment> const& segment : segments) {
    m_segments.push_back(segment);
    if (segment->isEmpty()) continue;
    TrimLoopSegment const& next = *withCurve[++position % withCurve.size()];
    Uv start, end, nextStart, nextEnd;
    segment->boundaryPoints2D(start, end);
    next.boundaryPoints2D(nextStart, nextEnd);
    double const gap = (eval(*surface, end) - eval(*surface, nextStart)).length();
    if (!(gap > tolerance)) continue;
    TrimLoopSegment& bridge = *createSegment();
    bridge.copy(DomainCurve::createLine(end, nextStart, 0, 1));
    takeTolerances(bridge);
    bridge.enableEvaluation(enabledFeatures(next));
  }
}

}  // namespace pxg::geometry
