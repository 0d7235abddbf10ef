// Stores the surface around a point as it was before the reduction, and the edges that the point
// has now. The triangles that remain after the next collapse, the reduced star, must lie close to
// all of this.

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
  /// or a feature must not be added.
  void addPoint(Vec const& position) { m_points.add(position); }
  /// Adds an edge that starts at the point in the middle, given the position of its other end.
  void addEdge(Vec const& end) { m_ends.add(end); }
  bool hasPoints() const { return m_points.size() != 0; }

  // Returns the largest squared distance from the added points to the reduced star, the triangles
  // that remain after a collapse. Stops early when isEnough returns true for the largest distance
  // so far, and returns that one.
  template <typename F>
  double sqrDistanceOfPoints(ReducedStar const& star, F isEnough);
  /// Returns the largest squared distance between the added edges and the spokes that they cross.
  /// Spokes are the inner edges of the reduced star. Only those from firstSpoke up to endSpoke
  /// (excluded) are tested. Stops early when isEnough returns true.
  ///
  /// On a crease the surface has two sides, and edges on one side pass near spokes on the other.
  /// With isOnCrease, the test whether an edge crosses a spoke is therefore stricter.
  template <typename F>
  double sqrDistanceOfEdges(ReducedStar const& star, unsigned int firstSpoke, unsigned int endSpoke,
                            bool isOnCrease, F isEnough);

 private:
  /// Returns the indices of those edges that cross a plane. Takes the normal of the plane, and as
  /// height the dot product of this normal with any point of the plane. The result is valid until
  /// the next call.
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
    // Moves the two points at which the search ends to the front of the list. They are probably too
    // far away for the next collapse, too, so that the next search can end at once.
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
  // See sqrDistanceToSpoke(). A larger cosine ignores more edges.
  double const leastCosine = isOnCrease ? 0.9 : 0.7;
  double most = 0;
  for (unsigned int i = firstSpoke; i < endSpoke && !isEnough(most); ++i) {
    most = std::max(most,
                    sqrDistanceToSpoke(star.center(), star.spoke(i), star.plane(i), leastCosine));
  }
  return most;
}

}  // namespace pxg::geometry
