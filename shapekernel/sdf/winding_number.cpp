#include "shapekernel/sdf/winding_number.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace pxg::geometry {

namespace {

using Corners = std::array<Vec3<float>, 3>;

Vec3<float> centerOf(Corners const& corners) { return (corners[0] + corners[1] + corners[2]) / 3; }

/// The normal, as long as the area.
Vec3<float> areaOf(Corners const& corners) {
  return (corners[1] - corners[0]).cross(corners[2] - corners[0]) * 0.5f;
}

/// Positive from behind.
float solidAngleOf(Corners const& corners, Vec3<float> const& place) {
  Vec3<float> const a = corners[0] - place, b = corners[1] - place, c = corners[2] - place;
  float const la = a.length(), lb = b.length(), lc = c.length();
  float const x = la * lb * lc + a.dot(b) * lc + b.dot(c) * la + c.dot(a) * lb;
  return 2 * std::atan2(a.dot(b.cross(c)), x);
}

}  // namespace

WindingNumber::WindingNumber(RawMesh const& mesh)
    : m_corners(mesh.triangles()->slots()), m_points(mesh.points()->slots()) {
  m_triangles.reserve(mesh.numTriangles());
  mesh.triangles()->forEachUsed([this](unsigned int t) { m_triangles.push_back(t); });
  std::size_t numNodes = 1;
  for (std::size_t size = m_triangles.size(); size > SMALL; size -= size / 2) {
    numNodes = 2 * numNodes + 1;
  }
  m_nodes.resize(numNodes);
  build(0, m_triangles);
  m_numberInside = numberInside();
}

Corners WindingNumber::cornersOf(unsigned int triangle) const {
  Vec3<unsigned int> const& ids = m_corners[triangle];
  return {m_points[ids.x], m_points[ids.y], m_points[ids.z]};
}

void WindingNumber::build(std::size_t node, std::span<unsigned int> triangles) {
  BoundingBox<Vec3<float>> centers;
  Vec3<double> center, area;
  double weight = 0;
  for (unsigned int const t : triangles) {
    Corners const corners = cornersOf(t);
    Vec3<float> const ofTriangle = areaOf(corners);
    centers.extend(centerOf(corners));
    center += Vec3<double>(centerOf(corners)) * double(ofTriangle.length());
    area += Vec3<double>(ofTriangle);
    weight += ofTriangle.length();
  }
  Node& result = m_nodes[node];
  result.area = Vec3<float>(area);
  result.center = weight > 0 ? Vec3<float>(center / weight) : (centers.min + centers.max) * 0.5f;
  for (unsigned int const t : triangles) {
    for (Vec3<float> const& corner : cornersOf(t)) {
      result.radius = std::max(result.radius, (corner - result.center).length());
    }
  }
  if (triangles.size() <= SMALL) return;

  Vec3<float> const size = centers.max - centers.min;
  int const axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  std::size_t const half = triangles.size() / 2;
  std::nth_element(triangles.begin(), triangles.begin() + static_cast<std::ptrdiff_t>(half),
                   triangles.end(), [&](unsigned int a, unsigned int b) {
                     return centerOf(cornersOf(a))[axis] < centerOf(cornersOf(b))[axis];
                   });
  build(2 * node + 1, triangles.first(half));
  build(2 * node + 2, triangles.subspan(half));
}

float WindingNumber::solidAngle(std::size_t node, std::span<unsigned int const> triangles,
                                Vec3<float> const& place) const {
  constexpr float FAR = 2;  // radii
  Node const& whole = m_nodes[node];
  Vec3<float> const way = whole.center - place;
  float const distance = way.length();
  if (distance > FAR * whole.radius) {
    Vec3<float> const direction = way / distance;
    return whole.area.dot(direction) / distance / distance;
  }
  float sum = 0;
  if (triangles.size() <= SMALL) {
    for (unsigned int const t : triangles) sum += solidAngleOf(cornersOf(t), place);
    return sum;
  }
  std::size_t const half = triangles.size() / 2;
  return solidAngle(2 * node + 1, triangles.first(half), place) +
         solidAngle(2 * node + 2, triangles.subspan(half), place);
}

float WindingNumber::operator()(Vec3<float> const& place) const {
  return solidAngle(0, m_triangles, place) / (4 * std::numbers::pi_v<float>);
}

/// Before and behind some triangles, the numbers of a solid are 0 and 1. Where there is nothing
/// behind a surface, they are halves.
int WindingNumber::numberInside() const {
  constexpr std::size_t NUM_SAMPLES = 200;
  double sum = 0, weight = 0;
  for (std::size_t i = 0; i < m_triangles.size(); i += m_triangles.size() / NUM_SAMPLES + 1) {
    Corners const corners = cornersOf(m_triangles[i]);
    Vec3<float> const center = centerOf(corners), area = areaOf(corners);
    float const size = area.length();
    if (!(size > 0)) continue;
    float const largest = std::max({std::abs(center.x), std::abs(center.y), std::abs(center.z)});
    Vec3<float> const step = area / size * std::max(0.01f * std::sqrt(size), 0x1p-20f * largest);
    sum += size * ((*this)(center + step) + (*this)(center - step));
    weight += size;
  }
  double const twice = weight > 0 ? sum / weight : 0;
  return twice > 0.5 ? 1 : twice < -0.5 ? -1 : 0;
}

}  // namespace pxg::geometry
