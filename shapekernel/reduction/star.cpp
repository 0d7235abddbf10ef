// Which collapse removes a point at the least cost.

#include "shapekernel/reduction/star.h"

#include <numbers>

#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

namespace {

constexpr float INFINITE = std::numeric_limits<float>::infinity();
constexpr float PI = std::numbers::pi_v<float>;

float ratio(float value, float before) {
  bool const isAbove = before > std::numeric_limits<float>::epsilon();
  return isAbove ? value / before : std::numeric_limits<float>::max();
}

}  // namespace

void Star::evaluate(unsigned int const& point, RemovalInfo& info) {
  info.mesh = m_reducer->m_current->mesh;
  info.meshIndex = m_reducer->m_current->index;
  if (!gatherRing(point)) return;
  if (m_reducer->m_data->areWeightCostsAllowed()) {
    m_distortionBefore = computeMaxDistortion();
    m_dihedralAngleBefore = computeAverageDihedralAngle();
  }
  RemovalInfo best = info;
  if (!findCheapestCollapse(best)) return;
  // Collapses hardly ever spoil the topology, so first the cheapest alone is asked.
  if (!isEdgeCollapseValid(best.collapseEdge)) {
    for (unsigned int i = 0; i < m_ringSize; ++i) {
      m_neighbors[i].isRefused = !isEdgeCollapseValid(m_neighbors[i].edge);
    }
    best = info;
    if (!findCheapestCollapse(best)) return;
  }
  info = best;
}

bool Star::findCheapestCollapse(RemovalInfo& info) {
  // What each collapse costs at least; infinite for those that are out of question, or done.
  m_leastCosts.resize(m_ringSize);
  float least = INFINITE;
  for (unsigned int i = 0; i < m_ringSize; ++i) {
    float const known = knownCosts(i).least;
    m_leastCosts[i] = known < INFINITE && isTarget(m_neighbors[i]) ? known : INFINITE;
    least = std::min(least, m_leastCosts[i]);
  }

  m_cheapestTarget = 0;
  unsigned int const mostAtOnce = isRegular() ? std::max(4096 / m_ringSize, 2u) : 1;
  auto const tryUpTo = [&](float costs) {
    for (unsigned int i = 0; i < m_ringSize; ++i) {
      unsigned int const first = i;
      while (i < m_ringSize && i < first + mostAtOnce && m_leastCosts[i] <= costs &&
             m_leastCosts[i] < INFINITE) {
        m_leastCosts[i++] = INFINITE;
      }
      if (i == first) continue;
      listOffers(first, i - first);
      takeCheapestOffer(info);
      --i;
    }
  };
  // What can be cheapest keeps the others short.
  tryUpTo(least);
  tryUpTo(info.computeCosts());
  return info.collapseEdge != NO_ID;
}

bool Star::isTarget(Neighbor const& neighbor) const {
  // A point of a border stays on it.
  bool const leavesBorder = isBoundary() && edge::isEdge(m_mesh->topology.neighbor(neighbor.edge));
  return !leavesBorder && !neighbor.isRefused && m_mesh->mayVanish(neighbor.edge) &&
         isEdgeCollapsePermitted(neighbor.edge);
}

void Star::listOffers(unsigned int firstTarget, unsigned int numTargets) {
  ReduceData const& data = *m_reducer->m_data;
  m_offers.clear();
  m_reducedStars.measure(m_shape, firstTarget, numTargets);
  for (unsigned int i = firstTarget; i < firstTarget + numTargets; ++i) {
    setTarget(i);
    CollapseCosts& known = knownCosts(i);
    known.least = INFINITE;
    double const length = m_shape.lengths[i];
    float const similarity = m_mesh->normals ? m_ring->normal.dot(m_ring->pointNormal) : 1;
    float const bend = isRegular() ? curvatureDifference() : 0;
    if (!(inUnitsOfMesh(length * length) < data.getMaxSqrEdgeLength()) ||
        (m_mesh->normals && similarity < data.getMaxNormalDeviationCos()) ||
        (isRegular() && !(bend < data.getMaxCurvatureDiff())) || !collapseStarEdge(m_ring->edge)) {
      continue;
    }

    Offer offer;
    offer.target = i;
    offer.hasHistory = known.sqrDistance >= 0;
    offer.sqrDistance = offer.hasHistory ? known.sqrDistance : sqrMaxDistance();
    offer.costs = RemovalInfo(&data, offer.sqrDistance, 1, 1, 1, 1);
    if (data.areWeightCostsAllowed()) {
      offer.costs.distanceCosts *= data.getDistanceWeight();
      offer.costs.distortionCosts =
          ratio(data.getRoundnessWeight() * m_maxDistortion, m_distortionBefore);
      offer.costs.normalDeviationCosts =
          m_mesh->normals
              ? data.getNormalDeviationWeight() * std::acos(std::clamp(similarity, -1.f, 1.f)) / PI
              : 0;
      offer.costs.curvatureCosts =
          data.getCurvatureWeight() * (1 - bend / data.getMaxCurvatureDiff());
    }
    // The triangles around the star can change: what the limit of the angles allows remains.
    known.least = offer.leastCosts(leastDihedralCosts());
    offer.least = offer.leastCosts(dihedralCosts(
        static_cast<float>(m_reducedStars.leastAverageAngle(i)), m_dihedralAngleBefore));
    if (offer.sqrDistance < INFINITE) m_offers.push_back(offer);
  }
}

float Star::dihedralCosts(float angle, float angleBefore) const {
  ReduceData const& data = *m_reducer->m_data;
  return data.areWeightCostsAllowed() ? ratio(data.getDihedralWeight() * angle, angleBefore) : 1;
}

float Star::leastDihedralCosts() const {
  return dihedralCosts(PI - std::min(m_reducer->m_data->getMaxDihedralAngle(), PI), PI);
}

void Star::takeCheapestOffer(RemovalInfo& info) {
  while (true) {
    float const best = info.computeCosts();
    // Of equal costs the first in the order of the ring counts.
    auto const isBetter = [&](Offer const& offer) {
      return offer.least < best || (offer.least == best && offer.target < m_cheapestTarget);
    };
    Offer* next = nullptr;
    for (Offer& offer : m_offers) {
      if (isBetter(offer) && (!next || offer.least < next->least)) next = &offer;
    }
    if (!next) return;
    if (next->hasAngle && next->hasHistory) {
      // All others cost at least as much.
      unsigned int const edge = m_neighbors[next->target].edge;
      next->costs.setCollapseInfo(edge, m_mesh->topology.start(edge) == m_point ? 1.f : 0.f);
      next->costs.mesh = info.mesh;
      next->costs.meshIndex = info.meshIndex;
      info = next->costs;
      m_cheapestTarget = next->target;
      return;
    }
    setTarget(next->target);
    bool const isPossible = next->hasAngle ? measureHistory(*next, best) : measureAngle(*next);
    next->least = isPossible ? next->costs.computeCosts() : INFINITE;
  }
}

bool Star::measureAngle(Offer& offer) {
  offer.hasAngle = true;
  if (!checkDihedralAngles()) return false;
  offer.costs.dihedralCosts = dihedralCosts(m_averageDihedralAngle, m_dihedralAngleBefore);
  return true;
}

bool Star::measureHistory(Offer& offer, float best) {
  // The costs grow with the distance: from some distance on, they are higher than the best so far.
  // A little is left for rounding.
  ReduceData const& data = *m_reducer->m_data;
  float const weight = data.areWeightCostsAllowed() ? data.getDistanceWeight() : 1;
  offer.costs.distanceCosts = weight;
  float const perDistance = offer.costs.computeCosts();
  m_tooFar = perDistance > 0 ? best / perDistance * 1.0001f : INFINITE;
  if (offer.target < m_cheapestTarget) {
    m_tooFar = std::max(m_tooFar, std::numeric_limits<float>::denorm_min());
  }

  offer.hasHistory = true;
  float const sqrDistance = std::max(offer.sqrDistance, sqrDistanceOfHistory());
  offer.costs.distanceCosts = weight * sqrDistance;
  CollapseCosts& known = knownCosts(offer.target);
  known.least = offer.leastCosts(leastDihedralCosts());
  if (!(sqrDistance < m_tooFar)) return false;
  known.sqrDistance = sqrDistance;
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
