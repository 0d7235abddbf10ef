// Times the Delaunay triangulation, with a sort of the same points as a baseline. Triangulates a
// million points at once, and also a small set like those in the cells of a trimmed face.

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "benchmarks/compare.h"
#include "shapekernel/spatial/delaunay_mesh.h"

using pxg::geometry::DelaunayMesh;
using pxg::math::Vec2;

namespace {

using Points = std::vector<Vec2<double>>;

Points randomPoints(std::size_t size) {
  std::mt19937 random(1);
  Points points(size);
  for (Vec2<double>& point : points) point = {random() * 0x1p-32, random() * 0x1p-32};
  return points;
}

void sortByX(Points points) {
  std::sort(points.begin(), points.end(), [](auto const& a, auto const& b) { return a.x < b.x; });
  benchmark::DoNotOptimize(points.data());
}

void triangulate(benchmark::State& state, Points const& points, unsigned int numSegments) {
  DelaunayMesh mesh;
  auto const work = [&] {
    mesh.reset();
    for (Vec2<double> const& point : points) mesh.addVertex(point);
    for (unsigned int i = 0; i < numSegments; ++i) mesh.addSegment(i, i + 1);
    mesh.delaunay();
  };
  work();  // allocates the memory that later runs reuse
  compare(
      state, "sorts", [&] { sortByX(points); }, work);
  state.counters["triangles"] = mesh.numTriangles();
}

void millionPoints(benchmark::State& state) { triangulate(state, randomPoints(1'000'000), 0); }
BENCHMARK(millionPoints)->Unit(benchmark::kMillisecond)->UseManualTime();

void millionPointsInRows(benchmark::State& state) {
  Points points;
  for (int i = 0; i < 1'000'000; ++i) points.emplace_back(0.1 * (i % 1000), 0.1 * (i / 1000));
  triangulate(state, points, 0);
}
BENCHMARK(millionPointsInRows)->Unit(benchmark::kMillisecond)->UseManualTime();

void spiralOf100000SegmentsAmongPoints(benchmark::State& state) {
  Points points;
  for (int i = 0; i <= 100'000; ++i) {
    double const angle = 2e-3 * i, radius = 0.01 + 4e-6 * i;
    points.emplace_back(0.5 + radius * std::cos(angle), 0.5 + radius * std::sin(angle));
  }
  Points const others = randomPoints(400'000);
  points.insert(points.end(), others.begin(), others.end());
  triangulate(state, points, 100'000);
}
BENCHMARK(spiralOf100000SegmentsAmongPoints)->Unit(benchmark::kMillisecond)->UseManualTime();

/// Triangulates a cell of a grid that is crossed by a trim curve of seven edges.
void crossedCell(benchmark::State& state) {
  Points points = {{0.3, 0.7}, {0.31, 0.7}, {0.31, 0.72}, {0.3, 0.72}};
  Points curve;
  for (int i = 0; i < 8; ++i) curve.emplace_back(0.3 + 0.01 * i / 7, 0.71 + 0.005 * std::sin(i));
  curve.insert(curve.end(), points.begin(), points.end());
  triangulate(state, curve, 7);
}
BENCHMARK(crossedCell)->UseManualTime();

}  // namespace
