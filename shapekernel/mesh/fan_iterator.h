// Walks around a point from triangle to triangle.

#pragma once

#include <algorithm>
#include <memory>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Stands on an edge that starts at the point, one after the other until stop() is true:
///
///   for (FanWalk walk(mesh.topology(), point); !walk.stop(); walk.next()) use(walk.edge());
///
/// Around a regular point these are all of them. Around a boundary point the walk begins at the
/// edge beyond which the surface ends, elsewhere at the lowest one.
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

  /// In the end the NEIGHBOR word at which the walk ended, or the first edge again.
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
  unsigned int m_stepsLeft = 0;  // whatever the neighbours say, no more than there are edges
  unsigned int m_numEdges = 0;
};

/// What hosts walk with; RawMesh::fanStart makes it. Good while the mesh stays as it is. A step
/// needs a shared pointer to the iterator, else it throws std::bad_weak_ptr.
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
