// Times the tessellation of a body with 2,464 faces: plates with holes, rings, tubes, balls and
// wavy patches. Another benchmark measures the largest distance between the meshes and the
// surfaces.

#include <benchmark/benchmark.h>

#include "shapekernel/tessellation/tessellation_check.h"
#include "tests/tessellation/shapes.h"

using namespace pxg::geometry;

namespace {

constexpr double MAX_DISTANCE = 0.01;

Body const& body() {
  static Body const result = [] {
    Body whole;
    unsigned int numParts = 0;
    auto const add = [&](Body part) {
      linkAll(part);
      scaleAndMove(part, 1, {250.0 * (numParts % 8), 250.0 * (numParts / 8), 0});
      whole.appendBody(part, numParts++);
    };
    for (int i = 0; i < 8; ++i) {
      add(makePlateWithHoles(10, 3));
      add(makeRing(16, 12, 80));
      add(makeCylinder(10 + i, 100));
      add(makeBall(20 + i));
      add(makePotato(50 + i));
    }
    return whole;
  }();
  return result;
}

TessellatorConfig config() {
  TessellatorConfig result;
  result.setMaxDist(MAX_DISTANCE);
  return result;
}

void run(benchmark::State& state) {
  Body const& subject = body();
  std::size_t numTriangles = 0;
  for (auto _ : state) {
    Tessellation const result = tessellate(subject, config(), static_cast<int>(state.range(0)));
    numTriangles += result.global->numTriangles();
  }
  state.counters["faces"] = subject.numFaces();
  state.counters["triangles"] = static_cast<double>(numTriangles);
  state.counters["triangles_per_second"] =
      benchmark::Counter(static_cast<double>(numTriangles), benchmark::Counter::kIsRate);
}

void largestDeviation(benchmark::State& state) {
  Tessellation const result = tessellate(body(), config(), 8);
  TessellatorConfig const limits = config();
  Array<std::shared_ptr<RawMesh>> meshes;
  for (auto const& mesh : result.faces) meshes.push_back(mesh);
  for (auto _ : state) {
    using Check = CheckFaceTessellation;
    auto const found = CheckBodyTessellation(body(), meshes, limits, {})
                           .check(1e-4, 5, Check::FACE_TO_MESH | Check::MESH_TO_FACE, 1, true);
    state.counters["samples"] = found.numSamples;
    state.counters["limit"] = MAX_DISTANCE;
    state.counters["largest"] = found.maxSample.distance;
  }
}

}  // namespace

BENCHMARK(run)->ArgName("threads")->Arg(1)->Arg(8)->Iterations(1)->UseRealTime()->Unit(
    benchmark::kMillisecond);
BENCHMARK(largestDeviation)->Iterations(1)->Unit(benchmark::kMillisecond);
