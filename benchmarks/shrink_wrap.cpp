// Times the whole shrink-wrap of a million loose triangles. The shape is about 500 voxels wide, and
// openings of up to 16 voxels are closed. The stages print their times and the memory in use.

#include <benchmark/benchmark.h>

#include <cmath>
#include <iostream>
#include <numbers>
#include <random>

#include "shapekernel/foundation/platform.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

using namespace pxg::geometry;

namespace {

/// Makes a wavy ball of loose triangles with a smaller ball inside. An opening of 14 voxels leads
/// into the outer ball.
std::vector<VoxelShrinkWrap::Triangle> soup(int numTriangles) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> number(-1, 1);
  std::vector<VoxelShrinkWrap::Triangle> triangles;
  while (static_cast<int>(triangles.size()) < numTriangles) {
    Vec3<float> direction(number(random), number(random), number(random));
    if (direction.length() > 1 || direction.length() < 0.1f) continue;
    direction.normalize(0);
    if (direction.z > 0 && std::hypot(direction.x, direction.y) < 0.03f) continue;
    float const wave = 20 * std::sin(6 * direction.x) * std::sin(5 * direction.y);
    float const radius = triangles.size() % 4 == 0 ? 120 + wave : 230 + wave;
    auto const corner = [&] {
      return direction * radius +
             Vec3<float>(number(random), number(random), number(random)) * 1.5f;
    };
    Vec3<float> const a = corner(), b = corner(), c = corner();
    triangles.push_back({a, b, c});
  }
  return triangles;
}

void run(benchmark::State& state) {
  auto const triangles = soup(1000000);
  for (auto _ : state) {
    VoxelShrinkWrap wrap(static_cast<int>(state.range(0)), nullptr);
    wrap.setVerboseLevel(2);
    wrap.addSTLTriangles(triangles, true, 1);
    if (wrap.run({.holeSize = 16}) != 0) state.SkipWithError("no wrap");
    state.counters["wrap_voxels"] = static_cast<double>(wrap.numWrapVoxels());
  }
  state.counters["peak_MB"] = static_cast<double>(platform::processMemory().peakResident >> 20);
}

}  // namespace

BENCHMARK(run)->ArgName("threads")->Arg(1)->Arg(8)->Iterations(1)->UseRealTime()->Unit(
    benchmark::kMillisecond);
