#include "shapekernel/sdf/solid_parts.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <utility>

#include "shapekernel/foundation/disjoint_sets.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/sdf/sliced_boxes.h"

namespace pxg::geometry {

namespace {

/// Whether triangles run along each edge as often one way as the other. How often they go around a
/// place is a whole number then, which changes at the surface alone.
bool areClosed(std::span<unsigned int const> triangles,
               std::span<Vec3<unsigned int> const> corners) {
  // Each edge stands for a random number, negative the other way. Others than pairs cancel out in
  // one of 2^64 cases.
  std::uint64_t sum = 0;
  for (unsigned int const t : triangles) {
    for (int i = 0; i < 3; ++i) {
      std::uint64_t const from = corners[t][i], to = corners[t][(i + 1) % 3];
      if (from == to) continue;
      std::uint64_t hash = (std::min(from, to) << 32 | std::max(from, to)) * 0x9E3779B97F4A7C15;
      hash = (hash ^ hash >> 29) * 0xBF58476D1CE4E5B9;
      hash ^= hash >> 32;
      sum += from < to ? hash : -hash;
    }
  }
  return sum == 0;
}

}  // namespace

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
  std::vector<std::array<Vec3<float>, 3>> shape;
  // There may be very many small parts.
  auto const maxBoxes = static_cast<unsigned int>(std::clamp<std::size_t>(
      1'000'000 / std::max<std::size_t>(trianglesOfParts.size(), 1), 1, 32));
  auto const add = [&](std::vector<unsigned int> const& triangles, WindingNumber&& number) {
    auto const part = static_cast<unsigned int>(m_parts.size());
    shape.clear();
    for (unsigned int const t : triangles) {
      m_partOfTriangle[t] = part;
      shape.push_back(
          {mesh.point(corners[t].x), mesh.point(corners[t].y), mesh.point(corners[t].z)});
    }
    if (number.isOfSolid()) addBoxes(boxes, part, shape, number.isClosed() ? maxBoxes : 1);
    bool const isClosed = areClosed(triangles, corners);
    m_isTight.push_back(isClosed && number.numberInside() > 0);
    if (number.isOfSolid() && !isClosed) {
      for (auto const& triangle : shape) {
        for (Vec3<float> const& corner : triangle) m_boxOfOpen.extend(corner);
      }
    }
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
  SmallArray<unsigned int, 32> around;
  m_boxesOfSolids.visitNearest(
      place, 0, [&](unsigned int part, unsigned int, float&) { around.push_back(part); });
  // A place between two boxes is in both.
  std::sort(around.begin(), around.end());
  unsigned int const* const end = std::unique(around.begin(), around.end());
  float sum = 0;
  for (unsigned int const* part = around.begin(); part != end; ++part) sum += m_parts[*part](place);
  return sum > 0.5f;
}

std::optional<bool> SolidParts::isInside(Vec3<float> const& place, unsigned int part) const {
  if (isInAny(place)) return true;
  WindingNumber const& number = m_parts[part];
  if (!number.isOfSolid()) return {};
  return number(place) > 0.5f * static_cast<float>(number.numberInside());
}

}  // namespace pxg::geometry
