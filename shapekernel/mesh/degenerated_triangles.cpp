// Degenerated triangles name the same point at two corners. This file finds their neighbours, and
// removes them or triangles that repeat another one.
//
// One edge of a degenerated triangle starts and ends at the same point. The other two edges join
// the same two points in opposite directions. While ordinary triangles get their neighbours, the
// edges of degenerated triangles are not in the back references. Afterwards, all degenerated
// triangles between the same two points are linked to a chain. Each end of the chain becomes the
// neighbour of an ordinary triangle there.

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

namespace {

using EdgeLists = RawMesh::EdgeLists;
using Triples = RawMesh::Triples;

/// Calls f(point, edges) for each point at which edges of the given triangles start. These edges
/// are in ascending order.
template <typename Triangles, typename F>
void forEachStart(Triangles const& triangles, Topology const& topology, F f) {
  std::vector<unsigned int> edges;
  for (unsigned int const t : triangles) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (topology.backRefs->valid(topology.start(e))) edges.push_back(e);
    }
  }
  auto const start = [&](unsigned int e) { return topology.start(e); };
  std::ranges::stable_sort(edges, {}, start);
  for (auto first = edges.begin(); first != edges.end();) {
    unsigned int const point = start(*first);
    auto const end = std::find_if(first, edges.end(), [&](auto e) { return start(e) != point; });
    f(point, std::span<unsigned int const>(first, end));
    first = end;
  }
}

template <typename Triangles>
void removeFromLists(Triangles const& triangles, Triples const* corners, EdgeLists* lists) {
  forEachStart(triangles, Topology(corners, lists), [&](unsigned int point, auto edges) {
    auto const list = lists->localArray(point);
    auto const isRemoved = [&](unsigned int e) { return std::ranges::binary_search(edges, e); };
    unsigned int* const end = std::remove_if(list.begin(), list.end(), isRemoved);
    lists->setSize(point, static_cast<unsigned int>(end - list.begin()));
  });
}

template <typename Triangles>
void addToLists(Triangles const& triangles, Triples const* corners, EdgeLists* lists) {
  forEachStart(triangles, Topology(corners, lists), [&](unsigned int point, auto edges) {
    unsigned int const oldSize = lists->size(point);
    unsigned int const size = oldSize + static_cast<unsigned int>(edges.size());
    if (size > lists->capacity(point)) lists->reserve(point, size + oldSize);
    lists->setSize(point, size);
    auto const list = lists->localArray(point);
    std::ranges::copy(edges, list.begin() + oldSize);
    std::inplace_merge(list.begin(), list.begin() + oldSize, list.end());
  });
}

/// In a degenerated triangle, returns the edge that joins the same two points as e in the opposite
/// direction.
unsigned int reverseEdge(unsigned int e, Topology const& topology) {
  unsigned int const next = edge::next(e);
  return topology.start(next) == topology.end(next) ? edge::prev(e) : next;
}

/// Returns the edge from one point to another. Returns NEIGHBOR_BOUNDARY when there is none, and
/// NEIGHBOR_NONMANIFOLD when there are several. Ignores edges that are not in the back references.
unsigned int onlyEdge(unsigned int from, unsigned int to, Topology const& topology) {
  unsigned int found = NEIGHBOR_BOUNDARY;
  auto const count = [&](unsigned int e) {
    if (topology.start(e) != from || topology.end(e) != to) return;
    found = found == NEIGHBOR_BOUNDARY ? e : NEIGHBOR_NONMANIFOLD;
  };
  // Searches only the triangles around one of the two points: the one with fewer triangles. Every
  // triangle with an edge between the two points has both as corners, so no edge is missed.
  if (topology.backRefs->size(from) <= topology.backRefs->size(to)) {
    for (unsigned int const e : topology.edgesFrom(from)) count(e);
  } else {
    for (unsigned int const e : topology.edgesFrom(to)) count(edge::prev(e));
  }
  return found;
}

/// Connects one end of a chain of degenerated triangles to an ordinary triangle. `e` is the edge at
/// this end of the chain. The neighbour of `e` becomes the edge of an ordinary triangle that joins
/// the same two points in the opposite direction, if there is exactly one such edge and it is
/// manifold.
void linkEnd(unsigned int e, Topology const& topology, unsigned int* neighbors) {
  unsigned int const other = onlyEdge(topology.end(e), topology.start(e), topology);
  neighbors[e] = other;
  if (!edge::isEdge(other)) return;
  if (RawMesh::isNonmanifoldNeighbor(neighbors[other], true)) {
    neighbors[e] = NEIGHBOR_NONMANIFOLD;
  } else {
    neighbors[other] = e;
  }
}

}  // namespace

std::set<unsigned int> RawMesh::getDegeneratedTriangles(Triples const* triangles) {
  std::set<unsigned int> found;
  if (!triangles) return found;
  triangles->forEachUsed([&](unsigned int t) {
    if (degeneratedTriangle((*triangles)[t])) found.insert(found.end(), t);
  });
  return found;
}

void RawMesh::isolateDegeneratedTriangles(std::set<unsigned int> const& degenerated,
                                          Triples const* triangles, EdgeLists* backRefs) {
  removeFromLists(degenerated, triangles, backRefs);
}

void RawMesh::connectDegeneratedTriangles(std::set<unsigned int> const& degenerated,
                                          Triples const* triangles, Triples* neighbors,
                                          EdgeLists* backRefs) {
  Topology const topology(triangles, backRefs);
  unsigned int* const words = neighbors->components().data();
  auto const link = [&](unsigned int e, unsigned int f) {
    words[e] = f;
    words[f] = e;
  };

  // Collects one edge of each degenerated triangle: the first one that joins two different points.
  std::vector<unsigned int> edges;
  for (unsigned int const t : degenerated) {
    unsigned int first = NO_ID;
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const from = topology.start(e), to = topology.end(e);
      words[e] = from == to ? NEIGHBOR_DEGENERATED : NEIGHBOR_BOUNDARY;
      if (from != to && backRefs->valid(from) && backRefs->valid(to)) first = std::min(first, e);
    }
    if (first != NO_ID) edges.push_back(first);
  }

  auto const ends = [&](unsigned int e) {
    return std::minmax({topology.start(e), topology.end(e)});
  };
  std::ranges::stable_sort(edges, {}, ends);
  for (auto first = edges.begin(); first != edges.end();) {
    unsigned int last = *first;
    auto next = first + 1;
    for (; next != edges.end() && ends(*next) == ends(*first); ++next) {
      unsigned int const e =
          topology.start(*next) == topology.end(last) ? *next : reverseEdge(*next, topology);
      link(last, e);
      last = reverseEdge(e, topology);
    }
    linkEnd(reverseEdge(*first, topology), topology, words);
    linkEnd(last, topology, words);
    first = next;
  }
  addToLists(degenerated, triangles, backRefs);
}

void RawMesh::removeDegenerated() {
  std::set<unsigned int> const degenerated = getDegeneratedTriangles(m_triangles);
  removeTriangles({degenerated.begin(), degenerated.end()});
}

void RawMesh::uniqueTrianglesSingleSided() {
  if (!m_triangles) return;
  using Corners = std::array<unsigned int, 3>;
  std::vector<std::pair<Corners, unsigned int>> sorted;
  sorted.reserve(m_triangles->size());
  m_triangles->forEachUsed([&](unsigned int id) {
    Vec3<unsigned int> const& t = (*m_triangles)[id];
    sorted.emplace_back(std::min({Corners{t.x, t.y, t.z}, {t.y, t.z, t.x}, {t.z, t.x, t.y}}), id);
  });
  std::ranges::sort(sorted);

  std::vector<unsigned int> repeated;
  for (std::size_t i = 1; i < sorted.size(); ++i) {
    if (sorted[i].first == sorted[i - 1].first) repeated.push_back(sorted[i].second);
  }
  std::ranges::sort(repeated);
  removeTriangles(repeated);
}

void RawMesh::removeTriangles(std::vector<unsigned int> const& triangles) {
  if (triangles.empty()) return;
  bool const keepNeighbors = updatesTopology();
  if (keepNeighbors) {
    // Removes the triangles one by one only if this is faster than finding all neighbours anew.
    // Each removal reads the lists of edges at the corners, which are long where many triangles
    // meet at a point. So this counts the edges in these lists.
    unsigned long long numEdges = 0;
    for (unsigned int const t : triangles) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        unsigned int const point = m_triangles->components()[e];
        if (m_backRefs->valid(point)) numEdges += m_backRefs->size(point);
      }
    }
    if (numEdges <= 32ULL * m_triangles->size()) {
      for (unsigned int const t : triangles) removeTriangle(t);
      return;
    }
  }

  if (m_backRefs) removeFromLists(triangles, m_triangles, m_backRefs);
  for (TexCoordSetInfo const& set : m_texCoordSets) {
    if (set.backRefs) removeFromLists(triangles, set.indices, set.backRefs);
  }
  for (unsigned int const t : triangles) m_triangles->remove(t);
  bool const wasValid = std::exchange(m_validNeighborInfo, false);
  unsigned int const validTexCoordSets = std::exchange(m_texCoordNeighborInfoValidMask, 0);
  if (!keepNeighbors) return;

  buildNeighborInfo(true, true);
  m_validNeighborInfo = wasValid;
  for (unsigned int s = 0; s < numTexCoordSets(); ++s) {
    if (hasTexCoordNeighbors(s)) buildTexCoordNeighborInfo(s, true, true);
  }
  m_texCoordNeighborInfoValidMask = validTexCoordSets;
}

}  // namespace pxg::geometry
