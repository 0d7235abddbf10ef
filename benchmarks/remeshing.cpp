// Times the remeshing of dense meshes, in seconds for each stage. Also prints how even the result
// is and how close to the input.

#include <benchmark/benchmark.h>

#include <chrono>

#include "tests/reduction/mesh_distance.h"
#include "tests/reduction/shapes.h"
#include "tests/remeshing/remeshed.h"

using namespace pxg::geometry;

namespace {

/// Runs the stages of the remesher one by one and times each of them.
class TimedRemesher : public InstantMesh {
 public:
  explicit TimedRemesher(benchmark::State& state) : m_state(state) {}

  void runOn(std::shared_ptr<RawMesh> const& mesh) {
    time("1_input", [&] { init(mesh, true); });
    resetSolution();
    time("2_directions", [&] { optimizeOrientations(); });
    time("3_lattices", [&] { optimizePositions(); });
    time("4_points", [&] { computeSplitPoints(); });
    time("5_splits", [&] { splitTriangles(); });
    time("6_collapses", [&] { collapseEdges(); });
  }

 private:
  template <typename Stage>
  void time(char const* name, Stage const& stage) {
    using Clock = std::chrono::steady_clock;
    auto const start = Clock::now();
    stage();
    m_state.counters[name] = std::chrono::duration<double>(Clock::now() - start).count();
  }

  benchmark::State& m_state;
};

void measure(benchmark::State& state, RawMesh const& shape, double length) {
  auto const mesh = test::prepared(shape);
  std::shared_ptr<RawMesh> result;
  for (auto _ : state) {
    TimedRemesher remesher(state);
    remesher.setTargetEdgeLength(length);
    remesher.setCreaseAngle(30);
    remesher.runOn(mesh);
    result = remesher.getResult();
  }
  state.counters["before"] = mesh->numTriangles();
  state.counters["after"] = result->numTriangles();
  state.counters["even"] = test::EdgeTable(*result, length).inRange;
  state.counters["distance"] = test::distanceBetween(*mesh, *result, 20'000).largest / length;
}

// In both functions, an edge of the result is about as long as eight edges of the input.
void aBall(benchmark::State& state) {
  auto const size = static_cast<unsigned int>(state.range(0));
  measure(state, test::ball(size), 8 * 1.5 / size);
}
void aCube(benchmark::State& state) {
  auto const size = static_cast<unsigned int>(state.range(0));
  measure(state, test::cube(size), 8.1 / size);
}

// The inputs have 60,000, 240,000 and a million triangles.
BENCHMARK(aBall)->Arg(71)->Arg(141)->Arg(289)->Unit(benchmark::kSecond)->Iterations(1);
BENCHMARK(aCube)->Arg(71)->Arg(141)->Arg(289)->Unit(benchmark::kSecond)->Iterations(1);

}  // namespace
