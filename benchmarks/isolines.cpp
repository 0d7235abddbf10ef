// Times remeshing to quads that follow the lines of a field, in seconds for each stage. Also prints
// how even the result is and how close to the input.

#include <benchmark/benchmark.h>

#include <chrono>

#include "shapekernel/remeshing/instant_mesh_new.h"
#include "tests/reduction/mesh_distance.h"
#include "tests/reduction/shapes.h"
#include "tests/remeshing/remeshed.h"

using namespace pxg::geometry;

namespace {

/// Runs the stages of the remesher one by one and times each of them.
class TimedRemesher : public InstantMeshNew {
 public:
  void runOn(std::shared_ptr<RawMesh> const& mesh, benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    auto const time = [&](char const* name, auto const& stage) {
      auto const start = Clock::now();
      stage();
      state.counters[name] = std::chrono::duration<double>(Clock::now() - start).count();
    };
    time("1_input", [&] { init(mesh, true); });
    resetSolution();
    time("2_directions", [&] { optimizeOrientations(); });
    time("3_lattices", [&] { optimizePositions(); });
    time("4_quads", [&] { buildUndirectedLineSegmentMesh(); });
  }
};

/// Remeshes a ball. An edge of the result is as long as six edges of the input.
void aBall(benchmark::State& state) {
  auto const size = static_cast<unsigned int>(state.range(0));
  double const length = 6 * 1.5 / size;
  auto const mesh = test::prepared(test::ball(size));
  std::shared_ptr<RawMesh> result;
  for (auto _ : state) {
    TimedRemesher remesher;
    remesher.setTargetEdgeLength(length);
    remesher.runOn(mesh, state);
    result = remesher.getResult();
  }
  test::EdgeTable const table(*result, length);
  state.counters["before"] = mesh->numTriangles();
  state.counters["after"] = result->numTriangles();
  state.counters["closed"] = table.isClosed();
  state.counters["even"] = table.inRange;
  state.counters["distance"] = test::distanceBetween(*mesh, *result, 20'000).largest / length;
}

// The inputs have 40,000, 160,000 and 640,000 triangles.
BENCHMARK(aBall)->Arg(58)->Arg(115)->Arg(231)->Unit(benchmark::kSecond)->Iterations(1);

}  // namespace
