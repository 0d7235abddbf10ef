#include "shapekernel/reduction/reduced_stars.h"

#include <numbers>

#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

using math::NumberPair;
using VecPair = VectorArray::VecPair;

/// Returns the index of the new triangle that gets outer triangle i as its neighbour.
///
/// Outer triangle i lies beyond the edge from neighbour i of the removed point to the next
/// neighbour, counted from the target. The collapse deletes the two triangles beside the target.
/// Their outer triangles become neighbours of the first and of the last new triangle.
unsigned int besideOuter(Ring const& ring, unsigned int i) {
  return std::min(i == 0 ? 0 : i - 1, ring.size - 3);
}

/// Computes the squared distances from two positions to reduced stars. For each position, only one
/// triangle is measured: the one in whose direction the position lies, as seen from the target.
///
/// Each element of spokes holds values for two stars, with the numbers 0 and 1. firstStar is the
/// number of the star for the first position, and secondStar that for the second position. Each
/// position is relative to the target of its star.
///
/// A distance is -1 when the projection of the position onto the plane of the triangle lies outside
/// of the triangle, or when the triangle has almost no area.
template <typename Planes>
NumberPair sqrHeights(VecPair const& fromCenter, ReducedStar::SpokePair const* spokes,
                      unsigned int ringSize, Planes const& planes, unsigned int firstStar,
                      unsigned int secondStar) {
  NumberPair wedges = 0, isBefore = 1;
  for (unsigned int i = 1; i + 2 < ringSize; ++i) {
    isBefore = ifLess(fromCenter.dot(planes(i)), 0, isBefore, 0);
    if (isBefore[0] + isBefore[1] == 0) break;
    wedges = wedges + isBefore;
  }
  ReducedStar::SpokePair const* const a = spokes + static_cast<unsigned int>(wedges[0]);
  ReducedStar::SpokePair const* const b = spokes + static_cast<unsigned int>(wedges[1]);
  auto const both = [&](VecPair const& v, VecPair const& w) {
    return VecPair({v.x[firstStar], w.x[secondStar]}, {v.y[firstStar], w.y[secondStar]},
                   {v.z[firstStar], w.z[secondStar]});
  };
  VecPair const cross = both(a->cross, b->cross);
  NumberPair u, v, sqrDistance;
  projectOntoTriangle(fromCenter, both(a->vector, b->vector), both(a[1].vector, b[1].vector), cross,
                      u, v, sqrDistance);
  return ifLess(std::numeric_limits<double>::epsilon(), cross.squaredLength(),
                ifLess(min(min(u, v), 1 - u - v), 0, -1, sqrDistance), -1);
}

}  // namespace

void Ring::resize(unsigned int numNeighbors) {
  size = numNeighbors;
  // Values are written in pairs, so the last pair can reach beyond the end.
  std::size_t const room = 2 * std::size_t(size) + 2;
  if (lengths.size() >= room) return;
  for (VectorArray* a : {&positions, &normals, &outerNormals}) a->reserve(room);
  for (std::vector<double>* a : {&lengths, &linkLengths, &areas, &hasOuter}) a->resize(room);
}

void ReducedStars::measure(Ring const& ring, unsigned int firstTarget, unsigned int numTargets) {
  m_firstTarget = firstTarget;
  m_numTargets = numTargets;
  std::size_t const numPairs = (numTargets + 1) / 2;
  if (m_spokes.size() < numPairs * ring.size) m_spokes.resize(numPairs * ring.size);
  m_shapes.resize(numPairs);
  unsigned int const numTriangles = std::max(ring.size, 2u) - 2;
  double const numAngles = numTriangles > 0 ? numTriangles - 1 + ring.numOuter : 0;
  for (std::size_t i = 0; i < numPairs; ++i) {
    unsigned int const target = firstTarget + 2 * static_cast<unsigned int>(i);
    SpokePair* const spokes = m_spokes.data() + i * ring.size;
    Shape shape;
    NumberPair sum = measureTriangles(ring, target, spokes, shape);
    if (numTriangles > 0) {
      sum = sum + measureOuterFolds(ring, target, spokes, shape);
      shape.sqrDistance = sqrHeights(
          -ring.positions.pair(target), spokes, ring.size,
          [&](unsigned int k) { return spokes[k].plane; }, 0, 1);
    }
    // Computes a lower bound of the average angle between neighbouring triangles: the angle that
    // belongs to the average cosine of their normals. This is much faster than computing each
    // angle. The result can't exceed the average, because dihedralAngle is a convex function for
    // cosines from 0 to 1. If any cosine is below 0, stores 0 instead.
    if (numAngles > 0) {
      shape.averageAngle =
          ifLess(min(shape.innerCosine, shape.outerCosine), 0, 0, dihedralAngle(sum / numAngles));
    }
    m_shapes[i] = shape;
  }
}

math::NumberPair ReducedStars::measureTriangles(Ring const& ring, unsigned int target,
                                                SpokePair* spokes, Shape& shape) {
  NumberPair const infinite = std::numeric_limits<double>::infinity();
  VecPair const center = ring.positions.pair(target);
  VecPair lastVector, lastNormal;
  NumberPair lastLength, sumOfCosines;
  for (unsigned int i = 0; i + 1 < ring.size; ++i) {
    VecPair const vector = ring.positions.pair(target + i + 1) - center;
    NumberPair const length = sqrt(vector.squaredLength());
    spokes[i].vector = vector;
    if (i > 0) {
      SpokePair& last = spokes[i - 1];
      VecPair const cross = lastVector.cross(vector);
      NumberPair const size = sqrt(cross.squaredLength()), perSize = 1 / size;
      VecPair const normal = cross * perSize;
      last.cross = cross;
      last.normal = normal;

      NumberPair const link(&ring.linkLengths[target + i]);
      NumberPair const longest = max(max(lastLength, length), link);
      NumberPair const distortion =
          distortionOf(longest, lastLength + length + link, size, perSize);
      shape.distortion = max(shape.distortion, ifLess(size, FLAT * longest * longest, infinite,
                                                      ifLess(0, size, distortion, infinite)));
      if (i > 1) {
        VecPair const between = lastNormal + normal;
        last.plane = lastVector.cross(between);
        NumberPair const cosine = lastNormal.dot(normal);
        last.cosine = cosine;
        sumOfCosines = sumOfCosines + cosine;
        shape.innerCosine =
            min(shape.innerCosine, ifLess(between.squaredLength(), FLAT * FLAT, -3, cosine));
      }
      lastNormal = normal;
    }
    lastVector = vector;
    lastLength = length;
  }
  return sumOfCosines;
}

math::NumberPair ReducedStars::measureOuterFolds(Ring const& ring, unsigned int target,
                                                 SpokePair* spokes, Shape& shape) {
  bool const isSurrounded = ring.numOuter == ring.size;
  NumberPair sumOfCosines;
  for (unsigned int i = 0; i < ring.size; ++i) {
    NumberPair const cosine =
        spokes[besideOuter(ring, i)].normal.dot(ring.outerNormals.pair(target + i));
    spokes[i].outerCosine = cosine;
    // Where there is no outer triangle, its normal is stored as 0. So the cosine is 0, too, and
    // doesn't change the sum.
    sumOfCosines = sumOfCosines + cosine;
    NumberPair const hasOuter(&ring.hasOuter[target + i]);
    shape.outerCosine =
        min(shape.outerCosine, isSurrounded ? cosine : ifLess(0, hasOuter, cosine, 3));
  }
  return sumOfCosines;
}

double cosineAtSpoke(Ring const& ring, unsigned int target, unsigned int i) {
  math::Vec3<double> const center = ring.positions[target];
  auto const spoke = [&](unsigned int j) { return ring.positions[target + j + 1] - center; };
  math::Vec3<double> const a = spoke(i - 1).cross(spoke(i)), b = spoke(i).cross(spoke(i + 1));
  return (a / a.length()).dot(b / b.length());
}

void ReducedStar::boundPlanes(std::vector<PlaneBox>& boxes) {
  boxes.clear();
  for (unsigned int first = 1; first + PlaneBox::SIZE + 2 <= m_ring->size;
       first += PlaneBox::SIZE) {
    PlaneBox box{plane(first), plane(first)};
    for (unsigned int i = first; i < first + PlaneBox::SIZE; ++i) {
      Vec const normal = plane(i);
      for (int c = 0; c < 3; ++c) {
        box.low[c] = std::min(box.low[c], normal[c]);
        box.high[c] = std::max(box.high[c], normal[c]);
      }
    }
    boxes.push_back(box);
  }
  m_boxes = &boxes;
}

unsigned int ReducedStar::skipBoxes(Vec const& fromCenter, unsigned int wedge) const {
  for (; wedge / PlaneBox::SIZE < m_boxes->size(); wedge += PlaneBox::SIZE) {
    auto const& [low, high] = (*m_boxes)[wedge / PlaneBox::SIZE];
    // `low` and `high` are the corners of a box around the normals of several planes. Finds the
    // corner of this box whose dot product with the position is largest. When even this product is
    // below 0, the position lies beyond all of these planes, and they can be skipped.
    Vec const farthest(fromCenter.x < 0 ? low.x : high.x, fromCenter.y < 0 ? low.y : high.y,
                       fromCenter.z < 0 ? low.z : high.z);
    if (!(fromCenter.dot(farthest) < 0)) break;
  }
  return wedge;
}

double ReducedStar::sqrDistance(Vec const& position) const {
  Vec const target = center();
  if (m_ring->size == 2) {
    return math::squaredDistancePointSegment(position, target, m_ring->positions[m_target + 1]);
  }
  unsigned int const i = wedgeAt(position);
  Vec const a = spoke(i), b = spoke(i + 1), cross = valueOf(m_spokes[i].cross);
  if (cross.squaredLength() > std::numeric_limits<double>::epsilon()) {
    double u, v, sqrDistance;
    projectOntoTriangle(position - target, a, b, cross, u, v, sqrDistance);
    if (u >= 0 && v >= 0 && 1 - u - v >= 0) return sqrDistance;
  }
  Vec weights;
  return sqrDistToTriangle(position, m_ring->positions[m_target + i + 1],
                           m_ring->positions[m_target + i + 2], target, a, b, cross, weights);
}

math::NumberPair ReducedStar::sqrDistances(VecPair const& positions) const {
  auto const first = [&] { return sqrDistance({positions.x[0], positions.y[0], positions.z[0]}); };
  auto const second = [&] { return sqrDistance({positions.x[1], positions.y[1], positions.z[1]}); };
  if (m_ring->size < 3 || m_boxes) return {first(), second()};

  NumberPair const found = sqrHeights(
      positions - VecPair(center()), m_spokes, m_ring->size,
      [&](unsigned int i) { return VecPair(plane(i)); }, m_which, m_which);
  return {found[0] >= 0 ? found[0] : first(), found[1] >= 0 ? found[1] : second()};
}

unsigned int ReducedStar::sharpestFold() const {
  unsigned int sharpest = 1;
  for (unsigned int i = 2; i + 2 < m_ring->size; ++i) {
    if (m_spokes[i].cosine[m_which] < m_spokes[sharpest].cosine[m_which]) sharpest = i;
  }
  return sharpest;
}

double ReducedStar::averageAngle() const {
  if (m_ring->size < 3) return std::numbers::pi;
  NumberPair sum, count;
  auto const add = [&](double first, double second, NumberPair counts) {
    sum = sum + ifLess(0, counts, dihedralAngle({first, second}), 0);
    count = count + counts;
  };
  unsigned int const last = m_ring->size - 1;
  for (unsigned int i = 1; i + 1 < last; i += 2) {
    add(m_spokes[i].cosine[m_which], m_spokes[i + 1].cosine[m_which], {1, i + 2 < last ? 1. : 0.});
  }
  for (unsigned int i = 0; i <= last; i += 2) {
    double const* const hasOuter = &m_ring->hasOuter[m_target + i];
    add(m_spokes[i].outerCosine[m_which], m_spokes[std::min(i + 1, last)].outerCosine[m_which],
        {hasOuter[0], i < last ? hasOuter[1] : 0});
  }
  double const number = count[0] + count[1];
  return number == 0 ? std::numbers::pi : (sum[0] + sum[1]) / number;
}

}  // namespace pxg::geometry
