// Who neighbours whom, and who exists twice, in bodies of more and more faces: the patches of a
// ring.

#include <benchmark/benchmark.h>

#include "benchmarks/compare.h"
#include "shapekernel/brep/segment_geometry.h"
#include "tests/brep/shapes.h"

using namespace pxg::geometry;

namespace {

constexpr int PATCHES_AROUND_TUBE = 20;

/// Times the work on bodies of the sizes given, prepared anew each time, and tells how it grows:
/// the time for each face, as a multiple of that in the first and smallest body.
template <typename Prepare, typename Work>
void measureGrowth(benchmark::State& state, Prepare prepare, Work work) {
  static double smallest;
  auto const numFaces = static_cast<int>(state.range(0));
  Body body = makeRing(numFaces / PATCHES_AROUND_TUBE, PATCHES_AROUND_TUBE);
  double total = 0;
  for (auto _ : state) {
    prepare(body);
    auto const start = std::chrono::steady_clock::now();
    work(body);
    std::chrono::duration<double> const time = std::chrono::steady_clock::now() - start;
    state.SetIterationTime(time.count());
    total += time.count();
  }
  double const perFace = total / double(state.iterations()) / numFaces;
  if (numFaces == 1000) smallest = perFace;
  state.counters["growth_per_face"] = perFace / smallest;
}

/// The plain work: every edge has to be looked at once.
void sampleEachSegment(benchmark::State& state) {
  measureGrowth(
      state, [](Body&) {},
      [](Body& body) {
        SegmentList const segments(body);
        for (unsigned int i = 0; i < segments.size(); ++i) {
          benchmark::DoNotOptimize(sampleSegment(*segments[i], samplingTolerance(0.1)).length);
        }
      });
}

void linkSegments(benchmark::State& state) {
  measureGrowth(
      state, [](Body& body) { body.invalidateNeighborSegments(); },
      [](Body& body) { body.determineSegmentNeighbors(0.1, 0.1, {}, false, false); });
}

/// Every patch exists twice, as the walls between touching solids do.
void findDuplicates(benchmark::State& state) {
  measureGrowth(
      state,
      [](Body& body) {
        if (body.shellIds().size() > 1) return;
        Body others = body;
        for (int f = 0; f < others.numFaces(); ++f) others.face(f)->changeOrientation(true);
        body.appendBody(others, 1);
      },
      [](Body& body) { body.duplicateFaces(0.01, false, nullptr); });
}

void configure(benchmark::internal::Benchmark* b) {
  b->Arg(1000)->Arg(5000)->Arg(20000)->UseManualTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK(sampleEachSegment)->Apply(configure);
BENCHMARK(linkSegments)->Apply(configure);
BENCHMARK(findDuplicates)->Apply(configure);

}  // namespace
