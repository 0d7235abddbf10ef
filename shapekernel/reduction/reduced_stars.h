// What the triangles around a point would look like if it disappeared into one of its neighbours.

#pragma once

#include <numbers>

#include "shapekernel/reduction/vector_array.h"

namespace pxg::geometry {

/// Triangles with less area, compared with the square of their longest edge, are flat.
constexpr double FLAT = std::numeric_limits<float>::epsilon();

/// The neighbours of a point, in order, and what lies beyond them. All arrays hold the ring twice,
/// so that it can begin anywhere.
struct Ring {
  void resize(unsigned int numNeighbors);

  unsigned int size = 0;
  VectorArray places;
  std::vector<double> lengths;      // from the point
  std::vector<double> linkLengths;  // to the next neighbour
  VectorArray normals;              // of the triangle towards it, of length 1, or 0 without area
  std::vector<double> areas;        // twice the area of that triangle
  VectorArray outerNormals;         // of the triangle beyond that edge, of length 1
  std::vector<double> hasOuter;     // 1 where there is one, otherwise 0
  unsigned int numOuter = 0;
};

/// Between what the normals of the planes at so many spokes in a row lie.
struct PlaneBox {
  static constexpr unsigned int SIZE = 16;

  math::Vec3<double> low, high;
};

/// A fan around the target, the spokes of which lead to the other points of the ring.
class ReducedStar {
 public:
  using Vec = math::Vec3<double>;
  using VecPair = VectorArray::VecPair;

  /// Of two targets that lie side by side in the ring.
  struct SpokePair {
    VecPair vector;
    VecPair cross, normal;  // of this spoke and the next
    VecPair plane;          // a normal of the plane between the triangles on both sides
    // Of the angles between normals: of those triangles, and beyond point i of the ring.
    math::NumberPair cosine, outerCosine;
  };

  ReducedStar() = default;
  ReducedStar(Ring const& ring, unsigned int target, SpokePair const* spokes, unsigned int which)
      : m_ring(&ring), m_target(target), m_spokes(spokes), m_which(which) {}

  Vec center() const { return m_ring->places[m_target]; }
  Vec spoke(unsigned int i) const { return its(m_spokes[i].vector); }
  Vec plane(unsigned int i) const { return its(m_spokes[i].plane); }

  /// Lets a star with many triangles find the one at a place without asking every spoke. The boxes
  /// must remain as long as they are used.
  void boundPlanes(std::vector<PlaneBox>& boxes);
  /// Which of the triangles lies where the place is.
  unsigned int wedgeAt(Vec const& place) const {
    Vec const fromCenter = place - center();
    unsigned int wedge = 0;
    for (; wedge + 3 < m_ring->size; ++wedge) {
      if (m_boxes && wedge % PlaneBox::SIZE == 0) wedge = skipBoxes(fromCenter, wedge);
      if (wedge + 3 >= m_ring->size || !(fromCenter.dot(plane(wedge + 1)) < 0)) break;
    }
    return wedge;
  }
  /// From the place to the triangle that lies there.
  double sqrDistance(Vec const& place) const;
  math::NumberPair sqrDistances(VecPair const& places) const;
  /// The spoke at which the normals of the triangles on both sides differ most.
  unsigned int sharpestFold() const;
  /// Of the angles between all triangles, those around the star included: pi where the surface is
  /// flat.
  double averageAngle() const;

 private:
  unsigned int skipBoxes(Vec const& fromCenter, unsigned int wedge) const;
  Vec its(VecPair const& v) const { return {v.x[m_which], v.y[m_which], v.z[m_which]}; }

  Ring const* m_ring = nullptr;
  unsigned int m_target = 0;
  SpokePair const* m_spokes = nullptr;
  unsigned int m_which = 0;
  std::vector<PlaneBox> const* m_boxes = nullptr;
};

/// The reduced stars of several targets, measured two at a time.
class ReducedStars {
 public:
  void clear() { m_numTargets = 0; }
  /// Targets that follow each other in the ring; the last one must not lie beyond its end.
  void measure(Ring const& ring, unsigned int firstTarget, unsigned int numTargets);
  bool covers(unsigned int target) const { return target - m_firstTarget < m_numTargets; }

  /// Good until the next are measured.
  ReducedStar of(Ring const& ring, unsigned int target) const {
    unsigned int const i = target - m_firstTarget;
    return {ring, target, m_spokes.data() + i / 2 * ring.size, i % 2};
  }
  /// The largest one; infinite when a triangle is flat.
  double distortion(unsigned int target) const { return its(&Shape::distortion, target); }
  /// The least one between the normals of neighbours; below -2 when they lie on each other.
  double innerCosine(unsigned int target) const { return its(&Shape::innerCosine, target); }
  /// The same between triangles of the star and those around it.
  double outerCosine(unsigned int target) const { return its(&Shape::outerCosine, target); }
  /// The squared distance from the point in the middle of the ring to the reduced star.
  double sqrDistance(Ring const& ring, unsigned int target) const {
    double const found = its(&Shape::sqrDistance, target);
    return found >= 0 ? found : of(ring, target).sqrDistance({});
  }
  /// The average angle is no less.
  double leastAverageAngle(unsigned int target) const { return its(&Shape::averageAngle, target); }

 private:
  using NumberPair = math::NumberPair;
  using VecPair = VectorArray::VecPair;
  using SpokePair = ReducedStar::SpokePair;

  struct Shape {
    NumberPair distortion = 1, innerCosine = 3, outerCosine = 3, averageAngle;
    NumberPair sqrDistance = -1;  // below 0 when it takes more to tell
  };

  // They return the sum of the cosines.
  static NumberPair measureTriangles(Ring const& ring, unsigned int target, SpokePair* spokes,
                                     Shape& shape);
  static NumberPair measureOuterFolds(Ring const& ring, unsigned int target, SpokePair* spokes,
                                      Shape& shape);

  double its(NumberPair Shape::*member, unsigned int target) const {
    unsigned int const i = target - m_firstTarget;
    return (m_shapes[i / 2].*member)[i % 2];
  }

  unsigned int m_firstTarget = 0;
  unsigned int m_numTargets = 0;
  // Of each pair of targets.
  std::vector<SpokePair> m_spokes;
  std::vector<Shape> m_shapes;
};

/// The cosine of the angle between the normals on both sides of spoke i, as a reduced star has it.
double cosineAtSpoke(Ring const& ring, unsigned int target, unsigned int i);

/// What triangleDistortion tells, of triangles with this longest edge, this sum of all edges and
/// this length of the cross product of two of them, given also as 1 / cross.
inline math::NumberPair distortionOf(math::NumberPair longest, math::NumberPair around,
                                     math::NumberPair cross, math::NumberPair perCross) {
  return ifLess(0, cross, 0.28867513459481287 * longest * around * perCross,
                std::numeric_limits<float>::max());
}

/// The angle between triangles, pi where the surface is flat, from the cosine of that between their
/// normals. Exact to single precision, much faster than the arc cosine of the standard, and the
/// same on every machine.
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
