/*
 * Ranks half-edges by length times the worst triangle shape that their collapse would leave,
 * smallest product first. Shapes that a collapse doesn't alter are stored per triangle and reused
 * by later weights. So after a corner changes, forget() has to come before update().
 */
#include "shapekernel/remeshing/collapses/edge_collapse_queue.h"

#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// The largest number of triangles that are examined at each end of an edge. It limits the time at
/// points where very many triangles meet.
constexpr unsigned int MOST_TRIANGLES = 256;

}  // namespace

EdgeCollapseQueue::EdgeCollapseQueue(WorkingMesh const& mesh, float maxLength)
    : m_mesh(mesh),
      m_maxLength(maxLength),
      m_heap(mesh.numEdges),
      m_distortions(mesh.numEdges / 3, UNKNOWN) {}

void EdgeCollapseQueue::update(unsigned int edge) {
  auto const length = static_cast<float>(m_mesh.vector(edge).length());
  if (length < m_maxLength) {
    // Length 2 with weight 1.5 gives 3, so this edge comes after one of length 2.5 with weight 1.
    m_heap.update(edge, length * collapseWeight(edge));
  } else {
    m_heap.remove(edge);
  }
}

float EdgeCollapseQueue::collapseWeight(unsigned int edge) {
  unsigned int const s = m_mesh.start(edge), t = m_mesh.end(edge);
  unsigned int const opposite = m_mesh.neighbor(edge);
  auto const goes = [&](unsigned int triangle) {
    return triangle == edge / 3 || (edge::isEdge(opposite) && triangle == opposite / 3);
  };
  auto const distortion = [&](unsigned int a, unsigned int e) {
    unsigned int const b = m_mesh.end(e), c = m_mesh.start(edge::prev(e));
    // A repeated corner yields 1, the starting value of the maximum, so it has no influence.
    if (a == b || b == c || c == a) return 1.0f;
    return math::triangleDistortion(m_mesh.points[a], m_mesh.points[b], m_mesh.points[c]);
  };
  float largest = 1;
  auto const around = [&](unsigned int point, auto&& measure) {
    auto const edges = m_mesh.edgesFrom(point);
    unsigned int const count = std::min(edges.size(), MOST_TRIANGLES);
    for (unsigned int i = 0; i < count; ++i) {
      if (!goes(edges[i] / 3)) largest = std::max(largest, measure(edges[i]));
    }
  };
  // Here t replaces s as a corner. This shape depends on the edge, so it isn't stored.
  around(s, [&](unsigned int e) { return distortion(t, e); });
  around(t, [&](unsigned int e) {
    // Triangles at t keep their corners, so one stored value serves several edges.
    float& known = m_distortions[e / 3];
    if (known == UNKNOWN) known = distortion(t, e);
    return known;
  });
  return largest;
}

}  // namespace pxg::geometry
