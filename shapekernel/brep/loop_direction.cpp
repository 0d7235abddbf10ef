// Finds out in which direction loops and their segments run, and reverses them where needed.

#include <algorithm>
#include <array>
#include <iostream>
#include <optional>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/segment_list.h"

namespace pxg::geometry {

namespace {

using Uv = Vec2<double>;
using Point = Vec3<double>;
using Segment = Face::TrimLoopSegment;

double cross(Uv const& a, Uv const& b) { return a.x * b.y - a.y * b.x; }

/// Returns twice the signed area between a curve and the lines from `origin` to the curve's ends.
/// Integrates by Gauss's rule. The result is exact for polynomial curves up to degree 5, and very
/// accurate for all others.
double sweptArea(Face::DomainCurve const& curve, Uv const& origin) {
  constexpr int NUM_NODES = 5;
  constexpr double NODES[NUM_NODES] = {-0.9061798459386640, -0.5384693101056831, 0,
                                       0.5384693101056831, 0.9061798459386640};
  constexpr double WEIGHTS[NUM_NODES] = {0.2369268850561891, 0.4786286704993665, 0.5688888888888889,
                                         0.4786286704993665, 0.2369268850561891};
  int const numPieces =
      (curve.isRational() ? 4 : 1) * ((curve.degree() + NUM_NODES - 1) / NUM_NODES);
  double sum = 0;
  for (int knot = curve.firstValidKnot(); knot < curve.lastValidKnot(); ++knot) {
    double const half = (curve.knot(knot + 1) - curve.knot(knot)) / numPieces / 2;
    for (int piece = 0; piece < numPieces; ++piece) {
      double const middle = curve.knot(knot) + (2 * piece + 1) * half;
      for (int i = 0; i < NUM_NODES; ++i) {
        Uv p, d1;
        curve.evalD1(p, d1, middle + NODES[i] * half);
        sum += WEIGHTS[i] * half * cross(p - origin, d1);
      }
    }
  }
  return sum;
}

/// Returns the signed area inside a loop in the domain: positive when the loop runs
/// counter-clockwise. Gaps between segments are closed by straight lines.
double signedArea(Face::TrimLoop const& loop) {
  std::optional<Uv> origin;
  Uv previousEnd;
  double sum = 0;
  for (int i = 0; i < loop.numSegments(); ++i) {
    Segment const& segment = *loop.segment(i);
    if (segment.isEmpty()) continue;
    Uv start, end;
    segment.boundaryPoints2D(start, end);
    if (!origin) origin = previousEnd = start;
    sum += cross(previousEnd - *origin, start - *origin) + sweptArea(segment, *origin);
    previousEnd = end;
  }
  return sum / 2;
}

/// Returns points along a loop in the domain. Consecutive points are farther apart than
/// domainTolerance.
Array<Uv> samplePolygon(Face::TrimLoop const& loop, double tolerance, double domainTolerance) {
  Array<Uv> polygon;
  Array<double> parameters;
  Array<Point> points;
  for (int i = 0; i < loop.numSegments(); ++i) {
    Segment const& segment = *loop.segment(i);
    loop.surface()->arcLength(parameters, points, segment, tolerance);
    for (double const t : parameters) {
      Uv uv;
      segment.eval(uv, t);
      if (polygon.empty() || !isWithin(uv, polygon.back(), domainTolerance)) {
        polygon.push_back(uv);
      }
    }
  }
  return polygon;
}

/// Returns whether the normal of a surface points to the same side as the cross product of the
/// directions of u and v. Returns nothing when the polygon has no suitable edge inside the domain.
///
/// The directions are measured at the middle of the polygon's longest edge. Two more points are
/// evaluated for this: one a little farther along the edge, and one beside the edge.
std::optional<bool> isNormalRight(Face::Surface const& surface, Array<Uv> const& polygon,
                                  double epsilon) {
  BoundingBox<Uv> const& domain = surface.boundingBox2D();
  Uv const margin(epsilon, epsilon), size = domain.max - domain.min;
  BoundingBox<Uv> const widened(domain.min - margin, domain.max + margin);
  auto const isUsable = [&](Uv const& uv) {
    return widened.contains(uv) && surface.isOnDegeneratedSide(uv, epsilon) == 0;
  };

  double longest = 0;
  Uv middle, step;
  Point previous;
  bool wasUsable = false;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    Point point;
    bool const usable = isUsable(polygon[i]);
    if (usable) surface.eval(point, polygon[i]);
    if (usable && wasUsable) {
      Uv const between = 0.5 * (polygon[i - 1] + polygon[i]);
      double const length = (point - previous).squaredLength();
      if (length > longest && isUsable(between)) {
        longest = length;
        middle = between;
        // Steps only a little ahead from the middle of the edge. The whole edge may lead half
        // around a cylinder, and then the direction to its end would differ much from the direction
        // at its middle.
        step = 1e-3 * (polygon[i] - between);
      }
    }
    previous = point;
    wasUsable = usable;
  }
  if (longest == 0) return {};

  Point centre, normal, ahead;
  surface.evalNormal(centre, normal, middle);
  surface.eval(ahead, middle + step);
  // The step, rotated by 90 degrees to the left after scaling the domain to a square.
  Uv const left(-step.y * size.x / size.y, step.x * size.y / size.x);
  for (double const side : {1.0, -1.0}) {
    Uv const uv = middle + side * left;
    if (!widened.contains(uv)) continue;
    Point aside;
    surface.eval(aside, uv);
    double const epsilon = std::numeric_limits<double>::epsilon();
    return (ahead - centre)
               .normalized(epsilon)
               .cross((side * (aside - centre)).normalized(epsilon))
               .dot(normal) >= 0;
  }
  return {};
}

/// A segment of a loop, with its two end points in the domain and in space.
struct SegmentEnds {
  Segment* segment;
  Uv uvs[2];
  Point points[2];

  explicit SegmentEnds(Segment& s) : segment(&s) {
    s.boundaryPoints(points[0], points[1], uvs[0], uvs[1]);
  }
  void reverse() {
    segment->swapDirection();
    std::swap(uvs[0], uvs[1]);
    std::swap(points[0], points[1]);
  }
};

/// The four pairs of ends at which two consecutive segments can meet. The first number is the end
/// of the first segment, the second number the end of the second segment; 0 is the start, 1 the
/// end. The enum Meeting gives these pairs names, in the same order.
constexpr int MEETINGS[4][2] = {{1, 0}, {1, 1}, {0, 0}, {0, 1}};
enum Meeting { CHAINED, END_TO_END, START_TO_START, BACKWARDS, UNDECIDED };

template <typename P>
std::array<double, 4> squaredDistances(P const (&a)[2], P const (&b)[2]) {
  std::array<double, 4> distances;
  for (int i = 0; i < 4; ++i) {
    distances[i] = (a[MEETINGS[i][0]] - b[MEETINGS[i][1]]).squaredLength();
  }
  return distances;
}

/// Returns the pair of segment ends with the smallest distance, or UNDECIDED when several pairs
/// have this distance. `distances` has the order of MEETINGS.
Meeting closest(std::array<double, 4> const& distances) {
  auto const least = std::min_element(distances.begin(), distances.end());
  if (std::count(distances.begin(), distances.end(), *least) != 1) return UNDECIDED;
  return Meeting(least - distances.begin());
}

/// Returns the pair of ends at which two segments meet. This is the pair that coincides in the
/// domain or, if there is none, the pair that is closest in space.
Meeting howTheyMeet(SegmentEnds const& a, SegmentEnds const& b, double sqrEpsilon) {
  std::array<double, 4> const inDomain = squaredDistances(a.uvs, b.uvs);
  Meeting const meeting = closest(inDomain);
  if (meeting != UNDECIDED && inDomain[meeting] < sqrEpsilon) return meeting;
  return closest(squaredDistances(a.points, b.points));
}

/// For a loop of two segments, returns whether the first one should be reversed so that it ends
/// where the second one begins.
bool isReversedInPair(SegmentEnds const& a, SegmentEnds const& b, double sqrEpsilon) {
  std::array<double, 4> const inDomain = squaredDistances(a.uvs, b.uvs);
  if (std::min(inDomain[CHAINED], inDomain[END_TO_END]) < sqrEpsilon &&
      inDomain[CHAINED] != inDomain[END_TO_END]) {
    return inDomain[END_TO_END] < inDomain[CHAINED];
  }
  std::array<double, 4> const inSpace = squaredDistances(a.points, b.points);
  return inSpace[CHAINED] > inSpace[END_TO_END] && inSpace[BACKWARDS] > inSpace[START_TO_START];
}

/// Returns whether a segment would fit better between the segments before and after it if it were
/// reversed.
bool isReversedBetween(SegmentEnds const& before, SegmentEnds const& segment,
                       SegmentEnds const& after, double sqrEpsilon) {
  std::array<double, 4> const enter = squaredDistances(before.uvs, segment.uvs),
                              leave = squaredDistances(segment.uvs, after.uvs);
  if (enter[CHAINED] <= sqrEpsilon && leave[CHAINED] <= sqrEpsilon) return false;
  if (enter[END_TO_END] < sqrEpsilon && leave[START_TO_START] < sqrEpsilon) return true;
  std::array<double, 4> const enterInSpace = squaredDistances(before.points, segment.points),
                              leaveInSpace = squaredDistances(segment.points, after.points);
  return enterInSpace[CHAINED] > enterInSpace[END_TO_END] &&
         leaveInSpace[CHAINED] > leaveInSpace[START_TO_START];
}

/// Returns a copy of a curve whose coordinates are multiplied by the factors.
Face::DomainCurve scaled(Face::DomainCurve const& curve, Uv const& factors) {
  Face::DomainCurve copy = curve;
  copy.beginEdit();
  for (int i = 0; i < copy.numPoints(); ++i) {
    Uv const p = copy.point(i);
    copy.setPoint(i, {p.x * factors.x, p.y * factors.y}, copy.pointWeight(i));
  }
  copy.endEdit();
  return copy;
}

/// Returns whether two segments are the same curve in the domain. The widths are the tolerances in
/// u and in v.
bool isSameCurve(Segment const& a, Segment const& b, Uv const& widths) {
  Uv startA, endA, startB, endB;
  a.boundaryPoints2D(startA, endA);
  b.boundaryPoints2D(startB, endB);
  if (!doEndsMeet(startA, endA, startB, endB, widths)) return false;
  auto const isSame = [](Face::DomainCurve const& c, Face::DomainCurve const& d, double epsilon) {
    return c.isEqual(d, epsilon) ||
           Face::checkEquality(&c, &d, epsilon, adjacency::NUM_SAMPLES) != adjacency::DIFFERENT;
  };
  double const epsilon = std::min(widths.x, widths.y);
  if (widths.x == widths.y) return isSame(a, b, epsilon);
  // Curves can only be compared with the same tolerance in both directions, so the direction with
  // the larger one is compressed.
  Uv const factors(epsilon / widths.x, epsilon / widths.y);
  return isSame(scaled(a, factors), scaled(b, factors), epsilon);
}

}  // namespace

void Face::TrimLoop::swapDirection() {
  for (SmartPtr<TrimLoopSegment> const& segment : m_segments) segment->swapDirection();
  std::reverse(m_segments.begin(), m_segments.end());
}

void Face::TrimLoop::determineOrientation(bool& orientationOk, bool& normalOk,
                                          int loopIndex) const {
  normalOk = true;
  Surface const* const surface = this->surface();
  if (!surface || surface->isEmpty()) return;
  bool const isHole = loopIndex > 0;
  double const area = signedArea(*this);
  if (area != 0) orientationOk = (area > 0) != isHole;
  if (area != 0 && isHole) return;

  constexpr double IN_KILOMETRES = 1e-6;
  double const unit = std::clamp(unitOf(*surface), IN_KILOMETRES, 1.0);
  for (double const tolerance : {unit, 0.1 * unit, 0.01 * unit}) {
    double const epsilon = surface->domainEpsilon(tolerance);
    Array<Uv> const polygon = samplePolygon(*this, tolerance, epsilon);
    if (polygon.size() <= 3) continue;
    if (area == 0) orientationOk = !isHole;
    if (isHole) return;
    if (std::optional<bool> const isRight = isNormalRight(*surface, polygon, epsilon)) {
      normalOk = *isRight;
      return;
    }
  }
  std::cerr << "couldn't determine orientation" << std::endl;
}

void Face::TrimLoop::deleteEqualSegments() {
  Surface const* const surface = this->surface();
  if (!surface || surface->isEmpty()) return;
  Uv const widths = domainWidths(*surface, surface->nurbsPointEpsilon());
  Array<TrimLoopSegment*> segments = segmentsWithCurve(*this);
  for (std::size_t i = 0; i < segments.size() && segments.size() > 1;) {
    std::size_t const next = (i + 1) % segments.size();
    if (isSameCurve(*segments[i], *segments[next], widths)) {
      deleteSegment(segments[next]);
      segments.erase(segments.begin() + next);
    } else {
      ++i;
    }
  }
}

void Face::TrimLoop::fixSegmentOrientations() {
  Surface const* const surface = this->surface();
  if (!surface || surface->isEmpty()) return;
  deleteEqualSegments();
  Array<SegmentEnds> ends;
  for (TrimLoopSegment* segment : segmentsWithCurve(*this)) ends.emplace_back(*segment);
  std::size_t const count = ends.size();
  double const sqrEpsilon = surface->nurbsEpsilon() * surface->nurbsEpsilon();
  if (count == 2) {
    for (int const i : {0, 1}) {
      if (isReversedInPair(ends[i], ends[1 - i], sqrEpsilon)) ends[i].reverse();
    }
  }
  if (count <= 2) return;

  for (std::size_t i = 0; i < count; ++i) {
    std::size_t const next = (i + 1) % count;
    Meeting const meeting = howTheyMeet(ends[i], ends[next], sqrEpsilon);
    if (meeting == START_TO_START || meeting == BACKWARDS) ends[i].reverse();
    if (meeting == END_TO_END || (meeting == BACKWARDS && next != 0)) ends[next].reverse();
  }
  for (std::size_t i = 0; i < count; ++i) {
    SegmentEnds const &before = ends[(i + count - 1) % count], &after = ends[(i + 1) % count];
    if (isReversedBetween(before, ends[i], after, sqrEpsilon)) ends[i].reverse();
  }
}

}  // namespace pxg::geometry
