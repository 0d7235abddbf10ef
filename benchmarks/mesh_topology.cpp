// Times how long it takes to find the neighbours in a mesh of 2 million triangles. The baseline is
// a counting sort of the edges by their points. Also times a mesh in which a million triangles meet
// in one point.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <numeric>
#include <random>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

using namespace pxg::geometry;

namespace {

using Triangle = Vec3<unsigned int>;
using Clock = std::chrono::steady_clock;

/// Returns the triangles of a closed surface, row by row.
std::vector<Triangle> torus(unsigned int rows, unsigned int columns) {
  std::vector<Triangle> triangles;
  for (unsigned int r = 0; r < rows; ++r) {
    for (unsigned int c = 0; c < columns; ++c) {
      unsigned int const below = r * columns, above = (r + 1) % rows * columns;
      unsigned int const next = (c + 1) % columns;
      triangles.push_back({below + c, below + next, above + next});
      triangles.push_back({below + c, above + next, above + c});
    }
  }
  return triangles;
}

/// Brings triangles and points into a random order.
void shuffle(std::vector<Triangle>& triangles, unsigned int numPoints) {
  std::vector<unsigned int> newIds(numPoints);
  std::iota(newIds.begin(), newIds.end(), 0u);
  std::shuffle(newIds.begin(), newIds.end(), std::minstd_rand(1));
  for (Triangle& t : triangles) t = {newIds[t.x], newIds[t.y], newIds[t.z]};
  std::shuffle(triangles.begin(), triangles.end(), std::minstd_rand(2));
}

RawMesh meshOf(std::vector<Triangle> const& triangles, unsigned int numPoints) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (unsigned int i = 0; i < numPoints; ++i) mesh.addPoint(0, 0, 0);
  for (Triangle const& t : triangles) mesh.addTriangle(t);
  return mesh;
}

/// Sorts the edges so that those between the same two points become neighbours in the list.
std::vector<unsigned int> sortEdges(std::vector<Triangle> const& triangles,
                                    unsigned int numPoints) {
  unsigned int const* const corners = &triangles[0].x;
  auto const pointsOf = [&](unsigned int e) {
    return std::minmax(corners[e], corners[e % 3 == 2 ? e - 2 : e + 1]);
  };
  std::vector<unsigned int> edges(3 * triangles.size()), sorted(edges.size());
  std::iota(edges.begin(), edges.end(), 0u);
  auto const sortBy = [&](auto key) {
    std::vector<unsigned int> nextIndex(numPoints + 1);
    for (unsigned int const e : edges) ++nextIndex[key(e) + 1];
    std::partial_sum(nextIndex.begin(), nextIndex.end(), nextIndex.begin());
    for (unsigned int const e : edges) sorted[nextIndex[key(e)]++] = e;
    edges.swap(sorted);
  };
  sortBy([&](unsigned int e) { return pointsOf(e).second; });
  sortBy([&](unsigned int e) { return pointsOf(e).first; });
  return edges;
}

void neighborsOf2MillionTriangles(benchmark::State& state) {
  constexpr unsigned int NUM_POINTS = 1'000'000;
  std::vector<Triangle> triangles = torus(1000, 1000);
  if (state.range(0)) shuffle(triangles, NUM_POINTS);
  RawMesh mesh = meshOf(triangles, NUM_POINTS);
  mesh.buildNeighborInfo(true, false);

  std::chrono::duration<double> sortTime{}, time{};
  for (auto _ : state) {
    auto const start = Clock::now();
    mesh.buildNeighborInfo(true, false);
    auto const middle = Clock::now();
    benchmark::DoNotOptimize(sortEdges(triangles, NUM_POINTS));
    time += middle - start;
    sortTime += Clock::now() - middle;
    state.SetIterationTime(std::chrono::duration<double>(middle - start).count());
  }
  state.counters["sorts"] = time / sortTime;
}

void neighborsAroundOnePoint(benchmark::State& state) {
  constexpr unsigned int COUNT = 1'000'000;
  std::vector<Triangle> triangles;
  for (unsigned int i = 0; i < COUNT; ++i) triangles.push_back({0, 1 + i, 1 + (i + 1) % COUNT});
  RawMesh mesh = meshOf(triangles, COUNT + 1);
  for (auto _ : state) mesh.buildNeighborInfo(true, false);
}

}  // namespace

BENCHMARK(neighborsOf2MillionTriangles)
    ->ArgName("shuffled")
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(neighborsAroundOnePoint)->Unit(benchmark::kMillisecond);
