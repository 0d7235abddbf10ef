// Measures reduced stars. When a point moves into one of its neighbours, the target, the triangles
// around the point are replaced by fewer new ones, which all meet in the target. These new
// triangles are the reduced star.

#pragma once

#include <numbers>

#include "shapekernel/reduction/vector_array.h"

namespace pxg::geometry {

/// A triangle is flat when twice its area is less than this fraction of the square of its longest
/// edge.
constexpr double FLAT = std::numeric_limits<float>::epsilon();

/// The ring around a point: its neighbours in order, and measures of the triangles around them.
/// Positions are relative to the point. Each array holds the ring twice in a row, so that it can be
/// read from any start.
struct Ring {
  void resize(unsigned int numNeighbors);

  unsigned int size = 0;
  VectorArray positions;
  std::vector<double> lengths;      // distances from the point to the neighbours
  std::vector<double> linkLengths;  // distances from each neighbour to the next one
  // unit normals of the triangles around the point, each between a neighbour and the next one; zero
  // for triangles without area
  VectorArray normals;
  std::vector<double> areas;  // twice the areas of the triangles around the point
  // unit normals of the outer triangles: those beyond the edges from each neighbour to the next
  VectorArray outerNormals;
  std::vector<double> hasOuter;  // 1 where there is an outer triangle, otherwise 0
  unsigned int numOuter = 0;
};

/// A box around the normals of SIZE planes. Each plane contains a spoke of a reduced star: an edge
/// between two of its triangles. One test with this box can tell that a position lies beyond all of
/// these planes.
struct PlaneBox {
  static constexpr unsigned int SIZE = 16;

  math::Vec3<double> low, high;
};

/// A reduced star: the triangles that remain around a point's former neighbours after the point has
/// moved into one of them, the target. All triangles meet in the target. Spokes are the edges from
/// the target to the other neighbours. Triangle i lies between the spokes i and i + 1.
class ReducedStar {
 public:
  using Vec = math::Vec3<double>;
  using VecPair = VectorArray::VecPair;

  /// The values of one spoke in two reduced stars: for two targets that are neighbours of each
  /// other. Computing two at a time is faster.
  struct SpokePair {
    VecPair vector;
    VecPair cross, normal;  // cross product of this spoke and the next one, and its unit vector
    // normal of the plane that contains the spoke and halves the angle between its triangles
    VecPair plane;
    // Cosines of the angles between the normals of two triangles. `cosine` is for the triangles on
    // both sides of this spoke. `outerCosine` is for those on both sides of an edge of the ring:
    // the edge that has the same index as this spoke, counted from the target.
    math::NumberPair cosine, outerCosine;
  };

  ReducedStar() = default;
  /// Takes the index of the target in the ring, and spokes that hold values for two stars each.
  /// When which is 0, this star uses the first values, and when it is 1, the second ones.
  ReducedStar(Ring const& ring, unsigned int target, SpokePair const* spokes, unsigned int which)
      : m_ring(&ring), m_target(target), m_spokes(spokes), m_which(which) {}

  Vec center() const { return m_ring->positions[m_target]; }
  Vec spoke(unsigned int i) const { return valueOf(m_spokes[i].vector); }
  Vec plane(unsigned int i) const { return valueOf(m_spokes[i].plane); }

  /// Speeds up wedgeAt() for a star with many triangles: groups of spokes are then skipped with a
  /// single test. boxes is filled, and must exist as long as this star is used.
  void boundPlanes(std::vector<PlaneBox>& boxes);
  /// Returns the index of the triangle in whose direction the position lies, as seen from the
  /// target. The plane through each spoke separates the directions of the triangles beside it.
  unsigned int wedgeAt(Vec const& position) const {
    Vec const fromCenter = position - center();
    unsigned int wedge = 0;
    for (; wedge + 3 < m_ring->size; ++wedge) {
      if (m_boxes && wedge % PlaneBox::SIZE == 0) wedge = skipBoxes(fromCenter, wedge);
      if (wedge + 3 >= m_ring->size || !(fromCenter.dot(plane(wedge + 1)) < 0)) break;
    }
    return wedge;
  }
  /// Returns the squared distance from a position to the reduced star. Measures only one of the
  /// triangles: the one in whose direction the position lies (see wedgeAt). Another triangle can be
  /// nearer. sqrDistances does the same for two positions at once.
  double sqrDistance(Vec const& position) const;
  math::NumberPair sqrDistances(VecPair const& positions) const;
  /// Returns the index of the spoke at which the surface bends most: where the normals of the two
  /// triangles differ most.
  unsigned int sharpestFold() const;
  /// Returns the average angle between neighbouring triangles. Includes the angles between
  /// triangles of this star and those outside of it. An angle is pi where the surface is flat.
  double averageAngle() const;

 private:
  /// Makes wedgeAt() faster: skips PlaneBox::SIZE triangles at a time, as long as the position lies
  /// beyond the planes that separate them. Takes the index of the first triangle that isn't tested
  /// yet, and returns the index of the first one that isn't skipped.
  unsigned int skipBoxes(Vec const& fromCenter, unsigned int wedge) const;
  /// Returns the value for this star from a pair of values for two stars.
  Vec valueOf(VecPair const& v) const { return {v.x[m_which], v.y[m_which], v.z[m_which]}; }

  Ring const* m_ring = nullptr;
  unsigned int m_target = 0;
  SpokePair const* m_spokes = nullptr;
  unsigned int m_which = 0;
  std::vector<PlaneBox> const* m_boxes = nullptr;
};

/// Holds the reduced stars for several targets: the triangles that would remain if the point moved
/// into one or another of its neighbours. They are computed two at a time.
class ReducedStars {
 public:
  void clear() { m_numTargets = 0; }
  /// Computes the reduced stars for numTargets neighbours that follow each other in the ring. The
  /// last one must be within the ring.
  void measure(Ring const& ring, unsigned int firstTarget, unsigned int numTargets);
  /// Returns true when the reduced star for this target has been computed.
  bool covers(unsigned int target) const { return target - m_firstTarget < m_numTargets; }

  /// Returns the triangles that remain when the point moves into this neighbour. The result is
  /// valid until the next call to measure().
  ReducedStar of(Ring const& ring, unsigned int target) const {
    unsigned int const i = target - m_firstTarget;
    return {ring, target, m_spokes.data() + i / 2 * ring.size, i % 2};
  }
  /// Returns the largest distortion of a triangle in the reduced star of this target, or infinity
  /// when one of the triangles is flat.
  double distortion(unsigned int target) const { return valueOf(&Shape::distortion, target); }
  /// Returns the smallest cosine between the normals of neighbouring triangles in the reduced star
  /// of this target. When two triangles lie on each other, the result is below -2, so that the
  /// collapse is refused even if all angles are allowed.
  double innerCosine(unsigned int target) const { return valueOf(&Shape::innerCosine, target); }
  /// Returns the smallest cosine between the normals of two neighbouring triangles, of which one is
  /// in the reduced star of this target, and the other isn't changed by the collapse.
  double outerCosine(unsigned int target) const { return valueOf(&Shape::outerCosine, target); }
  /// Returns the squared distance from the removed point to the reduced star of this target.
  double sqrDistance(Ring const& ring, unsigned int target) const {
    double const found = valueOf(&Shape::sqrDistance, target);
    return found >= 0 ? found : of(ring, target).sqrDistance({});
  }
  /// Returns a lower bound of ReducedStar::averageAngle(), which is faster to compute than the
  /// average itself.
  double leastAverageAngle(unsigned int target) const {
    return valueOf(&Shape::averageAngle, target);
  }

 private:
  using NumberPair = math::NumberPair;
  using VecPair = VectorArray::VecPair;
  using SpokePair = ReducedStar::SpokePair;

  /// Results of measure() for two targets.
  struct Shape {
    NumberPair distortion = 1, innerCosine = 3, outerCosine = 3, averageAngle;
    // squared distance from the removed point to the reduced star; below 0 when it isn't known yet,
    // and ReducedStars::sqrDistance() must compute it
    NumberPair sqrDistance = -1;
  };

  // Measure the new triangles, and the angles between them and the outer triangles, for two targets
  // at once. Write the results into spokes and shape. Both functions return the sum of the cosines
  // between the normals of neighbouring triangles.
  static NumberPair measureTriangles(Ring const& ring, unsigned int target, SpokePair* spokes,
                                     Shape& shape);
  static NumberPair measureOuterFolds(Ring const& ring, unsigned int target, SpokePair* spokes,
                                      Shape& shape);

  /// Returns one result for this target, given the member of Shape that holds it.
  double valueOf(NumberPair Shape::*member, unsigned int target) const {
    unsigned int const i = target - m_firstTarget;
    return (m_shapes[i / 2].*member)[i % 2];
  }

  unsigned int m_firstTarget = 0;
  unsigned int m_numTargets = 0;
  // The results for each pair of targets: ring.size spokes, and one shape.
  std::vector<SpokePair> m_spokes;
  std::vector<Shape> m_shapes;
};

/// Returns the cosine of the angle between the normals of the two triangles at spoke i, after the
/// point has moved into the target.
double cosineAtSpoke(Ring const& ring, unsigned int target, unsigned int i);

/// Returns the distortions of two triangles at once, equal to the results of triangleDistortion():
/// 1 for an equilateral triangle, more for a flatter one.
///
/// `longest` is the length of the longest edge, `around` the sum of the lengths of all edges,
/// `cross` the length of the cross product of two edges, and `perCross` is 1 / cross. The factor is
/// 1 / (2 * sqrt(3)), which makes the result 1 for equilateral triangles.
inline math::NumberPair distortionOf(math::NumberPair longest, math::NumberPair around,
                                     math::NumberPair cross, math::NumberPair perCross) {
  return ifLess(0, cross, 0.28867513459481287 * longest * around * perCross,
                std::numeric_limits<float>::max());
}

/// Returns the angle between two triangles, given the cosine of the angle between their normals.
/// The angle is pi where the surface is flat. The result is exact to single precision. The
/// polynomial is much faster than std::acos and gives the same result on every machine.
inline math::NumberPair dihedralAngle(math::NumberPair cosine) {
  constexpr double PI = std::numbers::pi;
  math::NumberPair const x = min(abs(cosine), 1);
  math::NumberPair polynomial = -0.0012624911;
  for (double const c : {0.0066700901, -0.0170881256, 0.0308918810, -0.0501743046, 0.0889789874,
                         -0.2145988016, 1.5707963050}) {
    polynomial = polynomial * x + c;
  }
  math::NumberPair const angle = sqrt(1 - x) * polynomial;
  return PI - ifLess(cosine, 0, PI - angle, angle);
}

}  // namespace pxg::geometry
