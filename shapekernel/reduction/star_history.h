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

  /// Finds the edge at which the removed point will be stored after the given edge has collapsed
  /// (see AssociatedPoints). Writes the ids of the end points of the found edge into a and b.
  /// Returns false when a feature ends at the removed point, so that no feature edge remains there.
  virtual bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                                   unsigned int& b) const = 0;
  /// Collects the points that were removed earlier and belong to the triangles around the current
  /// point.
  void getAssociatedPoints();
  /// Finds the edge at which a point that was removed earlier will be stored after the next
  /// collapse (see AssociatedPoints). Writes the ids of the end points of this edge into a and b.
  void findEdgeToAssociatedPoint(AssociatedPoints::Point const& point, unsigned int& a,
                                 unsigned int& b) const;
  /// Returns the largest squared distance from the original surface around the point to the
  /// triangles that would remain after the collapse. The result is infinite when it exceeds a limit
  /// in ReduceData.
  ///
  /// The search stops at the first distance of at least tooFar and returns this distance: the
  /// collapse would then cost more than another one that is already known.
  float sqrDistanceOfHistory(float tooFar);
  /// Returns the squared distance from a point removed earlier to the triangles that would remain
  /// after the collapse. For a point that lay on a border or a feature, returns the squared
  /// distance to the new border or feature edge.
  float sqrMaxDistanceAssociatedPoint(AssociatedPoints::Point const& point) const;
  /// Returns the squared distance between a position and the edge from point a to point b. The
  /// position is given in the coordinates of placeOf(), the result in those of the mesh.
  float sqrDistanceToEdge(Vec const& position, unsigned int a, unsigned int b) const;
  /// Returns the largest squared distance between the spokes and the edges that cross them. Spokes
  /// are the edges between the triangles that would remain after the collapse. The spokes are
  /// compared with the edges that start at the point now, and with those that started there before
  /// the reduction.
  float sqrDistanceOfSpokes(float tooFar);
  /// Returns the largest squared distance between spoke i of the reduced star and the present edges
  /// from the point to the neighbours beyond this spoke.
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
