// Which collapse removes a point at the least cost.

#include "shapekernel/reduction/star.h"

#include <numbers>

#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

void Star::evaluate(unsigned int const& point, RemovalInfo& info) {
  info.mesh = m_reducer->m_current->mesh;
  info.meshIndex = m_reducer->m_current->index;
  if (!gatherRing(point)) return;

  Measures current{1, std::numbers::pi_v<float>};
  if (m_reducer->m_data->areWeightCostsAllowed()) {
    current = {computeMaxDistortion(), computeAverageDihedralAngle()};
  }
  RemovalInfo best = info;
  if (!findCheapestCollapse(current, best)) return;
  // Collapses hardly ever spoil the topology, so first the cheapest alone is asked.
  if (!isEdgeCollapseValid(best.collapseEdge)) {
    for (Neighbor& n : m_neighbors) n.isRefused = !isEdgeCollapseValid(n.edge);
    best = info;
    if (!findCheapestCollapse(current, best)) return;
  }
  info = best;
}

bool Star::findCheapestCollapse(Measures const& current, RemovalInfo& info) {
  // What was cheapest last time often still is, and keeps the others short.
  unsigned int first = 0;
  auto const expected = [&](unsigned int i) {
    return std::abs(m_mesh->costs[m_neighbors[i].edge].least);
  };
  for (unsigned int i = 1; isRegular() && i < m_ringSize; ++i) {
    if (expected(i) < expected(first)) first = i;
  }
  unsigned int found = NO_ID;
  auto const offer = [&](unsigned int i) {
    // A point of a border stays on it.
    bool const leavesBorder =
        isBoundary() && edge::isEdge(m_mesh->topology.neighbor(m_neighbors[i].edge));
    if (leavesBorder || m_neighbors[i].isRefused) return;
    // Of equal costs the first in the order of the ring counts.
    bool const winsTies = found != NO_ID && i < found;
    if (offerCollapse(m_neighbors[i], winsTies, current, info)) found = i;
  };
  offer(first);
  for (unsigned int i = 0; i < m_ringSize; ++i) {
    if (i != first) offer(i);
  }
  return found != NO_ID;
}

bool Star::offerCollapse(Neighbor const& target, bool winsTies, Measures const& current,
                         RemovalInfo& info) {
  ReduceData const& data = *m_reducer->m_data;
  unsigned int const edge = target.edge;
  // The arriving edge of a border belongs to another point.
  CollapseCosts forgotten;
  CollapseCosts& known = isRegular() ? m_mesh->costs[edge] : forgotten;
  float const best = info.computeCosts();
  auto const isBetter = [&](float costs) { return costs < best || (winsTies && costs == best); };
  if (!isBetter(known.least) || !m_mesh->mayVanish(edge) || !isEdgeCollapsePermitted(edge)) {
    return false;
  }

  known.least = std::numeric_limits<float>::infinity();
  float const similarity = m_mesh->normals ? target.normal.dot(target.pointNormal) : 1;
  float const bend = isRegular() ? std::abs(meanCurvature(m_point) - target.meanCurvature) : 0;
  if (!(inUnitsOfMesh(target.length * target.length) < data.getMaxSqrEdgeLength()) ||
      (m_mesh->normals && similarity < data.getMaxNormalDeviationCos()) ||
      (isRegular() && !(bend < data.getMaxCurvatureDiff())) || !collapseStarEdge(edge)) {
    return false;
  }

  auto const ratio = [](float value, float before) {
    bool const isAbove = before > std::numeric_limits<float>::epsilon();
    return isAbove ? value / before : std::numeric_limits<float>::max();
  };
  constexpr float PI = std::numbers::pi_v<float>;
  RemovalInfo found(&data, 1, 1, 1, 1, 1);
  if (data.areWeightCostsAllowed()) {
    found.distanceCosts = data.getDistanceWeight();
    found.distortionCosts = ratio(data.getRoundnessWeight() * m_maxDistortion, current.distortion);
    // The least that the limit of the angles allows.
    found.dihedralCosts =
        data.getDihedralWeight() * std::max(0.f, 1 - data.getMaxDihedralAngle() / PI);
    found.normalDeviationCosts =
        m_mesh->normals
            ? data.getNormalDeviationWeight() * std::acos(std::clamp(similarity, -1.f, 1.f)) / PI
            : 0;
    found.curvatureCosts = data.getCurvatureWeight() * (1 - bend / data.getMaxCurvatureDiff());
  }

  // The costs grow with the distance: from some distance on, they are higher than the best so far.
  // A little is left for rounding.
  float const leastPerDistance = found.computeCosts();
  auto const isTooFar = [&](float sqrDistance) {
    // 0 also when the product is no number.
    known.least = std::max(0.f, leastPerDistance * sqrDistance * 0.9999f);
    float const perDistance = found.computeCosts();
    m_tooFar =
        perDistance > 0 ? best / perDistance * 1.0001f : std::numeric_limits<float>::infinity();
    if (winsTies) m_tooFar = std::max(m_tooFar, std::numeric_limits<float>::denorm_min());
    return !(sqrDistance < m_tooFar);
  };
  bool const isMeasured = known.sqrDistance >= 0;
  float sqrDistance = isMeasured ? known.sqrDistance : sqrMaxDistance();
  if (isTooFar(sqrDistance) || !checkDihedralAngles()) return false;
  if (data.areWeightCostsAllowed()) {
    found.dihedralCosts =
        ratio(data.getDihedralWeight() * m_averageDihedralAngle, current.dihedralAngle);
    if (isTooFar(sqrDistance)) return false;
  }
  if (!isMeasured) {
    sqrDistance = std::max(sqrDistance, sqrDistanceOfHistory());
    if (isTooFar(sqrDistance)) return false;
    known.sqrDistance = sqrDistance;
  }

  found.distanceCosts *= sqrDistance;
  if (!isBetter(found.computeCosts())) return false;
  found.setCollapseInfo(edge, m_mesh->topology.start(edge) == m_point ? 1.f : 0.f);
  found.mesh = info.mesh;
  found.meshIndex = info.meshIndex;
  info = found;
  return true;
}

bool Star::isEdgeCollapseValid(unsigned int const& edge) {
  Topology const& topology = m_mesh->topology;
  if (!isEdgeCollapsePermitted(edge)) return false;
  if (edge::isEdge(topology.neighbor(edge))) return !haveCommonNeighbor(topology, edge);
  // The border after the next edge may already be back where it came from.
  unsigned int const before = m_neighbors[m_ringSize - 1].id;
  bool const closesHole =
      std::ranges::any_of(topology.edgesFrom(topology.end(edge)), [&](unsigned int e) {
        return topology.neighbor(e) == NEIGHBOR_BOUNDARY && topology.end(e) == before;
      });
  if (closesHole && !m_reducer->m_data->isClosingHolesAllowed()) return false;
  return !haveCommonNeighbor(topology, edge, closesHole ? before : NO_ID);
}

bool Star::isEdgeCollapsePermitted(unsigned int edge) const {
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

  if (!isInner) return data.isBoundaryEdgeCollapseAllowed();
  if (has(topology.start(edge::prev(opposite)), POINT_NONMANIFOLD)) return false;
  bool const isFeature = topology.features[edge] != 0;
  if (!(isFeature ? data.isFeatureEdgeCollapseAllowed() : data.isRegularEdgeCollapseAllowed())) {
    return false;
  }
  // A point leaves a border or a feature only for a regular point, if at all.
  auto const leaves = [&](unsigned int bits) {
    return has(point, bits) && (has(target, bits) || !data.isFeatureVertexMoveToRegularAllowed());
  };
  return !leaves(POINT_BOUNDARY) && (isFeature || !leaves(POINT_FEATURE_BITS));
}

}  // namespace pxg::geometry
