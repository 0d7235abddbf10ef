// The surface around a point as it was before the reduction, and as earlier collapses have left it:
// a reduced star must lie close to both.

#pragma once

#include <span>

#include "shapekernel/reduction/reduced_stars.h"

namespace pxg::geometry {

/// All places are seen from the point.
class OldSurface {
 public:
  using Vec = math::Vec3<double>;

  void clear() {
    m_points.clear();
    m_ends.clear();
  }
  /// One that has disappeared here, and belonged to no border or feature.
  void addPoint(Vec const& place) { m_points.add(place); }
  /// Of an edge that leaves the point.
  void addEdge(Vec const& end) { m_ends.add(end); }
  bool hasPoints() const { return m_points.size() != 0; }

  // The largest squared distances to a reduced star, or the first with which isEnough agrees.
  template <typename F>
  double sqrDistanceOfPoints(ReducedStar const& star, F isEnough);
  /// Of the edges, from the spokes that they cross; only some spokes are asked. On a crease the
  /// surface has two sides, and edges of one pass near spokes of the other.
  template <typename F>
  double sqrDistanceOfEdges(ReducedStar const& star, unsigned int firstSpoke, unsigned int endSpoke,
                            bool isOnCrease, F isEnough);

 private:
  /// The edges that cross the plane at a spoke, until it is asked again.
  std::span<unsigned int const> edgesAcross(Vec const& plane, double height);
  double sqrDistanceToSpoke(Vec const& target, Vec const& spoke, Vec const& plane,
                            double leastCosine);

  VectorArray m_points;
  VectorArray m_ends;
  std::vector<unsigned int> m_crossing;
};

template <typename F>
double OldSurface::sqrDistanceOfPoints(ReducedStar const& star, F isEnough) {
  double most = 0;
  for (unsigned int i = 0; i < m_points.size(); i += 2) {
    math::NumberPair const found = star.sqrDistances(m_points.pair(i));
    most = std::max({most, found[0], found[1]});
    if (!isEnough(most)) continue;
    // They may well be too far for the next collapse, too.
    VectorArray::VecPair const first = m_points.pair(0);
    m_points.setPair(0, m_points.pair(i));
    m_points.setPair(i, first);
    break;
  }
  return most;
}

template <typename F>
double OldSurface::sqrDistanceOfEdges(ReducedStar const& star, unsigned int firstSpoke,
                                      unsigned int endSpoke, bool isOnCrease, F isEnough) {
  double const leastCosine = isOnCrease ? 0.9 : 0.7;
  double most = 0;
  for (unsigned int i = firstSpoke; i < endSpoke && !isEnough(most); ++i) {
    most = std::max(most,
                    sqrDistanceToSpoke(star.center(), star.spoke(i), star.plane(i), leastCosine));
  }
  return most;
}

}  // namespace pxg::geometry
