// Measures how far a reduced star lies from the original surface: from the points and edges around
// a point that earlier collapses have removed.

#pragma once

#include "shapekernel/reduction/old_surface.h"
#include "shapekernel/reduction/star_geometry.h"

namespace pxg::geometry {

/// Collects the associated points of a star: the points removed earlier whose nearest triangles
/// belong to this star.
class SHAPEKERNEL_EXPORT StarHistory : public StarGeometry {
 protected:
  explicit StarHistory(bool isBoundary) : StarGeometry(isBoundary) {}
  ~StarHistory() = default;

  /// Finds the edge of the reduced star at which the removed point will lie, as its end points a
  /// and b. Returns false when a feature ends at the point, so that no feature edge remains there.
  virtual bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                                   unsigned int& b) const = 0;
  /// Collects the associated points of all triangles around the point.
  void getAssociatedPoints();
  /// Finds the edge of the reduced star at which the given associated point will lie, as its end
  /// points a and b.
  void findEdgeToAssociatedPoint(AssociatedPoints::Point const& point, unsigned int& a,
                                 unsigned int& b) const;
  /// Returns the largest squared distance from the original surface around the point to the reduced
  /// star. The result is infinite when a limit of the settings is exceeded.
  ///
  /// The search stops at the first distance of at least tooFar and returns it: the collapse would
  /// then cost more than another one that is already known.
  float sqrDistanceOfHistory(float tooFar);
  /// Returns the squared distance from the associated point to the reduced star.
  float sqrMaxDistanceAssociatedPoint(AssociatedPoints::Point const& point) const;
  /// Returns the squared distance from a position, in units of the star, to the edge between points
  /// a and b, in units of the mesh.
  float sqrDistanceToEdge(Vec const& place, unsigned int a, unsigned int b) const;
  /// Returns the largest squared distance between a spoke of the reduced star and an edge that
  /// crosses it. The edges are those that leave the point now, and those that left it before the
  /// reduction.
  float sqrDistanceOfSpokes(float tooFar);
  /// Returns the largest squared distance between spoke i and the edges from the point to the
  /// neighbours beyond the spoke.
  double sqrDistanceAcrossSpoke(unsigned int i) const;
  /// Collects the original points and edges around the point for sqrDistanceOfHistory().
  void getHistory();
  /// Asks the processor to load the data that getHistory() reads. It is scattered in memory, so
  /// that it would otherwise have to be waited for.
  void prefetchHistory() const;

  std::vector<AssociatedPoints::Point> m_associatedPoints;
  // The original surface around the point. It is only collected when a collapse needs it.
  bool m_hasHistory = false;
  OldSurface m_oldSurface;
  std::vector<AssociatedPoints::Point> m_specialPoints;
};

}  // namespace pxg::geometry
