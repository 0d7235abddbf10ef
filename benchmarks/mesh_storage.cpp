// Times storing and loading a mesh of 2 million triangles without compression. The baseline is one
// checksum and one copy of the same bytes.

#include <benchmark/benchmark.h>

#include "benchmarks/compare.h"
#include "shapekernel/mesh/raw_mesh.h"

using namespace pxg::geometry;

namespace {

/// Makes a closed surface with normals, whose triangles are in rows. Adds neighbour information if
/// asked for.
RawMesh torus(bool withNeighbors) {
  constexpr unsigned int SIDE = 1000, COUNT = SIDE * SIDE;
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES | RawMesh::CREATE_NORMALS);
  for (unsigned int p = 0; p < COUNT; ++p) {
    mesh.addPoint(static_cast<float>(p % SIDE), static_cast<float>(p / SIDE), 0.5f);
  }
  for (unsigned int p = 0; p < COUNT; ++p) {
    unsigned int const next = p % SIDE == SIDE - 1 ? p + 1 - SIDE : p + 1;
    unsigned int const above = (p + SIDE) % COUNT, across = (next + SIDE) % COUNT;
    mesh.addTriangle(p, next, across);
    mesh.addTriangle(p, across, above);
  }
  if (withNeighbors) mesh.buildNeighborInfo(false, false);
  return mesh;
}

void storing(benchmark::State& state) {
  state.counters["MB"] = double(measureStoring(state, torus(state.range(0)))) / 1e6;
}
BENCHMARK(storing)
    ->ArgName("neighbors")
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void loading(benchmark::State& state) { measureLoading(state, torus(state.range(0))); }
BENCHMARK(loading)
    ->ArgName("neighbors")
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
