// Removes the triangles in the holes of a triangulation, and those outside the outermost segments.

#include "shapekernel/spatial/delaunay_workspace.h"

namespace pxg::geometry {
namespace {

using Triangle = DelaunayMesh::Triangle;

/// Returns the same edge as an edge of the triangle on its other side.
Triangle beyond(Triangle edge) {
  edge.reverseEdge();
  return edge;
}

}  // namespace

void DelaunayMesh::createHoles() {
  std::vector<double***>& cleared = m_work->cleared;
  cleared.clear();
  auto const clear = [&](Triangle t) {
    if (t.holeFlag()) return;
    t.setHoleFlag(true);
    cleared.push_back(t.trianglePtr());
  };

  for (TriangleIterator it = triangleStart(); !it.stop(); ++it) {
    forEachEdge(*it, [&](Triangle const& edge) {
      if (!beyond(edge).apex() && !isOnSegment(edge)) clear(edge);
    });
  }
  Triangle last(m_work->points[0].triangle);
  for (Vec2<double> const& hole : m_holes) {
    double const p[] = {hole.x * m_work->scale.x, hole.y * m_work->scale.y};
    if (!m_boundingBox.contains(hole) || !findTriangle(p, last)) continue;
    clear(last);
  }
  for (std::size_t i = 0; i < cleared.size(); ++i) {
    forEachEdge(cleared[i], [&](Triangle const& edge) {
      if (beyond(edge).apex() && !isOnSegment(edge)) clear(beyond(edge));
    });
  }

  // Removes each segment that has no triangle beside it any more, and each vertex that has none
  // around it.
  for (double*** const record : cleared) {
    forEachEdge(record, [&](Triangle const& edge) {
      Point::of(edge.origin())->triangle = nullptr;
      if (Triangle neighbor = beyond(edge); neighbor.apex()) {
        neighbor.unbond(*this);
      } else if (isOnSegment(edge)) {
        removeSegment(Segment(segmentWord(edge)).segmentPtr());
      }
    });
  }
  for (TriangleIterator it = triangleStart(); !it.stop(); ++it) {
    if (!Triangle(*it).holeFlag()) linkCorners(*it);
  }
  for (double*** const record : cleared) {
    forEachEdge(record, [&](Triangle const& edge) {
      Point const& point = *Point::of(edge.origin());
      if (!point.triangle && !point.vertex->isDropped()) dropVertex(*point.vertex, nullptr);
    });
    removeTriangle(record);
  }
}

/// Searches for the triangle that contains the point p, by walking from the triangle t. Sets t to
/// the triangle found. Returns false when there is none.
bool DelaunayMesh::findTriangle(double const* p, Triangle& t) const {
  auto const holds = [&](Triangle& triangle) {
    for (int i = 0; i < 3; ++i, triangle.nextEdge()) {
      if (ccw(triangle.origin(), triangle.destination(), p) < 0) return false;
    }
    return true;
  };
  Triangle walker = t;
  for (unsigned int steps = numTriangles(); steps > 0; --steps) {
    if (holds(walker)) return t = walker, true;
    walker.reverseEdge();
    if (!walker.apex()) return false;
    // The walk has entered another triangle. Alternates which of its other two edges is tested
    // first. If the walk always preferred the same one, it could go round in a circle in a
    // triangulation with segments.
    steps % 2 ? walker.nextEdge() : walker.prevEdge();
  }
  for (RecordIterator it(m_triangles); !it.stop(); ++it) {
    if (Triangle triangle = *it; holds(triangle)) return t = triangle, true;
  }
  return false;
}

}  // namespace pxg::geometry
