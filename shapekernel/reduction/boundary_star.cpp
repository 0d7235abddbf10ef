#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

bool BoundaryStar::collapseStarEdge(unsigned int const& edge) {
  setTargetOf(edge);
  return isReducedStarSound();
}

bool BoundaryStar::collapseStarEdgeSpecial(unsigned int const& edge) {
  return collapseStarEdge(edge);
}

bool BoundaryStar::isReducedStarSound() {
  // Compares the target with the other neighbours of the point, because the collapse connects the
  // target with all of them.
  //
  // Some comparisons are left out, though they would make sense: with them, reductions would give
  // other results. When the target is the first neighbour, its normal isn't compared with that of
  // the last neighbour. When the target is the last neighbour, no curvatures are compared.
  m_specialCase = m_mesh->topology.end(m_ring->edge) == m_point;
  return normalsFit(m_specialCase ? m_ringSize - 1 : m_ringSize - 2) &&
         (m_specialCase || curvaturesFit(m_ringSize - 1)) && computeReducedCommonStuff();
}

float BoundaryStar::sqrMaxDistance() const {
  unsigned int a, b;
  findEdgeToAssociate(m_ring->edge, a, b);
  float distance = sqrDistanceToEdge(Vec(), a, b);
  if (isLoneTriangle()) {
    // The removed point belongs to a single triangle without neighbours, which the collapse deletes
    // completely. No surface remains to which a distance could be measured. The length of the
    // longer of the two triangle edges at the point is used instead.
    double const length = std::max(m_shape.lengths[0], m_shape.lengths[1]);
    distance = inUnitsOfMesh(length * length);
  }
  bool const isBelow = distance < m_reducer->m_data->getMaxSqrBoundaryDistance();
  return isBelow ? distance : std::numeric_limits<float>::infinity();
}

bool BoundaryStar::isEdgeCollapseValid(unsigned int const& edge) {
  bool const arrives = m_mesh->topology.end(edge) == m_point;
  return arrives ? isEdgeCollapseValidSpecial(edge) : Star::isEdgeCollapseValid(edge);
}

bool BoundaryStar::isEdgeCollapseValidSpecial(unsigned int const& edge) {
  return isEdgeCollapsePermitted(edge) && !haveCommonNeighbor(m_mesh->topology, edge);
}

bool BoundaryStar::isEdgeCollapsePermitted(unsigned int edge) const {
  ReduceData const& data = *m_reducer->m_data;
  Topology const& topology = m_mesh->topology;
  if (topology.end(edge) != m_point) return Star::isEdgeCollapsePermitted(edge);
  unsigned int const before = edge::prev(edge);
  if (RawMesh::isNonmanifoldNeighbor(topology.neighbor(before), true) ||
      (topology.states[topology.start(before)] & POINT_NONMANIFOLD)) {
    return false;
  }
  bool const isFeature = (topology.states[topology.start(edge)] & POINT_FEATURE_BITS) != 0;
  return data.isBoundaryEdgeCollapseAllowed() &&
         (!isFeature || data.isBoundaryVertexMoveToRegularAllowed());
}

bool BoundaryStar::findEdgeToAssociate(unsigned int const&, unsigned int& a,
                                       unsigned int& b) const {
  a = m_ring[m_specialCase ? 0 : m_ringSize - 1].id;
  b = m_ring[m_specialCase ? 1 : 0].id;
  return true;
}

AssociatedPoints::Point BoundaryStar::newAssociatedPoint(unsigned int const& edge) const {
  return {m_point, edge, 0, true, m_mesh->points[m_point]};
}

}  // namespace pxg::geometry
