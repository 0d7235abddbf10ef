// Finds the collapse that removes a point at the least cost.

#include "shapekernel/reduction/star.h"

#include <numbers>

#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

namespace {

constexpr float INFINITE = std::numeric_limits<float>::infinity();
constexpr float PI = std::numbers::pi_v<float>;
/// Around a point with very many triangles it would take too long to measure every collapse. Once
/// this many new triangles have been measured, the search ends with the cheapest collapse found so
/// far. A larger value finds cheaper collapses but takes longer.
constexpr unsigned int MOST_MEASURED = 250'000;

/// Returns value / before, or the largest float when the divisor is nearly 0.
float ratio(float value, float before) {
  bool const isAbove = before > std::numeric_limits<float>::epsilon();
  return isAbove ? value / before : std::numeric_limits<float>::max();
}

/// Returns a lower bound of the costs, slightly lowered to allow for rounding. Returns 0 when the
/// costs are not a number.
float lowerBoundOf(RemovalInfo const& info) { return std::max(0.f, info.computeCosts() * 0.9999f); }

}  // namespace

void Star::evaluate(unsigned int const& point, RemovalInfo& info) {
  info.mesh = m_reducer->m_current->mesh;
  info.meshIndex = m_reducer->m_current->index;
  if (!gatherRing(point)) return;
  m_hasHistory = false;
  prefetchHistory();
  if (m_reducer->m_data->areWeightCostsAllowed()) {
    m_distortionBefore = computeMaxDistortion();
    m_dihedralAngleBefore = computeAverageDihedralAngle();
  }
  m_areAllPermitted = areAllCollapsesPermitted();
  m_refusedEdges.clear();
  RemovalInfo best = info;
  if (!findCheapestCollapse(best)) return;
  // A collapse hardly ever makes the surface non-manifold, so only the cheapest one is checked at
  // first. When it fails, all edges are checked and the search starts again.
  if (!isEdgeCollapseValid(best.collapseEdge)) {
    m_areAllPermitted = false;
    for (unsigned int i = 0; i < m_ringSize; ++i) {
      unsigned int const edge = m_neighbors[i].edge;
      if (!isEdgeCollapseValid(edge)) m_refusedEdges.push_back(edge);
    }
    best = info;
    if (!findCheapestCollapse(best)) return;
  }
  info = best;
}

bool Star::findCheapestCollapse(RemovalInfo& info) {
  // A lower bound of the costs of each collapse. It is infinite for collapses that are impossible
  // or already measured.
  m_lowerBounds.resize(m_ringSize);
  float least = INFINITE;
  for (unsigned int i = 0; i < m_ringSize; ++i) {
    float known = knownCosts(i).lowerBound;
    if (!m_areAllPermitted && !canMoveAlong(m_neighbors[i].edge)) known = INFINITE;
    if (hasManyTriangles() && isFoldedAgain(i)) known = INFINITE;
    m_lowerBounds[i] = known;
    least = std::min(least, known);
  }

  m_cheapestTarget = 0;
  // Collapses are measured in groups, which is faster than one by one. A group has at most about
  // 4096 new triangles, which limits the memory for their measurements. A point on a border has
  // only two possible targets, the first and the last neighbour, so there is nothing to group.
  unsigned int const mostAtOnce = !m_isBoundary ? std::max(4096 / m_ringSize, 2u) : 1;
  auto const tryUpTo = [&](float costs) {
    auto const isInQuestion = [&](unsigned int i) {
      return m_lowerBounds[i] <= costs && m_lowerBounds[i] < INFINITE;
    };
    for (unsigned int i = 0; i < m_ringSize;) {
      // Ends the search when MOST_MEASURED new triangles may have been measured: up to m_ringSize
      // for each neighbour before i.
      if (info.collapseEdge != NO_ID && i > MOST_MEASURED / m_ringSize) return;
      unsigned int const first = i;
      while (i < m_ringSize && i - first < mostAtOnce && isInQuestion(i)) {
        m_lowerBounds[i++] = INFINITE;
      }
      if (i == first) {
        ++i;
      } else {
        listCandidates(first, i - first);
        takeCheapestCandidate(info);
      }
    }
  };
  // First measures the collapses that have the lowest of all lower bounds. The costs found there
  // rule out most other collapses, which then needn't be measured.
  tryUpTo(least);
  tryUpTo(info.computeCosts());
  return info.collapseEdge != NO_ID;
}

bool Star::canMoveAlong(unsigned int edge) const {
  // A point on a border may only move along the border.
  bool const leavesBorder = m_isBoundary && edge::isEdge(m_mesh->topology.neighbor(edge));
  return !leavesBorder && m_mesh->mayVanish(edge) && isEdgeCollapsePermitted(edge) &&
         std::ranges::find(m_refusedEdges, edge) == m_refusedEdges.end();
}

bool Star::isFoldedAgain(unsigned int target) {
  unsigned int& fold = knownCosts(target).fold;
  // `fold` is the index of a spoke; 0 when no fold is known.
  if (fold == 0) return false;
  for (unsigned int const i : {fold, fold - 1, fold + 1}) {
    if (i < 1 || i + 2 >= m_ringSize) continue;
    if (cosineAtSpoke(m_shape, target, i) > m_reducer->m_minDihedralCos) continue;
    fold = i;
    return true;
  }
  return false;
}

void Star::listCandidates(unsigned int firstTarget, unsigned int numTargets) {
  m_candidates.clear();
  m_reducedStars.measure(m_shape, firstTarget, numTargets);
  for (unsigned int i = firstTarget; i < firstTarget + numTargets; ++i) {
    setTarget(i);
    CollapseCosts& known = knownCosts(i);
    known.lowerBound = INFINITE;
    if (!isWithinLimits() || !isReducedStarSound()) {
      if (hasManyTriangles()) known.fold = m_reducedStar.sharpestFold();
      continue;
    }
    bool const hasHistory = known.isDistanceKnown();
    float const sqrDistance = hasHistory ? known.sqrDistance() : sqrMaxDistance();
    if (!(sqrDistance < INFINITE)) continue;

    RemovalInfo costs = costsAt(sqrDistance);
    costs.dihedralCosts = leastDihedralCosts();
    known.lowerBound = lowerBoundOf(costs);
    costs.dihedralCosts = dihedralCosts(static_cast<float>(m_reducedStars.leastAverageAngle(i)));
    m_candidates.push_back({i, sqrDistance, lowerBoundOf(costs), false, hasHistory, costs});
  }
}

bool Star::isWithinLimits() const {
  ReduceData const& data = *m_reducer->m_data;
  double const length = m_shape.lengths[m_target];
  return inUnitsOfMesh(length * length) < data.getMaxSqrEdgeLength() &&
         (!m_mesh->normals || !(normalSimilarity() < data.getMaxNormalDeviationCos())) &&
         (m_isBoundary || curvatureDifference() < data.getMaxCurvatureDiff());
}

RemovalInfo Star::costsAt(float sqrDistance) const {
  ReduceData const& data = *m_reducer->m_data;
  RemovalInfo costs(&data, sqrDistance, 1, 1, 1, 1);
  if (!data.areWeightCostsAllowed()) return costs;
  costs.distanceCosts = data.getDistanceWeight() * sqrDistance;
  costs.distortionCosts = ratio(data.getRoundnessWeight() * m_maxDistortion, m_distortionBefore);
  costs.normalDeviationCosts = 0;
  if (m_mesh->normals) {
    float const angle = std::acos(std::clamp(normalSimilarity(), -1.f, 1.f));
    costs.normalDeviationCosts = data.getNormalDeviationWeight() * angle / PI;
  }
  float const difference = m_isBoundary ? 0 : curvatureDifference();
  costs.curvatureCosts = data.getCurvatureWeight() * (1 - difference / data.getMaxCurvatureDiff());
  return costs;
}

float Star::dihedralCosts(float angle) const {
  ReduceData const& data = *m_reducer->m_data;
  if (!data.areWeightCostsAllowed()) return 1;
  return ratio(data.getDihedralWeight() * angle, m_dihedralAngleBefore);
}

float Star::leastDihedralCosts() const {
  ReduceData const& data = *m_reducer->m_data;
  return data.getDihedralWeight() * (1 - std::min(data.getMaxDihedralAngle() / PI, 1.f));
}

void Star::takeCheapestCandidate(RemovalInfo& info) {
  float const best = info.computeCosts();
  while (!m_candidates.empty()) {
    Candidate& candidate = *std::ranges::min_element(m_candidates, {}, &Candidate::lowerBound);
    // Among collapses with equal costs, the one whose target comes first among the neighbours is
    // used.
    bool const isBetter = candidate.lowerBound < best ||
                          (candidate.lowerBound == best && candidate.target < m_cheapestTarget);
    if (!isBetter) return;
    if (candidate.hasAngle && candidate.hasHistory) {
      // This candidate is the cheapest: its costs are exact, and the lower bounds of all others are
      // at least as high.
      unsigned int const edge = m_neighbors[candidate.target].edge;
      candidate.costs.setCollapseInfo(edge, m_mesh->topology.start(edge) == m_point ? 1.f : 0.f);
      candidate.costs.mesh = info.mesh;
      candidate.costs.meshIndex = info.meshIndex;
      info = candidate.costs;
      m_cheapestTarget = candidate.target;
      return;
    }
    setTarget(candidate.target);
    bool const isPossible =
        candidate.hasAngle ? measureHistory(candidate, best) : measureAngle(candidate);
    float const costs = isPossible ? candidate.costs.computeCosts() : INFINITE;
    candidate.lowerBound = costs < INFINITE ? costs : INFINITE;
  }
}

bool Star::measureAngle(Candidate& candidate) {
  candidate.hasAngle = true;
  if (!checkDihedralAngles()) return false;
  candidate.costs.dihedralCosts = dihedralCosts(m_averageDihedralAngle);
  return true;
}

bool Star::measureHistory(Candidate& candidate, float best) {
  candidate.hasHistory = true;
  ReduceData const& data = *m_reducer->m_data;
  float const weight = data.areWeightCostsAllowed() ? data.getDistanceWeight() : 1;
  // Computes the costs for a squared distance of 1. The costs grow in proportion to the squared
  // distance.
  candidate.costs.distanceCosts = weight;
  float const perDistance = candidate.costs.computeCosts();
  // From the squared distance tooFar on, the costs are higher than the best costs so far. So the
  // search for the exact distance can stop there.
  float tooFar = perDistance > 0 ? best / perDistance * 1.0001f : INFINITE;
  // At equal costs, this candidate is preferred to the best one so far, because its target comes
  // first. So if the best costs are 0, a distance of 0 must still be below tooFar.
  if (candidate.target < m_cheapestTarget) {
    tooFar = std::max(tooFar, std::numeric_limits<float>::denorm_min());
  }
  // With a weight below 1, the weighted distance can be below the limit though the distance itself
  // is not. So the limit is applied to the distance here.
  if (weight < 1) tooFar = std::min(tooFar, data.getMaxSqrDistance());

  if (hasManyTriangles()) m_reducedStar.boundPlanes(m_planeBoxes);
  float const sqrDistance = std::max(candidate.sqrDistance, sqrDistanceOfHistory(tooFar));
  candidate.costs.distanceCosts = weight * sqrDistance;
  CollapseCosts& known = knownCosts(candidate.target);
  RemovalInfo costs = candidate.costs;
  costs.dihedralCosts = leastDihedralCosts();
  known.lowerBound = lowerBoundOf(costs);
  if (!(sqrDistance < tooFar)) return false;
  known.setSqrDistance(sqrDistance);
  return true;
}

bool Star::areAllCollapsesPermitted() const {
  if (m_isBoundary || m_mesh->isRestricted || m_mesh->hasEdgeFeatures ||
      !m_reducer->m_data->isRegularEdgeCollapseAllowed() || m_shape.numOuter < m_ringSize) {
    return false;
  }
  unsigned int const* const states = m_mesh->topology.states;
  unsigned int ofRing = 0;
  for (unsigned int i = 0; i < m_ringSize; ++i) ofRing |= states[m_neighbors[i].id];
  return !(states[m_point] & (POINT_BOUNDARY | POINT_FEATURE_BITS)) &&
         !(ofRing & POINT_NONMANIFOLD);
}

bool Star::isEdgeCollapseValid(unsigned int const& edge) {
  Topology const& topology = m_mesh->topology;
  if (!isEdgeCollapsePermitted(edge)) return false;
  if (edge::isEdge(topology.neighbor(edge))) {
    return !m_isBoundary ? !hasOtherCommonNeighbors(edge) : !haveCommonNeighbor(topology, edge);
  }
  // The collapse closes a hole when the hole has only three edges: from the end of this edge, a
  // border edge leads directly to the border point before the removed one.
  unsigned int const before = m_neighbors[m_ringSize - 1].id;
  bool const closesHole =
      std::ranges::any_of(topology.edgesFrom(topology.end(edge)), [&](unsigned int e) {
        return topology.neighbor(e) == NEIGHBOR_BOUNDARY && topology.end(e) == before;
      });
  if (closesHole && !m_reducer->m_data->isClosingHolesAllowed()) return false;
  return !haveCommonNeighbor(topology, edge, closesHole ? before : NO_ID);
}

bool Star::hasOtherCommonNeighbors(unsigned int edge) const {
  Topology const& topology = m_mesh->topology;
  unsigned int const target = topology.end(edge), opposite = topology.neighbor(edge);
  // Two neighbours of the point are always neighbours of the target, too, and don't count: the one
  // before the target in the ring, and the one after it. The list `others` leaves out the one
  // before, and the target itself. It contains the one after, but the edge that leads there from
  // the target, edge::next(edge), is skipped below.
  unsigned int index = 0;
  while (m_neighbors[index].edge != edge) ++index;
  std::span<Neighbor const> const others(&m_neighbors[index + 1], m_ringSize - 2);
  auto const isAmongThem = [&](unsigned int id) {
    return std::ranges::find(others, id, &Neighbor::id) != others.end();
  };
  return std::ranges::any_of(topology.edgesFrom(target), [&](unsigned int e) {
    if (e == edge::next(edge) || e == opposite) return false;
    unsigned int const before = edge::prev(e);
    return isAmongThem(topology.end(e)) ||
           (topology.neighbor(before) == NEIGHBOR_BOUNDARY && isAmongThem(topology.start(before)));
  });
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
  if (has(point, TEXTURE_SEAM) && !keepsSeams(edge)) return false;
  if (!(isFeature ? data.isFeatureEdgeCollapseAllowed() : data.isRegularEdgeCollapseAllowed())) {
    return false;
  }
  // A point on a feature may leave it only if the settings allow this and the target lies on no
  // feature. Borders are tested in the same way here, but canMoveAlong() is stricter: it never lets
  // a point leave its border.
  auto const isHeldBy = [&](unsigned int bits) {
    return has(point, bits) && (has(target, bits) || !data.isFeatureVertexMoveToRegularAllowed());
  };
  return !isHeldBy(POINT_BOUNDARY) && (isFeature || !isHeldBy(POINT_FEATURE_BITS & ~TEXTURE_SEAM));
}

bool Star::keepsSeams(unsigned int edge) const {
  Topology const& topology = m_mesh->topology;
  auto const isSeam = [&](unsigned int e) { return (topology.features[e] & TEXTURE_SEAM) != 0; };
  if (!m_mesh->isTextureSeamEnd[topology.start(edge)]) return isSeam(edge);
  auto const joinsSeams = [&](unsigned int e) {
    return isSeam(edge::next(e)) && isSeam(edge::prev(e));
  };
  return !isSeam(edge) && (joinsSeams(edge) || joinsSeams(topology.neighbor(edge)));
}

}  // namespace pxg::geometry
