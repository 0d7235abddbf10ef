// Times computing, smoothing, storing and reading a distance field. The shape is a ball of a
// million triangles with a diameter of 512 voxels.

#include <benchmark/benchmark.h>

#include <chrono>
#include <memory>
#include <vector>

#include "benchmarks/compare.h"
#include "shapekernel/foundation/platform.h"
#include "shapekernel/sdf/mesh_distance_field.h"

using namespace pxg::geometry;

namespace {

using Triangles = std::vector<VoxelShrinkWrap::Triangle>;

/// Makes a ball of radius 256 from an octahedron, whose sides are divided into N * N triangles
/// each.
Triangles const& ball() {
  // Each of the 8 sides has N (N + 1) / 2 = 62,835 triangles that point one way and N (N - 1) / 2
  // = 62,481 that point the other way. Together that makes 8 N * N = 1,002,528.
  constexpr int N = 354;
  static Triangles const triangles = [] {
    Triangles all;
    all.reserve(8 * N * N);
    for (int octant = 0; octant < 8; ++octant) {
      // Each bit of the octant flips one axis. Octant 5, for example, has the signs (-1, 1, -1).
      Vec3<double> const signs(octant & 1 ? -1 : 1, octant & 2 ? -1 : 1, octant & 4 ? -1 : 1);
      auto const at = [&](int i, int j) {
        // A point on the plane x + y + z = N, which is then pushed out to the sphere. Octants that
        // share an edge compute its points from the same integers, so the points coincide and the
        // ball has no gaps.
        Vec3<double> p(i, j, N - i - j);
        p *= 256 / p.length();
        return Vec3<float>(Vec3<double>(p.x * signs.x, p.y * signs.y, p.z * signs.z));
      };
      bool const isMirrored = signs.x * signs.y * signs.z < 0;
      auto const add = [&](Vec3<float> const& a, Vec3<float> const& b, Vec3<float> const& c) {
        // Flipping one or three axes turns the triangle inside out. Swapping two corners undoes
        // this, so that all triangles face outwards.
        all.push_back(isMirrored ? VoxelShrinkWrap::Triangle{a, c, b}
                                 : VoxelShrinkWrap::Triangle{a, b, c});
      };
      for (int i = 0; i < N; ++i) {
        for (int j = 0; i + j < N; ++j) {
          add(at(i, j), at(i + 1, j), at(i, j + 1));
          // On the last diagonal, where i + j + 1 equals N, there is no second triangle: its
          // corner (i + 1, j + 1) would have z = -1.
          if (i + j + 1 < N) add(at(i + 1, j), at(i + 1, j + 1), at(i, j + 1));
        }
      }
    }
    return all;
  }();
  return triangles;
}

// Keeps the computation together with its field, because smoothing is a method of the computation.
// The seconds cover only the call of run, not adding the triangles.
struct Result {
  std::unique_ptr<ComputeSignedDistanceFieldOfTriangleMesh> computation;
  std::shared_ptr<SignedDistanceField> field;
  double seconds = 0;
};

Result compute(std::shared_ptr<ThreadPoolBase> const& pool) {
  Result result;
  result.computation = std::make_unique<ComputeSignedDistanceFieldOfTriangleMesh>(pool, nullptr);
  result.computation->addSTLTriangles(ball(), true, 0);
  result.field = std::make_shared<SignedDistanceField>(Vec3<float>(), 1.f, pool, nullptr);
  auto const start = std::chrono::steady_clock::now();
  result.computation->run(result.field, ComputeSignedDistanceFieldConfig());
  result.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  return result;
}

std::shared_ptr<ThreadPoolBase> poolOf(int threads) {
  return std::make_shared<ThreadPool>(threads, 250, nullptr);
}

void computing(benchmark::State& state) {
  auto const pool = poolOf(static_cast<int>(state.range(0)));
  double numValues = 0;
  for (auto _ : state) {
    Result const result = compute(pool);
    state.SetIterationTime(result.seconds);
    // Counting the voxels is not timed, because the iteration time was taken from the result.
    for (auto voxel = result.field->validVoxelStart(); !voxel.stop(); ++voxel) ++numValues;
  }
  state.counters["values"] = benchmark::Counter(numValues, benchmark::Counter::kIsRate);
  state.counters["peak_MB"] = static_cast<double>(platform::processMemory().peakResident >> 20);
}
BENCHMARK(computing)->ArgName("threads")->Arg(8)->Arg(1)->UseManualTime()->Iterations(1)->Unit(
    benchmark::kMillisecond);

void smoothing(benchmark::State& state) {
  Result const result = compute(poolOf(8));
  for (auto _ : state) result.computation->smoothResult(1);
}
// The work is spread over a thread pool, so the CPU time of the calling thread would miss most of
// it. A single iteration is run because each one would smooth the output of the one before.
BENCHMARK(smoothing)->UseRealTime()->Iterations(1)->Unit(benchmark::kMillisecond);

void storing(benchmark::State& state) {
  // The temporary result lives until the end of this statement, so the field stays valid while it
  // is measured.
  std::size_t const size = measureStoring(state, *compute(poolOf(8)).field);
  state.counters["MB"] = static_cast<double>(size >> 20);
}
BENCHMARK(storing)->UseManualTime()->Iterations(2)->Unit(benchmark::kMillisecond);

void reading(benchmark::State& state) {
  auto const pool = poolOf(8);
  serialization::OutputBuffer out;
  compute(pool).field->serialize(out, false);
  std::string const bytes = out.data();
  compare(
      state, "checked_copies", [&] { checkAndCopy(bytes.data(), bytes.size()); },
      [&] {
        serialization::InputBuffer in(bytes);
        // The field needs a pool when it is made, so this can't use measureLoading, which makes
        // its object without arguments.
        SignedDistanceField back({}, 1, pool, nullptr);
        if (!back.deserialize(in, {})) state.SkipWithError("not read back");
      });
}
BENCHMARK(reading)->UseManualTime()->Iterations(2)->Unit(benchmark::kMillisecond);

}  // namespace
