// Visits the triangles around a point, from each one to its neighbour.

#pragma once

#include <algorithm>
#include <memory>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Visits the edges that start at a point, one in each triangle around it:
///
///   for (FanWalk walk(mesh.topology(), point); !walk.stop(); walk.next()) use(walk.edge());
///
/// Around a boundary point the walk begins at the boundary edge that starts there, elsewhere at the
/// edge with the lowest id. Around a non-manifold point it may visit only some of the edges.
class FanWalk {
 public:
  FanWalk(Topology const& topology, unsigned int point) : m_neighbors(topology.neighbors) {
    auto const edges = topology.edgesFrom(point);
    if (edges.empty() || !m_neighbors || !topology.states) return;
    unsigned int const state = topology.states[point] & POINT_STATE_BITS;
    if (state == POINT_UNUSED) return;
    m_edge = edges[0];
    if (state == POINT_BOUNDARY) {
      auto const isOpen = [&](unsigned int e) { return m_neighbors[e] == NEIGHBOR_BOUNDARY; };
      auto const first = std::ranges::find_if(edges, isOpen);
      if (first != edges.end()) m_edge = *first;
    }
    m_first = m_edge;
    m_stepsLeft = edges.size();
    m_numEdges = topology.numEdges;
  }

  /// The current edge. After the walk has stopped: the NEIGHBOR constant at which it ended, or the
  /// first edge again.
  unsigned int const& edge() const { return m_edge; }
  bool stop() const { return m_stepsLeft == 0; }
  void next() {
    m_edge = m_neighbors[edge::prev(m_edge)];
    --m_stepsLeft;
    if (m_edge == m_first || m_edge >= m_numEdges) m_stepsLeft = 0;
  }

 private:
  unsigned int const* m_neighbors;
  unsigned int m_edge = NEIGHBOR_BOUNDARY;
  unsigned int m_first = NEIGHBOR_BOUNDARY;
  // The number of edges that the walk may still visit. Without this limit, wrong neighbours could
  // lead to an endless loop.
  unsigned int m_stepsLeft = 0;
  unsigned int m_numEdges = 0;
};

/// The iterator that RawMesh::fanStart returns. It is valid until the mesh changes. It must be
/// owned by a std::shared_ptr; otherwise operator++ throws std::bad_weak_ptr.
class SHAPEKERNEL_EXPORT RawMesh::FanIterator final
    : public std::enable_shared_from_this<RawMesh::FanIterator>,
      public virtual IRawMesh::IFanIterator {
 public:
  FanIterator(RawMesh const& mesh, unsigned int const& point) : m_walk(mesh.topology(), point) {}

  unsigned int const& operator*() const override { return m_walk.edge(); }
  std::shared_ptr<IFanIterator> operator++() override;
  bool stop() const override { return m_walk.stop(); }

 private:
  FanWalk m_walk;
};

}  // namespace pxg::geometry
