// Inserts segments into a triangulation, so that they become edges.
//
// The triangles that a segment crosses are removed, and the polygons on both sides of the segment
// are filled with new triangles. A segment that meets a vertex is divided there into two segments.
// Where it crosses another segment, a vertex is added first. Each new triangle is checked to run
// counterclockwise, so triangles never overlap.

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "shapekernel/spatial/delaunay_workspace.h"

namespace pxg::geometry {
namespace {

using Triangle = DelaunayMesh::Triangle;

/// Returns true when the segment between two points should pass through a vertex. `side` is twice
/// the signed area of the triangle of all three. A vertex that misses the segment only by rounding
/// errors counts as lying on it; otherwise extremely thin triangles would arise between the two.
bool liesOnSegment(double const* from, double const* to, double const* vertex, double side) {
  if (std::abs(side) > DelaunayPredicates::ccwerrboundA) return false;
  double const dx = to[0] - from[0], dy = to[1] - from[1];
  double const along = (vertex[0] - from[0]) * dx + (vertex[1] - from[1]) * dy;
  if (side == 0) return along > 0;
  // Requires that the vertex is nearer to each end than the ends are to each other. So every
  // division gives shorter segments, and the dividing comes to an end.
  double const length = dx * dx + dy * dy;
  return std::abs(side) < 1e-8 * length && 1e-12 * length < along && along < (1 - 1e-12) * length;
}

/// Returns the point that divides an edge at a fraction of its length. Returns nothing when the
/// triangles on both sides of the edge can't be divided there.
std::optional<Vec2<double>> findCrossing(Triangle const& edge, double fraction) {
  Triangle beyond;
  edge.reverseEdge(beyond);
  Vec2<double> const a(edge.origin()[0], edge.origin()[1]);
  Vec2<double> const b(edge.destination()[0], edge.destination()[1]);
  Vec2<double> across(beyond.apex()[0] - edge.apex()[0], beyond.apex()[1] - edge.apex()[1]);
  across /= std::max(std::abs(across.x), std::abs(across.y));
  // Rounding may have moved the point out of the two triangles. So positions that differ by a few
  // last bits are tried, too.
  for (int const lastBits : {0, 1, -1, 2, -2, 4, -4}) {
    Vec2<double> const p =
        a + (b - a) * fraction + across * (lastBits * std::numeric_limits<double>::epsilon());
    if (ccw(edge.destination(), edge.apex(), &p.x) > 0 &&
        ccw(edge.apex(), edge.origin(), &p.x) > 0 && ccw(edge.origin(), beyond.apex(), &p.x) > 0 &&
        ccw(beyond.apex(), edge.destination(), &p.x) > 0) {
      return p;
    }
  }
  return std::nullopt;
}

}  // namespace

/// Rotates about a vertex, triangle by triangle, until it finds the direction to another vertex,
/// the goal.
class DelaunayMesh::DirectionSearch {
 public:
  DirectionSearch(double* centre, double* goal)
      : m_centre(centre), m_goal(goal), m_edge(Point::of(centre)->triangle), m_start(m_edge) {}

  double* centre() const { return m_centre; }
  double* goal() const { return m_goal; }
  /// Returns an edge at the centre, the vertex about which the search rotates. If the search has
  /// met a vertex, this is the edge between the centre and that vertex. Otherwise metVertex()
  /// returns null, and the straight line to the goal passes through the triangle of this edge.
  Triangle const& edge() const { return m_edge; }
  double* metVertex() const { return m_met; }

  /// Returns true when the current triangle contains the direction from the centre to the goal. If
  /// a corner of this triangle is the goal or lies on the line to the goal, metVertex() returns
  /// that corner afterwards.
  bool findsGoal() {
    double* const right = m_edge.destination();
    double* const left = m_edge.apex();
    double const rightSide = ccw(m_centre, m_goal, right), leftSide = ccw(m_centre, m_goal, left);
    if (right == m_goal || liesOnSegment(m_centre, m_goal, right, rightSide)) {
      m_met = right;
    } else if (left == m_goal || liesOnSegment(m_centre, m_goal, left, leftSide)) {
      m_met = left;
      m_edge.prevEdge();
    }
    return m_met || (rightSide < 0 && leftSide > 0);
  }

  /// Steps to the next triangle around the centre, the vertex about which the search rotates. Goes
  /// counterclockwise first. After reaching the outline of the triangulation, goes clockwise,
  /// beginning beside the first triangle.
  void nextTriangle() {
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

/// Connects vertices and points, the scaled copies of the vertices on which the triangulation
/// works. Stores in each vertex the address of its point, and in each point one of the triangles
/// around it.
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
  // When several segments have the same ends, only the first one is kept.
  auto const key = [](Ends const& s) { return std::minmax(s.a, s.b); };
  std::ranges::sort(segments, [&](Ends const& s, Ends const& t) {
    return std::pair(key(s), s.order) < std::pair(key(t), t.order);
  });
  auto const isSame = [&](Ends const& s, Ends const& t) { return key(s) == key(t); };
  segments.erase(std::unique(segments.begin(), segments.end(), isSame), segments.end());
  std::ranges::sort(segments, {}, &Ends::order);
  for (Ends const& segment : segments) insertInputSegment(segment.a, segment.b);
}

/// Inserts the segment from a to b. It becomes several segments if it meets vertices or other
/// segments.
void DelaunayMesh::insertInputSegment(double* a, double* b) {
  std::vector<double*>& goals = m_work->goals;
  goals.assign(1, b);
  // Limits the number of steps, because the rounded coordinates of crossings could otherwise send
  // the search back and forth for ever. The limit is higher than the number of vertices and
  // segments that any segment can meet. When it is reached, the rest of the segment is left out.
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

/// Inserts the segment between two vertices as an edge and returns null. If the segment meets
/// another vertex on its way, or crosses another segment, doesn't insert it. Then returns that
/// vertex, or the vertex at the crossing.
double* DelaunayMesh::connect(double* from, double* to) {
  // Searches around both ends alternately, because one of them may have thousands of edges.
  DirectionSearch searches[] = {{from, to}, {to, from}};
  int i = 0;
  while (!searches[i].findsGoal()) {
    searches[i].nextTriangle();
    i = 1 - i;
  }
  DirectionSearch const& search = searches[i];
  if (!search.metVertex()) return digCavity(search.edge(), search.centre(), search.goal());
  if (search.metVertex() != search.goal()) return search.metVertex();
  insertSegment(search.edge());
  return nullptr;
}

/// Inserts the segment between two vertices by removing the triangles that it crosses, starting
/// with t, and filling the cavity with new ones. If the segment meets another vertex or crosses
/// another segment, returns a vertex there and inserts no edge; otherwise returns null.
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
    // Here t is the next edge that the segment crosses. It leads from the right side of the segment
    // to the left side.
    crossed.push_back(t.trianglePtr());
    if (isOnSegment(t)) return intersectSegments(t, from, to);
    t.reverseEdge();
    double* const vertex = t.apex();
    if (vertex == to) break;
    double const side = ccw(from, to, vertex);
    if (liesOnSegment(from, to, vertex, side)) return vertex;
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
  Triangle const newEdge = fillCavity(from, left);
  newEdge.bond(fillCavity(to, right));
  insertSegment(newEdge);
  restoreDelaunay();
  return nullptr;
}

/// Finds the edges that the border of a cavity contains twice, once in each direction, and links
/// the two as twins. Such edges lead to a vertex that sticks into the cavity. fillCavity puts a new
/// triangle on each side of such an edge and makes the two triangles neighbours.
void DelaunayMesh::findTwins(std::vector<CavityEdge>& border) {
  std::vector<CavityEdge*>& unmatchedEdges = m_work->unmatchedEdges;
  unmatchedEdges.clear();
  for (CavityEdge& edge : border) {
    if (!edge.outside.holeFlag()) continue;
    if (!unmatchedEdges.empty() && unmatchedEdges.back()->outside == edge.inside) {
      edge.twin = unmatchedEdges.back();
      edge.twin->twin = &edge;
      unmatchedEdges.pop_back();
    } else {
      unmatchedEdges.push_back(&edge);
    }
  }
}

/// Fills the polygon between the border of a cavity and the straight line that connects the ends of
/// the border. Returns the new edge on that line.
///
/// Walks along the border. Whenever two successive edges form a convex corner, cuts the corner off
/// with a new triangle, whose third side replaces the two edges. At the end only the straight line
/// is left.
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

/// Adds a vertex where a segment crosses another one, which lies on `edge`, and returns it. When
/// rounding leaves no room for a new vertex, returns the nearer end of the other segment instead;
/// the segment then has to pass through that end.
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

/// Splits an edge and the triangles on both sides at a vertex. Afterwards, the handle `edge` leads
/// from its old origin to the vertex. Puts segments on both halves of the edge.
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

/// Puts a segment on the edge if there is none yet.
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

/// Flips each edge that violates the Delaunay condition: the circle through the corners of one of
/// its triangles contains the opposite corner of the other one. Starts with the edges in
/// m_work->suspects. Each flip adds the edges around it to this list.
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
