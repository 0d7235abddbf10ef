// Carries out a collapse. Points that were removed earlier belong to the triangles that cover their
// positions. When the collapse replaces these triangles, the points are assigned to the new ones.

#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

void Star::executeEdgeCollapse(unsigned int const& point, unsigned int const& edge,
                               float const& value, Array<unsigned int>& changedPoints) {
  changedPoints.clear();
  if (!gatherRing(point)) return;
  Topology const& topology = m_mesh->topology;
  getAssociatedPoints();
  for (unsigned int const e : topology.edgesFrom(point)) {
    m_mesh->associatedPoints.clear(edge::triangle(e));
  }
  collapseStarEdge(edge);

  if (isLoneTriangle()) {
    // The collapse deletes the only triangle of the point. The points that were removed earlier are
    // forgotten, because no triangle is left that could cover their positions.
    changedPoints = {m_ring[0].id, m_ring[1].id};
    meshEdgeCollapse(edge, value);
    markOutdatedPoints(false, changedPoints);
    return;
  }

  // Each removed point is stored at an edge of the mesh. Finds the edges at which the points will
  // be stored after the collapse: the point that is being removed, and all points that were removed
  // around it before. The edges are given by their end points, because some of them only exist
  // after the collapse.
  m_newEdges.resize(m_associatedPoints.size());
  for (std::size_t i = 0; i < m_newEdges.size(); ++i) {
    findEdgeToAssociatedPoint(m_associatedPoints[i], m_newEdges[i].a, m_newEdges[i].b);
  }
  EndPoints own;
  findEdgeToAssociate(edge, own.a, own.b);
  bool const isFeature = topology.features[edge] != 0;
  unsigned int const kept = m_ring->id;
  bool const isPlain = isPlainCollapse();
  meshEdgeCollapse(edge, value);
  listChangedPoints(kept, changedPoints);
  markOutdatedPoints(isPlain, changedPoints);

  // The edges at which the removed points will lie are known by their end points. Now that the
  // collapse is done, each point is stored at its edge. A point is forgotten when the mesh has no
  // such edge.
  RawMesh const& mesh = *m_mesh->mesh;
  auto const edgeAt = [&](EndPoints const& ends, bool anyDirection) {
    unsigned int const e = mesh.findEdge(ends.a, ends.b);
    return e == NO_ID && anyDirection ? mesh.findEdge(ends.b, ends.a) : e;
  };
  unsigned int const ownEdge = edgeAt(own, isFeature);
  for (std::size_t i = 0; i < m_newEdges.size(); ++i) {
    AssociatedPoints::Point& associated = m_associatedPoints[i];
    associated.edge = edgeAt(m_newEdges[i], associated.feature != 0);
    if (associated.edge != NO_ID) m_mesh->associatedPoints.add(associated);
  }
  if (ownEdge != NO_ID) m_mesh->associatedPoints.add(newAssociatedPoint(ownEdge));
}

void Star::listChangedPoints(unsigned int kept, Array<unsigned int>& changedPoints) const {
  Topology const& topology = m_mesh->topology;
  auto const add = [&](unsigned int p) {
    if (m_mesh->isPoint(p)) changedPoints.push_back(p);
  };
  add(kept);
  for (unsigned int const e : topology.edgesFrom(kept)) {
    add(topology.end(e));
    unsigned int const outer = topology.neighbor(edge::next(e));
    if (edge::isEdge(outer)) add(topology.start(edge::prev(outer)));
    unsigned int const before = edge::prev(e);
    if (!edge::isEdge(topology.neighbor(before))) add(topology.start(before));
  }
}

bool Star::isPlainCollapse() const {
  auto const isFeature = [&](unsigned int p) {
    return (m_mesh->topology.states[p] & POINT_FEATURE_BITS) != 0;
  };
  return !m_isBoundary && !m_mesh->hasStrayCorners && !isFeature(m_point) &&
         !isFeature(m_ring->id) &&
         std::ranges::none_of(m_associatedPoints, &AssociatedPoints::Point::isSpecial);
}

void Star::markOutdatedPoints(bool isPlain, Array<unsigned int> const& changedPoints) {
  Topology const& topology = m_mesh->topology;
  auto const forget = [&](unsigned int p) {
    m_mesh->isOutdated[p] = true;
    for (unsigned int const e : topology.edgesFrom(p)) m_mesh->costs[e].forgetAllButFold();
  };
  if (!isPlain || hasManyTriangles()) {
    for (unsigned int const p : changedPoints) {
      forget(p);
      // Which collapses are allowed for a point also depends on the state of its neighbours. So all
      // neighbours of the changed points are evaluated again, too.
      for (unsigned int const e : topology.edgesFrom(p)) {
        for (unsigned int const other : {topology.end(e), topology.start(edge::prev(e))}) {
          if (m_mesh->isPoint(other)) m_mesh->isOutdated[other] = true;
        }
      }
    }
    return;
  }

  // Marks the points that must be evaluated again. The target is the point that remains.
  //   - All old neighbours of the removed point: the triangles around them have changed.
  //   - Neighbours of the target that are next to another old neighbour of the removed point.
  //   - The far corner of each triangle that shares an edge with a new triangle.
  unsigned int const kept = changedPoints[0];
  std::span<Neighbor const> const ring(m_neighbors.data(), m_ringSize);
  for (Neighbor const& n : ring) forget(n.id);
  auto const isInRing = [&](unsigned int p) {
    return std::ranges::find(ring, p, &Neighbor::id) != ring.end();
  };
  auto const visitNeighbor = [&](unsigned int p) {
    auto const meetsRing = [&](unsigned int e) {
      unsigned int const a = topology.end(e), b = topology.start(edge::prev(e));
      return (a != kept && isInRing(a)) || (b != kept && isInRing(b));
    };
    if (std::ranges::any_of(topology.edgesFrom(p), meetsRing)) m_mesh->isOutdated[p] = true;
  };
  for (unsigned int const e : topology.edgesFrom(kept)) {
    unsigned int const a = topology.end(e), b = topology.start(edge::prev(e));
    visitNeighbor(a);
    if (!edge::isEdge(topology.neighbor(edge::prev(e)))) visitNeighbor(b);
    unsigned int const outer = topology.neighbor(edge::next(e));
    if (edge::isEdge(outer) && isInRing(a) && isInRing(b)) {
      m_mesh->isOutdated[topology.start(edge::prev(outer))] = true;
    }
  }
}

}  // namespace pxg::geometry
