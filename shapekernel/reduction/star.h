// The search for the neighbour into which a point disappears at the least cost.
//
// A collapse is allowed when the reduced star is sound and lies close enough to the point and to
// all points that have disappeared here before.

#pragma once

#include "shapekernel/reduction/removal_info.h"
#include "shapekernel/reduction/star_history.h"

namespace pxg::geometry {

/// One object serves all points of a reduction, one after the other.
class SHAPEKERNEL_EXPORT Star : public StarHistory {
 public:
  virtual ~Star() = default;

  // star.cpp
  /// Finds the cheapest way to remove the point from the reducer's current mesh. Writes it into
  /// info if it is cheaper than what stands there.
  void evaluate(unsigned int const& point, RemovalInfo& info);

  // edge_collapse_execution.cpp
  /// Removes the point as evaluate has found. Receives the points whose removal may cost something
  /// else now, the one that remains first; some of them more than once.
  void executeEdgeCollapse(unsigned int const& point, unsigned int const& edge, float const& value,
                           Array<unsigned int>& changedPoints);

 protected:
  explicit Star(bool isBoundary) : StarHistory(isBoundary) {}

  // The kind of points that it serves.
  virtual bool isRegular() const { return !m_isBoundary; }
  virtual bool isBoundary() const { return m_isBoundary; }
  /// Builds the reduced star; false when it is not acceptable.
  virtual bool collapseStarEdge(unsigned int const& edge) = 0;
  /// The same for the target.
  virtual bool isReducedStarSound() = 0;
  /// The squared distance from the point to the reduced star; infinite above the limit.
  virtual float sqrMaxDistance() const = 0;
  /// Whether the surface keeps its topology, and the data permit the collapse.
  virtual bool isEdgeCollapseValid(unsigned int const& edge);
  /// The same without the ring.
  virtual bool isEdgeCollapsePermitted(unsigned int edge) const;
  /// Whether a point on a seam goes along it or, where a seam ends, to the end of another one that
  /// comes from the same point.
  bool keepsSeams(unsigned int edge) const;
  virtual AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const = 0;
  void meshEdgeCollapse(unsigned int edge, float value) { m_mesh->mesh->edgeCollapse(edge, value); }

  std::vector<PlaneBox> m_planeBoxes;
  // Of the star as it is.
  float m_distortionBefore = 1;
  float m_dihedralAngleBefore = 0;

 private:
  struct Place {
    unsigned int a = NO_ID, b = NO_ID;
  };

  /// A collapse into a point of the ring. What it costs is found out step by step, as long as it
  /// can be the cheapest.
  struct Offer {
    unsigned int target;
    float sqrDistance;
    float least;      // what it costs at least
    bool hasAngle;    // the costs are those of how the surface bends afterwards, not the least
    bool hasHistory;  // the distance is that of all points that have disappeared here
    RemovalInfo costs;
  };

  bool findCheapestCollapse(RemovalInfo& info);
  /// Whether the point may disappear into any of the ring; false also when it takes long to tell.
  bool areAllCollapsesPermitted() const;
  /// Whether it may disappear into this one.
  bool isTarget(unsigned int edge) const;
  /// Whether the reduced star is too sharp where it was last time. Around a point with many
  /// triangles most collapses fail like this; it would take too long to measure them all.
  bool isFoldedAgain(unsigned int target);
  /// Finds out which of the collapses into points that follow each other in the ring are sound.
  void listOffers(unsigned int firstTarget, unsigned int numTargets);
  /// Whether the edge to the target may vanish.
  bool isWithinLimits() const;
  /// The costs of the collapse into the target, except for the dihedral ones.
  RemovalInfo costsAt(float sqrDistance) const;
  float dihedralCosts(float angle) const;
  /// Whatever the triangles around the star are like.
  float leastDihedralCosts() const;
  /// Writes the cheapest offer into info if it is cheaper than what stands there.
  void takeCheapestOffer(RemovalInfo& info);
  // False when the collapse is out of question.
  bool measureAngle(Offer& offer);
  bool measureHistory(Offer& offer, float best);
  /// Whether the end of the edge has more neighbours in common with the point than the two beside
  /// the edge.
  bool meetsRing(unsigned int edge) const;

  CollapseCosts& knownCosts(unsigned int target) {
    if (!m_isBoundary) return m_mesh->costs[m_neighbors[target].edge];
    // The arriving edge of a border belongs to another point.
    return m_unknownCosts = {};
  }

  // edge_collapse_execution.cpp
  void listChangedPoints(unsigned int kept, Array<unsigned int>& changedPoints) const;
  /// Whether the collapse touches neither features nor borders.
  bool isPlainCollapse() const;
  /// Marks those of the changed points whose removal can cost something else now.
  void markOutdatedPoints(bool isPlain, Array<unsigned int> const& changedPoints);

  bool m_arePermitted = false;  // all collapses are
  std::vector<float> m_leastCosts;
  std::vector<unsigned int> m_refusedEdges;  // which would spoil the topology
  std::vector<Offer> m_offers;
  unsigned int m_cheapestTarget = 0;
  CollapseCosts m_unknownCosts;
  std::vector<Place> m_places;  // where associated points go
};

/// Of a point inside of the surface, which can disappear into any of its neighbours.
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

/// Of a point on a border, which can disappear into its two neighbours there.
class SHAPEKERNEL_EXPORT BoundaryStar : public Star {
 public:
  BoundaryStar() : Star(true) {}

  /// Whether the last collapse went against the direction of the border.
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

  // Along the edge that arrives at the point.
  bool collapseStarEdgeSpecial(unsigned int const& edge);
  bool isEdgeCollapseValidSpecial(unsigned int const& edge);

 private:
  bool m_specialCase = false;
};

}  // namespace pxg::geometry
