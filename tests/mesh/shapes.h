// Small meshes that the tests share.

#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <numbers>
#include <random>
#include <set>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry::test {

using Triangle = Vec3<unsigned int>;

/// Returns a mesh with the given triangles. No four of its points lie in a plane. The triangles may
/// name points that don't exist.
inline RawMesh meshOf(unsigned int numPoints, std::vector<Triangle> const& triangles,
                      int createFlags = RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES) {
  RawMesh mesh(createFlags);
  for (unsigned int i = 0; i < numPoints; ++i) {
    float const x = static_cast<float>(i);
    mesh.addPoint(x, x * x, x * x * x);
  }
  for (Triangle const& t : triangles) mesh.addTriangle(t);
  return mesh;
}

inline RawMesh meshOf(std::vector<Vec3<float>> const& points,
                      std::vector<Triangle> const& triangles,
                      int createFlags = RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES) {
  RawMesh mesh(createFlags);
  for (Vec3<float> const& p : points) mesh.addPoint(p);
  for (Triangle const& t : triangles) mesh.addTriangle(t);
  return mesh;
}

/// Returns triangles between random points, with their neighbours.
inline RawMesh randomSoup(std::minstd_rand& random, unsigned int numPoints,
                          unsigned int numTriangles) {
  RawMesh mesh = meshOf(numPoints, {});
  auto const point = [&] { return static_cast<unsigned int>(random() % numPoints); };
  for (unsigned int i = 0; i < numTriangles; ++i) mesh.addTriangle(point(), point(), point());
  mesh.buildNeighborInfo(false, false);
  return mesh;
}

/// A closed tetrahedron.
inline std::vector<Triangle> tetrahedron() { return {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {2, 0, 3}}; }

/// Returns a torus of 2 * numRings * numSides triangles around the z axis.
inline RawMesh torus(unsigned int numRings, unsigned int numSides,
                     int createFlags = RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES) {
  RawMesh mesh(createFlags);
  mesh.reservePoints(numRings * numSides);
  mesh.reserveTriangles(2 * numRings * numSides);
  for (unsigned int r = 0; r < numRings; ++r) {
    double const u = 2 * std::numbers::pi * r / numRings;
    for (unsigned int s = 0; s < numSides; ++s) {
      double const v = 2 * std::numbers::pi * s / numSides;
      double const radius = 3 + std::cos(v);
      mesh.addPoint(
          Vec3<float>(Vec3<double>(radius * std::cos(u), radius * std::sin(u), std::sin(v))));
    }
  }
  for (unsigned int r = 0; r < numRings; ++r) {
    for (unsigned int s = 0; s < numSides; ++s) {
      auto const id = [&](unsigned int i, unsigned int j) {
        return (r + i) % numRings * numSides + (s + j) % numSides;
      };
      mesh.addTriangle(id(0, 0), id(1, 0), id(1, 1));
      mesh.addTriangle(id(0, 0), id(1, 1), id(0, 1));
    }
  }
  return mesh;
}

/// Returns about half of the cells of a cube of size * size * size cells, in random order.
inline std::vector<Triangle> randomCells(std::minstd_rand& random, unsigned int size) {
  std::vector<Triangle> cells;
  for (unsigned int i = 0; i < size * size * size; ++i) {
    if (random() % 2) cells.push_back({1 + i % size, 1 + i / size % size, 1 + i / size / size});
  }
  std::ranges::shuffle(cells, random);
  return cells;
}

/// Returns the surface of the given cells of a grid. `size` is the length of a cell's edges.
inline RawMesh surfaceOf(std::vector<Triangle> const& cells, float size) {
  std::set<std::array<unsigned int, 3>> full;
  for (Triangle const& c : cells) full.insert({c.x, c.y, c.z});
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  std::map<std::array<unsigned int, 3>, unsigned int> points;
  auto const pointAt = [&](Triangle const& p) {
    auto const [found, isNew] = points.try_emplace({p.x, p.y, p.z}, 0);
    if (isNew) found->second = mesh.addPoint(Vec3<float>(p) * size);
    return found->second;
  };
  for (Triangle const& cell : cells) {
    for (unsigned int axis = 0; axis < 3; ++axis) {
      Triangle u, v, w;
      u[(axis + 1) % 3] = v[(axis + 2) % 3] = w[axis] = 1;
      for (bool const above : {false, true}) {
        Triangle const next = above ? cell + w : cell - w;
        if (full.contains({next.x, next.y, next.z})) continue;
        Triangle const corner = above ? next : cell;
        unsigned int const a = pointAt(corner), c = pointAt(corner + u + v);
        unsigned int b = pointAt(corner + u), d = pointAt(corner + v);
        if (!above) std::swap(b, d);
        mesh.addTriangle(a, b, c);
        mesh.addTriangle(a, c, d);
      }
    }
  }
  return mesh;
}

}  // namespace pxg::geometry::test
