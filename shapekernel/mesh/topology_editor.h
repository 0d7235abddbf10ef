// What lies around the points of a mesh, or around the coordinates of a texture set, for edits that
// keep it true.
//
// An edit takes the changed edges out of the lists, changes the triangles, puts the edges in again,
// and then names the edges whose neighbours are to be found anew and the points whose state may be
// another. All of that costs time that grows with the valence of these points alone.

#pragma once

#include <span>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// An edge that lives on under another id.
struct MovedEdge {
  unsigned int from;
  unsigned int to;
};

struct RawMesh::TopologyEditor {
  using Edges = std::span<unsigned int const>;

  Triples const* triangles;  // or the index triples of a texture set
  Triples* neighbors;
  EdgeLists* backRefs;
  Words* states;
  Triples const* edgeFeatures;  // may be null

  Topology topology() const { return {triangles, backRefs, neighbors}; }

  void removeFromLists(Edges edges) const;
  void addToLists(Edges edges) const;

  /// Leaves a triangle without neighbours, and all others true.
  void takeOutTriangle(unsigned int triangle) const;
  /// Removes edges from the lists and from between their ends, where others may now be neighbours.
  void takeOut(Edges edges) const;
  /// Gives the neighbours of edges to those that take their place.
  void moveLinks(std::span<MovedEdge const> moves) const;
  /// Finds the neighbours of edges anew, and the states of their ends and of more points around
  /// which triangles changed.
  void settle(Edges edges, std::span<unsigned int const> morePoints = {}) const;
  /// The same for all edges between two points.
  void settleBetween(unsigned int a, unsigned int b) const;
  /// Whether an edge joins the two points.
  bool areJoined(unsigned int a, unsigned int b) const;

  bool isRegular(unsigned int point) const {
    return backRefs->valid(point) && !((*states)[point] & POINT_STATE_BITS);
  }
  /// For a point that settle would take for a regular one still.
  void forgetState(unsigned int point) const {
    if (backRefs->valid(point)) (*states)[point] |= POINT_NONMANIFOLD;
  }
};

inline RawMesh::TopologyEditor RawMesh::topologyEditor() const {
  return {m_triangles, m_edgeNeighbors, m_backRefs, m_pointStates, m_edgeFeatures};
}

inline RawMesh::TopologyEditor RawMesh::texCoordTopologyEditor(unsigned int set) const {
  TexCoordSetInfo const& info = m_texCoordSets[set];
  return {info.indices, info.edgeNeighbors, info.backRefs, info.states, nullptr};
}

template <typename F>
void RawMesh::forEachTopologyEditor(F&& f) {
  f(topologyEditor());
  for (unsigned int s = 0; s < m_texCoordSets.size(); ++s) {
    if (canEditTexCoordTopology(s)) {
      f(texCoordTopologyEditor(s));
    } else {
      invalidateTexCoordNeighborInfo(s);
    }
  }
}

}  // namespace pxg::geometry
