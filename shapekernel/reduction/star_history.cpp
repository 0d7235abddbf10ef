// Measures how far the triangles that remain after a collapse lie from the points that were removed
// around them.

#include "shapekernel/reduction/star_history.h"

#include "shapekernel/reduction/reducer.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// When the cosine between the normals of two new triangles is below this, sqrDistanceAcrossSpoke()
/// is used in addition to OldSurface::sqrDistanceOfEdges(). sqrDistanceOfEdges() only finds old
/// edges that cross a plane through the edge between the two triangles. At a sharp fold, an old
/// edge can pass over the edge between the triangles without crossing this plane.
constexpr double FOLDED = 0.5;

}  // namespace

void StarHistory::getAssociatedPoints() {
  m_associatedPoints.clear();
  for (unsigned int const e : m_mesh->topology.edgesFrom(m_point)) {
    m_mesh->associatedPoints.forEach(edge::triangle(e), [&](AssociatedPoints::Point const& point) {
      m_associatedPoints.push_back(point);
    });
  }
}

float StarHistory::sqrDistanceToEdge(Vec const& position, unsigned int a, unsigned int b) const {
  return inUnitsOfMesh(math::squaredDistancePointSegment(position, placeOf(m_mesh->points[a]),
                                                         placeOf(m_mesh->points[b])));
}

void StarHistory::prefetchHistory() const {
  for (unsigned int i = 0; i < m_ringSize; ++i) {
    m_mesh->associatedPoints.prefetchPoint(edge::triangle(m_neighbors[i].edge));
  }
  for (unsigned int const id : m_reducer->m_rawStars.neighbors(m_mesh->entries[m_point])) {
    __builtin_prefetch(&m_mesh->points[id]);
  }
}

void StarHistory::getHistory() {
  getAssociatedPoints();
  m_oldSurface.clear();
  m_specialPoints.clear();
  for (AssociatedPoints::Point const& point : m_associatedPoints) {
    if (point.isSpecial()) {
      m_specialPoints.push_back(point);
    } else {
      m_oldSurface.addPoint(placeOf(point.position));
    }
  }
  std::span<unsigned int const> const ids =
      m_reducer->m_rawStars.neighbors(m_mesh->entries[m_point]);
  for (unsigned int const id : ids) {
    if (m_mesh->isPoint(id)) m_oldSurface.addEdge(placeOf(m_mesh->points[id]));
  }
  // Earlier collapses can have given the point neighbours that it didn't have before the reduction.
  // Adds the edges to these neighbours, too. Around a point with many triangles, adds the edges to
  // all neighbours, because it would take long to find the new ones.
  for (unsigned int i = 0; i < m_ringSize; ++i) {
    bool const isKnown =
        !hasManyTriangles() && std::ranges::find(ids, m_neighbors[i].id) != ids.end();
    if (!isKnown) m_oldSurface.addEdge(m_shape.positions[i]);
  }
}

float StarHistory::sqrDistanceOfSpokes(float tooFar) {
  unsigned int begin = 1, end = std::max(m_ringSize, 3u) - 2;
  if (hasManyTriangles()) {
    // Around a point with many triangles, only tests the two inner edges of the new triangles that
    // are nearest to the removed point. Old edges hardly ever cross the other inner edges.
    unsigned int const wedge = m_reducedStar.wedgeAt(Vec());
    begin = std::max(wedge, 1u);
    end = std::min(wedge + 2, end);
  }
  bool const isOnCrease = (m_mesh->topology.features[m_ring->edge] & ~TEXTURE_SEAM) != 0;
  double most = m_oldSurface.sqrDistanceOfEdges(
      m_reducedStar, begin, end, isOnCrease,
      [&](double found) { return found > 0 && inUnitsOfMesh(found) >= tooFar; });
  if (m_reducedStars.innerCosine(m_target) < FOLDED) {
    for (unsigned int i = begin; i < end; ++i) most = std::max(most, sqrDistanceAcrossSpoke(i));
  }
  return inUnitsOfMesh(most);
}

double StarHistory::sqrDistanceAcrossSpoke(unsigned int i) const {
  // Spoke i, an inner edge of the new triangles, divides the neighbours of the point into two
  // groups. Only edges from the point to the group on the far side can cross the spoke.
  bool const isBeyond = m_reducedStar.wedgeAt(Vec()) >= i;
  unsigned int const begin = isBeyond ? 1 : i + 2, end = isBeyond ? i + 1 : m_ringSize;
  Vec const target = m_reducedStar.center(), spoke = m_reducedStar.spoke(i);
  double most = 0;
  for (unsigned int k = begin; k < end; ++k) {
    Vec const neighbor = m_shape.positions[m_target + k];
    most = std::max(
        most, math::squaredDistanceSegmentSegment(Vec(), neighbor, neighbor.squaredLength(), target,
                                                  spoke, spoke.squaredLength())[0]);
  }
  return most;
}

float StarHistory::sqrDistanceOfHistory(float tooFar) {
  if (!std::exchange(m_hasHistory, true)) getHistory();
  ReduceData const& data = *m_reducer->m_data;
  float const infinite = std::numeric_limits<float>::infinity();
  auto const isBeyond = [&](float distance) { return !(distance < data.getMaxSqrDistance()); };
  float result = inUnitsOfMesh(m_oldSurface.sqrDistanceOfPoints(m_reducedStar, [&](double found) {
    float const distance = inUnitsOfMesh(found);
    return isBeyond(distance) || !(distance < tooFar);
  }));
  if (m_oldSurface.hasPoints()) {
    if (isBeyond(result)) return infinite;
    if (!(result < tooFar)) return result;
  }
  for (AssociatedPoints::Point const& point : m_specialPoints) {
    float const distance = sqrMaxDistanceAssociatedPoint(point);
    float const& limit = point.isBoundary ? data.getMaxSqrBoundaryDistance()
                         : m_isBoundary   ? data.getMaxSqrDistance()
                                          : data.getMaxSqrFeatureDistance();
    if (!(distance < limit)) return infinite;
    result = std::max(result, distance);
    if (!(result < tooFar)) return result;
  }

  float const distance = sqrDistanceOfSpokes(tooFar);
  bool const isTooFar =
      m_oldSurface.hasPoints() ? isBeyond(distance) : distance > data.getMaxSqrDistance();
  return isTooFar ? infinite : std::max(result, distance);
}

float StarHistory::sqrMaxDistanceAssociatedPoint(AssociatedPoints::Point const& point) const {
  Vec const position = placeOf(point.position);
  if (!point.isSpecial()) return inUnitsOfMesh(m_reducedStar.sqrDistance(position));
  unsigned int a, b;
  findEdgeToAssociatedPoint(point, a, b);
  return sqrDistanceToEdge(position, a, b);
}

void StarHistory::findEdgeToAssociatedPoint(AssociatedPoints::Point const& point, unsigned int& a,
                                            unsigned int& b) const {
  unsigned int const target = m_ring->id;
  if (!point.isSpecial()) {
    if (m_isBoundary && m_ringSize < 4) {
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
  // The point lay at the edge that collapses. So it is assigned to the edge that replaces the
  // collapsed one.
  if (a == b) findEdgeToAssociate(m_ring->edge, a, b);
}

}  // namespace pxg::geometry
