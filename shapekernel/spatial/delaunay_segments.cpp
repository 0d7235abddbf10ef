// Forces segments into the triangulation.
//
// The triangles that a segment crosses are taken out, and the polygons on both sides of it filled
// anew. Where it meets a vertex it goes on as another segment; where it crosses another one, a
// vertex is made first. Each new triangle is known to turn left, so that none ever folds over.

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "shapekernel/spatial/delaunay_workspace.h"

namespace pxg::geometry {
namespace {

using Triangle = DelaunayMesh::Triangle;

/// Whether a segment should go through a vertex, given twice the area that they span. What meets
/// but for the last bits is to meet: slivers would lie between.
bool liesOnWay(double const* from, double const* to, double const* vertex, double side) {
  if (std::abs(side) > DelaunayPredicates::ccwerrboundA) return false;
  double const dx = to[0] - from[0], dy = to[1] - from[1];
  double const along = (vertex[0] - from[0]) * dx + (vertex[1] - from[1]) * dy;
  if (side == 0) return along > 0;
  // It must be nearer to both ends than they are to each other: so the ways there come to an end.
  double const length = dx * dx + dy * dy;
  return std::abs(side) < 1e-8 * length && 1e-12 * length < along && along < (1 - 1e-12) * length;
}

/// The point at a share of an edge, by which the triangles on both sides can be divided.
std::optional<Vec2<double>> findCrossing(Triangle const& edge, double share) {
  Triangle beyond;
  edge.reverseEdge(beyond);
  Vec2<double> const a(edge.origin()[0], edge.origin()[1]);
  Vec2<double> const b(edge.destination()[0], edge.destination()[1]);
  Vec2<double> across(beyond.apex()[0] - edge.apex()[0], beyond.apex()[1] - edge.apex()[1]);
  across /= std::max(std::abs(across.x), std::abs(across.y));
  // Rounding may have moved it out of them by some last bits.
  for (int const lastBits : {0, 1, -1, 2, -2, 4, -4}) {
    Vec2<double> const p =
        a + (b - a) * share + across * (lastBits * std::numeric_limits<double>::epsilon());
    if (ccw(edge.destination(), edge.apex(), &p.x) > 0 &&
        ccw(edge.apex(), edge.origin(), &p.x) > 0 && ccw(edge.origin(), beyond.apex(), &p.x) > 0 &&
        ccw(beyond.apex(), edge.destination(), &p.x) > 0) {
      return p;
    }
  }
  return std::nullopt;
}

}  // namespace

/// Turns about a vertex, triangle by triangle, until it faces another vertex.
class DelaunayMesh::Turn {
 public:
  Turn(double* centre, double* goal)
      : m_centre(centre), m_goal(goal), m_edge(Point::of(centre)->triangle), m_start(m_edge) {}

  double* centre() const { return m_centre; }
  double* goal() const { return m_goal; }
  /// Leads from the centre to the vertex that was met; or, if there is none, the way to the goal
  /// leads through the triangle.
  Triangle const& edge() const { return m_edge; }
  double* metVertex() const { return m_met; }

  /// True once it faces the goal, or a vertex on the way there.
  bool facesGoal() {
    double* const right = m_edge.destination();
    double* const left = m_edge.apex();
    double const rightSide = ccw(m_centre, m_goal, right), leftSide = ccw(m_centre, m_goal, left);
    if (right == m_goal || liesOnWay(m_centre, m_goal, right, rightSide)) {
      m_met = right;
    } else if (left == m_goal || liesOnWay(m_centre, m_goal, left, leftSide)) {
      m_met = left;
      m_edge.prevEdge();
    }
    return m_met || (rightSide < 0 && leftSide > 0);
  }

  /// Counterclockwise and, when the outline ends that, clockwise from the start.
  void turnOn() {
    if (!m_isClockwise) {
      m_edge.rotateOrgCCW();
      if (m_edge.origin()) return;
      m_isClockwise = true;
      m_edge = m_start;
    }
    m_edge.rotateOrgCW();
  }

 private:
  double* m_centre;
  double* m_goal;
  Triangle m_edge, m_start;
  double* m_met = nullptr;
  bool m_isClockwise = false;
};

void DelaunayMesh::linkCorners(Triangle const& t) {
  forEachEdge(t, [](Triangle const& e) { Point::of(e.origin())->triangle = e.encode(); });
}

/// Lets vertices and points find their triangles.
void DelaunayMesh::linkPoints() {
  for (Point& point : m_work->points) point.vertex->point = &point;
  for (TriangleIterator it = triangleStart(); !it.stop(); ++it) linkCorners(*it);
}

void DelaunayMesh::insertInputSegments() {
  auto const point = [&](unsigned int i) -> double* {
    auto const* vertex = static_cast<Vertex*>(m_vertices.item(i));
    while (vertex && vertex->isDropped()) vertex = vertex->survivor;
    return vertex ? &vertex->point->x : nullptr;
  };
  std::vector<Ends>& segments = m_work->segments;
  segments.clear();
  for (Vec2<unsigned int> const& ends : m_inputSegments) {
    double *const a = point(ends.x), *const b = point(ends.y);
    if (a && b && a != b) segments.push_back({a, b, segments.size()});
  }
  // Of segments between the same ends the first counts.
  auto const key = [](Ends const& s) { return std::minmax(s.a, s.b); };
  std::ranges::sort(segments, [&](Ends const& s, Ends const& t) {
    return std::pair(key(s), s.order) < std::pair(key(t), t.order);
  });
  auto const isSame = [&](Ends const& s, Ends const& t) { return key(s) == key(t); };
  segments.erase(std::unique(segments.begin(), segments.end(), isSame), segments.end());
  std::ranges::sort(segments, {}, &Ends::order);
  for (Ends const& segment : segments) insertInputSegment(segment.a, segment.b);
}

void DelaunayMesh::insertInputSegment(double* a, double* b) {
  std::vector<double*>& goals = m_work->goals;
  goals.assign(1, b);
  // Rounded crossings, a few last bits apart, could send it back and forth for ever. Nothing else
  // takes more steps than there are things to meet; then the rest of the segment is left out.
  std::size_t steps = 4 * (std::size_t{numVertices()} + numSegments()) + 16;
  for (double* from = a; !goals.empty() && steps > 0; --steps) {
    if (double* const first = connect(from, goals.back())) {
      goals.push_back(first);
    } else {
      from = goals.back();
      goals.pop_back();
    }
  }
}

/// Lays a segment between two vertices, unless a third one must be reached first: returns that.
double* DelaunayMesh::connect(double* from, double* to) {
  // From both ends at once: one of them may have thousands of edges.
  Turn turns[] = {{from, to}, {to, from}};
  int i = 0;
  while (!turns[i].facesGoal()) {
    turns[i].turnOn();
    i = 1 - i;
  }
  Turn const& turn = turns[i];
  if (!turn.metVertex()) return digCavity(turn.edge(), turn.centre(), turn.goal());
  if (turn.metVertex() != turn.goal()) return turn.metVertex();
  insertSegment(turn.edge());
  return nullptr;
}

/// Takes out the triangles on the way, of which the first is given, and fills the cavity.
double* DelaunayMesh::digCavity(Triangle t, double* from, double* to) {
  std::vector<CavityEdge>&left = m_work->left, &right = m_work->right;
  std::vector<double***>& crossed = m_work->crossed;
  left.clear();
  right.clear();
  crossed.clear();
  auto const next = [](Triangle edge) { return edge.nextEdge(), edge; };
  auto const previous = [](Triangle edge) { return edge.prevEdge(), edge; };
  auto const addBorder = [](std::vector<CavityEdge>& border, Triangle const& edge) {
    Triangle outside;
    edge.reverseEdge(outside);
    border.push_back({edge.origin(), edge, outside, segmentWord(edge)});
  };

  addBorder(right, t);
  addBorder(left, previous(t));
  t.nextEdge();
  for (;;) {
    // The next edge to cross, from right to left.
    crossed.push_back(t.trianglePtr());
    if (isOnSegment(t)) return intersectSegments(t, from, to);
    t.reverseEdge();
    double* const vertex = t.apex();
    if (vertex == to) break;
    double const side = ccw(from, to, vertex);
    if (liesOnWay(from, to, vertex, side)) return vertex;
    if (side > 0) {
      addBorder(left, previous(t));
      t.nextEdge();
    } else {
      addBorder(right, next(t));
      t.prevEdge();
    }
  }
  crossed.push_back(t.trianglePtr());
  addBorder(left, previous(t));
  addBorder(right, next(t));
  std::ranges::reverse(right);

  for (double*** record : crossed) Triangle(record).setHoleFlag(true);
  findTwins(left);
  findTwins(right);
  for (double*** record : crossed) removeTriangle(record);
  Triangle const way = fillCavity(from, left);
  way.bond(fillCavity(to, right));
  insertSegment(way);
  restoreDelaunay();
  return nullptr;
}

/// Where a vertex sticks into the cavity, the border leads there and back along the same edges.
void DelaunayMesh::findTwins(std::vector<CavityEdge>& border) {
  std::vector<CavityEdge*>& leadingThere = m_work->leadingThere;
  leadingThere.clear();
  for (CavityEdge& edge : border) {
    if (!edge.outside.holeFlag()) continue;
    if (!leadingThere.empty() && leadingThere.back()->outside == edge.inside) {
      edge.twin = leadingThere.back();
      edge.twin->twin = &edge;
      leadingThere.pop_back();
    } else {
      leadingThere.push_back(&edge);
    }
  }
}

/// Fills the polygon between a border and the straight way from its start to its end. Returns the
/// new edge on that way.
///
/// Each corner sees some of the way. So a corner that turns away from it can be cut off at once,
/// and when the end is reached none is left.
DelaunayMesh::Triangle DelaunayMesh::fillCavity(double* start, std::vector<CavityEdge>& border) {
  std::vector<Link>& chain = m_work->chain;
  chain.clear();
  auto const join = [&](Triangle const& edge, Link const& link) {
    if (link.border) {
      link.border->inside = edge;
    } else {
      edge.bond(link.edge);
      m_work->suspects.push_back(edge);
    }
  };
  for (CavityEdge& edge : border) {
    Link link{edge.end, &edge, {}};
    while (!chain.empty()) {
      Link const corner = chain.back();
      double* const before = chain.size() > 1 ? chain[chain.size() - 2].end : start;
      if (ccw(before, link.end, corner.end) <= 0) break;
      Triangle t = createTriangle(before, link.end, corner.end);
      linkCorners(t);
      chain.pop_back();
      t.nextEdge();
      join(t, link);
      t.nextEdge();
      join(t, corner);
      t.nextEdge();
      link = {link.end, nullptr, t};
    }
    chain.push_back(link);
  }
  for (CavityEdge const& edge : border) {
    edge.inside.bond(edge.twin ? edge.twin->inside : edge.outside);
    segmentWord(edge.inside) = edge.segment;
  }
  return chain.back().edge;
}

/// Makes a vertex where the way crosses another segment. Where the two leave no room for one, the
/// way should lead over the nearer end of that segment. Returns the vertex.
double* DelaunayMesh::intersectSegments(Triangle const& edge, double const* from,
                                        double const* to) {
  double const right = -ccw(from, to, edge.origin()), left = ccw(from, to, edge.destination());
  std::optional<Vec2<double>> const crossing = findCrossing(edge, right / (right + left));
  if (!crossing) return right < left ? edge.origin() : edge.destination();

  auto& point = *static_cast<Point*>(m_work->crossings.allocItem());
  auto& vertex = *static_cast<Vertex*>(m_vertices.allocItem());
  Vec2<double> const& scale = m_work->scale;
  vertex = {crossing->x / scale.x, crossing->y / scale.y, 0, 0, {&point}};
  point = {crossing->x, crossing->y, &vertex, nullptr};
  removeSegment(Segment(segmentWord(edge)).segmentPtr());
  splitEdge(edge, &point.x);
  return &point.x;
}

/// Puts a vertex on an edge, which both sides keep from their origin to the vertex, and segments on
/// the two halves.
void DelaunayMesh::splitEdge(Triangle const& edge, double* vertex) {
  Triangle beyond;
  edge.reverseEdge(beyond);
  auto const split = [&](Triangle kept) {
    Triangle next, side;
    kept.nextEdge(next);
    Triangle const half = createTriangle(vertex, kept.destination(), kept.apex());
    half.nextEdge(side);
    side.bond(Triangle(neighborWord(next)));
    segmentWord(side) = segmentWord(next);
    half.prevEdge(side);
    side.bond(next);
    kept.setDestination(vertex);
    kept.unbondSegment(*this);
    next.unbondSegment(*this);
    return half;
  };
  Triangle const half = split(edge), halfBeyond = split(beyond);
  edge.bond(halfBeyond);
  beyond.bond(half);
  for (Triangle t : {edge, beyond, half, halfBeyond}) {
    linkCorners(t);
    t.nextEdge();
    m_work->suspects.push_back(t);
    t.nextEdge();
    m_work->suspects.push_back(t);
  }
  insertSegment(edge);
  insertSegment(beyond);
  restoreDelaunay();
}

void DelaunayMesh::insertSegment(Triangle const& edge) {
  if (isOnSegment(edge)) return;
  Segment segment = static_cast<double***>(m_segments.allocItem());
  std::fill_n(segment.segmentPtr(), 2, noSegment());
  std::fill_n(segment.segmentPtr() + 6, 2, noTriangle());
  segment.setPoints(edge.destination(), edge.origin());
  segment.setParentPoints(edge.destination(), edge.origin());
  segmentWord(edge) = segment.encode();
  Triangle beyond;
  edge.reverseEdge(beyond);
  if (!beyond.apex()) return;
  segment.reverseEdge();
  segmentWord(beyond) = segment.encode();
}

/// Turns edges whose circles hold a vertex, from the suspects on.
void DelaunayMesh::restoreDelaunay() {
  std::vector<Triangle>& suspects = m_work->suspects;
  while (!suspects.empty()) {
    Triangle edge = suspects.back(), beyond;
    suspects.pop_back();
    edge.reverseEdge(beyond);
    if (isOnSegment(edge) || !beyond.apex() ||
        !isInCircle(edge.origin(), edge.destination(), edge.apex(), beyond.apex())) {
      continue;
    }
    flipEdge(edge);
    for (Triangle side : {edge, beyond}) {
      linkCorners(side);
      suspects.push_back(side);
      side.prevEdge();
      suspects.push_back(side);
    }
  }
}

}  // namespace pxg::geometry
