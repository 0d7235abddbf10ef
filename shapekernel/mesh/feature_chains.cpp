// Collects edges with a given feature into chains, in which each edge begins where the one before
// ends.
//
// To continue a chain, the search goes around its last point from triangle to triangle and takes
// the first edge with the feature. It marks the edges that it passes, so that none of them is
// searched twice.

#include "shapekernel/mesh/raw_mesh_utils.h"

namespace pxg::geometry::RawMeshUtils {

namespace {

bool hasFeature(Topology const& topology, unsigned int edge, unsigned int feature) {
  unsigned int const word = topology.features ? topology.features[edge] : 0;
  return (word & feature) == feature;
}

unsigned int neighborOf(Topology const& topology, unsigned int edge) {
  return topology.neighbors ? topology.neighbor(edge) : NEIGHBOR_NONE;
}

/// Goes around the end of an edge when `step` is edge::next, or around its start when `step` is
/// edge::prev. Returns the first edge there that has the feature, or NO_ID. Marks the edges that it
/// passes as visited.
template <typename Step>
unsigned int findFeatureAround(Topology const& topology, unsigned int edge, unsigned int feature,
                               BitField& visited, Step step) {
  auto const isVisited = [&](unsigned int e) { return e < visited.size() && visited[e]; };
  unsigned int current = step(edge);
  for (;;) {
    if (isVisited(current)) return NO_ID;
    visited.set(current);
    unsigned int const neighbor = neighborOf(topology, current);
    if (hasFeature(topology, current, feature)) return isVisited(neighbor) ? NO_ID : current;
    if (neighbor >= visited.size()) return NO_ID;
    current = step(neighbor);
  }
}

}  // namespace

void getFeatureEdgeLists(std::list<std::list<unsigned int>>& chains, RawMesh const& mesh,
                         unsigned int feature) {
  if (!mesh.hasTriangles()) return;
  Topology const topology = mesh.topology();
  BitField visited(topology.numEdges);
  auto const visit = [&](unsigned int edge) {
    visited.set(edge);
    unsigned int const neighbor = neighborOf(topology, edge);
    if (neighbor < visited.size()) visited.set(neighbor);
  };
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int first = 3 * t; first < 3 * t + 3; ++first) {
      if (visited[first] || !hasFeature(topology, first, feature)) continue;
      std::list<unsigned int>& chain = chains.emplace_back();
      for (unsigned int e = first; e != NO_ID; e = getPrevFeatureEdge(mesh, e, feature, visited)) {
        chain.push_front(e);
        visit(e);
      }
      for (unsigned int e = first;;) {
        e = getNextFeatureEdge(mesh, e, feature, visited);
        if (e == NO_ID) break;
        chain.push_back(e);
        visit(e);
      }
    }
  });
}

unsigned int getNextFeatureEdge(RawMesh const& mesh, unsigned int edge, unsigned int feature,
                                BitField& visited) {
  return findFeatureAround(mesh.topology(), edge, feature, visited, edge::next);
}

unsigned int getPrevFeatureEdge(RawMesh const& mesh, unsigned int edge, unsigned int feature,
                                BitField& visited) {
  return findFeatureAround(mesh.topology(), edge, feature, visited, edge::prev);
}

}  // namespace pxg::geometry::RawMeshUtils
