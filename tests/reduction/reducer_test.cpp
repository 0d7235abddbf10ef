#include "shapekernel/reduction/reducer.h"

#include <gtest/gtest.h>

#include "tests/mesh/expected_topology.h"
#include "tests/reduction/shapes.h"

namespace pxg::geometry {
namespace {

Array<RemovalData> reduce(RawMesh& mesh, ReduceData const& data) {
  Reducer reducer({&mesh}, {}, data);
  Array<Array<unsigned int>> featureEdges;
  Array<RemovalData> removals;
  EXPECT_TRUE(reducer.prepareReduction(featureEdges));
  EXPECT_TRUE(reducer.reduce(removals));
  return removals;
}

/// Nothing is said about edges: some can be joined by more than two triangles.
TEST(Reducer, SheetsWithHolesAreNeverTorn) {
  std::minstd_rand random(1);
  auto const isChosen = [&](unsigned int oneIn) { return random() % oneIn == 0; };
  for (int round = 0; round < 300; ++round) {
    SCOPED_TRACE(round);
    std::set<unsigned int> holes;
    for (unsigned int square = 0; square < 64; ++square) {
      if (isChosen(5)) holes.insert(square);
    }
    RawMesh mesh = test::sheet(
        8, [&](double, double) { return random() % 100 * 0.001; }, holes);
    ReduceData data;
    data.setPercentage(0);
    data.setMaxDihedralAngle(isChosen(2) ? 3 : 1);
    data.allowClosingHoles(isChosen(2));
    data.allowWeightCosts(isChosen(2));
    data.setFeatureAngle(isChosen(2) ? 0 : 0.3f);
    data.allowFeatureVertexMoveToRegular(isChosen(2));
    mesh.buildNeighborInfo(false, false);
    unsigned int const before = mesh.numTriangles();
    auto const hasNonmanifold = [&] {
      bool result = false;
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) result |= mesh.nonmanifoldEdge(e, true);
      });
      return result;
    };
    EXPECT_FALSE(hasNonmanifold());
    reduce(mesh, data);
    EXPECT_LT(mesh.numTriangles(), before);
    EXPECT_FALSE(hasNonmanifold());
    test::expectTrueTopology(mesh);
    if (HasFailure()) return;
  }
}

}  // namespace
}  // namespace pxg::geometry
