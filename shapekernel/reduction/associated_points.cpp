// How far the points that have disappeared would lie from a reduced star.

#include "shapekernel/reduction/associated_points.h"

#include "shapekernel/reduction/reducer.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

void Star::getAssociatedPoints() {
  m_associatedPoints.clear();
  for (unsigned int const e : m_mesh->topology.edgesFrom(m_point)) {
    m_mesh->associatedPoints.forEach(edge::triangle(e), [&](AssociatedPoints::Point const& point) {
      m_associatedPoints.push_back(point);
    });
  }
}

float Star::sqrDistanceToEdge(Vec const& place, unsigned int a, unsigned int b) const {
  return inUnitsOfMesh(math::squaredDistancePointSegment(place, placeOf(m_mesh->points[a]),
                                                         placeOf(m_mesh->points[b])));
}

void Star::getOldNeighbors() {
  m_oldNeighbors.clear();
  for (unsigned int const id : m_reducer->m_rawStars.neighbors(m_mesh->entries[m_point])) {
    if (m_mesh->isPoint(id)) m_oldNeighbors.push_back(placeOf(m_mesh->points[id]));
  }
}

float Star::sqrDistanceOfSpokes() {
  unsigned int begin = 1, end = std::max(m_ringSize, 3u) - 2;
  if (end - begin > 32) {
    // Around a point with many triangles an edge hardly crosses more than the nearest planes.
    unsigned int const wedge = m_reducedStar.wedgeAt(Vec());
    begin = std::max(wedge, 1u);
    end = std::min(wedge + 2, end);
  }
  Vec const target = m_reducedStar.center();
  double most = 0;
  for (unsigned int i = begin; i < end; ++i) {
    Vec const spoke = m_reducedStar.spoke(i), plane = m_reducedStar.plane(i);
    double const height = target.dot(plane);
    double const least = std::numeric_limits<float>::epsilon() * plane.squaredLength();
    for (Vec const& old : m_oldNeighbors) {
      // The point and its old neighbour lie on different sides.
      if (!(height * (old.dot(plane) - height) > least)) continue;
      most = std::max(
          most, math::squaredDistanceSegmentSegment(Vec(), old, old.squaredLength(), target, spoke,
                                                    spoke.squaredLength())[0]);
    }
    if (inUnitsOfMesh(most) >= m_tooFar) break;
  }
  return inUnitsOfMesh(most);
}

float Star::sqrDistanceOfHistory() {
  if (!std::exchange(m_hasHistory, true)) {
    getAssociatedPoints();
    getOldNeighbors();
  }
  ReduceData const& data = *m_reducer->m_data;
  float const infinite = std::numeric_limits<float>::infinity();
  float result = 0;
  bool hasRegular = false;
  for (AssociatedPoints::Point& point : m_associatedPoints) {
    float const distance = sqrMaxDistanceAssociatedPoint(point);
    float const& limit = point.isBoundary               ? data.getMaxSqrBoundaryDistance()
                         : point.feature && isRegular() ? data.getMaxSqrFeatureDistance()
                                                        : data.getMaxSqrDistance();
    hasRegular |= !point.isBoundary && !point.feature;
    bool const isBeyond = !(distance < limit);
    result = std::max(result, distance);
    if (!isBeyond && result < m_tooFar) continue;
    // It may well be too far for the next collapse, too.
    std::swap(point, m_associatedPoints.front());
    return isBeyond ? infinite : result;
  }

  bool const isOnSurface = isRegular() && m_mesh->topology.features[m_ring->edge] == 0;
  if (!isOnSurface && !hasRegular) return result;
  float const distance = sqrDistanceOfSpokes();
  bool const isBeyond =
      hasRegular ? !(distance < data.getMaxSqrDistance()) : distance > data.getMaxSqrDistance();
  return isBeyond ? infinite : std::max(result, distance);
}

float Star::sqrMaxDistanceAssociatedPoint(AssociatedPoints::Point const& point) const {
  Vec const place = placeOf(point.position);
  if (!point.isBoundary && !point.feature) return inUnitsOfMesh(m_reducedStar.sqrDistance(place));
  unsigned int a, b;
  findEdgeToAssociatedPoint(point, a, b);
  return a == b ? 0 : sqrDistanceToEdge(place, a, b);
}

void Star::findEdgeToAssociatedPoint(AssociatedPoints::Point const& point, unsigned int& a,
                                     unsigned int& b) const {
  unsigned int const target = m_ring->id;
  if (!point.isBoundary && !point.feature) {
    if (isBoundary() && m_ringSize < 4) {
      findEdgeToAssociate(m_ring->edge, a, b);
    } else {
      a = m_ring[m_reducedStar.wedgeAt(placeOf(point.position)) + 2].id;
      b = target;
    }
    return;
  }
  auto const kept = [&](unsigned int id) { return id == m_point ? target : id; };
  a = kept(m_mesh->topology.start(point.edge));
  b = kept(m_mesh->topology.end(point.edge));
  // The border no longer goes along the collapsed edge.
  if (a == b && point.isBoundary) findEdgeToAssociate(m_ring->edge, a, b);
}

}  // namespace pxg::geometry
