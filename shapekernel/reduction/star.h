// What happens around a point when it disappears into one of its neighbours.
//
// The triangles around the point are its star. A collapse replaces them by a fan around the
// neighbour, the reduced star. It is allowed when the reduced star is sound and lies close enough
// to the point and to all points that have disappeared here before.
//
// All geometry is measured in double precision, from the point and in units of the longest edge
// that leaves it: what is flat or equal doesn't depend on the size and the place of the mesh.

#pragma once

#include "shapekernel/reduction/reduced_mesh.h"
#include "shapekernel/reduction/removal_info.h"

namespace pxg::geometry {

class Reducer;

/// One object serves all points of a reduction, one after the other.
class SHAPEKERNEL_EXPORT Star {
 public:
  virtual ~Star() = default;

  void setReducer(Reducer const* reducer) { m_reducer = reducer; }

  /// Finds the cheapest way to remove the point from the reducer's current mesh. Writes it into
  /// info if it is cheaper than what stands there.
  void evaluate(unsigned int const& point, RemovalInfo& info);

  /// Removes the point as evaluate has found. Receives the points whose removal may cost something
  /// else now, the one that remains first.
  void executeEdgeCollapse(unsigned int const& point, unsigned int const& edge, float const& value,
                           Array<unsigned int>& changedPoints);

 protected:
  /// Builds the reduced star; false when it is not acceptable.
  virtual bool collapseStarEdge(unsigned int const& edge) = 0;
  /// The points between which the removed point lies then.
  virtual bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                                   unsigned int& b) const = 0;
  /// What remains of the removed point.
  virtual AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const = 0;
  virtual bool isRegular() const = 0;
  virtual bool isBoundary() const = 0;

  // star_geometry.cpp
  /// Measures the triangles of the reduced star; false when one is too flat or bends too much.
  bool computeReducedCommonStuff();
  bool checkDihedralAngles();
  // Of the star as it is.
  float computeAverageDihedralAngle() const;
  float computeMaxDistortion() const;
  /// Whether the surface keeps its topology, and the collapse is permitted.
  bool isEdgeCollapseValid(unsigned int const& edge);
  float meanCurvature(unsigned int const& point) const;

  // associated_points.cpp
  /// Those at the triangles of the star.
  void getAssociatedPoints();
  /// The points between which it lies after the collapse.
  bool findEdgeToAssociatedPoint(AssociatedPoints::Point const& point, unsigned int& a,
                                 unsigned int& b) const;
  /// From the reduced star.
  float sqrMaxDistanceAssociatedPoint(AssociatedPoints::Point const& point) const;

 private:
  Reducer const* m_reducer = nullptr;
};

/// Of a point inside of the surface, which can disappear into any of its neighbours.
class SHAPEKERNEL_EXPORT RegularStar : public Star {
 protected:
  bool collapseStarEdge(unsigned int const& edge) override;
  bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                           unsigned int& b) const override;
  AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const override;
  bool isRegular() const override { return true; }
  bool isBoundary() const override { return false; }

  /// From the point to the reduced star.
  float sqrMaxDistance() const;
};

/// Of a point on a border, which can disappear into its two neighbours there.
class SHAPEKERNEL_EXPORT BoundaryStar : public Star {
 public:
  /// Whether the last collapse went against the direction of the border.
  bool wasSpecialCase() const { return m_specialCase; }

 protected:
  bool collapseStarEdge(unsigned int const& edge) override;
  bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                           unsigned int& b) const override;
  AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const override;
  bool isRegular() const override { return false; }
  bool isBoundary() const override { return true; }

  // Along the edge that arrives at the point.
  bool collapseStarEdgeSpecial(unsigned int const& edge);
  bool isEdgeCollapseValidSpecial(unsigned int const& edge);

 private:
  bool m_specialCase = false;
};

}  // namespace pxg::geometry
