// What it costs to heal soups of about a million triangles, as a multiple of merging their points
// and linking their edges, which glues all that touches.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "benchmarks/compare.h"
#include "shapekernel/reduction/healing_operator.h"

using namespace pxg::geometry;
using operators::mesh::HealingOperator;

namespace {

constexpr float TOLERANCE = 1e-5f;

/// Each triangle has points of its own.
class Soup {
 public:
  void add(Vec3<float> const& a, Vec3<float> const& b, Vec3<float> const& c) {
    m_triangles.push_back({a, b, c});
  }

  /// A ring with so many turns and sides.
  void addTorus(unsigned int size) {
    auto const place = [size](unsigned int turn, unsigned int side) {
      double const u = 2 * std::numbers::pi * (turn % size) / size;
      double const v = 2 * std::numbers::pi * (side % size) / size;
      double const radius = 3 + std::cos(v);
      return Vec3<float>(Vec3<double>(radius * std::cos(u), radius * std::sin(u), std::sin(v)));
    };
    for (unsigned int t = 0; t < size; ++t) {
      for (unsigned int s = 0; s < size; ++s) {
        add(place(t, s), place(t + 1, s), place(t + 1, s + 1));
        add(place(t, s), place(t + 1, s + 1), place(t, s + 1));
      }
    }
  }

  /// Takes away one triangle in twenty.
  void tear() {
    std::erase_if(m_triangles, [this](auto const&) { return m_random() % 20 == 0; });
  }

  RawMesh mesh() {
    std::ranges::shuffle(m_triangles, m_random);
    RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
    for (auto const& [a, b, c] : m_triangles) {
      mesh.addTriangle(mesh.addPoint(a), mesh.addPoint(b), mesh.addPoint(c));
    }
    return mesh;
  }

 private:
  std::vector<std::array<Vec3<float>, 3>> m_triangles;
  std::mt19937 m_random{1};
};

Soup torus() {
  Soup soup;
  soup.addTorus(700);
  return soup;
}

Soup tornTorus() {
  Soup soup = torus();
  soup.tear();
  return soup;
}

Soup threeLayers() {
  Soup soup;
  for (int layer = 0; layer < 3; ++layer) soup.addTorus(400);
  return soup;
}

/// Cubes in every other place of a grid, like the black fields of a chess board: along each edge
/// four triangles meet.
Soup cubesEdgeToEdge() {
  constexpr int SIZE = 55;
  Soup soup;
  for (int i = 0; i < SIZE * SIZE * SIZE; i += 2) {
    int const place[3] = {i % SIZE, i / SIZE % SIZE, i / SIZE / SIZE};
    for (int side = 0; side < 6; ++side) {
      int const axis = side % 3;
      bool const isFar = side < 3;
      auto const corner = [&](int u, int v) {
        Vec3<float> p;
        for (int c = 0; c < 3; ++c) p[c] = static_cast<float>(place[c]);
        p[axis] += static_cast<float>(isFar);
        p[(axis + 1) % 3] += static_cast<float>(isFar ? u : v);
        p[(axis + 2) % 3] += static_cast<float>(isFar ? v : u);
        return p;
      };
      soup.add(corner(0, 0), corner(1, 0), corner(1, 1));
      soup.add(corner(0, 0), corner(1, 1), corner(0, 1));
    }
  }
  return soup;
}

void healing(benchmark::State& state, Soup (*make)()) {
  RawMesh const soup = make().mesh();
  compare(
      state, "merges",
      [&] {
        RawMesh mesh = soup;
        mesh.mergePoints(TOLERANCE, 1, true, false, 0, 0, false, false, {});
        mesh.buildNeighborInfo(false, false);
      },
      [&] {
        RawMesh mesh = soup;
        HealingOperator healing(mesh);
        healing.configMergePoints(HealingOperator::MERGE_TOPOLOGICAL, TOLERANCE, true, false, true);
        if (!healing.apply()) state.SkipWithError("is not manifold");
      });
  state.counters["triangles"] = soup.numTriangles();
}

}  // namespace

BENCHMARK_CAPTURE(healing, torus, torus)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(healing, tornTorus, tornTorus)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(healing, threeLayers, threeLayers)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(healing, cubesEdgeToEdge, cubesEdgeToEdge)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
