// Times the kd-tree, with a sort of a million keys as a baseline. Measures building a tree over a
// surface, searching in it, and inserting point by point with a search before each, as merging
// does.

#include <benchmark/benchmark.h>

#include <numbers>
#include <random>

#include "shapekernel/foundation/array.h"
#include "shapekernel/spatial/kd_searcher.h"

using namespace pxg::geometry;
using pxg::math::Vec3;

namespace {

using Points = Array<Vec3<float>>;
using Tree = KdTreeDSAndSearcher<Vec3<float>, Points>;

constexpr float NO_LIMIT = std::numeric_limits<float>::max();

/// Returns points on a torus, row by row.
Points torus(int rows, int columns) {
  Points points;
  for (int i = 0; i < rows; ++i) {
    for (int j = 0; j < columns; ++j) {
      double const u = 2 * std::numbers::pi * i / rows, v = 2 * std::numbers::pi * j / columns;
      double const r = 100 + 30 * std::cos(v);
      points.pushBack(
          Vec3<float>(Vec3<double>(r * std::cos(u), r * std::sin(u), 30 * std::sin(v))));
    }
  }
  return points;
}

void sortMillionKeys(benchmark::State& state) {
  std::mt19937 random(1);
  std::vector<std::pair<float, unsigned int>> keys(1'000'000);
  for (auto _ : state) {
    state.PauseTiming();
    for (unsigned int i = 0; i < keys.size(); ++i) keys[i] = {static_cast<float>(random()), i};
    state.ResumeTiming();
    std::sort(keys.begin(), keys.end());
  }
}
BENCHMARK(sortMillionKeys)->Unit(benchmark::kMillisecond);

void buildOverMillionPoints(benchmark::State& state) {
  Points const points = torus(2000, 500);
  for (auto _ : state) benchmark::DoNotOptimize(Tree(32, &points, true).numLeaves());
}
BENCHMARK(buildOverMillionPoints)->Unit(benchmark::kMillisecond);

void millionNearestQueries(benchmark::State& state) {
  Points const points = torus(2000, 500);
  Tree tree(32, &points, true);
  std::uint32_t index;
  float distance;
  for (auto _ : state) {
    for (auto const& p : points) {
      tree.nearest(p + Vec3<float>(0.05f, 0.03f, 0.02f), index, distance, NO_LIMIT);
      benchmark::DoNotOptimize(index);
    }
  }
}
BENCHMARK(millionNearestQueries)->Unit(benchmark::kMillisecond);

void growTo200000(benchmark::State& state, Points const& source) {
  for (auto _ : state) {
    Points points;
    Tree tree(32, &points, false);
    for (auto const& p : source) {
      benchmark::DoNotOptimize(tree.nearest(p, 1e-6f));
      points.pushBack(p);
      tree.insert(static_cast<unsigned int>(points.size() - 1));
    }
  }
}

/// Returns points on the end face of a very long rod, whose other end is a single point.
Points farCap() {
  std::mt19937 random(2);
  std::uniform_real_distribution<float> coordinate(-1, 1);
  Points points = {{0, 0, 0}};
  while (points.size() < 200'000) points.pushBack({coordinate(random), coordinate(random), 1e5f});
  return points;
}

Points shuffled(Points points) {
  std::shuffle(points.begin(), points.end(), std::mt19937(3));
  return points;
}

BENCHMARK_CAPTURE(growTo200000, surfaceInRows, torus(1000, 200))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(growTo200000, surfaceShuffled, shuffled(torus(1000, 200)))
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(growTo200000, flatAndFarOff, farCap())->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(growTo200000, equalPoints, Points(200'000, {1, 2, 3}))
    ->Unit(benchmark::kMillisecond);

}  // namespace
