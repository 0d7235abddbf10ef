// Solids for tests, with functions that tell whether a position is inside.

#pragma once

#include <array>
#include <map>
#include <memory>
#include <numbers>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

using namespace pxg::geometry;

using Corners = std::array<Vec3<float>, 3>;

/// Makes a mesh of triangles. Corners with equal positions become one point.
inline std::shared_ptr<RawMesh> weldedMesh(std::vector<Corners> const& triangles) {
  auto mesh = std::make_shared<RawMesh>(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  std::map<std::array<float, 3>, unsigned int> ids;
  for (Corners const& corners : triangles) {
    Vec3<unsigned int> triangle;
    for (int i = 0; i < 3; ++i) {
      auto const [known, isNew] = ids.try_emplace({corners[i].x, corners[i].y, corners[i].z});
      if (isNew) known->second = mesh->addPoint(corners[i]);
      triangle[i] = known->second;
    }
    mesh->addTriangle(triangle);
  }
  mesh->buildNeighborInfo(false, false);
  return mesh;
}

/// Returns a wedge: the half of a box from the origin to size that contains the origin. The box is
/// cut diagonally, along z. The bottom and the top are fans of many triangles.
inline std::vector<Corners> wedgeOf(Vec3<float> const& size) {
  constexpr int FAN = 5;
  std::vector<Corners> triangles;
  Vec3<float> const up(0, 0, size.z);
  std::vector<Vec3<float>> outline = {{0, 0, 0}};
  for (int i = 0; i <= FAN; ++i) {
    float const t = static_cast<float>(i) / FAN;
    outline.push_back({size.x * (1 - t), size.y * t, 0});
  }
  for (std::size_t i = 0; i < outline.size(); ++i) {
    Vec3<float> const a = outline[i], b = outline[(i + 1) % outline.size()];
    triangles.push_back({a, b, b + up});
    triangles.push_back({a, b + up, a + up});
    if (i == 0 || i + 1 == outline.size()) continue;
    triangles.push_back({outline[0], b, a});
    triangles.push_back({outline[0] + up, a + up, b + up});
  }
  return triangles;
}

inline bool isInWedge(Vec3<float> const& p, Vec3<float> const& size) {
  return p.x > 0 && p.y > 0 && p.z > 0 && p.z < size.z && p.x / size.x + p.y / size.y < 1;
}

inline std::vector<Corners> joined(std::vector<Corners> a, std::vector<Corners> const& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

inline std::vector<Corners> doubled(std::vector<Corners> const& triangles) {
  return joined(triangles, triangles);
}

/// Splits every third triangle in two. The new corner lies in the middle of an edge of its
/// neighbour, so the triangles are no longer connected there.
inline std::vector<Corners> cutApart(std::vector<Corners> const& triangles) {
  std::vector<Corners> result;
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    auto const& [a, b, c] = triangles[i];
    if (i % 3 == 0) {
      Vec3<float> const middle = (a + b) * 0.5f;
      result.push_back({a, middle, c});
      result.push_back({middle, b, c});
    } else {
      result.push_back(triangles[i]);
    }
  }
  return result;
}

/// Splits triangles like cutApart(), and fills the gaps beside the new corners with triangles. If
/// `outward` is 0, the new triangles have no area. With a larger value, the new corners are moved
/// away from the edges, and the new triangles form folds.
inline std::vector<Corners> filled(std::vector<Corners> const& triangles, float outward) {
  std::vector<Corners> result;
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    auto const& [a, b, c] = triangles[i];
    if (i % 3 != 0) {
      result.push_back(triangles[i]);
      continue;
    }
    Vec3<float> const onEdge = (a + b) * 0.5f, middle = onEdge + (onEdge - c) * outward;
    result.push_back({a, middle, c});
    result.push_back({middle, b, c});
    result.push_back({a, b, middle});
  }
  return result;
}

/// A sphere around the origin with 2 n (n - 1) triangles.
inline std::vector<Corners> sphereOf(float radius, int n) {
  auto const at = [=](int ring, int side) {
    double const u = std::numbers::pi * ring / n, v = 2 * std::numbers::pi * (side % n) / n;
    double const r = ring % n ? std::sin(u) : 0;
    return Vec3<float>(Vec3<double>(r * std::cos(v), r * std::sin(v), std::cos(u)) *
                       double(radius));
  };
  std::vector<Corners> triangles;
  for (int ring = 0; ring < n; ++ring) {
    for (int side = 0; side < n; ++side) {
      Vec3<float> const a = at(ring, side), b = at(ring + 1, side), c = at(ring + 1, side + 1),
                        d = at(ring, side + 1);
      if (ring + 1 < n) triangles.push_back({a, b, c});
      if (ring > 0) triangles.push_back({a, c, d});
    }
  }
  return triangles;
}
