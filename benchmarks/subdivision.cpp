// Times how long it takes to refine a whole mesh twice and to undo this. The baseline is finding
// all neighbours in the refined mesh.

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <numbers>

#include "shapekernel/subdivision/sqrt3_mesh.h"

using namespace pxg::geometry;

namespace {

using Clock = std::chrono::steady_clock;

Vec3<float> pointAt(double angle, double radius, double height) {
  return Vec3<float>(Vec3<double>(radius * std::cos(angle), radius * std::sin(angle), height));
}

/// Adds a closed surface of 2 x size x size triangles. Each pair of triangles forms a
/// quadrilateral. In every fourth one the other diagonal is used, so that at most points the number
/// of triangles is not six.
void addTorus(Sqrt3Mesh& mesh, unsigned int size) {
  double const step = 2 * std::numbers::pi / size;
  for (unsigned int p = 0; p < size * size; ++p) {
    double const v = p % size * step;
    mesh.addPoint(pointAt(p / size * step, 3 + std::cos(v), std::sin(v)));
  }
  for (unsigned int p = 0; p < size * size; ++p) {
    unsigned int const row = p / size * size, column = p % size;
    unsigned int const nextRow = (row + size) % (size * size), nextColumn = (column + 1) % size;
    unsigned int const a = p, b = nextRow + column, c = nextRow + nextColumn, d = row + nextColumn;
    bool const isTurned = (7 * (row / size) + 13 * column) % 4 == 0;
    mesh.addTriangle(a, b, isTurned ? d : c);
    mesh.addTriangle(isTurned ? b : a, c, d);
  }
}

/// Adds a cone, whose triangles all meet at the tip.
void addCone(Sqrt3Mesh& mesh, unsigned int numTriangles) {
  for (unsigned int i = 0; i < numTriangles; ++i) {
    mesh.addPoint(pointAt(2 * std::numbers::pi * i / numTriangles, 1, 0));
  }
  unsigned int const tip = mesh.addPoint(0, 0, 1);
  for (unsigned int i = 0; i < numTriangles; ++i) {
    mesh.addTriangle(tip, i, (i + 1) % numTriangles);
  }
}

void refineTwiceAndUndo(benchmark::State& state, void (*addTriangles)(Sqrt3Mesh&, unsigned int)) {
  std::chrono::duration<double> refining{}, undoing{}, searching{};
  for (auto _ : state) {
    Sqrt3Mesh mesh;
    mesh.doUpdateNeighborInfo(false);
    addTriangles(mesh, static_cast<unsigned int>(state.range(0)));

    auto const start = Clock::now();
    mesh.initSubdivision();
    if (!mesh.subdivide() || !mesh.subdivide()) state.SkipWithError("not refined");
    auto const refined = Clock::now();
    mesh.buildNeighborInfo(true, false);
    auto const found = Clock::now();
    while (mesh.hasSqrt3SubdivisionRollbackData()) {
      if (!mesh.rollbackSqrt3Subdivision()) state.SkipWithError("not undone");
    }
    refining += refined - start;
    searching += found - refined;
    undoing += Clock::now() - found;
    state.SetIterationTime(std::chrono::duration<double>(refined - start).count());
  }
  state.counters["neighbor_searches"] = refining / searching;
  state.counters["undoing"] = undoing / searching;
}

}  // namespace

BENCHMARK_CAPTURE(refineTwiceAndUndo, torus, addTorus)
    ->ArgName("size")
    ->Arg(100)
    ->Arg(400)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(refineTwiceAndUndo, cone, addCone)
    ->ArgName("triangles")
    ->Arg(6000)
    ->Arg(40000)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
