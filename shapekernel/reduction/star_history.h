// How far what has disappeared around a point would lie from a reduced star.

#pragma once

#include "shapekernel/reduction/old_surface.h"
#include "shapekernel/reduction/star_geometry.h"

namespace pxg::geometry {

/// Knows the associated points, which stand for all that disappeared here before.
class SHAPEKERNEL_EXPORT StarHistory : public StarGeometry {
 protected:
  explicit StarHistory(bool isBoundary) : StarGeometry(isBoundary) {}
  ~StarHistory() = default;

  /// The edge of the reduced star at which the point will lie. False when a feature ends with it.
  virtual bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                                   unsigned int& b) const = 0;
  void getAssociatedPoints();
  /// The edge of the reduced star at which the associated point will lie.
  void findEdgeToAssociatedPoint(AssociatedPoints::Point const& point, unsigned int& a,
                                 unsigned int& b) const;
  /// The largest squared distance from what lay here before the reduction to the reduced star; no
  /// more than it takes to know that it is too far, and infinite above the limits. From the given
  /// one on, the collapse is dearer than another.
  float sqrDistanceOfHistory(float tooFar);
  /// The squared distance from the associated point to the reduced star.
  float sqrMaxDistanceAssociatedPoint(AssociatedPoints::Point const& point) const;
  float sqrDistanceToEdge(Vec const& place, unsigned int a, unsigned int b) const;
  /// The largest squared distance between an edge that leaves the point, now or before the
  /// reduction, and a spoke that it crosses.
  float sqrDistanceOfSpokes(float tooFar);
  /// The same for spoke i alone and the edges that cross it now.
  double sqrDistanceAcrossSpoke(unsigned int i) const;
  void getHistory();
  /// It lies all over the memory: what is asked for early is there when it is needed.
  void prefetchHistory() const;

  std::vector<AssociatedPoints::Point> m_associatedPoints;
  // What lay here before the reduction, as far as it has been asked for.
  bool m_hasHistory = false;
  OldSurface m_oldSurface;
  std::vector<AssociatedPoints::Point> m_specialPoints;
};

}  // namespace pxg::geometry
