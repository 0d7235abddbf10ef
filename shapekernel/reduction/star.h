// Finds the neighbour into which a point can be moved at the least cost, and moves it there.
//
// Moving the point replaces its star, the triangles around it, by the reduced star: fewer triangles
// that all meet in the target, the neighbour into which the point moves. A collapse is allowed when
// the triangles of the reduced star are neither too flat nor folded, and when the reduced star lies
// close enough to the point and to all points that were removed around it before.

#pragma once

#include "shapekernel/reduction/removal_info.h"
#include "shapekernel/reduction/star_history.h"

namespace pxg::geometry {

/// Evaluates and removes points, one after the other. A Reducer uses the same object for all of its
/// points.
class SHAPEKERNEL_EXPORT Star : public StarHistory {
 public:
  virtual ~Star() = default;

  // star.cpp
  /// Finds the cheapest way to remove the point from the reducer's current mesh. Writes it into
  /// info when it is cheaper than the removal that info already holds.
  void evaluate(unsigned int const& point, RemovalInfo& info);

  // edge_collapse_execution.cpp
  /// Removes the point by the collapse that evaluate() has found. Afterwards changedPoints holds
  /// the points whose removal may cost something else now. The point that remains of the edge comes
  /// first, and some points are listed more than once.
  void executeEdgeCollapse(unsigned int const& point, unsigned int const& edge, float const& value,
                           Array<unsigned int>& changedPoints);

 protected:
  explicit Star(bool isBoundary) : StarHistory(isBoundary) {}

  // The kind of points that this class evaluates: inside of the surface, or on a border.
  virtual bool isRegular() const { return !m_isBoundary; }
  virtual bool isBoundary() const { return m_isBoundary; }
  /// Measures the reduced star that a collapse of the edge would leave. Returns false when it is
  /// not acceptable.
  virtual bool collapseStarEdge(unsigned int const& edge) = 0;
  /// Returns false when the reduced star of the current target is not acceptable.
  virtual bool isReducedStarSound() = 0;
  /// Returns the squared distance from the point to the reduced star, or infinity when it exceeds
  /// the limit.
  virtual float sqrMaxDistance() const = 0;
  /// Returns true when the collapse keeps the surface manifold and isEdgeCollapsePermitted()
  /// agrees.
  virtual bool isEdgeCollapseValid(unsigned int const& edge);
  /// Returns true when the settings, borders and features allow the collapse. Doesn't check whether
  /// the surface would stay manifold.
  virtual bool isEdgeCollapsePermitted(unsigned int edge) const;
  /// Returns true when the collapse preserves texture seams. A point on a texture seam must move
  /// along it. The end point of a texture seam must move to the end of another texture seam that
  /// starts at the same point.
  bool keepsSeams(unsigned int edge) const;
  /// Returns the removed point as an associated point that lies at the given edge.
  virtual AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const = 0;
  void meshEdgeCollapse(unsigned int edge, float value) { m_mesh->mesh->edgeCollapse(edge, value); }

  std::vector<PlaneBox> m_planeBoxes;
  // Measured from the triangles around the point before the collapse.
  float m_distortionBefore = 1;
  float m_dihedralAngleBefore = 0;

 private:
  /// The two points of the reduced star between which an associated point will lie.
  struct Place {
    unsigned int a = NO_ID, b = NO_ID;
  };

  /// A possible collapse into a point of the ring. Its costs are measured step by step, cheap steps
  /// first, and only as long as it can still be the cheapest collapse.
  struct Offer {
    unsigned int target;
    float sqrDistance;
    float least;  // lower bound of the costs
    // true when the costs contain the measured dihedral angle instead of a lower bound
    bool hasAngle;
    // true when the distance covers all associated points, not only the removed one
    bool hasHistory;
    RemovalInfo costs;
  };

  /// Writes the cheapest collapse into info. Returns false when there is none.
  bool findCheapestCollapse(RemovalInfo& info);
  /// Returns true when the point may move into any of its neighbours. Returns false also when only
  /// a slower check of each neighbour could tell.
  bool areAllCollapsesPermitted() const;
  /// Returns true when the point may move along the edge to its other end.
  bool isTarget(unsigned int edge) const;
  /// Returns true when the reduced star still bends too sharply at the spoke where it did last
  /// time, or at one beside it. Around a point with many triangles most collapses fail for this
  /// reason, and this test is much faster than measuring the whole reduced star.
  bool isFoldedAgain(unsigned int target);
  /// Fills m_offers with the acceptable collapses into numTargets points of the ring, from
  /// firstTarget on.
  void listOffers(unsigned int firstTarget, unsigned int numTargets);
  /// Returns true when the edge from the point to the target keeps the limits for length, normals
  /// and curvature.
  bool isWithinLimits() const;
  /// Returns the costs of the collapse into the target for this distance. The dihedral costs are
  /// not computed.
  RemovalInfo costsAt(float sqrDistance) const;
  float dihedralCosts(float angle) const;
  /// Returns a lower bound of the dihedral costs that holds for every collapse.
  float leastDihedralCosts() const;
  /// Measures the offers until the cheapest is known. Writes it into info when it is cheaper than
  /// the removal that info already holds.
  void takeCheapestOffer(RemovalInfo& info);
  // Measure one kind of costs exactly. Return false when the collapse turns out to be impossible or
  // too expensive.
  bool measureAngle(Offer& offer);
  bool measureHistory(Offer& offer, float best);
  /// Returns true when the two end points of the edge have more than two neighbours in common. The
  /// collapse would then make the surface non-manifold.
  bool meetsRing(unsigned int edge) const;

  /// Returns what earlier evaluations have stored about the collapse into this point of the ring.
  CollapseCosts& knownCosts(unsigned int target) {
    if (!m_isBoundary) return m_mesh->costs[m_neighbors[target].edge];
    // On a border, one of the edges starts at a neighbour, so its stored costs belong to that
    // neighbour.
    return m_unknownCosts = {};
  }

  // edge_collapse_execution.cpp
  /// Lists the point that remains, its neighbours, and the points opposite to them across the ring.
  void listChangedPoints(unsigned int kept, Array<unsigned int>& changedPoints) const;
  /// Returns true when the collapse involves no features and no borders.
  bool isPlainCollapse() const;
  /// Marks those of the changed points, and of their neighbours, whose removal may cost something
  /// else now.
  void markOutdatedPoints(bool isPlain, Array<unsigned int> const& changedPoints);

  bool m_arePermitted = false;  // true when the point may move into any neighbour
  std::vector<float> m_leastCosts;
  // edges whose collapse would make the surface non-manifold
  std::vector<unsigned int> m_refusedEdges;
  std::vector<Offer> m_offers;
  unsigned int m_cheapestTarget = 0;
  CollapseCosts m_unknownCosts;
  std::vector<Place> m_places;  // where each associated point lies after the collapse
};

/// Evaluates points inside of the surface, which can move into any of their neighbours.
class SHAPEKERNEL_EXPORT RegularStar : public Star {
 public:
  RegularStar() : Star(false) {}

 protected:
  bool collapseStarEdge(unsigned int const& edge) override;
  bool isReducedStarSound() override;
  float sqrMaxDistance() const override;
  bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                           unsigned int& b) const override;
  AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const override;
};

/// Evaluates points on a border, which can move into their two neighbours on that border.
class SHAPEKERNEL_EXPORT BoundaryStar : public Star {
 public:
  BoundaryStar() : Star(true) {}

  /// Returns true when the last collapse moved the point against the direction of the border.
  bool wasSpecialCase() const { return m_specialCase; }

 protected:
  bool collapseStarEdge(unsigned int const& edge) override;
  bool isReducedStarSound() override;
  float sqrMaxDistance() const override;
  bool isEdgeCollapseValid(unsigned int const& edge) override;
  bool isEdgeCollapsePermitted(unsigned int edge) const override;
  bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                           unsigned int& b) const override;
  AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const override;

  // Used for the border edge that ends at the point. The other edges start at the point.
  bool collapseStarEdgeSpecial(unsigned int const& edge);
  bool isEdgeCollapseValidSpecial(unsigned int const& edge);

 private:
  bool m_specialCase = false;
};

}  // namespace pxg::geometry
