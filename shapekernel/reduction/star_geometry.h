// What happens around a point when it disappears into one of its neighbours, the target: the shape
// before and afterwards.
//
// The triangles around the point are its star, its neighbours the ring. A collapse replaces the
// star by a fan around the target, the reduced star.
//
// All geometry is measured in double precision, from the point and in units of its longest edge:
// what is flat or equal doesn't depend on the size and the place of the mesh.

#pragma once

#include "shapekernel/reduction/reduced_mesh.h"
#include "shapekernel/reduction/reduced_stars.h"

namespace pxg::geometry {

class Reducer;

/// Its operations come in this order: gather the ring, set a target, ask about the reduced star.
class SHAPEKERNEL_EXPORT StarGeometry {
 public:
  void setReducer(Reducer const* reducer) { m_reducer = reducer; }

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

  explicit StarGeometry(bool isBoundary) : m_isBoundary(isBoundary) {}
  ~StarGeometry() = default;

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

  // Of the target.
  unsigned int m_target = 0;         // its place in the ring
  Neighbor const* m_ring = nullptr;  // the target, then the others in the order of the triangles
  ReducedStars m_reducedStars;
  ReducedStar m_reducedStar;
  float m_maxDistortion = 1;
  float m_averageDihedralAngle = 0;
};

}  // namespace pxg::geometry
