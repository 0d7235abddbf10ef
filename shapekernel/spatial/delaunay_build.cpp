// Computes the Delaunay triangulation of the points by divide and conquer.
//
// The points are halved again and again, alternately by x and by y. Groups of two or three points
// are triangulated directly. Then the triangulations of the halves are merged in pairs, from their
// lower common tangent upwards.
//
// During this work each partial triangulation is surrounded by a ring of triangles without an apex,
// one on each edge of its outline. This makes it possible to walk around the outline from triangle
// to triangle.

#include <algorithm>

#include "shapekernel/spatial/delaunay_workspace.h"

namespace pxg::geometry {
namespace {

using Triangle = DelaunayMesh::Triangle;

// The four functions below step around the outline of a triangulation, counterclockwise (On) or
// clockwise (Back). They move a handle from triangle to triangle in the ring outside the outline.
//
// moveOriginOn and moveOriginBack need a handle whose origin is a point of the outline and whose
// apex is the next point. moveDestinationOn and moveDestinationBack need a handle whose destination
// is a point of the outline and whose apex is the previous point.

void moveOriginOn(Triangle& t) { t.nextEdge(), t.reverseEdge(); }
void moveOriginBack(Triangle& t) { t.reverseEdge(), t.prevEdge(); }
void moveDestinationOn(Triangle& t) { t.reverseEdge(), t.nextEdge(); }
void moveDestinationBack(Triangle& t) { t.prevEdge(), t.reverseEdge(); }

/// Returns the apex of the triangle on the other side of the edge.
double* oppositeApex(Triangle t) {
  t.reverseEdge();
  return t.apex();
}

/// Moves two handles, on two outlines that face each other, to the ends of the lower common
/// tangent.
void moveToTangent(Triangle& left, Triangle& right) {
  for (bool isMoving = true; isMoving;) {
    isMoving = false;
    if (ccw(left.destination(), left.apex(), right.origin()) > 0) {
      moveDestinationBack(left);
      isMoving = true;
    }
    if (ccw(right.apex(), right.origin(), left.destination()) > 0) {
      moveOriginOn(right);
      isMoving = true;
    }
  }
}

}  // namespace

void DelaunayMesh::triangulatePoints() {
  std::vector<Point>& points = m_work->points;
  auto const byX = [](Point const& a, Point const& b) {
    if (a.x != b.x) return a.x < b.x;
    if (a.y != b.y) return a.y < b.y;
    return a.vertex->number < b.vertex->number;
  };
  std::sort(points.begin(), points.end(), byX);
  std::size_t kept = 0;
  for (Point const& point : points) {
    if (kept > 0 && points[kept - 1].x == point.x && points[kept - 1].y == point.y) {
      dropVertex(*point.vertex, points[kept - 1].vertex);
    } else {
      points[kept++] = point;
    }
  }
  points.resize(kept);
  if (kept > 1) removeHullTriangles(triangulate(points.data(), kept, 0, true).left);
}

/// Triangulates the points. Halves them by x when `axis` is 0, by y when it is 1. `isSorted` tells
/// that the points are already sorted by this coordinate.
DelaunayMesh::Hull DelaunayMesh::triangulate(Point* points, std::size_t size, int axis,
                                             bool isSorted) {
  auto const byX = [](Point const& a, Point const& b) {
    return a.x < b.x || (a.x == b.x && a.y < b.y);
  };
  auto const byY = [](Point const& a, Point const& b) {
    return a.y < b.y || (a.y == b.y && a.x < b.x);
  };
  if (size <= 3) {
    if (!isSorted) std::sort(points, points + size, byX);
    return triangulateFew(points, size);
  }
  std::size_t const half = size / 2;
  if (!isSorted && axis == 0) std::nth_element(points, points + half, points + size, byX);
  if (!isSorted && axis == 1) std::nth_element(points, points + half, points + size, byY);
  Hull const lower = triangulate(points, half, 1 - axis, false);
  Hull const upper = triangulate(points + half, size - half, 1 - axis, false);
  return mergeHulls(lower, upper, axis);
}

/// Triangulates two or three points, which are sorted from left to right. When they lie on a line,
/// the result has no triangle inside: the outline runs along the line and back.
DelaunayMesh::Hull DelaunayMesh::triangulateFew(Point* points, std::size_t size) {
  double* const a = &points[0].x;
  double* const b = &points[1].x;
  // Creates the triangle without an apex that lies outside an edge of the outline.
  auto const ringEdge = [&](double* from, double* to) { return createTriangle(to, from, nullptr); };
  auto const follow = [](Triangle before, Triangle after) {
    before.prevEdge();
    after.nextEdge();
    before.bond(after);
  };
  auto const hull = [](Triangle left, Triangle right) {
    left.nextEdge();
    right.prevEdge();
    return Hull{left, right};
  };
  if (size == 2) {
    Triangle const ab = ringEdge(a, b), ba = ringEdge(b, a);
    ab.bond(ba);
    follow(ab, ba);
    follow(ba, ab);
    return hull(ab, ab);
  }
  double* const c = &points[2].x;
  double const area = ccw(a, b, c);
  if (area == 0) {
    Triangle const ab = ringEdge(a, b), bc = ringEdge(b, c), cb = ringEdge(c, b),
                   ba = ringEdge(b, a);
    ab.bond(ba);
    bc.bond(cb);
    follow(ab, bc);
    follow(bc, cb);
    follow(cb, ba);
    follow(ba, ab);
    return hull(ab, bc);
  }
  double* const second = area > 0 ? b : c;
  double* const third = area > 0 ? c : b;
  Triangle inner = createTriangle(a, second, third);
  Triangle const first = ringEdge(a, second), next = ringEdge(second, third),
                 last = ringEdge(third, a);
  for (Triangle const& outer : {first, next, last}) {
    inner.bond(outer);
    inner.nextEdge();
  }
  follow(first, next);
  follow(next, last);
  follow(last, first);
  return hull(first, area > 0 ? next : first);
}

/// Merges the triangulations of two groups of points. The first group lies to the left of the
/// second or, when `axis` is 1, below it.
DelaunayMesh::Hull DelaunayMesh::mergeHulls(Hull const& lower, Hull const& upper, int axis) {
  Triangle farLeft = lower.left, innerLeft = lower.right;
  Triangle innerRight = upper.left, farRight = upper.right;
  if (axis == 1) {
    // Moves the handles from the leftmost and rightmost points of each group to its lowest and
    // highest points, because the groups lie above each other here, not side by side.
    while (farLeft.apex()[1] < farLeft.origin()[1]) moveOriginOn(farLeft);
    while (oppositeApex(innerLeft)[1] > innerLeft.destination()[1]) moveDestinationOn(innerLeft);
    while (innerRight.apex()[1] < innerRight.origin()[1]) moveOriginOn(innerRight);
    while (oppositeApex(farRight)[1] > farRight.destination()[1]) moveDestinationOn(farRight);
  }

  moveToTangent(innerLeft, innerRight);
  double* const left = innerLeft.destination();
  double* const right = innerRight.origin();
  // the edges above the tangent, in the rings of triangles around the two groups
  Triangle leftRing = innerLeft, rightRing = innerRight;
  leftRing.reverseEdge();
  rightRing.reverseEdge();

  Triangle const tangent = createTriangle(right, left, nullptr);
  Triangle atLeft, atRight;
  tangent.nextEdge(atLeft);
  tangent.prevEdge(atRight);
  atLeft.bond(innerLeft);
  atRight.bond(innerRight);
  if (farLeft.origin() == left) farLeft = atLeft;
  if (farRight.destination() == right) farRight = atRight;
  fillGap(tangent, leftRing, rightRing);

  if (axis == 1) {
    while (oppositeApex(farLeft)[0] < farLeft.origin()[0]) moveOriginBack(farLeft);
    while (farRight.apex()[0] > farRight.destination()[0]) moveDestinationBack(farRight);
  }
  return {farLeft, farRight};
}

/// Fills the gap between two triangulations from the edge `base` upwards. The base leads from the
/// right triangulation to the left one. The other two handles are edges in the rings of triangles
/// around the two triangulations: `rightRing` ends where the base starts, and `leftRing` starts
/// where the base ends.
void DelaunayMesh::fillGap(Triangle base, Triangle leftRing, Triangle rightRing) {
  double *left = base.destination(), *right = base.origin();
  double *upperLeft = leftRing.apex(), *upperRight = rightRing.apex();
  // Removes the link from leftRing to the triangle below it. Otherwise flipEdge would also change
  // the links of that triangle.
  leftRing.unbond(*this);
  for (;;) {
    bool const isLeftDone = ccw(upperLeft, left, right) <= 0;
    bool const isRightDone = ccw(upperRight, left, right) <= 0;
    if (isLeftDone && isRightDone) break;

    // Flips the edge of the outline beside the base when the triangle between this edge and the
    // base would violate the Delaunay condition: the circle through its corners contains the point
    // behind the edge. Repeats this until no flip is needed, first on the left side, then on the
    // right side.
    while (!isLeftDone) {
      Triangle edge, inside;
      leftRing.prevEdge(edge);
      edge.reverseEdge(inside);
      double* const behind = inside.apex();
      if (!behind || !isInCircle(left, right, upperLeft, behind)) break;
      flipEdge(edge);
      leftRing = inside;
      upperLeft = behind;
    }
    while (!isRightDone) {
      Triangle edge;
      rightRing.nextEdge(edge);
      double* const behind = oppositeApex(edge);
      if (!behind || !isInCircle(left, right, upperRight, behind)) break;
      flipEdge(edge);
      edge.prevEdge(rightRing);
      upperRight = behind;
    }

    // Creates the next triangle above the base. Takes a triangle without an apex from the ring
    // around one of the two triangulations. This triangle has only two corners, both on one side of
    // the gap. Its third corner becomes the end of the base on the other side of the gap. One of
    // its edges becomes the new base.
    if (isLeftDone || (!isRightDone && isInCircle(upperLeft, left, right, upperRight))) {
      base.bond(rightRing);
      rightRing.setOrigin(left);
      rightRing.prevEdge(base);
      base.reverseEdge(rightRing);
      right = upperRight;
      upperRight = rightRing.apex();
    } else {
      base.bond(leftRing);
      leftRing.setDestination(right);
      leftRing.nextEdge(base);
      base.reverseEdge(leftRing);
      leftRing.unbond(*this);
      left = upperLeft;
      upperLeft = leftRing.apex();
    }
  }
  Triangle top = createTriangle(left, right, nullptr);
  top.bond(base);
  top.nextEdge();
  top.bond(rightRing);
  top.nextEdge();
  top.bond(leftRing);
}

/// Removes the ring of triangles without an apex that surrounds the finished triangulation. `start`
/// is any edge in this ring that leads away from a point of the outline.
void DelaunayMesh::removeHullTriangles(Triangle const& start) {
  Triangle t = start;
  do {
    Triangle inside, next = t;
    t.prevEdge(inside);
    inside.reverseEdge();
    // `inside` has no apex when all points lie on one line
    if (inside.apex()) inside.unbond(*this);
    moveOriginOn(next);
    removeTriangle(t.trianglePtr());
    t = next;
  } while (t != start);
}

}  // namespace pxg::geometry
