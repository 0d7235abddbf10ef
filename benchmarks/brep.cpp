// Links, copies, parts and duplicates in bodies of more and more faces: the patches of a ring.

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

void linkSurfaces(benchmark::State& state) {
  measureGrowth(
      state, [](Body& body) { body.clearSurfaceNeighbors({}); },
      [](Body& body) { body.determineSurfaceNeighbors(0.1, {}); });
}

/// Gives each edge samples whose points it shares with its neighbour, as the tessellation does.
void addSamples(Body& body) {
  constexpr int PER_SEGMENT = 100;
  SegmentList const segments(body);
  for (unsigned int i = 0; i < segments.size(); ++i) {
    auto& samples = segments[i]->sampleSlot(0);
    samples.clear();
    Face::TrimLoopSegment const* const neighbor = segments[i]->neighbor();
    bool const isKnown = segments.find(neighbor) < i;
    for (int k = 0; k < PER_SEGMENT; ++k) {
      samples.emplace_back(k, Vec2<double>(), Vec3<double>(i, k, 0));
      if (!isKnown) continue;
      samples.back().setPointAkku(neighbor->sampleSlot(0)[PER_SEGMENT - 1 - k].pointAkku());
    }
  }
}

/// Links the patches and samples their edges, the first time.
void prepareCopies(Body& body) {
  if (!body.isClosed()) body.determineSegmentNeighbors(0.1, 0.1, {}, false, false);
  if (body.face(0)->trimmingLoop(0)->segment(0)->sampleSlot(0).empty()) addSamples(body);
}

/// The plain work: faces without links between them.
void copyEachFace(benchmark::State& state) {
  measureGrowth(state, prepareCopies, [](Body& body) {
    std::vector<SmartPtr<Body::Face>> copies;
    for (int i = 0; i < body.numFaces(); ++i) copies.push_back(body.face(i)->getCopy());
  });
}

void copyBody(benchmark::State& state) {
  measureGrowth(state, prepareCopies, [](Body& body) { Body const copy(body); });
}

void cutAndRestoreHalf(benchmark::State& state) {
  measureGrowth(state, prepareCopies, [](Body& body) {
    Body cut;
    Array<unsigned int> half, newIndices;
    for (int i = 0; i < body.numFaces(); i += 2) half.push_back(i);
    body.cutFaces(cut, newIndices, half, true);
    body.restoreBody(cut, half);
  });
}

void separateSets(benchmark::State& state) {
  measureGrowth(state, prepareCopies, [](Body& body) {
    for (Body* const part : body.separateFaceSets(true)) delete part;
  });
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
BENCHMARK(linkSurfaces)->Apply(configure);
BENCHMARK(copyEachFace)->Apply(configure);
BENCHMARK(copyBody)->Apply(configure);
BENCHMARK(cutAndRestoreHalf)->Apply(configure);
BENCHMARK(separateSets)->Apply(configure);
BENCHMARK(findDuplicates)->Apply(configure);

}  // namespace
