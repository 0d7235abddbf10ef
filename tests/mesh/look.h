// Compares meshes by the positions and attribute values at the corners of their triangles, whatever
// their ids are.

#pragma once

#include <algorithm>
#include <array>
#include <vector>

#include "shapekernel/mesh/corner_attribute.h"

namespace pxg::geometry::test {

/// Returns the position and all attribute values at the corners of each triangle. The corners are
/// rotated so that the smallest one comes first, and the triangles are sorted. Operations that only
/// change ids must not change the result.
inline std::vector<std::array<std::vector<float>, 3>> lookOf(RawMesh const& mesh) {
  std::vector<std::array<std::vector<float>, 3>> look;
  if (!mesh.hasTriangles()) return look;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    auto& corners = look.emplace_back();
    auto const show = [&](int corner, auto const& values, unsigned int id) {
      for (int i = 0; i < values[0].DIMENSION; ++i) {
        corners[corner].push_back(values.valid(id) ? values[id][i] : 1e30f);
      }
    };
    for (int c = 0; c < 3; ++c) {
      show(c, *mesh.points(), (*mesh.triangles())[t][c]);
      mesh.forEachAttribute([&](auto const& a) { show(c, a.values(), a.id(3 * t + c)); });
    }
    std::rotate(corners.begin(), std::ranges::min_element(corners), corners.end());
  });
  std::ranges::sort(look);
  return look;
}

/// Returns a mesh with the same triangles, in which each triangle has its own points and attribute
/// values.
inline RawMesh soupOf(RawMesh const& mesh) {
  RawMesh soup = mesh;
  soup.clear();
  soup.createTriangles();
  mesh.forEachAttribute([&](auto const& a) {
    if (a.kind() == MeshArray::NORMALS) soup.createNormals();
    if (a.kind() == MeshArray::TEXCOORDS) soup.createTexCoords(a.set());
    if (a.kind() == MeshArray::COLORS) soup.createColors(a.set());
  });
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (int c = 0; c < 3; ++c) soup.addPoint(mesh.point(mesh.triangle(t)[c]));
    unsigned int const p = soup.numPoints();
    soup.addTriangle(p - 3, p - 2, p - 1);
  });
  mesh.forEachAttribute([&]<typename T>(CornerAttribute<T> const& a) {
    if (a.kind() == MeshArray::TANGENTS) return;
    auto& values = *soup.findArray<T>(standardArrayId(a.kind(), a.set()));
    unsigned int p = 0;
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) values[p++] = a.value(e);
    });
  });
  return soup;
}

}  // namespace pxg::geometry::test
