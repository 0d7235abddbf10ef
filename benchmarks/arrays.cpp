// Times the operations of containers on the arrays of a mesh. Prints the times as multiples of
// plain work on the same bytes.

#include <benchmark/benchmark.h>

#include <vector>

#include "benchmarks/compare.h"
#include "shapekernel/arrays/array_container.h"

using namespace pxg::geometry;

namespace {

using Point = pxg::math::Vec3<float>;
using Corners = pxg::math::Vec3<unsigned int>;

ArrayID const POINTS("{20000000-0000-0000-0000-000000000000}", "Points", true);
ArrayID const TRIANGLES("{30000000-0000-0000-0000-000000000000}", "Triangles", true);
ArrayID const NEIGHBORS("{50000000-0000-0000-0000-000000000000}", "Neighbors", true);
ArrayID const EDGES("{60000000-0000-0000-0000-000000000000}", "Edges", true);

/// Makes the arrays of a torus with n points and 2 n triangles. They include the neighbours of each
/// triangle and the edges that start at each point.
ArrayContainer torus(unsigned int n) {
  ArrayContainer container;
  container.createArray(ArrayMemBase::TYPE_FLOAT, 3, nullptr, POINTS);
  container.createArray(ArrayMemBase::TYPE_ID, 3, nullptr, TRIANGLES);
  container.createArray(ArrayMemBase::TYPE_ID_COMPONENT, 3, nullptr, NEIGHBORS);
  container.createMultiArray(ArrayMemBase::TYPE_ID_COMPONENT, 1, nullptr, EDGES);
  auto& points = *container.findArray<Point>(POINTS);
  auto& triangles = *container.findArray<Corners>(TRIANGLES);
  auto& neighbors = *container.findArray<Corners>(NEIGHBORS);
  auto& edges = *container.findMultiArray<unsigned int>(EDGES);
  triangles.indexInto(points);
  neighbors.connectTo(triangles);
  neighbors.indexInto(triangles);
  edges.connectTo(points);
  edges.indexInto(triangles);

  for (unsigned int i = 0; i < n; ++i) points.add({float(i), 0.5f * float(i % 1000), 1});
  unsigned int const row = 1000;
  for (unsigned int i = 0; i < n; ++i) {
    unsigned int const right = (i + 1) % n, above = (i + row) % n, across = (i + row + 1) % n;
    triangles.add({i, right, across});
    triangles.add({i, across, above});
  }
  edges.globalResizeNoCopy(6 * n, Array<int>(n, 6));
  std::vector<unsigned int> filled(n);
  for (unsigned int e = 0; e < 6 * n; ++e) {
    unsigned int const p = triangles.components()[e];
    edges.elements()[6 * p + filled[p]++] = e;
    neighbors.components()[e] = 6 * n - 1 - e;
  }
  return container;
}

/// Removes a third of all points and triangles and times compacting the rest. The printed ratio
/// stays the same as meshes grow, because compacting takes linear time.
void compacting(benchmark::State& state) {
  unsigned int const n = static_cast<unsigned int>(state.range(0));
  ArrayContainer container = torus(n);
  for (unsigned int i = 0; i < n; i += 3) container.getArray(POINTS).remove(i);
  for (unsigned int i = 0; i < 2 * n; i += 3) container.getArray(TRIANGLES).remove(i);
  compare(
      state, "container_copies", [&] { ArrayContainer const copy = container; },
      [&] {
        ArrayContainer const copy = container;
        copy.compact();
      });
}
BENCHMARK(compacting)
    ->Arg(10'000)
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void writing(benchmark::State& state) { measureStoring(state, torus(1'000'000)); }
BENCHMARK(writing)->UseManualTime()->Unit(benchmark::kMillisecond);

void reading(benchmark::State& state) { measureLoading(state, torus(1'000'000)); }
BENCHMARK(reading)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Adds elements to ten connected arrays, as when triangles are added to a mesh with many
/// attributes.
void adding(benchmark::State& state) {
  constexpr int ARRAYS = 10, ELEMENTS = 100'000;
  Corners const corners(1, 2, 3);
  compare(
      state, "vectors",
      [&] {
        std::vector<std::vector<Corners>> vectors(ARRAYS);
        for (int i = 0; i < ELEMENTS; ++i) {
          for (auto& vector : vectors) vector.push_back(corners);
        }
        benchmark::DoNotOptimize(vectors);
      },
      [&] {
        ArrayContainer container;
        container.createArray(ArrayMemBase::TYPE_ID, 3, nullptr, TRIANGLES);
        auto& triangles = *container.findArray<Corners>(TRIANGLES);
        for (int i = 1; i < ARRAYS; ++i) {
          ArrayID const id = container.createArray(ArrayMemBase::TYPE_ID, 3, &corners, {});
          container.getArray(id).connectTo(triangles);
        }
        for (int i = 0; i < ELEMENTS; ++i) triangles.add(corners);
      });
}
BENCHMARK(adding)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
