// What happens around a point when it disappears into one of its neighbours, the target.
//
// The triangles around the point are its star, its neighbours the ring. A collapse replaces the
// star by a fan around the target, the reduced star. It is allowed when the reduced star is sound
// and lies close enough to the point and to all points that have disappeared here before.
//
// All geometry is measured in double precision, from the point and in units of its longest edge:
// what is flat or equal doesn't depend on the size and the place of the mesh.

#pragma once

#include "shapekernel/reduction/old_surface.h"
#include "shapekernel/reduction/reduced_mesh.h"
#include "shapekernel/reduction/reduced_stars.h"
#include "shapekernel/reduction/removal_info.h"

namespace pxg::geometry {

class Reducer;

/// One object serves all points of a reduction, one after the other.
class SHAPEKERNEL_EXPORT Star {
 public:
  virtual ~Star() = default;

  void setReducer(Reducer const* reducer) { m_reducer = reducer; }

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
  using Vec = Vec3<double>;

  /// A point of the ring.
  struct Neighbor {
    unsigned int id;
    unsigned int edge;  // from the point; the last one on a border has one that arrives there
  };
  /// What the mesh tells of it in the triangle of the edge, if that matters.
  struct Attributes {
    Vec3<float> normal, pointNormal;  // its own and that of the point
    float meanCurvature = 0;
  };

  explicit Star(bool isBoundary) : m_isBoundary(isBoundary) {}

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
  /// The edge of the reduced star at which the point will lie. False when a feature ends with it.
  virtual bool findEdgeToAssociate(unsigned int const& edge, unsigned int& a,
                                   unsigned int& b) const = 0;
  virtual AssociatedPoints::Point newAssociatedPoint(unsigned int const& edge) const = 0;
  void meshEdgeCollapse(unsigned int edge, float value) { m_mesh->mesh->edgeCollapse(edge, value); }

  // star_geometry.cpp
  /// Gathers the ring; false when the triangles around the point are no single fan.
  bool gatherRing(unsigned int point);
  void getAttributes();
  bool findApexes(unsigned int numTriangles);
  bool measureRing();
  /// Those inside and beyond the ring.
  bool measureTriangles();
  /// Lets the ring begin with this one of its points.
  void setTarget(unsigned int place) {
    m_target = place;
    m_ring = &m_neighbors[place];
    if (!m_reducedStars.covers(place)) m_reducedStars.measure(m_shape, place, 1);
    m_reducedStar = m_reducedStars.of(m_shape, place);
  }
  /// The same with the point to which the edge leads.
  void setTargetOf(unsigned int edge);
  // Whether what the target shows fits to what the next points of the ring show.
  bool normalsFit(unsigned int numPoints) const;
  bool curvaturesFit(unsigned int numPoints) const;
  /// The cosine of the angle between the mesh's own normals at both ends of the edge to the target.
  float normalSimilarity() const {
    return m_attributes[m_target].normal.dot(m_attributes[m_target].pointNormal);
  }
  /// By how much the mean curvature differs at the target.
  float curvatureDifference() const;
  /// Measures the reduced star; false when a triangle is too flat or bends too much.
  bool computeReducedCommonStuff();
  bool checkDihedralAngles();
  // Of the star as it is.
  float computeAverageDihedralAngle() const;
  float computeMaxDistortion() const;
  float meanCurvature(unsigned int const& point) const;

  /// With so many, what is measured for each pair of triangles would take too long.
  bool hasManyTriangles() const { return m_ringSize > 32; }
  /// Whether the point has a single triangle without neighbours: nothing remains of it.
  bool isLoneTriangle() const { return m_ringSize == 2 && m_shape.hasOuter[0] == 0; }

  // associated_points.cpp
  void getAssociatedPoints();
  /// The edge of the reduced star at which the associated point will lie.
  void findEdgeToAssociatedPoint(AssociatedPoints::Point const& point, unsigned int& a,
                                 unsigned int& b) const;
  /// The largest squared distance from what lay here before the reduction to the reduced star; no
  /// more than it takes to know that it is too far, and infinite above the limits.
  float sqrDistanceOfHistory();
  /// The squared distance from the associated point to the reduced star.
  float sqrMaxDistanceAssociatedPoint(AssociatedPoints::Point const& point) const;
  float sqrDistanceToEdge(Vec const& place, unsigned int a, unsigned int b) const;
  /// The largest squared distance between an edge that leaves the point, now or before the
  /// reduction, and a spoke that it crosses.
  float sqrDistanceOfSpokes();
  /// The same for spoke i alone and the edges that cross it now.
  double sqrDistanceAcrossSpoke(unsigned int i) const;
  void getHistory();
  /// It lies all over the memory: what is asked for early is there when it is needed.
  void prefetchHistory() const;

  /// In the units of the star.
  Vec placeOf(Vec3<float> const& position) const { return (Vec(position) - m_origin) * m_scale; }
  float inUnitsOfMesh(double sqrDistance) const {
    return static_cast<float>(sqrDistance / (m_scale * m_scale));
  }

  bool m_isBoundary;
  Reducer const* m_reducer = nullptr;
  ReducedMesh* m_mesh = nullptr;
  unsigned int m_point = NO_ID;
  Vec m_origin;
  double m_scale = 1;

  std::vector<Neighbor> m_neighbors;     // twice, so that the ring can begin anywhere
  std::vector<Attributes> m_attributes;  // of the same
  Ring m_shape;                          // of the same
  std::vector<unsigned int> m_apexes;  // beyond the ring; the neighbour itself where there is none
  unsigned int m_ringSize = 0;
  unsigned int m_target = 0;         // its place in the ring
  Neighbor const* m_ring = nullptr;  // the target, then the others in the order of the triangles
  std::vector<AssociatedPoints::Point> m_associatedPoints;
  // What lay here before the reduction, as far as it has been asked for.
  bool m_hasHistory = false;
  OldSurface m_oldSurface;
  std::vector<AssociatedPoints::Point> m_specialPoints;

  ReducedStars m_reducedStars;
  // That of the target.
  ReducedStar m_reducedStar;
  std::vector<PlaneBox> m_planeBoxes;
  float m_maxDistortion = 1;
  float m_averageDihedralAngle = 0;
  // Of the star as it is.
  float m_distortionBefore = 1;
  float m_dihedralAngleBefore = 0;

  /// From this squared distance on, the collapse is dearer than another one.
  float m_tooFar = std::numeric_limits<float>::infinity();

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
