#include "shapekernel/reduction/raw_star.h"

namespace pxg::geometry {

namespace {

/// Calls f with each neighbour once. One on a border may have an edge that only arrives at the
/// point.
template <typename F>
void forEachNeighbor(Topology const& topology, unsigned int point, F f) {
  for (unsigned int const e : topology.edgesFrom(point)) {
    f(topology.end(e));
    unsigned int const before = edge::prev(e);
    if (!edge::isEdge(topology.neighbor(before))) f(topology.start(before));
  }
}

}  // namespace

void RawStar::set(RawMesh const& mesh, unsigned int const& point) {
  Topology const topology = mesh.topology();
  m_point = point;
  m_fan.clear();
  forEachNeighbor(topology, point, [&](unsigned int neighbor) { m_fan.push_back(neighbor); });
  m_flags = topology.states[point] & (POINT_FEATURE_BITS | POINT_BOUNDARY | POINT_NONMANIFOLD);
}

void RawStars::add(Topology const& topology, unsigned int point) {
  forEachNeighbor(topology, point, [&](unsigned int neighbor) { m_neighbors.push_back(neighbor); });
  m_begins.push_back(m_neighbors.size());
}

}  // namespace pxg::geometry
