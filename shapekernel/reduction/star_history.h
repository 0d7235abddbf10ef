// Measures how far the surface would move from its original position if a point was removed. The
// original surface consists of the points and edges that earlier collapses have removed around that
// point.

#pragma once

#include "shapekernel/reduction/old_surface.h"
#include "shapekernel/reduction/star_geometry.h"

namespace pxg::geometry {

/// Keeps the points that were removed earlier around the current point. They are called associated
/// points: each belongs to the triangle that now covers its position.
class SHAPEKERNEL_EXPORT StarHistory : public StarGeometry {
 protected:
  explicit StarHistory(bool isBoundary) : StarGeometry(isBoundary) {}
  ~StarHistory() = default;

  /// Finds the edge of the new triangles at which the removed point will lie. Writes the ids of its
  /// end points into a and b. Returns false when a feature ends at the point, so that no feature
  /// edge remains there.
  virtual bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                                   unsigned int& b) const = 0;
  /// Collects the points that were removed earlier and belong to the triangles around the current
  /// point.
  void getAssociatedPoints();
  /// Finds the edge of the new triangles at which a point that was removed earlier will lie. Writes
  /// the ids of its end points into a and b.
  void findEdgeToAssociatedPoint(AssociatedPoints::Point const& point, unsigned int& a,
                                 unsigned int& b) const;
  /// Returns the largest squared distance from the original surface around the point to the
  /// triangles that would remain. The result is infinite when a limit of the settings is exceeded.
  ///
  /// The search stops at the first distance of at least tooFar and returns it: the collapse would
  /// then cost more than another one that is already known.
  float sqrDistanceOfHistory(float tooFar);
  /// Returns the squared distance from a point removed earlier to the triangles that would remain.
  float sqrMaxDistanceAssociatedPoint(AssociatedPoints::Point const& point) const;
  /// Returns the squared distance between a position and the edge from point a to point b. The
  /// position is given in the coordinates of placeOf(), the result in those of the mesh.
  float sqrDistanceToEdge(Vec const& position, unsigned int a, unsigned int b) const;
  /// Returns the largest squared distance between the spokes, the inner edges of the triangles that
  /// would remain, and the edges that cross them. Tests the edges that leave the point now, and
  /// those that left it before the reduction.
  float sqrDistanceOfSpokes(float tooFar);
  /// Returns the largest squared distance between spoke i and the present edges from the point to
  /// the neighbours beyond that spoke.
  double sqrDistanceAcrossSpoke(unsigned int i) const;
  /// Collects the original points and edges around the point for sqrDistanceOfHistory().
  void getHistory();
  /// Asks the processor to load the data that getHistory() reads. The data is scattered in memory,
  /// so that reading it would otherwise be slow.
  void prefetchHistory() const;

  std::vector<AssociatedPoints::Point> m_associatedPoints;
  // True when m_oldSurface and m_specialPoints are filled in for the current point. This is only
  // done when a collapse needs them.
  bool m_hasHistory = false;
  OldSurface m_oldSurface;
  // the points removed earlier that lay on a border or a feature
  std::vector<AssociatedPoints::Point> m_specialPoints;
};

}  // namespace pxg::geometry
