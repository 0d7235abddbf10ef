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

/// Measures the collapse of a point into one of its neighbours. Call the operations in this order:
/// gatherRing() for the point, setTarget() for the neighbour, then those that measure the collapse.
class SHAPEKERNEL_EXPORT StarGeometry {
 public:
  void setReducer(Reducer const* reducer) { m_reducer = reducer; }

 protected:
  using Vec = Vec3<double>;

  /// A neighbour of the point that is being examined.
  struct Neighbor {
    unsigned int id;
    // edge from the point to this neighbour; for the last neighbour of a border point, the edge
    // from the neighbour to the point
    unsigned int edge;
  };
  /// The normals and the curvature that the mesh stores at a neighbour. A point can have a
  /// different normal in each of its triangles: the normals here are those of the triangle that
  /// contains the edge to the neighbour. Only filled in when the reduction needs them.
  struct Attributes {
    // The triangle with the edge to the neighbour has a normal at each corner: `normal` at the
    // neighbour, `pointNormal` at the point that is being examined.
    Vec3<float> normal, pointNormal;
    float meanCurvature = 0;
  };

  explicit StarGeometry(bool isBoundary) : m_isBoundary(isBoundary) {}
  ~StarGeometry() = default;

  /// Finds the neighbours of the point and measures the triangles around it. Returns false when the
  /// point can't be removed: when its triangles aren't a single fan, when a coordinate is not
  /// finite, or when a triangle beyond the neighbours has no area.
  bool gatherRing(unsigned int point);
  /// Reads the normals and mean curvatures of the neighbours from the mesh.
  void getAttributes();
  /// Finds the triangles on the other side of the edges between neighbours, and in each the corner
  /// opposite to that edge. Returns false when such a corner doesn't exist in the mesh.
  bool findApexes(unsigned int numTriangles);
  /// Computes the positions of the neighbours and their distances from the point. Returns false
  /// when a coordinate is not finite.
  bool measureRing();
  /// Computes the areas and normals of the triangles around the point. Also computes the normals of
  /// the outer triangles: those on the other side of the edges opposite to the point. Returns false
  /// when an outer triangle has almost no area, because its normal is unknown then.
  bool measureTriangles();
  /// Chooses the neighbour into which the point would move, given its index. Measures the triangles
  /// that would remain after this collapse, unless they are already measured.
  void setTarget(unsigned int index) {
    m_target = index;
    m_ring = &m_neighbors[index];
    if (!m_reducedStars.covers(index)) m_reducedStars.measure(m_shape, index, 1);
    m_reducedStar = m_reducedStars.of(m_shape, index);
  }
  /// Chooses the neighbour into which the point would move, given the edge to it. The edge must be
  /// one of those in m_neighbors.
  void setTargetOf(unsigned int edge);
  // Compare the normals or mean curvatures of the target with those of the next numPoints
  // neighbours. Return false when a difference exceeds its limit.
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
  /// Measures the triangles that would remain after the collapse. Returns false when one of them is
  /// too flat, or when two neighbouring ones form too sharp an angle.
  bool computeReducedCommonStuff();
  /// Measures the angles between the triangles that would remain and those around them. Returns
  /// false when an angle is too sharp.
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

  /// Converts a position of the mesh into the coordinates used here: the point is the origin, and
  /// its longest edge has length 1.
  Vec placeOf(Vec3<float> const& position) const { return (Vec(position) - m_origin) * m_scale; }
  /// Converts a squared distance from the scaled coordinates used here into those of the mesh.
  float inUnitsOfMesh(double sqrDistance) const {
    return static_cast<float>(sqrDistance / (m_scale * m_scale));
  }

  bool m_isBoundary;
  Reducer const* m_reducer = nullptr;
  ReducedMesh* m_mesh = nullptr;
  unsigned int m_point = NO_ID;
  Vec m_origin;
  double m_scale = 1;

  // the neighbours in order, stored twice in a row so that the list can be read from any start
  std::vector<Neighbor> m_neighbors;
  // stored normals and curvatures of each entry of m_neighbors
  std::vector<Attributes> m_attributes;
  Ring m_shape;  // positions and triangles of each entry of m_neighbors
  // For each neighbour, a corner of the outer triangle at the edge from this neighbour to the next
  // one: the corner opposite to that edge. Where there is no outer triangle, the neighbour itself.
  std::vector<unsigned int> m_apexes;
  unsigned int m_ringSize = 0;

  // The target, the neighbour into which the point would move, and what was measured for it.
  unsigned int m_target = 0;  // index of the target in m_neighbors
  // pointer into m_neighbors: the target, followed by the other neighbours in order
  Neighbor const* m_ring = nullptr;
  ReducedStars m_reducedStars;
  ReducedStar m_reducedStar;
  float m_maxDistortion = 1;
  float m_averageDihedralAngle = 0;
};

}  // namespace pxg::geometry
