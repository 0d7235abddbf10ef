// Stores the surface around a point as it was before the reduction, and the edges that the point
// has now. The next collapse replaces the triangles around the point by the reduced star. The
// reduced star must lie close to the stored points and edges.

#pragma once

#include <span>

#include "shapekernel/reduction/reduced_stars.h"

namespace pxg::geometry {

/// Holds removed points and old edges around one point of the mesh. All positions are relative to
/// that point.
class OldSurface {
 public:
  using Vec = math::Vec3<double>;

  void clear() {
    m_points.clear();
    m_ends.clear();
  }
  /// Adds the position of a point that an earlier collapse has removed. Points that lay on a border
  /// or a feature must not be added: their distance is measured to an edge, not to the surface.
  void addPoint(Vec const& position) { m_points.add(position); }
  /// Adds an edge of the point around which the surface is stored. Takes the position of the other
  /// end of the edge.
  void addEdge(Vec const& end) { m_ends.add(end); }
  bool hasPoints() const { return m_points.size() != 0; }

  // Returns the largest squared distance from the points added by addPoint() to the reduced star,
  // the triangles that remain after a collapse. Stops early when isEnough returns true for the
  // largest distance found so far, and returns this distance.
  template <typename F>
  double sqrDistanceOfPoints(ReducedStar const& star, F isEnough);
  /// Returns the largest squared distance between the edges added by addEdge() and the spokes that
  /// they cross. Spokes are the inner edges of the reduced star. Only the spokes from firstSpoke up
  /// to endSpoke (excluded) are tested. Stops early when isEnough returns true for the largest
  /// distance found so far.
  ///
  /// On a crease the surface has two sides, and edges on one side pass near spokes on the other.
  /// With isOnCrease, the test whether an edge crosses a spoke is therefore stricter.
  template <typename F>
  double sqrDistanceOfEdges(ReducedStar const& star, unsigned int firstSpoke, unsigned int endSpoke,
                            bool isOnCrease, F isEnough);

 private:
  /// Returns the indices of the edges added by addEdge() that cross a plane. Takes the normal of
  /// the plane, and as height the dot product of this normal with any point of the plane. The
  /// result is valid until the next call.
  std::span<unsigned int const> edgesAcross(Vec const& plane, double height);
  /// Returns the largest squared distance between a spoke and the edges that pass over it. The
  /// spoke runs from target to target + spoke, and plane is the normal of a plane that contains it.
  ///
  /// An edge only counts when it crosses this plane near the spoke. Seen from the target, the
  /// cosine of the angle between the spoke and the crossing point must be at least leastCosine.
  double sqrDistanceToSpoke(Vec const& target, Vec const& spoke, Vec const& plane,
                            double leastCosine);

  VectorArray m_points;
  VectorArray m_ends;
  // buffer for the result of edgesAcross()
  std::vector<unsigned int> m_crossing;
};

template <typename F>
double OldSurface::sqrDistanceOfPoints(ReducedStar const& star, F isEnough) {
  double most = 0;
  for (unsigned int i = 0; i < m_points.size(); i += 2) {
    math::NumberPair const found = star.sqrDistances(m_points.pair(i));
    most = std::max({most, found[0], found[1]});
    if (!isEnough(most)) continue;
    // The search ends here, because one of these two points is too far from the new triangles.
    // Moves the two points to the front of the list. They are probably too far away for the next
    // collapse as well, and the next search then ends at once.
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
  // An edge only counts as crossing a spoke when the cosine of the angle between the spoke and the
  // crossing point is at least this value. At a crease, the larger value leaves out edges on the
  // other side of the crease.
  double const leastCosine = isOnCrease ? 0.9 : 0.7;
  double most = 0;
  for (unsigned int i = firstSpoke; i < endSpoke && !isEnough(most); ++i) {
    most = std::max(most,
                    sqrDistanceToSpoke(star.center(), star.spoke(i), star.plane(i), leastCosine));
  }
  return most;
}

}  // namespace pxg::geometry
