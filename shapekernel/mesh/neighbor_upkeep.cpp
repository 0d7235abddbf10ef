// Keeps neighbours, back references and point states up to date when a triangle is added or
// removed.
//
// Only edges between the corners of that triangle can get other neighbours. Degenerated triangles,
// which name the same point at two corners, are disconnected at the beginning. They are connected
// again after all other triangles have their neighbours.

#include <algorithm>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/mesh/topology_editor.h"

namespace pxg::geometry {

namespace {

using EdgeLists = RawMesh::EdgeLists;
using Triples = RawMesh::Triples;
using Words = RawMesh::Words;

/// The start and the end of an edge.
struct Ends {
  unsigned int from, to;

  auto operator<=>(Ends const&) const = default;
};

Ends endsOf(Vec3<unsigned int> const& corners, int edge) {
  return {corners[edge], corners[(edge + 1) % 3]};
}

/// Calls f for each degenerated triangle that has an edge from one point to another.
template <typename F>
void forEachDegenerated(Triples const& triangles, EdgeLists const& backRefs, Ends const& ends,
                        F f) {
  Topology(&triangles, &backRefs).anyEdgeBetween(ends.from, ends.to, [&](unsigned int e) {
    unsigned int const t = edge::triangle(e);
    if (triangles.valid(t) && RawMesh::degeneratedTriangle(triangles[t])) f(t);
    return false;
  });
}

/// Finds the degenerated triangles that have an edge in common with a triangle. Also finds those
/// that have an edge in common with a triangle found this way, and so on.
std::set<unsigned int> degeneratedAlong(Vec3<unsigned int> const& corners, Triples const& triangles,
                                        EdgeLists const& backRefs) {
  std::set<unsigned int> found;
  // The ends of the edges that were found already. These are skipped, because the search would be
  // slow otherwise where very many triangles have the same two points as corners.
  std::set<Ends> known;
  SmallArray<Ends, 8> waiting = {endsOf(corners, 0), endsOf(corners, 1), endsOf(corners, 2)};
  while (!waiting.empty()) {
    Ends const ends = waiting.back();
    waiting.pop_back();
    forEachDegenerated(triangles, backRefs, ends, [&](unsigned int t) {
      if (!found.insert(t).second) return;
      for (int c = 0; c < 3; ++c) {
        Ends const others = endsOf(triangles[t], c);
        if (known.insert(others).second) waiting.push_back(others);
      }
    });
  }
  return found;
}

/// Disconnects triangles from their neighbours, on both sides.
void unlink(std::set<unsigned int> const& triangles, Triples& neighbors) {
  std::span<unsigned int> const words = neighbors.components();
  for (unsigned int const t : triangles) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (neighbors.valid(edge::triangle(words[e]))) words[words[e]] = NEIGHBOR_NONE;
      words[e] = NEIGHBOR_NONE;
    }
  }
}

/// Updates the states of the corners of a triangle that was added or removed. Does the same for the
/// triangles in `disconnected`: degenerated triangles that were disconnected from their neighbours
/// meanwhile.
void updateStates(Vec3<unsigned int> const& corners, std::set<unsigned int> const& disconnected,
                  Triples const* triangles, Triples const* neighbors, EdgeLists const* backRefs,
                  Words* states, Triples const* edgeFeatures) {
  SmallArray<unsigned int, 8> points = {corners.x, corners.y, corners.z};
  for (unsigned int const t : disconnected) {
    for (int c = 0; c < 3; ++c) points.push_back((*triangles)[t][c]);
  }
  std::ranges::sort(points);
  unsigned int const* const end = std::unique(points.begin(), points.end());
  Topology const topology(triangles, backRefs);
  for (unsigned int const* p = points.begin(); p != end; ++p) {
    if (!backRefs->valid(*p)) continue;
    RawMesh::updatePointState(neighbors, states, edgeFeatures, *p, topology.edgesFrom(*p));
  }
}

// The next two functions recognise common cases in which the new state of a point is known. Then
// its other triangles, of which there can be very many, need not be visited.

/// Returns true when a new triangle extends the open fan at the point where `edge` starts. That
/// point then stays a boundary point.
bool lengthensFan(unsigned int edge, Topology const& topology) {
  unsigned int const out = topology.neighbor(edge), in = topology.neighbor(edge::prev(edge));
  return (topology.states[topology.start(edge)] & POINT_STATE_BITS) == POINT_BOUNDARY &&
         ((edge::isEdge(out) && in == NEIGHBOR_BOUNDARY) ||
          (edge::isEdge(in) && out == NEIGHBOR_BOUNDARY));
}

/// Returns true when a point is certain to be a boundary point after a triangle was removed there.
/// `edge` is the edge of the removed triangle that started at this point.
bool leavesOpenFan(unsigned int edge, Topology const& topology) {
  Topology::EdgeList const edges = topology.edgesFrom(topology.start(edge));
  if (edges.empty()) return false;
  bool const hadNext = edge::isEdge(topology.neighbor(edge));
  bool const hadPrevious = edge::isEdge(topology.neighbor(edge::prev(edge)));
  unsigned int const state = topology.states[topology.start(edge)] & POINT_STATE_BITS;
  if (state == POINT_REGULAR) return hadNext && hadPrevious;
  // POINT_BOUNDARY is also the state of a point with an open and a closed fan, but only if the
  // first edge that starts at the point lies in the open fan. Removing a triangle can change which
  // edge is the first. So the state is certain only if the first edge is the same as before, or if
  // it belongs to a triangle at the boundary.
  unsigned int const first = edges[0];
  return state == POINT_BOUNDARY && hadNext != hadPrevious &&
         (first < edge || topology.neighbor(first) == NEIGHBOR_BOUNDARY ||
          topology.neighbor(edge::prev(first)) == NEIGHBOR_BOUNDARY);
}

}  // namespace

void RawMesh::doUpdateNeighborInfo(bool on) {
  m_updateNeighbors = on;
  if (on) buildNeighborInfo(false, false);
}

unsigned int RawMesh::addTriangle(Vec3<unsigned int> const& corners) {
  if (!m_triangles) createTriangles();
  unsigned int const triangle = m_triangles->add(corners);
  if (updatesTopology()) {
    addTriangleNeighborUpdate(triangle, m_triangles, m_backRefs, m_edgeNeighbors, m_pointStates,
                              m_edgeFeatures);
    // Marks the neighbours in texture-coordinate sets without index triples as out of date. Sets
    // with index triples are updated when the triangle gets its texture coordinates.
    m_texCoordNeighborInfoValidMask &= m_texCoordIndexedMask;
  } else {
    m_validNeighborInfo = false;
    m_texCoordNeighborInfoValidMask = 0;
  }
  return triangle;
}

unsigned int RawMesh::addTriangle(unsigned int a, unsigned int b, unsigned int c) {
  return addTriangle(Vec3<unsigned int>(a, b, c));
}

void RawMesh::addTriangleNeighborUpdate(unsigned int triangle, Triples const* triangles,
                                        EdgeLists* backRefs, Triples* neighbors, Words* states,
                                        Triples const* edgeFeatures) {
  Vec3<unsigned int> const corners = (*triangles)[triangle];
  std::set<unsigned int> disconnected = degeneratedAlong(corners, *triangles, *backRefs);
  if (degeneratedTriangle(corners)) disconnected.insert(triangle);
  if (!disconnected.empty()) {
    unlink(disconnected, *neighbors);
    isolateDegeneratedTriangles(disconnected, triangles, backRefs);
  }
  if (!degeneratedTriangle(corners)) {
    for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) {
      updateNeighborInfoForEdge(triangles, backRefs, neighbors, e);
      addEdgeToBackRefs(e, triangles, backRefs);
    }
  }
  if (!disconnected.empty() || edgeFeatures) {
    connectDegeneratedTriangles(disconnected, triangles, neighbors, backRefs);
    updateStates(corners, disconnected, triangles, neighbors, backRefs, states, edgeFeatures);
    return;
  }
  Topology const topology(triangles, backRefs, neighbors, nullptr, states);
  for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) {
    unsigned int const point = topology.start(e);
    if (!backRefs->valid(point) || lengthensFan(e, topology)) continue;
    updatePointState(neighbors, states, nullptr, point, topology.edgesFrom(point));
  }
}

void RawMesh::removeTriangle(unsigned int triangle) {
  if (!triangleValid(triangle)) return;
  if (!updatesTopology()) {
    for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) removeEdgeFromBackRefs(e);
    m_triangles->remove(triangle);
    m_validNeighborInfo = false;
    m_texCoordNeighborInfoValidMask = 0;
    return;
  }

  forEachTopologyEditor([&](TopologyEditor const& n) { n.takeOutTriangle(triangle); });
  // Also removes the edges from texture-coordinate sets that have back references, but no
  // neighbours or states. The call above skips such sets.
  for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) removeEdgeFromBackRefs(e);
  m_triangles->remove(triangle);
}

void RawMesh::TopologyEditor::takeOutTriangle(unsigned int triangle) const {
  Vec3<unsigned int> const corners = (*triangles)[triangle];
  Vec3<unsigned int> flags;
  preRemoveTriangleNeighborUpdate(flags, triangle, neighbors);
  for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) {
    removeEdgeFromBackRefs(e, triangles, backRefs);
  }
  std::set<unsigned int> const disconnected =
      closeGap(corners, flags, triangles, neighbors, backRefs);
  if (!disconnected.empty() || edgeFeatures || degeneratedTriangle(corners)) {
    updateStates(corners, disconnected, triangles, neighbors, backRefs, states, edgeFeatures);
    return;
  }
  Topology const topology(triangles, backRefs, neighbors, nullptr, states);
  for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) {
    unsigned int const point = topology.start(e);
    if (!backRefs->valid(point)) continue;
    if (leavesOpenFan(e, topology)) {
      (*states)[point] |= POINT_BOUNDARY;
    } else {
      updatePointState(neighbors, states, nullptr, point, topology.edgesFrom(point));
    }
  }
}

void RawMesh::preRemoveTriangleNeighborUpdate(Vec3<unsigned int>& flags,
                                              unsigned int const& triangle, Triples* neighbors) {
  std::span<unsigned int> const words = neighbors->components();
  for (unsigned int c = 0; c < 3; ++c) {
    unsigned int const word = words[3 * triangle + c];
    if (neighbors->valid(edge::triangle(word))) words[word] = NEIGHBOR_BOUNDARY;
    flags[c] = isNonmanifoldNeighbor(word, true);
  }
}

void RawMesh::postRemoveTriangleNeighborUpdate(Vec3<unsigned int> const& corners,
                                               Vec3<unsigned int> const& flags,
                                               Triples const* triangles, Triples* neighbors,
                                               EdgeLists* backRefs, Words* states,
                                               Triples const* edgeFeatures) {
  std::set<unsigned int> const disconnected =
      closeGap(corners, flags, triangles, neighbors, backRefs);
  updateStates(corners, disconnected, triangles, neighbors, backRefs, states, edgeFeatures);
}

/// Finds new neighbours for the edges that were next to a removed triangle. Disconnects degenerated
/// triangles there, and connects them again at the end, because ordinary triangles must get their
/// neighbours first. Returns these degenerated triangles.
std::set<unsigned int> RawMesh::closeGap(Vec3<unsigned int> const& corners,
                                         Vec3<unsigned int> const& flags, Triples const* triangles,
                                         Triples* neighbors, EdgeLists* backRefs) {
  std::set<unsigned int> disconnected = degeneratedAlong(corners, *triangles, *backRefs);
  if (!disconnected.empty()) {
    unlink(disconnected, *neighbors);
    isolateDegeneratedTriangles(disconnected, triangles, backRefs);
  }
  for (int c = 0; c < 3; ++c) {
    if (!flags[c]) continue;
    updateNeighborInfoBetween(triangles, backRefs, neighbors, corners[c], corners[(c + 1) % 3]);
    updateNeighborInfoBetween(triangles, backRefs, neighbors, corners[c], corners[(c + 2) % 3]);
  }
  if (!disconnected.empty())
    connectDegeneratedTriangles(disconnected, triangles, neighbors, backRefs);
  return disconnected;
}

void RawMesh::addEdgeToBackRefs(unsigned int edge, Triples const* triangles, EdgeLists* backRefs) {
  unsigned int const start = triangles->components()[edge];
  if (backRefs->valid(start)) backRefs->addLocalValue(start, edge);
}

void RawMesh::removeEdgeFromBackRefs(unsigned int edge, Triples const* triangles,
                                     EdgeLists* backRefs) {
  unsigned int const start = triangles->components()[edge];
  if (backRefs->valid(start)) backRefs->removeLocalValue(start, edge);
}

void RawMesh::addEdgeToBackRefs(unsigned int edge) {
  if (m_backRefs) addEdgeToBackRefs(edge, m_triangles, m_backRefs);
  for (TexCoordSetInfo const& set : m_texCoordSets) {
    if (set.backRefs) addEdgeToBackRefs(edge, set.indices, set.backRefs);
  }
}

void RawMesh::removeEdgeFromBackRefs(unsigned int edge) {
  if (m_backRefs) removeEdgeFromBackRefs(edge, m_triangles, m_backRefs);
  for (TexCoordSetInfo const& set : m_texCoordSets) {
    if (set.backRefs) removeEdgeFromBackRefs(edge, set.indices, set.backRefs);
  }
}

void RawMesh::reserveBackRefs(unsigned int total, Array<int> const& capacities) {
  if (m_backRefs) m_backRefs->globalReserve(total, capacities);
}

void RawMesh::defragBackRefs(unsigned int minCapacity, unsigned int extra, bool shrink) {
  if (m_backRefs) m_backRefs->defrag(minCapacity, extra, shrink);
}

}  // namespace pxg::geometry
