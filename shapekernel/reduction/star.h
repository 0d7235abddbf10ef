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

/// Finds out how a point can be removed from a mesh at the least cost, and removes it. The object
/// holds the data of one point at a time. Each Reducer has two such objects, which it uses for one
/// point after the other: a RegularStar for points inside of the surface, and a BoundaryStar for
/// points on a border.
class SHAPEKERNEL_EXPORT Star : public StarHistory {
 public:
  virtual ~Star() = default;

  // Defined in star.cpp:
  /// Finds the cheapest way to remove the point from the reducer's current mesh. Writes it into
  /// info when it is cheaper than the removal that info already holds.
  void evaluate(unsigned int const& point, RemovalInfo& info);

  // Defined in edge_collapse_execution.cpp:
  /// Removes the point by the collapse that evaluate() has found. Afterwards changedPoints holds
  /// the points whose removal costs may have changed. The first of them is the point into which the
  /// removed one has moved. Some points are listed more than once.
  void executeEdgeCollapse(unsigned int const& point, unsigned int const& edge, float const& value,
                           Array<unsigned int>& changedPoints);

 protected:
  explicit Star(bool isBoundary) : StarHistory(isBoundary) {}

  // The kind of points that this class evaluates: inside of the surface, or on a border.
  virtual bool isRegular() const { return !m_isBoundary; }
  virtual bool isBoundary() const { return m_isBoundary; }
  /// Makes the neighbour at the other end of the edge the target, and measures the triangles that
  /// would remain after the collapse. Returns the result of isReducedStarSound().
  virtual bool collapseStarEdge(unsigned int const& edge) = 0;
  /// Returns false when the point can't move into the current target, because a triangle that would
  /// remain is too flat, or because the surface would bend too sharply. Also returns false when
  /// normals or curvatures of points that become neighbours differ too much.
  virtual bool isReducedStarSound() = 0;
  /// Returns the squared distance from the point to the surface that would remain after its
  /// removal. For a point on a border or a feature, returns the squared distance to the new border
  /// or feature edge. The result is infinite when it exceeds the limit in ReduceData.
  virtual float sqrMaxDistance() const = 0;
  /// Returns true when the collapse keeps the surface manifold and isEdgeCollapsePermitted()
  /// agrees.
  virtual bool isEdgeCollapseValid(unsigned int const& edge);
  /// Returns true when the settings, borders and features allow the collapse. Doesn't check whether
  /// the surface would stay manifold.
  virtual bool isEdgeCollapsePermitted(unsigned int edge) const;
  /// Returns true when the collapse preserves texture seams. A point within a texture seam must
  /// move along the seam.
  ///
  /// A point A at which a texture seam ends may only move to a neighbour B when a triangle A, B, P
  /// exists whose edges from P to A and from P to B are both texture seams. The collapse then makes
  /// one texture seam of the two.
  bool keepsSeams(unsigned int edge) const;
  /// Returns a record of the removed point, to be stored at the given edge. Later collapses must
  /// keep the surface close to the removed point.
  virtual AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const = 0;
  void meshEdgeCollapse(unsigned int edge, float value) { m_mesh->mesh->edgeCollapse(edge, value); }

  std::vector<PlaneBox> m_planeBoxes;
  // The largest distortion, and the average angle between neighbouring triangles, around the point
  // before the collapse. The costs of a collapse depend on how much it changes these values.
  float m_distortionBefore = 1;
  float m_dihedralAngleBefore = 0;

 private:
  /// The edge at which a removed point will lie after a collapse, given by the ids of its end
  /// points.
  struct EndPoints {
    unsigned int a = NO_ID, b = NO_ID;
  };

  /// A possible collapse: the point moves into one of its neighbours. The costs are measured step
  /// by step, fast steps first, and only as long as this can still be the cheapest collapse.
  struct Candidate {
    unsigned int target;
    float sqrDistance;
    float lowerBound;  // lower bound of the costs
    // true when the costs contain the measured angle between triangles, false when they contain a
    // lower bound
    bool hasAngle;
    // true when sqrDistance covers the points that were removed earlier, not only the point that
    // this collapse removes
    bool hasHistory;
    RemovalInfo costs;
  };

  /// Writes the cheapest collapse into info. Returns false when there is none.
  bool findCheapestCollapse(RemovalInfo& info);
  /// Returns true when the point may move into any of its neighbours. Returns false also when only
  /// a slower check of each neighbour could tell.
  bool areAllCollapsesPermitted() const;
  /// Returns true when the point may move along the edge to its other end. Also returns false for
  /// edges that an earlier check has refused because their collapse would make the surface
  /// non-manifold.
  bool canMoveAlong(unsigned int edge) const;
  /// Returns true when moving the point into this neighbour fails for the same reason as last time:
  /// two new triangles would bend too sharply at the edge between them. Only tests the edge at
  /// which this happened last time, and the two beside it.
  ///
  /// Around a point with many triangles, most collapses fail for this reason. This test is much
  /// faster than measuring all new triangles.
  bool isFoldedAgain(unsigned int target);
  /// Fills m_candidates with the acceptable collapses into numTargets consecutive neighbours, from
  /// firstTarget on.
  void listCandidates(unsigned int firstTarget, unsigned int numTargets);
  /// Returns true when the collapse into the current target respects the limits for edge length,
  /// normals and curvature.
  bool isWithinLimits() const;
  /// Returns the costs of the collapse into the current target, given the distance by which it
  /// moves the surface. The costs for angles between triangles are not included.
  RemovalInfo costsAt(float sqrDistance) const;
  float dihedralCosts(float angle) const;
  /// Returns a lower bound of dihedralCosts() that holds for every collapse.
  float leastDihedralCosts() const;
  /// Measures the collapses in m_candidates until the cheapest is known. Writes it into info when
  /// it is cheaper than the removal that info already holds.
  void takeCheapestCandidate(RemovalInfo& info);
  // Measure one kind of costs exactly. Return false when the collapse turns out to be impossible or
  // too expensive.
  bool measureAngle(Candidate& candidate);
  bool measureHistory(Candidate& candidate, float best);
  /// Returns true when the two end points of the edge have more than two neighbours in common. The
  /// collapse would then make the surface non-manifold.
  bool hasOtherCommonNeighbors(unsigned int edge) const;

  /// Returns what earlier evaluations have stored about moving the point into this neighbour.
  CollapseCosts& knownCosts(unsigned int target) {
    if (!m_isBoundary) return m_mesh->costs[m_neighbors[target].edge];
    // Costs are stored by edge, for the collapse that moves the start of the edge to its end. One
    // of the edges at a border point starts at the neighbour instead, so its stored costs are for
    // moving the neighbour. Therefore nothing is stored about border points, and the result is
    // always an empty record.
    return m_unknownCosts = {};
  }

  // Defined in edge_collapse_execution.cpp:
  /// Lists the points whose removal costs may have changed after a collapse. The point that remains
  /// comes first; kept is its id. The others are its neighbours, and the far corners of the
  /// triangles that share an edge with the triangles around it.
  void listChangedPoints(unsigned int kept, Array<unsigned int>& changedPoints) const;
  /// Returns true when the collapse involves no features and no borders.
  bool isPlainCollapse() const;
  /// Marks the points that must be evaluated again after a collapse. isPlain is the result of
  /// isPlainCollapse() before the collapse. When it is true and the removed point had few
  /// triangles, only points whose surroundings have changed are marked. Otherwise all changedPoints
  /// and their neighbours are marked, which can be many more.
  void markOutdatedPoints(bool isPlain, Array<unsigned int> const& changedPoints);

  bool m_areAllPermitted = false;  // true when the point may move into any neighbour
  std::vector<float> m_lowerBounds;
  // edges whose collapse would make the surface non-manifold
  std::vector<unsigned int> m_refusedEdges;
  std::vector<Candidate> m_candidates;
  unsigned int m_cheapestTarget = 0;
  CollapseCosts m_unknownCosts;
  // for each point removed earlier, the edge at which it lies after the collapse
  std::vector<EndPoints> m_newEdges;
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

  /// Returns true when the last collapse that was examined runs along the border edge that ends at
  /// the point, and false when it runs along the one that starts there.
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

  // Do the same as the functions without "Special", for the border edge that ends at the point. All
  // other edges start at the point.
  bool collapseStarEdgeSpecial(unsigned int const& edge);
  bool isEdgeCollapseValidSpecial(unsigned int const& edge);

 private:
  bool m_specialCase = false;
};

}  // namespace pxg::geometry
