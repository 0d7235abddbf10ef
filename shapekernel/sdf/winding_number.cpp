#include "shapekernel/sdf/winding_number.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace pxg::geometry {

namespace {

using Corners = std::array<Vec3<float>, 3>;

Vec3<float> centerOf(Corners const& corners) { return (corners[0] + corners[1] + corners[2]) / 3; }

/// Returns the normal of the triangle. Its length is the area of the triangle.
Vec3<float> areaNormalOf(Corners const& corners) {
  return (corners[1] - corners[0]).cross(corners[2] - corners[0]) * 0.5f;
}

Vec3<float> directionTo(Vec3<float> const& corner, Vec3<float> const& position) {
  Vec3<float> const toCorner = corner - position;
  return toCorner / std::max(toCorner.length(), std::numeric_limits<float>::min());
}

/// Adds up the solid angles of triangles.
///
/// For each triangle, computes a complex number whose angle is half of the solid angle. Multiplying
/// these numbers adds their angles. So only one arc tangent is needed in the end, instead of one
/// for each triangle.
class SumOfAngles {
 public:
  void add(float solidAngle) { m_angle += solidAngle / 2; }

  /// Adds the solid angle of a triangle. It is positive when the back of the triangle is seen.
  void add(Corners const& corners, Vec3<float> const& position) {
    Vec3<float> const a = directionTo(corners[0], position), b = directionTo(corners[1], position),
                      c = directionTo(corners[2], position);
    float const x = 1 + a.dot(b) + b.dot(c) + c.dot(a), y = a.dot(b.cross(c));
    float const productX = m_x * x - m_y * y, productY = m_x * y + m_y * x;
    float const size = std::abs(productX) + std::abs(productY);
    if (!(size > 0)) return;  // the position is a corner of the triangle, or lies on an edge
    if (m_y >= 0 && y >= 0 && productY < 0) ++m_numTurns;
    if (m_y < 0 && y < 0 && productY >= 0) --m_numTurns;
    m_x = productX / size;
    m_y = productY / size;
  }

  /// Returns the sum as a fraction of all directions.
  float asFraction() const {
    constexpr float TURN = 2 * std::numbers::pi_v<float>;
    return (m_angle + std::atan2(m_y, m_x)) / TURN + static_cast<float>(m_numTurns);
  }

 private:
  float m_angle = 0;
  float m_x = 1, m_y = 0;
  int m_numTurns = 0;
};

}  // namespace

WindingNumber::WindingNumber(RawMesh const& mesh, std::span<unsigned int const> triangles)
    : m_corners(mesh.triangles()->slots()), m_points(mesh.points()->slots()) {
  std::vector<Item> items;
  items.reserve(triangles.size());
  for (unsigned int const t : triangles) items.push_back({centerOf(cornersOf(t)), t});
  std::size_t numNodes = 1;
  for (std::size_t size = items.size(); size > SMALL; size -= size / 2) numNodes = 2 * numNodes + 1;
  m_nodes.resize(numNodes);
  build(0, items);
  m_triangles.reserve(items.size());
  for (Item const& item : items) m_triangles.push_back(item.triangle);
  findInside();
}

Corners WindingNumber::cornersOf(unsigned int triangle) const {
  Vec3<unsigned int> const& ids = m_corners[triangle];
  return {m_points[ids.x], m_points[ids.y], m_points[ids.z]};
}

float WindingNumber::build(std::size_t node, std::span<Item> items) {
  Node& whole = m_nodes[node];
  if (items.size() <= SMALL) {
    float size = 0;
    for (Item const& item : items) {
      Vec3<float> const area = areaNormalOf(cornersOf(item.triangle));
      whole.area += area;
      whole.center += item.center * area.length();
      size += area.length();
    }
    whole.center = size > 0 ? whole.center / size : items.empty() ? Vec3<float>() : items[0].center;
    for (Item const& item : items) {
      for (Vec3<float> const& corner : cornersOf(item.triangle)) {
        whole.radius = std::max(whole.radius, (corner - whole.center).length());
      }
    }
    return size;
  }

  BoundingBox<Vec3<float>> centers;
  for (Item const& item : items) centers.extend(item.center);
  Vec3<float> const extent = centers.max - centers.min;
  int const axis = extent.x >= extent.y && extent.x >= extent.z ? 0 : extent.y >= extent.z ? 1 : 2;
  std::size_t const half = items.size() / 2;
  std::nth_element(
      items.begin(), items.begin() + static_cast<std::ptrdiff_t>(half), items.end(),
      [axis](Item const& a, Item const& b) { return a.center[axis] < b.center[axis]; });
  float const sizes[] = {build(2 * node + 1, items.first(half)),
                         build(2 * node + 2, items.subspan(half))};
  Node const &a = m_nodes[2 * node + 1], &b = m_nodes[2 * node + 2];
  float const size = sizes[0] + sizes[1], t = size > 0 ? sizes[1] / size : 0.5f;
  whole.area = a.area + b.area;
  whole.center = a.center * (1 - t) + b.center * t;
  whole.radius = std::max((a.center - whole.center).length() + a.radius,
                          (b.center - whole.center).length() + b.radius);
  return size;
}

float WindingNumber::operator()(Vec3<float> const& position) const {
  // A group is treated as a whole when it is farther away than this many times its radius.
  constexpr float FAR = 2;
  SumOfAngles sum;
  auto const addNode = [&](auto const& addNode, std::size_t node,
                           std::span<unsigned int const> triangles) -> void {
    Node const& whole = m_nodes[node];
    Vec3<float> const toCenter = whole.center - position;
    float const distance = toCenter.length();
    if (distance > FAR * whole.radius) {
      sum.add(whole.area.dot(toCenter / distance) / distance / distance);
    } else if (triangles.size() <= SMALL) {
      for (unsigned int const t : triangles) sum.add(cornersOf(t), position);
    } else {
      std::size_t const half = triangles.size() / 2;
      addNode(addNode, 2 * node + 1, triangles.first(half));
      addNode(addNode, 2 * node + 2, triangles.subspan(half));
    }
  };
  addNode(addNode, 0, m_triangles);
  return sum.asFraction();
}

/// Finds out whether the triangles enclose a space. For some of the triangles, computes the winding
/// numbers at two positions: a small step in front of the triangle, and a small step behind it.
///
/// For a solid the two numbers are 0 and 1, so that their sum is 1. For an open surface they are
/// about -0.5 and 0.5, so that their sum is 0. When a solid is thinner than the step, both are 0.
/// Then a second round uses the smallest possible step.
void WindingNumber::findInside() {
  // Only some triangles are tested, because a mesh can have very many small components.
  std::size_t const numSamples = std::min<std::size_t>(200, 16 + m_triangles.size() / 100);
  for (float const relativeStep : {0.01f, 0.f}) {
    double sum = 0, sumOfSizes = 0, weight = 0;
    for (std::size_t i = 0; i < m_triangles.size(); i += m_triangles.size() / numSamples + 1) {
      Corners const corners = cornersOf(m_triangles[i]);
      Vec3<float> const center = centerOf(corners), area = areaNormalOf(corners);
      float const size = area.length();
      if (!(size > 0)) continue;
      float const largest = std::max({std::abs(center.x), std::abs(center.y), std::abs(center.z)});
      float const step = std::max(relativeStep * std::sqrt(size), 0x1p-20f * largest);
      float const before = (*this)(center + area / size * step);
      float const behind = (*this)(center - area / size * step);
      sum += size * (before + behind);
      sumOfSizes += size * (std::abs(before) + std::abs(behind));
      weight += size;
    }
    m_numberInside = sum > 0.5 * weight ? 1 : sum < -0.5 * weight ? -1 : 0;
    m_isClosed = std::abs(sum) > 0.95 * weight;
    if (sumOfSizes >= 0.5 * weight) return;
  }
  // The winding numbers are still about 0 on both sides: the walls of the solid lie on each other.
  // It counts as closed.
  m_numberInside = 1;
  m_isClosed = true;
}

}  // namespace pxg::geometry
