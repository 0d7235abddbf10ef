// Meshes for the tests of subdivision, and a function that writes the whole state of a mesh as
// text.

#pragma once

#include <map>
#include <numbers>
#include <random>
#include <sstream>

#include "shapekernel/subdivision/sqrt3_mesh.h"

namespace pxg::geometry::test {

using Triangle = Vec3<unsigned int>;

inline Sqrt3Mesh meshOf(std::vector<Vec3<float>> const& points,
                        std::vector<Triangle> const& triangles) {
  Sqrt3Mesh mesh;
  for (Vec3<float> const& p : points) mesh.addPoint(p);
  for (Triangle const& t : triangles) mesh.addTriangle(t);
  mesh.initSubdivision();
  return mesh;
}

/// Eight triangles, four of which meet at each point.
inline Sqrt3Mesh octahedron() {
  return meshOf(
      {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}},
      {{0, 2, 4}, {2, 1, 4}, {1, 3, 4}, {3, 0, 4}, {2, 0, 5}, {1, 2, 5}, {3, 1, 5}, {0, 3, 5}});
}

/// A closed mesh in which six triangles meet at every point.
inline Sqrt3Mesh torus(unsigned int numRings, unsigned int numSides) {
  std::vector<Vec3<float>> points;
  std::vector<Triangle> triangles;
  for (unsigned int r = 0; r < numRings; ++r) {
    for (unsigned int s = 0; s < numSides; ++s) {
      double const u = 2 * std::numbers::pi * r / numRings;
      double const v = 2 * std::numbers::pi * s / numSides;
      double const radius = 3 + std::cos(v);
      points.push_back(
          Vec3<float>(Vec3<double>(radius * std::cos(u), radius * std::sin(u), std::sin(v))));
      auto const id = [&](unsigned int i, unsigned int j) {
        return (r + i) % numRings * numSides + (s + j) % numSides;
      };
      triangles.push_back({id(0, 0), id(1, 0), id(1, 1)});
      triangles.push_back({id(0, 0), id(1, 1), id(0, 1)});
    }
  }
  return meshOf(points, triangles);
}

/// The points of a plane lattice of equilateral triangles with edge length 1. It has n rows of n
/// pairs of triangles and lies at z = 0.
inline std::vector<Vec3<float>> latticePoints(unsigned int n) {
  std::vector<Vec3<float>> points;
  for (unsigned int y = 0; y <= n; ++y) {
    for (unsigned int x = 0; x <= n; ++x) {
      points.push_back({static_cast<float>(x) + 0.5f * static_cast<float>(y),
                        static_cast<float>(y) * std::sqrt(0.75f), 0});
    }
  }
  return points;
}
inline std::vector<Triangle> latticeTriangles(unsigned int n) {
  std::vector<Triangle> triangles;
  for (unsigned int y = 0; y < n; ++y) {
    for (unsigned int x = 0; x < n; ++x) {
      unsigned int const p = y * (n + 1) + x, q = p + n + 1;
      triangles.push_back({p, p + 1, q});
      triangles.push_back({p + 1, q + 1, q});
    }
  }
  return triangles;
}

/// Triangles around a tip at (0, 0, 1). If `isClosed` is false, the last one is missing.
inline Sqrt3Mesh fan(unsigned int valence, bool isClosed) {
  std::vector<Vec3<float>> points = {{0, 0, 1}};
  std::vector<Triangle> triangles;
  for (unsigned int i = 0; i < valence; ++i) {
    double const angle = 2 * std::numbers::pi * i / valence;
    points.push_back(Vec3<float>(Vec3<double>(std::cos(angle), std::sin(angle), 0)));
    if (isClosed || i + 1 < valence) triangles.push_back({0, i + 1, (i + 1) % valence + 1});
  }
  return meshOf(points, triangles);
}

/// Writes the state of a mesh as text, so that two states can be compared. It leaves out the order
/// of the elements in each level, and the levels of points that are no corner of a triangle.
inline std::string stateOf(Sqrt3Mesh const& mesh) {
  std::ostringstream out;
  auto const write = [&](auto const&... values) { ((out << values << ' '), ...); };
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    Triangle const &c = mesh.triangle(t), &n = mesh.triangleNeighbors(t);
    write(t, c.x, c.y, c.z, n.x, n.y, n.z, mesh.triangleLevel(t), mesh.triSplitVertex(t),
          mesh.triSplit2ndVertex(t), '\n');
  });
  mesh.points()->forEachUsed([&](unsigned int p) {
    Vec3<float> const& at = mesh.point(p);
    write(p, at.x, at.y, at.z, mesh.regularPoint(p), mesh.boundaryPoint(p));
    if (!mesh.backRefs(p).empty()) write(mesh.vertexLevel(p));
    for (unsigned int const v : mesh.stencilBackRefs(p)) write(v);
    write('/');
    for (unsigned int const e : mesh.backRefs(p)) write(e);
    write('\n');
  });
  for (auto const& part : mesh.generateSubmeshes(~0u)) {
    for (unsigned int const t : part) write(t);
    write('\n');
  }
  return out.str();
}

}  // namespace pxg::geometry::test
