// Describes the shape around a point before and after the point moves into one of its neighbours,
// the target.
//
// The triangles around the point are its star, its neighbours in order are the ring. A collapse
// replaces the star by the reduced star: triangles that all meet in the target.
//
// All geometry is computed in double precision. The point is the origin, and the longest edge from
// the point has length 1. So the result of a test for flat triangles or equal positions depends
// neither on the size of the mesh nor on its position.

#pragma once

#include "shapekernel/reduction/reduced_mesh.h"
#include "shapekernel/reduction/reduced_stars.h"

namespace pxg::geometry {

class Reducer;

/// Call the operations in this order: gatherRing(), setTarget(), then the questions about the
/// reduced star.
class SHAPEKERNEL_EXPORT StarGeometry {
 public:
  void setReducer(Reducer const* reducer) { m_reducer = reducer; }

 protected:
  using Vec = Vec3<double>;

  /// A point of the ring.
  struct Neighbor {
    unsigned int id;
    // edge from the point to this neighbour; for the last neighbour of a border point, the edge
    // from the neighbour to the point
    unsigned int edge;
  };
  /// The values that the mesh stores for a neighbour, in the triangle of its edge. Only filled in
  /// when the reduction needs them.
  struct Attributes {
    // normals that the mesh stores for the neighbour and for the point
    Vec3<float> normal, pointNormal;
    float meanCurvature = 0;
  };

  explicit StarGeometry(bool isBoundary) : m_isBoundary(isBoundary) {}
  ~StarGeometry() = default;

  /// Gathers and measures the ring of the point. Returns false when the triangles around the point
  /// aren't a single fan, or when a triangle outside of the ring has no area.
  bool gatherRing(unsigned int point);
  /// Reads the normals and mean curvatures of the ring from the mesh.
  void getAttributes();
  /// Finds the triangles on the outer side of the ring, and the point of each that isn't in the
  /// ring. Returns false when such a point doesn't exist in the mesh.
  bool findApexes(unsigned int numTriangles);
  /// Computes the positions of the ring and their distances from the point. Returns false when a
  /// coordinate is not finite.
  bool measureRing();
  /// Measures the triangles of the star and those on the outer side of the ring. Returns false when
  /// the normal of an outer triangle is unknown.
  bool measureTriangles();
  /// Makes a point of the ring the target, given its index in the ring, and measures its reduced
  /// star.
  void setTarget(unsigned int place) {
    m_target = place;
    m_ring = &m_neighbors[place];
    if (!m_reducedStars.covers(place)) m_reducedStars.measure(m_shape, place, 1);
    m_reducedStar = m_reducedStars.of(m_shape, place);
  }
  /// Makes the neighbour at the other end of the edge the target. The edge must be one of those in
  /// m_neighbors.
  void setTargetOf(unsigned int edge);
  // Compare the normals or mean curvatures of the target with those of the next numPoints points in
  // the ring. Return false when a difference exceeds its limit.
  bool normalsFit(unsigned int numPoints) const;
  bool curvaturesFit(unsigned int numPoints) const;
  /// Returns the cosine of the angle between the normals that the mesh stores for the point and for
  /// the target.
  float normalSimilarity() const {
    return m_attributes[m_target].normal.dot(m_attributes[m_target].pointNormal);
  }
  /// Returns the difference between the mean curvatures at the point and at the target, or 0 when
  /// curvatures aren't limited.
  float curvatureDifference() const;
  /// Measures the reduced star. Returns false when one of its triangles is too flat, or when
  /// neighbouring triangles form too sharp an angle.
  bool computeReducedCommonStuff();
  /// Measures the angles between the reduced star and the triangles around it. Returns false when
  /// one of them is too sharp.
  bool checkDihedralAngles();
  // Measure the triangles around the point as they are before the collapse.
  float computeAverageDihedralAngle() const;
  float computeMaxDistortion() const;
  float meanCurvature(unsigned int const& point) const;

  /// Returns true when the point has so many triangles that measurements for each pair of them
  /// would take too long.
  bool hasManyTriangles() const { return m_ringSize > 32; }
  /// Returns true when the point belongs to a single triangle without neighbours. A collapse
  /// deletes such a triangle completely.
  bool isLoneTriangle() const { return m_ringSize == 2 && m_shape.hasOuter[0] == 0; }

  /// Converts a position of the mesh into the units of the star, relative to the point.
  Vec placeOf(Vec3<float> const& position) const { return (Vec(position) - m_origin) * m_scale; }
  /// Converts a squared distance from the units of the star into those of the mesh.
  float inUnitsOfMesh(double sqrDistance) const {
    return static_cast<float>(sqrDistance / (m_scale * m_scale));
  }

  bool m_isBoundary;
  Reducer const* m_reducer = nullptr;
  ReducedMesh* m_mesh = nullptr;
  unsigned int m_point = NO_ID;
  Vec m_origin;
  double m_scale = 1;

  // the ring, stored twice in a row so that it can be read from any start
  std::vector<Neighbor> m_neighbors;
  std::vector<Attributes> m_attributes;  // the stored values of each entry of m_neighbors
  Ring m_shape;                          // the measures of each entry of m_neighbors
  // for each edge of the ring, the opposite point of the triangle outside; the neighbour itself
  // when there is no triangle
  std::vector<unsigned int> m_apexes;
  unsigned int m_ringSize = 0;

  // The target, and what was measured of its reduced star.
  unsigned int m_target = 0;  // index of the target in the ring
  // target, followed by the other points in the order of the ring
  Neighbor const* m_ring = nullptr;
  ReducedStars m_reducedStars;
  ReducedStar m_reducedStar;
  float m_maxDistortion = 1;
  float m_averageDihedralAngle = 0;
};

}  // namespace pxg::geometry
