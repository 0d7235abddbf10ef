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
  std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive> boxes;
  auto const add = [&](std::vector<unsigned int> const& triangles, WindingNumber&& number) {
    auto const part = static_cast<unsigned int>(m_parts.size());
    BoundingBox<Vec3<float>> box;
    for (unsigned int const t : triangles) {
      m_partOfTriangle[t] = part;
      for (int i = 0; i < 3; ++i) box.extend(mesh.point(corners[t][i]));
    }
    if (number.isOfSolid()) boxes.push_back({box, part});
    m_parts.push_back(std::move(number));
  };
  for (auto const& triangles : trianglesOfParts) {
    WindingNumber number(mesh, triangles);
    if (number.isClosed()) {
      add(triangles, std::move(number));
    } else {
      open.insert(open.end(), triangles.begin(), triangles.end());
    }
  }
  if (!open.empty()) add(open, WindingNumber(mesh, open));
  if (!boxes.empty()) m_boxesOfSolids.build(boxes, /*method: by surface*/ 2);
}

bool SolidParts::isInAny(Vec3<float> const& place) const {
  float sum = 0;
  m_boxesOfSolids.visitNearest(
      place, 0, [&](unsigned int part, unsigned int, float&) { sum += m_parts[part](place); });
  return sum > 0.5f;
}

std::optional<bool> SolidParts::isInside(Vec3<float> const& place, unsigned int part) const {
  if (isInAny(place)) return true;
  WindingNumber const& number = m_parts[part];
  if (!number.isOfSolid()) return {};
  return number(place) > 0.5f * static_cast<float>(number.numberInside());
}

}  // namespace pxg::geometry
