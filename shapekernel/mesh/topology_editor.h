// Keeps neighbours, back references and states up to date during an edit, either for the points of
// a mesh or for the texture coordinates of a set.
//
// An edit takes these steps: it removes the changed edges from the back references, changes the
// triangles, and adds the edges to the back references again. Then it calls settle with the edges
// that need new neighbours and the points whose state may have changed. The time for this depends
// on the valence of these points, not on the size of the mesh.

#pragma once

#include <span>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// An edge that gets another id during an edit, but keeps its neighbour.
struct MovedEdge {
  unsigned int from;
  unsigned int to;
};

struct RawMesh::TopologyEditor {
  using Edges = std::span<unsigned int const>;

  Triples const* triangles;  // corners of the triangles, or the index triples of a texture set
  Triples* neighbors;
  EdgeLists* backRefs;
  Words* states;
  Triples const* edgeFeatures;  // null for texture sets, and when the mesh has no features

  Topology topology() const { return {triangles, backRefs, neighbors}; }

  void removeFromLists(Edges edges) const;
  void addToLists(Edges edges) const;

  /// Disconnects a triangle that is going to be removed or changed. Removes its edges from the back
  /// references, and updates the neighbours and point states of all other triangles.
  void takeOutTriangle(unsigned int triangle) const;
  /// Disconnects edges from their neighbours and removes them from the back references. Where more
  /// than two edges joined the same points, the remaining ones may become neighbours of each other.
  void takeOut(Edges edges) const;
  /// For edges that get new ids: stores their neighbours under the new ids, and the new ids in the
  /// neighbours.
  void moveLinks(std::span<MovedEdge const> moves) const;
  /// Finds the neighbours of the given edges anew. Then updates the states of their end points and
  /// of morePoints, which are other points around which triangles changed.
  void settle(Edges edges, std::span<unsigned int const> morePoints = {}) const;
  /// Finds the neighbours of all edges between two points anew, and updates the states of both
  /// points.
  void settleBetween(unsigned int a, unsigned int b) const;
  /// Returns true when an edge joins the two points, in either direction.
  bool areJoined(unsigned int a, unsigned int b) const;

  bool isRegular(unsigned int point) const {
    return backRefs->valid(point) && !((*states)[point] & POINT_STATE_BITS);
  }
  /// Marks a point as non-manifold, so that the next call of settle computes its state anew.
  /// Otherwise settle skips points that were regular before.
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
