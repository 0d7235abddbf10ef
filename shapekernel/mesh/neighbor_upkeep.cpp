// Keeps neighbours, back references and point states true when a triangle comes or goes.
//
// Only edges between the corners of that triangle can change. Degenerated triangles, which name a
// point twice, stand aside meanwhile and find their neighbours after all others.

#include <algorithm>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/mesh/neighborhood.h"

namespace pxg::geometry {

namespace {

using EdgeLists = RawMesh::EdgeLists;
using Triples = RawMesh::Triples;
using Words = RawMesh::Words;

/// Calls f for the degenerated triangles with an edge from one point to another.
template <typename F>
void forEachDegenerated(Triples const& triangles, EdgeLists const& backRefs, unsigned int from,
                        unsigned int to, F f) {
  Topology const topology(&triangles, &backRefs);
  for (unsigned int const e : topology.edgesFrom(from)) {
    unsigned int const t = edge::triangle(e);
    if (topology.end(e) == to && triangles.valid(t) && RawMesh::degeneratedTriangle(triangles[t])) {
      f(t);
    }
  }
}

/// Those that run along an edge of a triangle, and those that run along edges of these.
std::set<unsigned int> degeneratedAlong(Vec3<unsigned int> const& corners, Triples const& triangles,
                                        EdgeLists const& backRefs) {
  std::set<unsigned int> found;
  SmallArray<Vec3<unsigned int>, 8> waiting = {corners};
  while (!waiting.empty()) {
    Vec3<unsigned int> const t = waiting.back();
    waiting.pop_back();
    for (int c = 0; c < 3; ++c) {
      forEachDegenerated(triangles, backRefs, t[c], t[(c + 1) % 3], [&](unsigned int other) {
        if (found.insert(other).second) waiting.push_back(triangles[other]);
      });
    }
  }
  return found;
}

/// Takes the edges of the triangles away from their neighbours.
void unlink(std::set<unsigned int> const& triangles, Triples& neighbors) {
  std::span<unsigned int> const words = neighbors.components();
  for (unsigned int const t : triangles) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (neighbors.valid(edge::triangle(words[e]))) words[words[e]] = NEIGHBOR_NONE;
      words[e] = NEIGHBOR_NONE;
    }
  }
}

/// Of the points of a triangle that came or went, and of those that stood aside meanwhile.
void updateStates(Vec3<unsigned int> const& corners, std::set<unsigned int> const& aside,
                  Triples const* triangles, Triples const* neighbors, EdgeLists const* backRefs,
                  Words* states, Triples const* edgeFeatures) {
  SmallArray<unsigned int, 8> points = {corners.x, corners.y, corners.z};
  for (unsigned int const t : aside) {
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

}  // namespace

void RawMesh::doUpdateNeighborInfo(bool on) {
  m_updateNeighbors = on;
  if (on && !validNeighborInfo()) buildNeighborInfo(false, false);
}

unsigned int RawMesh::addTriangle(Vec3<unsigned int> const& corners) {
  unsigned int const triangle = m_triangles->add(corners);
  if (keepsNeighborInfo()) {
    addTriangleNeighborUpdate(triangle, m_triangles, m_backRefs, m_edgeNeighbors, m_pointStates,
                              m_edgeFeatures);
    // Sets with index triples follow when the triangle gets its texture coordinates.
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
  std::set<unsigned int> aside = degeneratedAlong(corners, *triangles, *backRefs);
  if (degeneratedTriangle(corners)) aside.insert(triangle);
  if (!aside.empty()) {
    unlink(aside, *neighbors);
    isolateDegeneratedTriangles(aside, triangles, backRefs);
  }
  if (!degeneratedTriangle(corners)) {
    for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) {
      updateNeighborInfoForEdge(triangles, backRefs, neighbors, e);
      addEdgeToBackRefs(e, triangles, backRefs);
    }
  }
  if (!aside.empty()) connectDegeneratedTriangles(aside, triangles, neighbors, backRefs);
  updateStates(corners, aside, triangles, neighbors, backRefs, states, edgeFeatures);
}

void RawMesh::removeTriangle(unsigned int triangle) {
  if (!triangleValid(triangle)) return;
  if (!keepsNeighborInfo()) {
    for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) removeEdgeFromBackRefs(e);
    m_triangles->remove(triangle);
    m_validNeighborInfo = false;
    m_texCoordNeighborInfoValidMask = 0;
    return;
  }

  SmallArray<Vec3<unsigned int>, 1 + MAX_SETS> flags;
  forEachNeighborhood([&](Neighborhood const& n) {
    flags.push_back({});
    preRemoveTriangleNeighborUpdate(flags.back(), triangle, n.neighbors);
  });
  for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) removeEdgeFromBackRefs(e);
  Vec3<unsigned int> const* next = flags.begin();
  forEachNeighborhood([&](Neighborhood const& n) {
    postRemoveTriangleNeighborUpdate((*n.triangles)[triangle], *next++, n.triangles, n.neighbors,
                                     n.backRefs, n.states, n.edgeFeatures);
  });
  m_triangles->remove(triangle);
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
  std::set<unsigned int> const aside = degeneratedAlong(corners, *triangles, *backRefs);
  if (!aside.empty()) {
    unlink(aside, *neighbors);
    isolateDegeneratedTriangles(aside, triangles, backRefs);
  }
  for (int c = 0; c < 3; ++c) {
    if (!flags[c]) continue;
    updateNeighborInfoBetween(triangles, backRefs, neighbors, corners[c], corners[(c + 1) % 3]);
    updateNeighborInfoBetween(triangles, backRefs, neighbors, corners[c], corners[(c + 2) % 3]);
  }
  if (!aside.empty()) connectDegeneratedTriangles(aside, triangles, neighbors, backRefs);
  updateStates(corners, aside, triangles, neighbors, backRefs, states, edgeFeatures);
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
