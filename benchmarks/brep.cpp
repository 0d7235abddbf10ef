// Times operations on bodies with 1,000 to 20,000 faces, which are the patches of a ring: linking,
// copying, separating, finding duplicates, and all steps that prepare a body for meshing.

#include <benchmark/benchmark.h>

#include <numbers>

#include "benchmarks/compare.h"
#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/surface_samples.h"
#include "tests/brep/shapes.h"

using namespace pxg::geometry;

namespace {

constexpr int PATCHES_AROUND_TUBE = 20;
/// The radius of the ring. It is large enough that all edges stay longer than 0.5, even when the
/// edges of the smallest patches are split into three. Shorter edges would not be linked.
constexpr double RADIUS = 400;

/// Times `work` on a body with the given number of faces, and calls `prepare` before each run. Also
/// prints how the time grows: the time for each face, as a multiple of that in the smallest body.
template <typename Prepare, typename Work>
void measureGrowth(benchmark::State& state, Prepare prepare, Work work) {
  static double smallest;
  auto const numFaces = static_cast<int>(state.range(0));
  Body body = makeRing(numFaces / PATCHES_AROUND_TUBE, PATCHES_AROUND_TUBE, RADIUS);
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

/// The baseline: samples every edge once.
void sampleEachSegment(benchmark::State& state) {
  measureGrowth(
      state, [](Body&) {},
      [](Body& body) {
        BodySegments const segments(body);
        for (unsigned int i = 0; i < segments.size(); ++i) {
          benchmark::DoNotOptimize(
              sampleSegment(*segments.all[i], samplingTolerance(0.1, 1)).length);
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

/// Times finding duplicates in a body that contains each patch twice, the second time reversed.
/// Walls between solids that touch look like this.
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

/// Gives each edge samples whose points are shared with the linked edge, as the tessellation does.
void addSamples(Body& body) {
  constexpr int PER_SEGMENT = 100;
  BodySegments const segments(body);
  for (unsigned int i = 0; i < segments.size(); ++i) {
    auto& samples = segments.all[i]->sampleSlot(0);
    samples.clear();
    Face::TrimLoopSegment const* const neighbor = segments.all[i]->neighbor();
    bool const isKnown = segments.find(neighbor) < i;
    for (int k = 0; k < PER_SEGMENT; ++k) {
      samples.emplace_back(k, Vec2<double>(), Vec3<double>(i, k, 0));
      if (!isKnown) continue;
      samples.back().setPointAkku(neighbor->sampleSlot(0)[PER_SEGMENT - 1 - k].pointAkku());
    }
  }
}

/// Links the patches and samples their edges, unless this has been done before.
void prepareCopies(Body& body) {
  if (!body.isClosed()) body.determineSegmentNeighbors(0.1, 0.1, {}, false, false);
  if (body.face(0)->trimmingLoop(0)->segment(0)->sampleSlot(0).empty()) addSamples(body);
}

/// The baseline: copies all faces without the links between them.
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
    for (Body* const component : body.separateFaceSets(true)) delete component;
  });
}

/// Makes a body harder to prepare. Splits the edges of every patch, but only on one of the two
/// patches that meet there, and reverses every third patch. Each face then has seven segments. When
/// the body is prepared, the other patches are split to match, which makes ten.
void disturb(Body& body) {
  for (int f = 0; f < body.numFaces(); ++f) {
    Face::TrimLoop& loop = *body.face(f)->trimmingLoop(0);
    for (auto const& [segment, t] : {std::pair{3, 3.5}, {0, 2.0 / 3}, {0, 1.0 / 3}}) {
      loop.splitSegment(segment, t);
    }
    if (f % 3 == 0) body.face(f)->changeOrientation(true);
  }
}

/// Times all steps that prepare an imported body for meshing. Prints the time of each step in
/// milliseconds.
void normalizeBody(benchmark::State& state) {
  Body imported;
  auto const prepare = [&](Body& body) {
    if (imported.numFaces() == 0) {
      disturb(body);
      imported = body;
    }
    body = imported;
  };
  measureGrowth(state, prepare, [&](Body& body) {
    auto const step = [&](char const* name, auto work) {
      auto const start = std::chrono::steady_clock::now();
      work();
      std::chrono::duration<double, std::milli> const time =
          std::chrono::steady_clock::now() - start;
      benchmark::Counter& counter = state.counters[name];
      counter = benchmark::Counter(counter + time.count(), benchmark::Counter::kAvgIterations);
    };
    step("1_domains", [&] {
      body.normalize(Body::NORMALIZE_TRIM_SURFACE | Body::NORMALIZE_UNIT_DOMAIN);
      body.clampTrimmingLoops(100, 0.001);
    });
    step("2_short", [&] { body.deleteShortSegments(0.001, true); });
    step("3_loops", [&] {
      for (int f = 0; f < body.numFaces(); ++f) body.face(f)->fixOrientation(false);
    });
    step("4_empty", [&] { body.deleteEmptyFaces(1e-6); });
    step("5_duplicates", [&] { body.deleteDuplicateFaces(0.01, nullptr); });
    step("6_neighbours", [&] { body.determineSegmentNeighbors(0.1, 0.1, {}, true, false); });
    step("7_orientation", [&] { body.fixOrientation(false); });
    step("8_patches", [&] { body.determineSurfaceNeighbors(0.1, {}); });
  });
}

/// Times cutting patches in two. Every second row of patches is rotated by half a patch, so that
/// corners of neighbouring patches don't meet.
void subdividePatches(benchmark::State& state) {
  Body shifted;
  auto const prepare = [&](Body& body) {
    if (shifted.numFaces() == 0) {
      double const angle = std::numbers::pi * PATCHES_AROUND_TUBE / double(body.numFaces());
      for (int f = 0; f < body.numFaces(); ++f) {
        if (f * PATCHES_AROUND_TUBE / body.numFaces() % 2 == 0) continue;
        SmartPtr<NURBSSurface::EvalTransform> const t = NURBSSurface::createEvalTransform();
        t->matrix()(0, 0) = t->matrix()(1, 1) = std::cos(angle);
        t->matrix()(1, 0) = std::sin(angle);
        t->matrix()(0, 1) = -std::sin(angle);
        body.face(f)->surface()->setEvalTransform(t);
      }
      shifted = body;
    }
    body = shifted;
  };
  measureGrowth(state, prepare, [&](Body& body) {
    Body::FaceSet faces;
    body.subdivideUntrimmedFaces(0.1, 0.1, faces, 0, 0, false, nullptr);
    state.counters["pieces"] = body.numFaces();
  });
}

void configure(benchmark::internal::Benchmark* b) {
  b->Arg(1000)->Arg(5000)->Arg(20000)->UseManualTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK(sampleEachSegment)->Apply(configure);
BENCHMARK(linkSegments)->Apply(configure);
BENCHMARK(linkSurfaces)->Apply(configure);
BENCHMARK(findDuplicates)->Apply(configure);
BENCHMARK(copyEachFace)->Apply(configure);
BENCHMARK(copyBody)->Apply(configure);
BENCHMARK(cutAndRestoreHalf)->Apply(configure);
BENCHMARK(separateSets)->Apply(configure);
BENCHMARK(normalizeBody)->Apply(configure);
BENCHMARK(subdividePatches)->Apply(configure);

}  // namespace
