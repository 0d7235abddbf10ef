// Which collapse removes a point at the least cost.

#include "shapekernel/reduction/star.h"

#include <numbers>

#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

void Star::evaluate(unsigned int const& point, RemovalInfo& info) {
  info.mesh = m_reducer->m_current->mesh;
  info.meshIndex = m_reducer->m_current->index;
  if (!gatherRing(point)) return;
  getAssociatedPoints();

  Measures current{1, std::numbers::pi_v<float>};
  if (m_reducer->m_data->areWeightCostsAllowed()) {
    current = {computeMaxDistortion(), computeAverageDihedralAngle()};
  }
  for (unsigned int i = 0; i < m_ringSize; ++i) {
    unsigned int const edge = m_neighbors[i].edge;
    // A point of a border stays on it.
    if (isBoundary() && edge::isEdge(m_mesh->topology.neighbor(edge))) continue;
    offerCollapse(edge, current, info);
  }
}

void Star::offerCollapse(unsigned int edge, Measures const& current, RemovalInfo& info) {
  ReduceData const& data = *m_reducer->m_data;
  if (!m_mesh->mayVanish(edge) || !collapseStarEdge(edge) ||
      !(inUnitsOfMesh(m_ring->length * m_ring->length) < data.getMaxSqrEdgeLength())) {
    return;
  }
  float const similarity = m_mesh->normals ? m_ring->normal.dot(m_ring->pointNormal) : 1;
  if (similarity < data.getMaxNormalDeviationCos() && m_mesh->normals) return;
  float bend = 0;
  if (isRegular()) {
    bend = std::abs(meanCurvature(m_point) - meanCurvature(m_ring->id));
    if (!(bend < data.getMaxCurvatureDiff())) return;
  }

  RemovalInfo found(&data, 1, 1, 1, 1, 1);
  if (data.areWeightCostsAllowed()) {
    auto const ratio = [](float value, float before) {
      bool const isAbove = before > std::numeric_limits<float>::epsilon();
      return isAbove ? value / before : std::numeric_limits<float>::max();
    };
    found.distanceCosts = data.getDistanceWeight();
    found.distortionCosts = ratio(data.getRoundnessWeight() * m_maxDistortion, current.distortion);
    found.dihedralCosts =
        ratio(data.getDihedralWeight() * m_averageDihedralAngle, current.dihedralAngle);
    found.normalDeviationCosts = data.getNormalDeviationWeight() *
                                 std::acos(std::clamp(similarity, -1.f, 1.f)) /
                                 std::numbers::pi_v<float>;
    found.curvatureCosts = data.getCurvatureWeight() * (1 - bend / data.getMaxCurvatureDiff());
  }

  // The costs grow with the distance: from here on, they would be higher than the best so far.
  float const perDistance = found.computeCosts();
  float const best = info.computeCosts();
  m_tooFar =
      perDistance > 0 ? best / perDistance * 1.0001f : std::numeric_limits<float>::infinity();

  float sqrDistance;
  if (!measureDistance(sqrDistance)) return;
  found.distanceCosts *= sqrDistance;
  if (!(found.computeCosts() < best) || !isEdgeCollapseValid(edge)) return;
  found.setCollapseInfo(edge, m_mesh->topology.start(edge) == m_point ? 1.f : 0.f);
  found.mesh = info.mesh;
  found.meshIndex = info.meshIndex;
  info = found;
}

bool Star::measureDistance(float& sqrDistance) const {
  ReduceData const& data = *m_reducer->m_data;
  sqrDistance = sqrMaxDistance();
  if (isRegular() ? sqrDistance > data.getMaxSqrDistance()
                  : !(sqrDistance < data.getMaxSqrBoundaryDistance())) {
    return false;
  }
  for (AssociatedPoints::Point const& point : m_associatedPoints) {
    if (!(sqrDistance < m_tooFar)) return false;
    float const distance = sqrMaxDistanceAssociatedPoint(point);
    float const& limit = point.isBoundary               ? data.getMaxSqrBoundaryDistance()
                         : point.feature && isRegular() ? data.getMaxSqrFeatureDistance()
                                                        : data.getMaxSqrDistance();
    if (!(distance < limit)) return false;
    sqrDistance = std::max(sqrDistance, distance);
  }
  return sqrDistance < m_tooFar;
}

bool Star::isEdgeCollapseValid(unsigned int const& edge) {
  ReduceData const& data = *m_reducer->m_data;
  Topology const& topology = m_mesh->topology;
  auto const has = [&](unsigned int id, unsigned int bits) {
    return (topology.states[id] & bits) != 0;
  };
  unsigned int const point = topology.start(edge), target = topology.end(edge);
  unsigned int const next = edge::next(edge), opposite = topology.neighbor(edge);
  bool const isInner = edge::isEdge(opposite);
  if (RawMesh::isNonmanifoldNeighbor(topology.neighbor(next), true) ||
      has(target, POINT_NONMANIFOLD) || has(topology.end(next), POINT_NONMANIFOLD)) {
    return false;
  }

  if (!isInner) {
    if (!data.isBoundaryEdgeCollapseAllowed()) return false;
    // The border after the next edge may already be back where it came from.
    unsigned int const before = m_ring[m_ringSize - 1].id;
    bool const closesHole = std::ranges::any_of(topology.edgesFrom(target), [&](unsigned int e) {
      return topology.neighbor(e) == NEIGHBOR_BOUNDARY && topology.end(e) == before;
    });
    if (closesHole && !data.isClosingHolesAllowed()) return false;
    return !haveCommonNeighbor(topology, edge, closesHole ? before : NO_ID);
  }

  if (has(topology.start(edge::prev(opposite)), POINT_NONMANIFOLD)) return false;
  bool const isFeature = topology.features[edge] != 0;
  if (!(isFeature ? data.isFeatureEdgeCollapseAllowed() : data.isRegularEdgeCollapseAllowed())) {
    return false;
  }
  // A point leaves a border or a feature only for a regular point, if at all.
  auto const leaves = [&](unsigned int bits) {
    return has(point, bits) && (has(target, bits) || !data.isFeatureVertexMoveToRegularAllowed());
  };
  return !leaves(POINT_BOUNDARY) && !(!isFeature && leaves(POINT_FEATURE_BITS)) &&
         !haveCommonNeighbor(topology, edge);
}

}  // namespace pxg::geometry
