// Times a million random edits on meshes of different sizes. The baseline is reading what lies
// around a million random edges.

#include <random>

#include "benchmarks/compare.h"
#include "shapekernel/mesh/raw_mesh.h"

using namespace pxg::geometry;

namespace {

// Builds a torus and passes compare() two functions that draw equally many random edges. One only
// reads around the edges of the unchanged mesh, the other splits, flips and collapses edges of a
// copy. Both draw their edges through randomEdge() from generators with fixed seeds, so that runs
// can be repeated.
constexpr unsigned int NUM_EDITS = 1'000'000;

/// Makes a closed surface with neighbour information and, if asked for, with normals and their
/// indices.
RawMesh torus(unsigned int rows, unsigned int columns, bool withNormals) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (unsigned int i = 0; i < rows * columns; ++i) {
    // The points lie flat in a grid. Only the indices close the surface, so long triangles join
    // the last row and column to the first.
    mesh.addPoint(static_cast<float>(i / columns), static_cast<float>(i % columns), 0);
  }
  for (unsigned int r = 0; r < rows; ++r) {
    for (unsigned int c = 0; c < columns; ++c) {
      // The last row continues at the first: with 100 rows and 100 columns, row 99 has `below`
      // 9900 and `above` 0.
      unsigned int const below = r * columns, above = (r + 1) % rows * columns;
      unsigned int const next = (c + 1) % columns;
      mesh.addTriangle(below + c, below + next, above + next);
      mesh.addTriangle(below + c, above + next, above + c);
    }
  }
  if (withNormals) {
    mesh.createNormals();
    mesh.createNormalIndices();
  }
  mesh.buildNeighborInfo(false, false);
  return mesh;
}

unsigned int randomEdge(RawMesh const& mesh, std::minstd_rand& random) {
  for (;;) {
    // A drawn slot may hold no valid edge, hence the loop. It ends only if the mesh has a valid
    // edge.
    unsigned int const e = random() % (3 * mesh.triangles()->numSlots());
    if (mesh.edgeValid(e)) return e;
  }
}

/// Reads the triangles around both ends of random edges.
void readAround(RawMesh const& mesh) {
  std::minstd_rand random(1);
  Topology const topology = mesh.topology();
  unsigned int sum = 0;
  for (unsigned int i = 0; i < NUM_EDITS; ++i) {
    unsigned int const e = randomEdge(mesh, random);
    for (unsigned int const point : {topology.start(e), topology.end(e)}) {
      for (unsigned int const f : topology.edgesFrom(point)) {
        sum += topology.end(f) + topology.neighbor(f);
      }
    }
  }
  benchmark::DoNotOptimize(sum);
}

void edit(RawMesh& mesh, std::minstd_rand& random, unsigned int kind) {
  unsigned int const e = randomEdge(mesh, random);
  switch (kind) {
    case 0:
      mesh.splitEdge(e, Vec3<float>(), 0.5f);
      break;
    case 1:
      mesh.flipEdge(e, false);
      break;
    default:
      if (mesh.isEdgeCollapseValid(e)) mesh.edgeCollapse(e, 0.5f);
  }
}

void aMillionEdits(benchmark::State& state) {
  unsigned int const size = static_cast<unsigned int>(state.range(0));
  RawMesh const original = torus(size, size, state.range(1));
  // The copy and the generator live outside the timed function, so a further round would go on
  // editing the already edited mesh.
  RawMesh mesh = original;
  std::minstd_rand random(1);
  compare(
      state, "looks", [&] { readAround(original); },
      [&] {
        for (unsigned int i = 0; i < NUM_EDITS; ++i) edit(mesh, random, i % 3);
      });
}

}  // namespace

BENCHMARK(aMillionEdits)
    ->ArgNames({"size", "normals"})
    ->ArgsProduct({{100, 1000}, {0, 1}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
