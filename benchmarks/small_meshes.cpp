// Times how long it takes to make 10,000 meshes of 18 triangles, find their neighbours and free
// them. The baseline is filling as many plain vectors. A body of many small faces needs one such
// mesh for each face.

#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

#include "benchmarks/compare.h"
#include "shapekernel/mesh/raw_mesh.h"

using namespace pxg::geometry;

namespace {

constexpr unsigned int COUNT = 10'000, SIDE = 4;

/// Adds the points and triangles of a square.
template <typename AddPoint, typename AddTriangle>
void fill(AddPoint addPoint, AddTriangle addTriangle) {
  for (unsigned int p = 0; p < SIDE * SIDE; ++p) {
    addPoint(Vec3<float>(static_cast<float>(p % SIDE), static_cast<float>(p / SIDE), 0));
  }
  for (unsigned int p = 0; p < SIDE * (SIDE - 1); ++p) {
    if (p % SIDE == SIDE - 1) continue;
    addTriangle(Vec3<unsigned int>(p, p + 1, p + SIDE + 1));
    addTriangle(Vec3<unsigned int>(p, p + SIDE + 1, p + SIDE));
  }
}

void fillMeshes() {
  std::vector<std::unique_ptr<RawMesh>> meshes(COUNT);
  for (std::unique_ptr<RawMesh>& mesh : meshes) {
    mesh = std::make_unique<RawMesh>(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES |
                                     RawMesh::CREATE_NORMALS);
    fill([&](Vec3<float> const& p) { mesh->addPoint(p); },
         [&](Vec3<unsigned int> const& t) { mesh->addTriangle(t); });
    mesh->buildNeighborInfo(false, false);
  }
}

void fillVectors() {
  struct Plain {
    std::vector<Vec3<float>> points, normals;
    std::vector<Vec3<unsigned int>> triangles, neighbors;
  };
  std::vector<Plain> meshes(COUNT);
  for (Plain& mesh : meshes) {
    fill(
        [&](Vec3<float> const& p) {
          mesh.points.push_back(p);
          mesh.normals.push_back({});
        },
        [&](Vec3<unsigned int> const& t) {
          mesh.triangles.push_back(t);
          mesh.neighbors.push_back({});
        });
  }
  benchmark::DoNotOptimize(meshes.data());
}

void smallMeshes(benchmark::State& state) { compare(state, "vectors", fillVectors, fillMeshes); }
BENCHMARK(smallMeshes)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
