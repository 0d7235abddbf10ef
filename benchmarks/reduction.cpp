// Times the reduction of large meshes. The baseline is doing the same edge collapses in the same
// order, without searching for the best one. Also prints the number of triangles left and their
// distance from the original.

#include <random>

#include "benchmarks/compare.h"
#include "shapekernel/reduction/reducer.h"
#include "tests/reduction/mesh_distance.h"
#include "tests/reduction/shapes.h"

using namespace pxg::geometry;

namespace {

// Reduces copies of the input meshes, then repeats the recorded collapses on a second set of
// copies, so that the ratio shows what the search for them costs. measure() ties this together:
// reduce() changes `reduced` in place and returns the removals from which replay() works, so
// compare() must run the reduction before the baseline. If prepareReduction() fails,
// cleanUpReduction() is still called and the list comes back empty. The benchmarks differ in their
// shapes and limits.
Array<RemovalData> reduce(std::vector<RawMesh>& meshes, ReduceData const& data) {
  Array<RawMesh*> pointers;
  for (RawMesh& mesh : meshes) pointers.push_back(&mesh);
  Reducer reducer(pointers, {}, data);
  Array<Array<unsigned int>> featureEdges;
  Array<RemovalData> removals;
  if (reducer.prepareReduction(featureEdges)) reducer.reduce(removals);
  reducer.cleanUpReduction();
  return removals;
}

void replay(Array<RemovalData> const& removals, std::vector<RawMesh> const& reduced,
            std::vector<RawMesh>& meshes) {
  for (RemovalData const& removal : removals) {
    // The removals point into `reduced`. The offset from its start is the index of the same mesh
    // among the other copies, so both vectors must keep the same order.
    RawMesh& mesh = meshes[removal.mesh - reduced.data()];
    unsigned int const edge = mesh.findEdge(removal.removedPoint, removal.targetPoint);
    if (edge != NO_ID) {
      mesh.edgeCollapse(edge, 1);
    } else {
      // Looks the edge up in the other direction, as at a border, where a single triangle has it.
      // The parameter turns with it, from 1 to 0, so that the same end is chosen.
      mesh.edgeCollapse(mesh.findEdge(removal.targetPoint, removal.removedPoint), 0);
    }
  }
}

void measure(benchmark::State& state, std::vector<RawMesh> const& originals,
             ReduceData const& data) {
  std::vector<RawMesh> reduced = originals, replayed = originals;
  for (RawMesh& mesh : replayed) mesh.doUpdateNeighborInfo(true);
  Array<RemovalData> removals;
  compare(
      state, "collapses", [&] { replay(removals, reduced, replayed); },
      [&] { removals = reduce(reduced, data); });

  unsigned int numBefore = 0, numAfter = 0;
  test::Distance distance;
  for (std::size_t i = 0; i < originals.size(); ++i) {
    numBefore += originals[i].numTriangles();
    numAfter += reduced[i].numTriangles();
    test::Distance const found = test::distanceBetween(originals[i], reduced[i], 20'000);
    distance.largest = std::max(distance.largest, found.largest);
    distance.mean += found.mean / originals.size();
  }
  state.counters["before"] = numBefore;
  state.counters["after"] = numAfter;
  state.counters["largest"] = distance.largest;
  state.counters["mean"] = distance.mean;
  state.counters["removals"] = removals.size();
}

/// Makes a ball with a rough surface. `roughness` is relative to the size of the triangles.
RawMesh roughBall(unsigned int size, double roughness) {
  RawMesh mesh = test::ball(size);
  std::minstd_rand random(1);
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) {
    // The random factor runs from -1 to 0.998. With a roughness of 0.3 and a size of 100, a point
    // moves in or out by up to 0.3 percent of its distance from the origin.
    double const height = (random() % 1000 / 500. - 1) * roughness / size;
    mesh.setPoint(p, mesh.point(p) * static_cast<float>(1 + height));
  }
  return mesh;
}

void aBallToATenth(benchmark::State& state) {
  ReduceData data;
  data.setPercentage(10);
  measure(state, {roughBall(state.range(0), state.range(1) * 0.01)}, data);
}

void aCubeToItsCorners(benchmark::State& state) {
  ReduceData data;
  data.setPercentage(0);
  data.setMaxDistance(1e-4f);
  data.setFeatureAngle(0.5f);
  measure(state, {test::cube(state.range(0))}, data);
}

void aBallWithSeams(benchmark::State& state) {
  RawMesh mesh = test::ball(state.range(0));
  test::layOutSides(mesh, state.range(0));
  ReduceData data;
  data.setPercentage(10);
  data.setConsideredUVSets(1);
  data.allowBoundaryUVsRemoval(state.range(1));
  measure(state, {std::move(mesh)}, data);
}

void sixMeshesWithCommonBorders(benchmark::State& state) {
  RawMesh const ball = test::ball(state.range(0));
  std::vector<RawMesh> sides;
  for (unsigned int side = 0; side < 6; ++side) sides.push_back(test::sideOf(ball, side));
  ReduceData data;
  data.setPercentage(10);
  // The sides are separate meshes with common borders. Keeping the border points lets them still
  // fit together.
  data.allowBoundaryVertexRemoval(false);
  measure(state, sides, data);
}

/// Reduces a cylinder. All triangles of each end face meet in one point.
void aCylinderWithEnds(benchmark::State& state) {
  ReduceData data;
  data.setPercentage(0);
  data.setMaxDistance(1e-3f);
  measure(state, {test::cylinder(state.range(0), 2)}, data);
}

auto settings(benchmark::internal::Benchmark* benchmark) {
  // There is one iteration because the reduction works in place: a second one would start from
  // reduced meshes, and the replay would look for edges that are already gone.
  benchmark->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);
}

}  // namespace

BENCHMARK(aBallToATenth)
    ->ArgNames({"size", "roughness"})
    ->ArgsProduct({{100, 400}, {0, 30}})
    ->Apply(settings);
BENCHMARK(aCubeToItsCorners)->Arg(300)->Apply(settings);
BENCHMARK(aBallWithSeams)
    ->ArgNames({"size", "seams_may_lose_points"})
    ->ArgsProduct({{200}, {0, 1}})
    ->Apply(settings);
BENCHMARK(sixMeshesWithCommonBorders)->Arg(200)->Apply(settings);
BENCHMARK(aCylinderWithEnds)->Arg(1000)->Apply(settings);
