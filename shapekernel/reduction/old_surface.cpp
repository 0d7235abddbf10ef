#include "shapekernel/reduction/old_surface.h"

#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// Returns true when an old edge passes over a spoke, so that their distance counts. Old edges are
/// removed by the collapse. Spokes replace them: they lead from the target, the point at which all
/// new triangles meet, to the other points of the ring.
///
/// The old edge crosses a plane that contains the spoke. `crossing` is the vector from the target
/// to the point where it does, and `spoke` the vector from the target to the other end of the
/// spoke. The old edge passes over the spoke if the crossing lies beside it, not beyond its ends,
/// and if the cosine of the angle between the two vectors is at least leastCosine. At a larger
/// angle, the edge is taken to lie on the other side of a crease.
bool isOverSpoke(math::Vec3<double> const& crossing, math::Vec3<double> const& spoke,
                 double leastCosine) {
  double const along = crossing.dot(spoke), sqrLength = spoke.squaredLength();
  return along > 0 && along <= sqrLength &&
         along * along >= leastCosine * leastCosine * crossing.squaredLength() * sqrLength;
}

}  // namespace

std::span<unsigned int const> OldSurface::edgesAcross(Vec const& plane, double height) {
  double const least = std::numeric_limits<float>::epsilon() * plane.squaredLength();
  if (m_crossing.size() < m_ends.size() + 2) m_crossing.resize(m_ends.size() + 2);
  unsigned int numCrossing = 0;
  for (unsigned int i = 0; i < m_ends.size(); i += 2) {
    math::NumberPair const sides = m_ends.pair(i).dot(VectorArray::VecPair(plane));
    math::NumberPair const products = height * (sides - height);
    for (unsigned int k = 0; k < 2; ++k) {
      m_crossing[numCrossing] = i + k;
      numCrossing += products[k] > least;
    }
  }
  return {m_crossing.data(), numCrossing};
}

double OldSurface::sqrDistanceToSpoke(Vec const& target, Vec const& spoke, Vec const& plane,
                                      double leastCosine) {
  double const height = target.dot(plane);
  double most = 0;
  for (unsigned int const i : edgesAcross(plane, height)) {
    Vec const end = m_ends[i];
    if (!isOverSpoke(end * (height / end.dot(plane)) - target, spoke, leastCosine)) continue;
    most =
        std::max(most, math::squaredDistanceSegmentSegment(Vec(), end, end.squaredLength(), target,
                                                           spoke, spoke.squaredLength())[0]);
  }
  return most;
}

}  // namespace pxg::geometry
