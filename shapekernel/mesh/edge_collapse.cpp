// Shrinks an edge to a point.
//
// One end survives and takes over the triangles of the other. The triangles along the edge go, and
// what lay beyond their two other edges comes together. Where both ends knew a third point, more
// than two edges can meet then; isEdgeCollapseValid tells beforehand.

#include <algorithm>
#include <utility>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/neighborhood.h"

namespace pxg::geometry {

namespace {

using Ids = SmallArray<unsigned int, 32>;

bool haveCommon(Ids& a, Ids& b) {
  if (a.size() < b.size()) std::swap(a, b);
  // Few are compared faster than sorted.
  bool const isSorted = b.size() > 32;
  if (isSorted) std::ranges::sort(b);
  return std::ranges::any_of(a, [&](unsigned int id) {
    return isSorted ? std::ranges::binary_search(b, id) : std::ranges::count(b, id) != 0;
  });
}

/// Lets the corners of the removed point show what the kept one does, up to creases where they
/// showed something else on the far side.
template <typename T>
void followKept(Topology const& topology, CornerAttribute<T>& attribute, unsigned int edge,
                bool forward) {
  unsigned int const opposite = topology.neighbor(edge);
  bool const isInner = opposite < topology.numEdges;
  unsigned int const removed = forward ? topology.start(edge) : topology.end(edge);
  unsigned int const numGone = isInner ? 2 : 1;
  unsigned int numLeft = std::max(topology.edgesFrom(removed).size(), numGone) - numGone;

  // Walks away from one of the triangles that go, around the removed point. True when it ends at
  // the other one.
  auto const walk = [&](unsigned int e, bool startsAtRemoved, unsigned int other) {
    unsigned int const kept = attribute.id(startsAtRemoved ? edge::next(e) : e);
    unsigned int at = startsAtRemoved ? e : edge::next(e);
    T shown = attribute.value(at);
    for (;; --numLeft) {
      unsigned int const border = startsAtRemoved ? edge::prev(at) : at;
      unsigned int const beyond = topology.neighbor(border);
      if (beyond >= topology.numEdges) return false;
      at = startsAtRemoved ? beyond : edge::next(beyond);
      if (edge::triangle(at) == edge::triangle(other)) return true;
      if (numLeft == 0) return false;
      T const before = std::exchange(shown, attribute.value(at));
      bool const isCrease =
          topology.features && (topology.features[border] | topology.features[beyond]) != 0;
      if (isCrease && !(shown == before)) return false;
      attribute.id(at) = kept;
    }
  };
  if (!walk(edge, forward, opposite) && isInner) walk(opposite, !forward, edge);
}

}  // namespace

bool haveCommonNeighbor(Topology const& topology, unsigned int edge, unsigned int except) {
  unsigned int const next = edge::next(edge);
  unsigned int const opposite = topology.neighbor(edge);
  bool const isInner = edge::isEdge(opposite);
  auto const isBoundary = [&](unsigned int e) { return topology.neighbor(e) == NEIGHBOR_BOUNDARY; };
  Ids aroundStart, aroundEnd;
  for (unsigned int const e : topology.edgesFrom(topology.start(edge))) {
    if (e == edge || (isInner && e == edge::next(opposite))) continue;
    aroundStart.push_back(topology.end(e));
    unsigned int const before = edge::prev(e);
    if (isBoundary(e) || isBoundary(before)) aroundStart.push_back(topology.start(before));
  }
  for (unsigned int const e : topology.edgesFrom(topology.end(edge))) {
    if (e == next || e == opposite) continue;
    if (topology.end(e) != except) aroundEnd.push_back(topology.end(e));
    unsigned int const before = edge::prev(e);
    if (isBoundary(before) && topology.start(before) != except) {
      aroundEnd.push_back(topology.start(before));
    }
  }
  return haveCommon(aroundStart, aroundEnd);
}

bool RawMesh::isEdgeCollapseValid(unsigned int edge) const {
  if (!canEdit(edge::triangle(edge))) return false;
  Topology const topology = this->topology();
  unsigned int const next = edge::next(edge);
  if (isNonmanifoldNeighbor(topology.neighbor(next), true)) return false;

  auto const isManifold = [&](unsigned int point) {
    return m_backRefs->valid(point) && !(topology.states[point] & POINT_NONMANIFOLD);
  };
  unsigned int const opposite = topology.neighbor(edge);
  bool const isInner = edgeValid(opposite);
  if (!isManifold(topology.end(edge)) || !isManifold(topology.end(next)) ||
      (isInner && !isManifold(topology.start(edge::prev(opposite))))) {
    return false;
  }

  return !haveCommonNeighbor(topology, edge);
}

void RawMesh::edgeCollapse(unsigned int const& edge, float const& t) {
  unsigned int const triangle = edge::triangle(edge);
  if (!canEdit(triangle)) return;
  unsigned int const other = edge::triangle(m_edgeNeighbors->components()[edge]);
  t < 0.5f ? edgeCollapseBackward(edge, t) : edgeCollapseForward(edge, t);
  if (triangleValid(other) && other != triangle) m_triangles->remove(other);
  m_triangles->remove(triangle);
}

void RawMesh::edgeCollapseBackward(unsigned int edge, float t) { collapseEdge(edge, t, false); }
void RawMesh::edgeCollapseForward(unsigned int edge, float t) { collapseEdge(edge, t, true); }

void RawMesh::collapseEdge(unsigned int edge, float t, bool forward) {
  unsigned int const next = edge::next(edge);
  unsigned int const opposite = m_edgeNeighbors->components()[edge];

  forEachAttribute([&](auto& attribute) {
    if (attribute.kind() == MeshArray::TANGENTS || !attribute.isIndexed()) return;
    // Texture coordinates with a neighbourhood of their own collapse as points do.
    if (attribute.kind() == MeshArray::TEXCOORDS && hasTexCoordNeighborhood(attribute.set()))
      return;
    edgeCollapseHelper(edge, &attribute.indices(), forward);
  });

  auto const moveKept = [&](auto& values, Triples const& corners) {
    unsigned int const a = corners.components()[edge], b = corners.components()[next];
    if (values.valid(a) && values.valid(b))
      values[forward ? b : a] = values[a] * (1 - t) + values[b] * t;
  };
  moveKept(*m_points, *m_triangles);
  m_bboxValid = false;
  edgeCollapseHelper(edge, m_triangles, m_edgeNeighbors, m_backRefs, m_pointStates, m_edgeFeatures,
                     forward);

  for (unsigned int s = 0; s < numTexCoordSets(); ++s) {
    if (!hasTexCoordNeighborhood(s)) {
      invalidateTexCoordNeighborInfo(s);
      continue;
    }
    TexCoordSetInfo& set = m_texCoordSets[s];
    moveKept(*set.texCoords, *set.indices);
    m_texCoordBBoxValidMask &= ~(1u << s);
    if (!hasExplicitTexCoordIndices(s)) {
      invalidateTexCoordNeighborInfo(s);
      continue;
    }
    auto const collapse = [&](unsigned int e, bool towardsEnd) {
      edgeCollapseHelper(e, set.indices, set.edgeNeighbors, set.backRefs, set.states, nullptr,
                         towardsEnd);
    };
    bool const isSeam = set.edgeNeighbors->components()[edge] != opposite;
    collapse(edge, forward);
    if (isSeam && edgeValid(opposite)) collapse(opposite, !forward);
  }
}

void RawMesh::edgeCollapseHelper(unsigned int edge, Triples* triangles, Triples* neighbors,
                                 EdgeLists* backRefs, Words* states, Triples* edgeFeatures,
                                 bool forward) {
  Neighborhood const n{triangles, neighbors, backRefs, states, edgeFeatures};
  std::span<unsigned int> const corners = triangles->components();
  std::span<unsigned int> const words = neighbors->components();
  unsigned int const start = corners[edge], end = corners[edge::next(edge)];
  unsigned int const kept = forward ? end : start, removed = forward ? start : end;

  // The edges of the triangles that go, and those beyond them, which come together.
  Ids gone = {edge, edge::next(edge), edge::prev(edge)};
  unsigned int const opposite = words[edge];
  if (opposite == m_edgeNeighbors->components()[edge] && edgeValid(opposite) &&
      edge::triangle(opposite) != edge::triangle(edge)) {
    for (unsigned int const e : {opposite, edge::next(opposite), edge::prev(opposite)}) {
      gone.push_back(e);
    }
  }
  Ids open, points;
  for (unsigned int const e : gone) {
    unsigned int const beyond = words[e];
    if (edgeValid(beyond) && std::ranges::find(gone, beyond) == gone.end()) {
      open.push_back(beyond);
    }
    points.push_back(corners[e]);
  }
  for (std::size_t i = 0; edgeFeatures && i < gone.size(); i += 3) {
    unsigned int const a = words[gone[i + 1]], b = words[gone[i + 2]];
    std::span<unsigned int> const features = edgeFeatures->components();
    if (edgeValid(a) && edgeValid(b)) features[a] = features[b] |= features[a];
  }
  n.takeOut({gone.data(), gone.size()});

  bool const wereRegular = n.isRegular(kept) && n.isRegular(removed);
  if (kept != removed && backRefs->valid(kept) && backRefs->valid(removed)) {
    // Triangles elsewhere that show the same texture coordinate keep it.
    unsigned int const point = m_triangles->components()[forward ? edge::next(edge) : edge];
    Topology::EdgeList const edges = n.topology().edgesFrom(removed);
    Ids moved;
    for (unsigned int const e : edges) {
      if (!edgeValid(e)) continue;
      if (triangles == m_triangles || m_triangles->components()[e] == point) moved.push_back(e);
    }
    // Edges to points that both ends know come together.
    bool const movesAll = moved.size() == edges.size();
    auto const visit = [&](unsigned int e, unsigned int other) {
      if (!movesAll || other == kept || n.areJoined(kept, other)) open.push_back(e);
    };
    for (unsigned int const e : edges) {
      if (!edgeValid(e)) continue;
      unsigned int const before = edge::prev(e);
      visit(e, corners[edge::next(e)]);
      // One with a neighbour is settled with it.
      if (!edge::isEdge(words[before]) || corners[before] == kept || !movesAll) {
        visit(before, corners[before]);
      }
    }
    if (movesAll) {
      backRefs->clear(removed);
    } else {
      n.removeFromLists({moved.data(), moved.size()});
    }
    for (unsigned int const e : moved) corners[e] = kept;
    n.addToLists({moved.data(), moved.size()});
  }

  if (!wereRegular) n.forgetState(kept);
  n.settle({open.data(), open.size()}, {points.data(), points.size()});
}

void RawMesh::edgeCollapseHelper(unsigned int edge, Triples* indices, bool forward) {
  forEachAttribute([&](auto& attribute) {
    if (&attribute.indices() == indices) followKept(topology(), attribute, edge, forward);
  });
}

}  // namespace pxg::geometry
