// The shape of a star, and of the reduced stars that may take its place.

#include <numbers>

#include "shapekernel/mesh/fan_iterator.h"
#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

namespace {

/// Triangles with less area, compared with the square of their longest edge, are flat.
constexpr double FLAT = std::numeric_limits<float>::epsilon();

/// Exact to single precision, much faster than the one of the standard, and the same on every
/// machine.
double arcCosine(double cosine) {
  double const x = std::min(std::abs(cosine), 1.0);
  double polynomial = -0.0012624911;
  for (double const c : {0.0066700901, -0.0170881256, 0.0308918810, -0.0501743046, 0.0889789874,
                         -0.2145988016, 1.5707963050}) {
    polynomial = polynomial * x + c;
  }
  double const angle = std::sqrt(1 - x) * polynomial;
  return cosine < 0 ? std::numbers::pi - angle : angle;
}

/// Of the angles between neighbouring triangles: pi where the surface is flat.
class DihedralAverage {
 public:
  void add(double cosine) {
    m_sum += std::numbers::pi - arcCosine(cosine);
    ++m_count;
  }
  /// Triangles without a normal don't count.
  void add(Vec3<double> const& normal, Vec3<double> const& other) {
    if (normal != Vec3<double>() && other != Vec3<double>()) add(normal.dot(other));
  }
  float value() const {
    return static_cast<float>(m_count == 0 ? std::numbers::pi : m_sum / m_count);
  }

 private:
  double m_sum = 0;
  int m_count = 0;
};

/// What triangleDistortion tells, of a triangle with this longest edge, this sum of all edges and
/// this length of the cross product of two of them.
double distortionOf(double longest, double around, double cross) {
  if (!(cross * cross > 2 * FLAT * longest * longest * longest * around)) {
    return std::numeric_limits<float>::max();
  }
  return 0.28867513459481287 * longest * around / cross;
}

}  // namespace

bool Star::gatherRing(unsigned int point) {
  m_mesh = m_reducer->m_current;
  m_point = point;
  Topology const& topology = m_mesh->topology;

  m_neighbors.clear();
  FanWalk walk(topology, point);
  for (; !walk.stop(); walk.next()) {
    m_neighbors.emplace_back().id = topology.end(walk.edge());
    m_neighbors.back().edge = walk.edge();
  }
  // A point can have more triangles than the walk has met.
  std::size_t const numTriangles = m_neighbors.size();
  if (numTriangles == 0 || numTriangles != topology.edgesFrom(point).size()) return false;
  if (isBoundary()) {
    unsigned int const arriving = edge::prev(m_neighbors.back().edge);
    m_neighbors.emplace_back().id = topology.start(arriving);
    m_neighbors.back().edge = arriving;
  } else if (walk.edge() != m_neighbors[0].edge) {
    return false;
  }
  m_ringSize = static_cast<unsigned int>(m_neighbors.size());
  if (!std::ranges::all_of(m_neighbors, [&](Neighbor const& n) { return m_mesh->isPoint(n.id); })) {
    return false;
  }

  m_origin = Vec(m_mesh->points[point]);
  double longest = 0;
  for (Neighbor& n : m_neighbors) {
    n.position = Vec(m_mesh->points[n.id]) - m_origin;
    n.length = n.position.length();
    longest = std::max(longest, n.length);
    n.meanCurvature = meanCurvature(n.id);
  }
  if (!std::isfinite(longest)) return false;
  m_scale = longest > 0 ? 1 / longest : 1;
  for (Neighbor& n : m_neighbors) {
    n.position *= m_scale;
    n.length *= m_scale;
  }
  for (std::size_t i = 0; i < numTriangles; ++i) {
    Neighbor& n = m_neighbors[i];
    Vec const link = m_neighbors[(i + 1) % m_ringSize].position - n.position;
    n.linkLength = link.length();
    unsigned int const outer = topology.neighbor(edge::next(n.edge));
    if (!edge::isEdge(outer)) continue;
    unsigned int const apex = topology.start(edge::prev(outer));
    if (!m_mesh->isPoint(apex)) return false;
    Vec const side = placeOf(m_mesh->points[apex]) - n.position;
    n.outerNormal = directionOf(side.cross(link),
                                FLAT * std::max(n.linkLength * n.linkLength, side.squaredLength()));
    // Nothing can be said about how the surface would bend there.
    if (n.outerNormal == Vec()) return false;
  }
  if (m_mesh->normals) {
    for (Neighbor& n : m_neighbors) {
      bool const leaves = topology.start(n.edge) == point;
      unsigned int const next = edge::next(n.edge);
      n.normal = m_mesh->normals[m_mesh->normalIds[leaves ? next : n.edge]];
      n.pointNormal = m_mesh->normals[m_mesh->normalIds[leaves ? n.edge : next]];
    }
  }
  m_neighbors.resize(2 * m_ringSize);
  std::copy_n(m_neighbors.begin(), m_ringSize, m_neighbors.begin() + m_ringSize);
  m_ring = m_neighbors.data();
  m_spokes.resize(m_ringSize);
  m_hasHistory = false;
  return true;
}

void Star::setTarget(unsigned int edge) {
  m_ring = m_neighbors.data();
  while (m_ring->edge != edge) ++m_ring;
}

bool Star::normalsFit(unsigned int numPoints) const {
  if (!m_mesh->normals) return true;
  ReduceData const& data = *m_reducer->m_data;
  Vec const target(m_ring->normal), point(m_ring->pointNormal);
  for (unsigned int i = 1; i <= numPoints; ++i) {
    Vec const normal(m_ring[i].normal);
    double const after = std::clamp(target.dot(normal), -1.0, 1.0);
    double const before = std::clamp(point.dot(normal), -1.0, 1.0);
    // The cosine of the difference of both angles.
    double const change = after * before + std::sqrt((1 - after * after) * (1 - before * before));
    if (static_cast<float>(change) < data.getMaxNormalDeviationDiffCos() ||
        static_cast<float>(after) < data.getMaxNormalDeviationCos()) {
      return false;
    }
  }
  return true;
}

bool Star::curvaturesFit(unsigned int numPoints) const {
  if (!m_mesh->curvature) return true;
  float const target = m_ring->meanCurvature;
  float const most = m_reducer->m_data->getMaxCurvatureDiff();
  for (unsigned int i = 1; i <= numPoints; ++i) {
    if (!(std::abs(target - m_ring[i].meanCurvature) < most)) return false;
  }
  return true;
}

bool Star::computeReducedCommonStuff() {
  ReduceData const& data = *m_reducer->m_data;
  bool const checksShape = data.areWeightCostsAllowed() ||
                           data.getMaxRoundnessDistortion() < std::numeric_limits<float>::max();
  m_maxDistortion = 1;
  double length = 0;
  for (unsigned int i = 0; i + 1 < m_ringSize; ++i) {
    Spoke& spoke = m_spokes[i];
    spoke.vector = m_ring[i + 1].position - m_ring->position;
    double const lastLength = std::exchange(length, spoke.vector.length());
    if (i == 0) continue;

    Spoke& last = m_spokes[i - 1];
    last.cross = last.vector.cross(spoke.vector);
    double const size = last.cross.length();
    double const longest = std::max({lastLength, length, m_ring[i].linkLength});
    if (!(size >= FLAT * longest * longest) || size == 0) return false;
    last.normal = last.cross / size;
    if (!checksShape) continue;
    float const distortion =
        static_cast<float>(distortionOf(longest, lastLength + length + m_ring[i].linkLength, size));
    if (!(distortion < data.getMaxRoundnessDistortion())) return false;
    m_maxDistortion = std::max(m_maxDistortion, distortion);
  }
  for (unsigned int i = 1; i + 2 < m_ringSize; ++i) {
    if (!(m_spokes[i - 1].normal.dot(m_spokes[i].normal) > m_reducer->m_minDihedralCos))
      return false;
    Vec const between = m_spokes[i - 1].normal + m_spokes[i].normal;
    if (between.squaredLength() < FLAT * FLAT) return false;
    m_spokes[i].plane = m_spokes[i].vector.cross(between);
  }
  return true;
}

bool Star::checkDihedralAngles() {
  DihedralAverage average;
  double const least = m_reducer->m_minDihedralCos;
  auto const fits = [&](Vec const& normal, Vec const& other) {
    double const cosine = normal.dot(other);
    average.add(cosine);
    return cosine > least;
  };
  unsigned int const numTriangles = m_ringSize - 2;
  for (unsigned int i = 1; i < numTriangles; ++i) {
    if (!fits(m_spokes[i - 1].normal, m_spokes[i].normal)) return false;
  }
  // The triangle that vanishes on either side leaves its outer one to the next that remains.
  for (unsigned int i = 0; numTriangles > 0 && i < m_ringSize; ++i) {
    Vec const& outer = m_ring[i].outerNormal;
    unsigned int const beside = std::min(i == 0 ? 0 : i - 1, numTriangles - 1);
    if (outer != Vec() && !fits(m_spokes[beside].normal, outer)) return false;
  }
  m_averageDihedralAngle = average.value();
  return true;
}

float Star::computeAverageDihedralAngle() const {
  DihedralAverage average;
  Vec first, last;
  unsigned int const numTriangles = isBoundary() ? m_ringSize - 1 : m_ringSize;
  for (unsigned int i = 0; i < numTriangles; ++i) {
    Neighbor const& n = m_neighbors[i];
    Vec const normal = directionOf(n.position.cross(m_neighbors[i + 1].position));
    average.add(normal, last);
    average.add(normal, n.outerNormal);
    if (i == 0) first = normal;
    last = normal;
  }
  if (!isBoundary()) average.add(last, first);
  return average.value();
}

float Star::computeMaxDistortion() const {
  double most = 1;
  unsigned int const numTriangles = isBoundary() ? m_ringSize - 1 : m_ringSize;
  for (unsigned int i = 0; i < numTriangles; ++i) {
    Neighbor const& n = m_neighbors[i];
    Neighbor const& next = m_neighbors[i + 1];
    double const size = n.position.cross(next.position).length();
    most = std::max(most, distortionOf(std::max({n.length, next.length, n.linkLength}),
                                       n.length + next.length + n.linkLength, size));
  }
  return static_cast<float>(most);
}

float Star::meanCurvature(unsigned int const& point) const {
  return m_reducer->meanCurvature(point);
}

}  // namespace pxg::geometry
