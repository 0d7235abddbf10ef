#include "shapekernel/remeshing/isolines/mesh_edge_paths.h"

#include <algorithm>

namespace pxg::geometry {

void MeshEdgePathFinder::compute(unsigned int start, float maxDistance, unsigned int end) {
  ++m_search;
  m_queue = {};
  if (!m_mesh->validPointId(start)) return;
  m_records.resize(m_mesh->points()->numSlots());
  Topology const mesh = m_mesh->topology();
  Vec3<float> const* const points = m_mesh->points()->data();

  // Uses the A* algorithm when the end of the path is given: points are ordered by the length of
  // their path plus the straight distance to the end, so that promising paths are continued first.
  bool const hasEnd = m_mesh->validPointId(end);
  Vec3<float> const goal = hasEnd ? points[end] : Vec3<float>();
  auto const keyOf = [&](unsigned int p) {
    return m_records[p].distance + (hasEnd ? (goal - points[p]).length() : 0);
  };
  auto const enqueue = [&](unsigned int p, float distance, unsigned int previous) {
    Record& record = m_records[p];
    if (record.search == m_search && !(record.distance > distance)) return;
    record = {distance, previous, m_search};
    m_queue.push({keyOf(p), p});
  };
  enqueue(start, 0, NO_ID);
  while (!m_queue.empty()) {
    float const key = m_queue.top().first;
    unsigned int const p = m_queue.top().second;
    m_queue.pop();
    if (p == end) return;
    // Skips an outdated entry: a shorter path to p has been found since.
    if (key > keyOf(p)) continue;
    float const distance = m_records[p].distance;
    auto const walk = [&](unsigned int to) {
      float const whole = distance + (points[to] - points[p]).length();
      if (whole < maxDistance) enqueue(to, whole, p);
    };
    for (unsigned int const e : mesh.edgesFrom(p)) {
      walk(mesh.end(e));
      // Visits the start of an edge that ends at p and has no opposite half-edge, such as a border
      // edge. The list edgesFrom(p) has no half-edge that leads from p to this point.
      unsigned int const before = edge::prev(e);
      if (!edge::isEdge(mesh.neighbor(before))) walk(mesh.start(before));
    }
  }
}

std::vector<unsigned int> MeshEdgePathFinder::path(unsigned int end) const {
  std::vector<unsigned int> result;
  if (end >= m_records.size() || m_records[end].search != m_search) return result;
  for (unsigned int p = end; p != NO_ID; p = m_records[p].previous) result.push_back(p);
  std::ranges::reverse(result);
  return result;
}

}  // namespace pxg::geometry
