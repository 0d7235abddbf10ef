// Times the healing of about a million loose triangles. The baseline is merging all points at the
// same position and linking the edges.

#include <benchmark/benchmark.h>

#include "benchmarks/compare.h"
#include "shapekernel/reduction/healing_operator.h"
#include "tests/reduction/shapes.h"

using namespace pxg::geometry;
using operators::mesh::HealingOperator;

namespace {

constexpr float TOLERANCE = 1e-5f;

void healing(benchmark::State& state, std::vector<RawMesh> const& surfaces, unsigned int percent) {
  std::mt19937 random(1);
  RawMesh soup = test::soupOf(surfaces, random);
  for (unsigned int t = 0; t < soup.maxTriangleId(); ++t) {
    if (random() % 100 >= percent) soup.removeTriangle(t);
  }
  compare(
      state, "merges",
      [&] {
        RawMesh mesh = soup;
        mesh.mergePoints(TOLERANCE, 1, true, false, 0, 0, false, false, {});
        mesh.buildNeighborInfo(false, false);
      },
      [&] {
        RawMesh mesh = soup;
        HealingOperator healing(mesh);
        healing.configMergePoints(HealingOperator::MERGE_TOPOLOGICAL, TOLERANCE, true, false, true);
        if (!healing.apply()) state.SkipWithError("the mesh is not manifold");
      });
  state.counters["triangles"] = soup.numTriangles();
}

void closedSurface(benchmark::State& state) { healing(state, {test::ball(280)}, 100); }
void tornSurface(benchmark::State& state) { healing(state, {test::ball(280)}, 95); }
void coincidentLayers(benchmark::State& state) {
  healing(state, std::vector(3, test::ball(160)), 100);
}
/// Heals solids that touch at edges, so that four triangles meet at many edges.
void solidsThatTouchAtEdges(benchmark::State& state) {
  std::mt19937 random(1);
  healing(state, {test::voxels(70, 40, random)}, 100);
}

}  // namespace

BENCHMARK(closedSurface)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(tornSurface)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(coincidentLayers)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(solidsThatTouchAtEdges)->UseManualTime()->Unit(benchmark::kMillisecond);
