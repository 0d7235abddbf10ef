// Times how long it takes to make a connected mesh from 2 million loose triangles. The baseline is
// sorting their corners by position.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "benchmarks/compare.h"
#include "shapekernel/mesh/raw_mesh.h"

using namespace pxg::geometry;

namespace {

constexpr unsigned int SIZE = 1000;  // number of rings of the torus, and of points in each ring

std::vector<std::array<Vec3<float>, 3>> torus(bool isShuffled) {
  auto const position = [](unsigned int ring, unsigned int side) {
    double const u = 2 * std::numbers::pi * (ring % SIZE) / SIZE;
    double const v = 2 * std::numbers::pi * (side % SIZE) / SIZE;
    double const radius = 3 + std::cos(v);
    return Vec3<float>(Vec3<double>(radius * std::cos(u), radius * std::sin(u), std::sin(v)));
  };
  std::vector<std::array<Vec3<float>, 3>> triangles;
  for (unsigned int r = 0; r < SIZE; ++r) {
    for (unsigned int s = 0; s < SIZE; ++s) {
      triangles.push_back({position(r, s), position(r + 1, s), position(r + 1, s + 1)});
      triangles.push_back({position(r, s), position(r + 1, s + 1), position(r, s + 1)});
    }
  }
  if (isShuffled) std::ranges::shuffle(triangles, std::mt19937(1));
  return triangles;
}

/// Makes a mesh in which each triangle has its own three points.
RawMesh soupOf(std::vector<std::array<Vec3<float>, 3>> const& triangles) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (auto const& [a, b, c] : triangles) {
    mesh.addTriangle(mesh.addPoint(a), mesh.addPoint(b), mesh.addPoint(c));
  }
  return mesh;
}

/// Sorts the corners of all triangles, so that corners at the same position become neighbours in
/// the list.
void sortCorners(std::vector<std::array<Vec3<float>, 3>> const& triangles) {
  std::vector<std::array<float, 3>> corners;
  corners.reserve(3 * triangles.size());
  for (auto const& t : triangles) {
    for (Vec3<float> const& p : t) corners.push_back({p.x, p.y, p.z});
  }
  std::ranges::sort(corners);
  benchmark::DoNotOptimize(corners.data());
}

void soupToLinkedMesh(benchmark::State& state) {
  auto const triangles = torus(state.range(0));
  RawMesh const soup = soupOf(triangles);
  compare(
      state, "sorts", [&] { sortCorners(triangles); },
      [&] {
        RawMesh mesh = soup;
        mesh.mergePoints(1e-5f, 1, state.range(1), false, 0, 0, false, false, {});
        mesh.buildNeighborInfo(false, false);
        if (mesh.numPoints() != SIZE * SIZE) state.SkipWithError("points are missing");
      });
}

}  // namespace

BENCHMARK(soupToLinkedMesh)
    ->ArgNames({"shuffled", "compact"})
    ->ArgsProduct({{false, true}, {false, true}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
