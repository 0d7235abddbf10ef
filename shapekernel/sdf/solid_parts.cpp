#include "shapekernel/sdf/solid_parts.h"

#include <utility>

#include "shapekernel/foundation/disjoint_sets.h"

namespace pxg::geometry {

SolidParts::SolidParts(RawMesh const& mesh) : m_partOfTriangle(mesh.triangles()->slots().size()) {
  auto const corners = mesh.triangles()->slots();
  DisjointSets sets(mesh.points()->slots().size());
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    sets.join(corners[t].x, corners[t].y);
    sets.join(corners[t].x, corners[t].z);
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
