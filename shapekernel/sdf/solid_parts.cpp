#include "shapekernel/sdf/solid_parts.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace pxg::geometry {

namespace {

/// Sets of points, each named by one of them.
class PointSets {
 public:
  explicit PointSets(std::size_t numPoints) : m_parents(numPoints) {
    std::iota(m_parents.begin(), m_parents.end(), 0u);
  }
  unsigned int find(unsigned int point) {
    while (m_parents[point] != point) {
      point = std::exchange(m_parents[point], m_parents[m_parents[point]]);
    }
    return point;
  }
  void unite(unsigned int a, unsigned int b) {
    a = find(a);
    b = find(b);
    m_parents[std::max(a, b)] = std::min(a, b);
  }

 private:
  std::vector<unsigned int> m_parents;
};

}  // namespace

SolidParts::SolidParts(RawMesh const& mesh) : m_partOfTriangle(mesh.triangles()->slots().size()) {
  auto const corners = mesh.triangles()->slots();
  PointSets sets(mesh.points()->slots().size());
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    sets.unite(corners[t].x, corners[t].y);
    sets.unite(corners[t].x, corners[t].z);
  });

  std::vector<unsigned int> partOfSet(mesh.points()->slots().size(), NO_ID);
  std::vector<std::vector<unsigned int>> trianglesOfParts;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    unsigned int& part = partOfSet[sets.find(corners[t].x)];
    if (part == NO_ID) {
      part = static_cast<unsigned int>(trianglesOfParts.size());
      trianglesOfParts.emplace_back();
    }
    trianglesOfParts[part].push_back(t);
  });

  std::vector<unsigned int> open;
  for (auto const& triangles : trianglesOfParts) {
    WindingNumber number(mesh, triangles);
    if (number.isClosed()) {
      for (unsigned int const t : triangles) {
        m_partOfTriangle[t] = static_cast<unsigned int>(m_parts.size());
      }
      m_parts.push_back(std::move(number));
    } else {
      open.insert(open.end(), triangles.begin(), triangles.end());
    }
  }
  if (open.empty()) return;
  for (unsigned int const t : open) {
    m_partOfTriangle[t] = static_cast<unsigned int>(m_parts.size());
  }
  m_parts.emplace_back(mesh, open);
}

std::optional<bool> SolidParts::isBehind(Vec3<float> const& place,
                                         std::span<unsigned int const> parts) const {
  float sum = 0, limit = 0;
  for (unsigned int const part : parts) {
    WindingNumber const& number = m_parts[part];
    if (!number.isOfSolid()) continue;
    if (limit == 0) limit = 0.5f * static_cast<float>(number.numberInside());
    sum += number(place);
  }
  if (limit == 0) return {};
  return sum > limit;
}

}  // namespace pxg::geometry
