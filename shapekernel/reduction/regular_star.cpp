#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

bool RegularStar::collapseStarEdge(unsigned int const& edge) {
  setTargetOf(edge);
  return isReducedStarSound();
}

bool RegularStar::isReducedStarSound() {
  return m_ringSize >= 3 && normalsFit(m_ringSize - 2) && curvaturesFit(m_ringSize - 2) &&
         computeReducedCommonStuff();
}

float RegularStar::sqrMaxDistance() const {
  float distance;
  if (m_mesh->topology.features[m_ring->edge] == 0) {
    distance = inUnitsOfMesh(m_reducedStars.sqrDistance(m_shape, m_target));
  } else {
    unsigned int a, b;
    // The point lies on a feature, so its distance to the feature is measured.
    // findEdgeToAssociate() finds the edge along which the feature runs after the collapse. When
    // the feature ends at the point, there is no such edge. The distance is then measured to the
    // neighbour into which the point moves.
    if (!findEdgeToAssociate(m_ring->edge, a, b)) a = b;
    distance = sqrDistanceToEdge(Vec(), a, b);
  }
  bool const isBeyond = distance > m_reducer->m_data->getMaxSqrDistance();
  return isBeyond ? std::numeric_limits<float>::infinity() : distance;
}

bool RegularStar::findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                                      unsigned int& b) const {
  Topology const& topology = m_mesh->topology;
  b = m_ring->id;
  if (unsigned int const feature = topology.features[edge]) {
    // The point lies on a feature that runs from the target, the neighbour into which the point
    // moves, through the point to another neighbour. After the collapse, the feature runs directly
    // from that neighbour to the target. When there are several such neighbours, chooses the one
    // for which this line is nearest to the removed point.
    a = NO_ID;
    float nearest = std::numeric_limits<float>::max();
    auto const keepIfNearer = [&](Neighbor const& neighbor, unsigned int e) {
      if (!(topology.features[e] & feature)) return;
      float const distance = sqrDistanceToEdge(Vec(), neighbor.id, b);
      if (!(distance < nearest)) return;
      nearest = distance;
      a = neighbor.id;
    };
    Neighbor const& last = m_ring[m_ringSize - 1];
    for (unsigned int i = 1; i < m_ringSize; ++i) keepIfNearer(m_ring[i], m_ring[i].edge);
    keepIfNearer(m_ring[1], edge::next(edge));
    keepIfNearer(last, edge::prev(topology.neighbor(edge)));
    if (a != NO_ID) return true;
  }
  a = m_ring[m_reducedStar.wedgeAt(Vec()) + 2].id;
  return m_mesh->topology.features[edge] == 0;
}

AssociatedPoints::Point RegularStar::newAssociatedPoint(unsigned int const& edge) const {
  return {m_point, edge, m_mesh->features[m_point], false, m_mesh->points[m_point]};
}

}  // namespace pxg::geometry
