// Collapses an edge into a point.
//
// One end of the edge is kept and takes over the triangles of the other end. The triangles at the
// edge are removed. In each of them, the neighbours at its two other edges become neighbours of
// each other. If the ends of the edge have another common neighbour, more than two triangles can
// meet at an edge afterwards. isEdgeCollapseValid checks this beforehand.

#include <algorithm>
#include <utility>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/topology_editor.h"

namespace pxg::geometry {

namespace {

using Ids = SmallArray<unsigned int, 32>;

/// Updates an attribute when an edge is collapsed: gives the triangle corners around the removed
/// end of the edge the attribute value of the kept end. Stops at an edge with a feature if the
/// attribute value jumps there, so that the jump remains.
template <typename T>
void followKept(Topology const& topology, CornerAttribute<T>& attribute, unsigned int edge,
                bool forward) {
  unsigned int const opposite = topology.neighbor(edge);
  bool const isInner = opposite < topology.numEdges;
  unsigned int const removed = forward ? topology.start(edge) : topology.end(edge);
  unsigned int const numRemoved = isInner ? 2 : 1;
  unsigned int numLeft = std::max(topology.edgesFrom(removed).size(), numRemoved) - numRemoved;

  // Goes around the removed end of the collapsed edge, from the triangle of edge `e` towards the
  // triangle of edge `other`, and gives each corner on the way the value of the kept end. Returns
  // true when it reaches the triangle of `other`, false when it stops before.
  auto const walk = [&](unsigned int e, bool startsAtRemoved, unsigned int other) {
    unsigned int const kept = attribute.id(startsAtRemoved ? edge::next(e) : e);
    unsigned int at = startsAtRemoved ? e : edge::next(e);
    T currentValue = attribute.value(at);
    for (;; --numLeft) {
      unsigned int const border = startsAtRemoved ? edge::prev(at) : at;
      unsigned int const beyond = topology.neighbor(border);
      if (beyond >= topology.numEdges) return false;
      at = startsAtRemoved ? beyond : edge::next(beyond);
      if (edge::triangle(at) == edge::triangle(other)) return true;
      if (numLeft == 0) return false;
      T const before = std::exchange(currentValue, attribute.value(at));
      bool const isCrease =
          topology.features && (topology.features[border] | topology.features[beyond]) != 0;
      if (isCrease && !(currentValue == before)) return false;
      attribute.id(at) = kept;
    }
  };
  if (!walk(edge, forward, opposite) && isInner) walk(opposite, !forward, edge);
}

}  // namespace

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
    // Skips texture coordinates that have neighbours of their own. These are collapsed below, in
    // the same way as points.
    if (attribute.kind() == MeshArray::TEXCOORDS && canEditTexCoordTopology(attribute.set()))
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
    if (!canEditTexCoordTopology(s)) {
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

/// The data and the steps of one edge collapse. `n` gives access to the triangles and neighbours
/// that change: either those of the mesh, or those of a texture-coordinate set, in which texture
/// coordinates take the place of points.
struct RawMesh::Collapse {
  RawMesh const& mesh;
  TopologyEditor const& n;
  unsigned int edge;
  unsigned int kept, removed;  // the two ends of the edge
  Ids removedEdges = {};       // edges of the triangles that are removed
  Ids toSettle = {};           // edges that need new neighbours
  Ids points = {};             // points around which triangles change

  bool isRemoved(unsigned int e) const {
    return std::ranges::find(removedEdges, e) != removedEdges.end();
  }
  unsigned int word(unsigned int e) const { return n.neighbors->components()[e]; }

  /// Collects the edges of the triangles that disappear: the triangle of the collapsed edge and its
  /// neighbour. In a texture-coordinate set, the neighbour is left out at a texture seam, because
  /// the edge there is collapsed by a call of its own.
  ///
  /// Also collects the edges next to these triangles, which will need new neighbours, and the
  /// points around them.
  void findTriangles() {
    auto const add = [&](unsigned int e) {
      for (unsigned int const f : {e, edge::next(e), edge::prev(e)}) removedEdges.push_back(f);
    };
    add(edge);
    unsigned int const opposite = word(edge);
    if (opposite == mesh.m_edgeNeighbors->components()[edge] && mesh.edgeValid(opposite) &&
        !isRemoved(opposite)) {
      add(opposite);
    }
    for (unsigned int const e : removedEdges) {
      if (mesh.edgeValid(word(e)) && !isRemoved(word(e))) toSettle.push_back(word(e));
      points.push_back(n.topology().start(e));
    }
  }

  /// Merges the features of two edges that become neighbours because the triangle between them is
  /// removed. Both get the features of either.
  void joinFeatures(Triples& edgeFeatures) const {
    std::span<unsigned int> const features = edgeFeatures.components();
    for (std::size_t i = 0; i < removedEdges.size(); i += 3) {
      unsigned int const a = word(removedEdges[i + 1]), b = word(removedEdges[i + 2]);
      if (mesh.edgeValid(a) && mesh.edgeValid(b)) features[a] = features[b] |= features[a];
    }
  }

  /// Moves triangles from the removed end of the collapsed edge to the kept end. Moves only
  /// triangles whose corner there is the mesh point `point`. In a texture-coordinate set, triangles
  /// at other points can use the same texture coordinate; they keep it.
  void moveTriangles(Triples& triangles, unsigned int point) {
    if (kept == removed || !n.backRefs->valid(kept) || !n.backRefs->valid(removed)) return;
    Topology const topology = n.topology();
    Topology::EdgeList const edges = topology.edgesFrom(removed);
    Ids moved;
    for (unsigned int const e : edges) {
      if (mesh.edgeValid(e) && mesh.m_triangles->components()[e] == point) moved.push_back(e);
    }
    bool const movesAll = moved.size() == edges.size();
    for (unsigned int const e : edges) {
      if (mesh.edgeValid(e)) collectEdgesToSettle(e, movesAll);
    }
    if (movesAll) {
      n.backRefs->clear(removed);
    } else {
      n.removeFromLists({moved.data(), moved.size()});
    }
    for (unsigned int const e : moved) triangles.components()[e] = kept;
    n.addToLists({moved.data(), moved.size()});
  }

 private:
  /// Looks at one triangle that has a corner at the removed point, and collects those of its edges
  /// that need new neighbours after the collapse. Only its two edges at this corner can need them.
  /// `e` is the one that starts there.
  ///
  /// If all triangles at the removed point move to the kept point (movesAll), their edges keep
  /// their neighbours, with two exceptions: an edge that comes to lie on another edge at the kept
  /// point, and an edge that shrinks to a point, because such an edge can't have a neighbour. Only
  /// these edges are collected then. If some triangles stay behind, moved ones can lose their
  /// neighbours, so both edges are collected.
  void collectEdgesToSettle(unsigned int e, bool movesAll) {
    Topology const topology = n.topology();
    auto const visit = [&](unsigned int f, unsigned int other) {
      if (!movesAll || other == kept || n.areJoined(kept, other)) toSettle.push_back(f);
    };
    visit(e, topology.end(e));
    // The edge `before` ends at the point that the collapse removes. If it has a neighbour, the
    // neighbour starts at this point and is collected by the call for its own triangle. The two
    // edges get their new neighbours together, so `before` need not be collected as well.
    unsigned int const before = edge::prev(e), other = topology.start(before);
    if (!edge::isEdge(word(before)) || other == kept || !movesAll) visit(before, other);
  }
};

void RawMesh::edgeCollapseHelper(unsigned int edge, Triples* triangles, Triples* neighbors,
                                 EdgeLists* backRefs, Words* states, Triples* edgeFeatures,
                                 bool forward) {
  TopologyEditor const n{triangles, neighbors, backRefs, states, edgeFeatures};
  unsigned int const start = n.topology().start(edge), end = n.topology().end(edge);
  Collapse collapse{*this, n, edge, forward ? end : start, forward ? start : end};
  collapse.findTriangles();
  if (edgeFeatures) collapse.joinFeatures(*edgeFeatures);
  n.takeOut({collapse.removedEdges.data(), collapse.removedEdges.size()});

  bool const wereRegular = n.isRegular(collapse.kept) && n.isRegular(collapse.removed);
  // Finds the mesh point whose triangles are moved. For the points of the mesh, this is the removed
  // point. Texture coordinates are collapsed after the points, when these triangles are at the kept
  // point already.
  unsigned int const keptPoint = m_triangles->components()[forward ? edge::next(edge) : edge];
  collapse.moveTriangles(*triangles, triangles == m_triangles ? collapse.removed : keptPoint);
  if (!wereRegular) n.forgetState(collapse.kept);
  n.settle({collapse.toSettle.data(), collapse.toSettle.size()},
           {collapse.points.data(), collapse.points.size()});
}

void RawMesh::edgeCollapseHelper(unsigned int edge, Triples* indices, bool forward) {
  forEachAttribute([&](auto& attribute) {
    if (&attribute.indices() == indices) followKept(topology(), attribute, edge, forward);
  });
}

}  // namespace pxg::geometry
