#include "shapekernel/reduction/raw_star.h"

namespace pxg::geometry {

namespace {

/// Calls f once with each neighbour of the point. At a border, the edge to the last neighbour
/// exists only in the direction towards the point, so that neighbour is found separately.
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
