// Meshes for tests of the reduction.

#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <numbers>
#include <random>
#include <set>
#include <tuple>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry::test {

/// A sheet over the unit square: a grid of size x size squares, each of two triangles. `height`
/// returns z for x and y. The squares listed in `holes` are left out; points without any square are
/// unused.
inline RawMesh sheet(unsigned int size, std::function<double(double, double)> const& height,
                     std::set<unsigned int> const& holes = {}) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (unsigned int i = 0; i <= size; ++i) {
    for (unsigned int j = 0; j <= size; ++j) {
      double const x = double(i) / size, y = double(j) / size;
      mesh.addPoint(Vec3<float>(Vec3<double>(x, y, height(x, y))));
    }
  }
  for (unsigned int square = 0; square < size * size; ++square) {
    if (holes.contains(square)) continue;
    unsigned int const a = square / size * (size + 1) + square % size, b = a + size + 1;
    mesh.addTriangle(a, b, b + 1);
    mesh.addTriangle(a, b + 1, a + 1);
  }
  return mesh;
}

/// A closed cube around the origin. Each side consists of size x size squares, each of two
/// triangles.
inline RawMesh cube(unsigned int size, double length = 1) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  std::map<std::tuple<unsigned int, unsigned int, unsigned int>, unsigned int> ids;
  for (int side = 0; side < 6; ++side) {
    // The sides 0 to 2 are the upper ones along x, y and z. The sides 3 to 5 are the lower ones,
    // where i and j are exchanged so that the triangles face outwards.
    auto const point = [&](unsigned int i, unsigned int j) {
      unsigned int at[3];
      at[side % 3] = side < 3 ? size : 0;
      at[(side + 1) % 3] = side < 3 ? i : j;
      at[(side + 2) % 3] = side < 3 ? j : i;
      auto const [found, isNew] = ids.try_emplace({at[0], at[1], at[2]}, mesh.numPoints());
      if (isNew) {
        auto const position = [&](int axis) { return (double(at[axis]) / size - 0.5) * length; };
        mesh.addPoint(Vec3<float>(Vec3<double>(position(0), position(1), position(2))));
      }
      return found->second;
    };
    for (unsigned int i = 0; i < size; ++i) {
      for (unsigned int j = 0; j < size; ++j) {
        mesh.addTriangle(point(i, j), point(i + 1, j), point(i + 1, j + 1));
        mesh.addTriangle(point(i, j), point(i + 1, j + 1), point(i, j + 1));
      }
    }
  }
  return mesh;
}

/// A ball with 12 x size x size triangles: a cube whose points are moved onto a sphere.
inline RawMesh ball(unsigned int size, double radius = 1) {
  RawMesh mesh = cube(size, 2);
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) {
    // Points are spaced by equal angles instead of equal lengths, so that all triangles have about
    // the same size.
    Vec3<double> position(mesh.point(p));
    for (int c = 0; c < 3; ++c) position[c] = std::tan(position[c] * 0.78539816339744831);
    mesh.setPoint(p, Vec3<float>(position * (radius / position.length())));
  }
  return mesh;
}

/// A closed cylinder of radius 1 along the z axis, with numSides sides of two triangles each. Both
/// ends are fans of triangles around a point in the middle.
inline RawMesh cylinder(unsigned int numSides, double height) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (double const z : {0., height}) {
    for (unsigned int i = 0; i < numSides; ++i) {
      double const angle = 2 * std::numbers::pi * i / numSides;
      mesh.addPoint(Vec3<float>(Vec3<double>(std::cos(angle), std::sin(angle), z)));
    }
  }
  unsigned int const bottom = mesh.addPoint(Vec3<float>(0, 0, 0));
  unsigned int const top = mesh.addPoint(Vec3<float>(Vec3<double>(0, 0, height)));
  for (unsigned int a = 0; a < numSides; ++a) {
    unsigned int const b = (a + 1) % numSides;
    mesh.addTriangle(bottom, b, a);
    mesh.addTriangle(a, b, b + numSides);
    mesh.addTriangle(a, b + numSides, a + numSides);
    mesh.addTriangle(top, a + numSides, b + numSides);
  }
  return mesh;
}

/// All triangles of the meshes in random order, as a mesh in which each triangle has points of its
/// own.
inline RawMesh soupOf(std::vector<RawMesh> const& meshes, std::mt19937& random) {
  std::vector<std::array<Vec3<float>, 3>> triangles;
  for (RawMesh const& mesh : meshes) {
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      Vec3<unsigned int> const& ids = mesh.triangle(t);
      triangles.push_back({mesh.point(ids.x), mesh.point(ids.y), mesh.point(ids.z)});
    });
  }
  std::ranges::shuffle(triangles, random);
  RawMesh soup(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (auto const& [a, b, c] : triangles) {
    soup.addTriangle(soup.addPoint(a), soup.addPoint(b), soup.addPoint(c));
  }
  return soup;
}

/// The surface of unit cubes at random positions of a grid with size x size x size cells. `percent`
/// is the probability that a cell has a cube. Where two cubes only touch at an edge, four triangles
/// share that edge.
inline RawMesh voxels(int size, unsigned int percent, std::mt19937& random) {
  std::set<std::array<int, 3>> taken;
  for (int i = 0; i < size * size * size; ++i) {
    if (random() % 100 < percent) taken.insert({i % size, i / size % size, i / size / size});
  }
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (std::array<int, 3> const& voxel : taken) {
    for (int side = 0; side < 6; ++side) {
      int const axis = side % 3;
      bool const isFar = side < 3;
      std::array<int, 3> beside = voxel;
      beside[axis] += isFar ? 1 : -1;
      if (taken.contains(beside)) continue;
      auto const corner = [&](int i, int j) {
        Vec3<float> position(static_cast<float>(voxel[0]), static_cast<float>(voxel[1]),
                             static_cast<float>(voxel[2]));
        position[axis] += static_cast<float>(isFar);
        position[(axis + 1) % 3] += static_cast<float>(isFar ? i : j);
        position[(axis + 2) % 3] += static_cast<float>(isFar ? j : i);
        return mesh.addPoint(position);
      };
      unsigned int const a = corner(0, 0), b = corner(1, 0), c = corner(1, 1), d = corner(0, 1);
      mesh.addTriangle(a, b, c);
      mesh.addTriangle(a, c, d);
    }
  }
  return mesh;
}

/// Gives each side of a mesh from cube() or ball() a separate region of the texture. `size` must be
/// the one with which the mesh was made.
inline void layOutSides(RawMesh& mesh, unsigned int size) {
  mesh.createTexCoords(0);
  mesh.createTexCoordIndices(0);
  for (unsigned int side = 0; side < 6; ++side) {
    unsigned int const first = mesh.numTexCoords(0);
    auto const at = [&](unsigned int i, unsigned int j) { return first + i * (size + 1) + j; };
    for (unsigned int i = 0; i <= size; ++i) {
      for (unsigned int j = 0; j <= size; ++j) {
        mesh.addTexCoord((side + float(i) / (size + 1)) / 6, float(j) / size, 0);
      }
    }
    for (unsigned int square = 0; square < size * size; ++square) {
      unsigned int const t = 2 * (side * size * size + square);
      unsigned int const i = square / size, j = square % size;
      mesh.setTexCoordIndices(t, at(i, j), at(i + 1, j), at(i + 1, j + 1), 0, false);
      mesh.setTexCoordIndices(t + 1, at(i, j), at(i + 1, j + 1), at(i, j + 1), 0, false);
    }
  }
}

/// Returns only one side of a cube or ball. The points of the other sides are unused.
inline RawMesh sideOf(RawMesh const& mesh, unsigned int side) {
  RawMesh result = mesh;
  unsigned int const size = mesh.numTriangles() / 6;
  for (unsigned int t = 0; t < 6 * size; ++t) {
    if (t / size != side) result.removeTriangle(t);
  }
  return result;
}

}  // namespace pxg::geometry::test
