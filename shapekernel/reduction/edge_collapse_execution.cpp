// Carries out a collapse, and gives the associated points around it their new places.

#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

void Star::executeEdgeCollapse(unsigned int const& point, unsigned int const& edge,
                               float const& value, Array<unsigned int>& changedPoints) {
  changedPoints.clear();
  if (!gatherRing(point)) return;
  RawMesh& mesh = *m_mesh->mesh;
  Topology const& topology = m_mesh->topology;
  getAssociatedPoints();
  for (unsigned int const e : topology.edgesFrom(point)) {
    m_mesh->associatedPoints.clear(edge::triangle(e));
  }
  collapseStarEdge(edge);

  bool const isLoneTriangle = m_ringSize == 2 && m_neighbors[0].outerNormal == Vec();
  if (isLoneTriangle) {
    // Nothing remains to which points could belong.
    changedPoints = {m_ring[0].id, m_ring[1].id};
    mesh.edgeCollapse(edge, value);
    return;
  }

  // Between which points each associated point will lie, and the removed one.
  m_places.resize(m_associatedPoints.size());
  for (std::size_t i = 0; i < m_places.size(); ++i) {
    findEdgeToAssociatedPoint(m_associatedPoints[i], m_places[i].a, m_places[i].b);
  }
  Place own;
  findEdgeToAssociate(edge, own.a, own.b);
  bool const isFeature = topology.features[edge] != 0;
  unsigned int const kept = m_ring->id;
  mesh.edgeCollapse(edge, value);

  changedPoints.push_back(kept);
  for (unsigned int const e : topology.edgesFrom(kept)) {
    changedPoints.push_back(topology.end(e));
    unsigned int const outer = topology.neighbor(edge::next(e));
    if (edge::isEdge(outer)) changedPoints.push_back(topology.start(edge::prev(outer)));
    unsigned int const before = edge::prev(e);
    if (!edge::isEdge(topology.neighbor(before))) changedPoints.push_back(topology.start(before));
  }

  // Points that find no place any more are forgotten.
  auto const edgeAt = [&](Place const& place, bool anyDirection) {
    unsigned int const e = mesh.findEdge(place.a, place.b);
    return e == NO_ID && anyDirection ? mesh.findEdge(place.b, place.a) : e;
  };
  unsigned int const ownEdge = edgeAt(own, isFeature);
  for (std::size_t i = 0; i < m_places.size(); ++i) {
    AssociatedPoints::Point& associated = m_associatedPoints[i];
    bool const vanished = m_places[i].a == m_places[i].b;
    associated.edge = vanished ? ownEdge : edgeAt(m_places[i], associated.feature != 0);
    if (associated.edge != NO_ID) m_mesh->associatedPoints.add(associated);
  }
  if (ownEdge != NO_ID) m_mesh->associatedPoints.add(newAssociatedPoint(ownEdge));
}

}  // namespace pxg::geometry
