#include <gtest/gtest.h>

#include <random>
#include <set>

#include "expected_topology.h"
#include "look.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

/// Repairs a mesh and returns the report.
std::string repair(RawMesh& mesh) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(mesh.deleteZeroAreaTriangles(0.5f), Vec2<unsigned int>(0, 0));
  return testing::internal::GetCapturedStderr();
}

std::vector<unsigned int> trianglesOf(RawMesh const& mesh) {
  std::vector<unsigned int> ids;
  mesh.triangles()->forEachUsed([&](unsigned int t) { ids.push_back(t); });
  return ids;
}

}  // namespace

TEST(TopologyRepair, RemovesRepeatedAndFoldedTriangles) {
  struct Case {
    std::vector<Triangle> triangles;
    std::vector<unsigned int> left;
    std::string report;
  };
  std::string const end = "============\n";
  for (Case const& c : std::vector<Case>{
           {tetrahedron(), {0, 1, 2, 3}, end},
           // Of several equal triangles, the first one stays.
           {{{0, 1, 2}, {3, 4, 5}, {1, 2, 0}, {2, 0, 1}}, {0, 1}, end},
           // The first folded pair is not connected with other triangles. The second one is.
           {{{1, 0, 2}, {0, 1, 2}}, {0}, "re-adding [1 0 2]\n" + end},
           {{{0, 1, 2}, {0, 2, 1}, {0, 1, 3}}, {2}, "holding back [0 2 1]\n" + end},
           // The second folded pair is no longer connected with others once the first is removed.
           {{{0, 1, 2}, {2, 1, 0}, {0, 1, 3}, {3, 1, 0}, {3, 0, 1}},
            {2},
            "holding back [0 2 1]\nre-adding [0 1 3]\n" + end},
           // Non-manifold edges that are left are only reported.
           {{{0, 1, 2}, {0, 1, 3}, {4, 4, 5}},
            {0, 1, 2},
            end + "found nonmanifold edge: 0 (0)\nfound nonmanifold edge: 3 (1)\n"
                  "found nonmanifold edge: 6 (2)\n"},
       }) {
    RawMesh mesh = meshOf(6, c.triangles);
    EXPECT_EQ(repair(mesh), c.report);
    EXPECT_EQ(trianglesOf(mesh), c.left);
    EXPECT_TRUE(mesh.validNeighborInfo() && mesh.updatesNeighborInfo());
    expectTrueTopology(mesh);
  }
}

TEST(TopologyRepair, LeavesNoTwoTrianglesWithTheSamePoints) {
  std::minstd_rand random(3);
  for (int run = 0; run < 200; ++run) {
    std::vector<Triangle> triangles;
    auto const corner = [&] { return static_cast<unsigned int>(random() % 6); };
    for (int i = 0; i < 20; ++i) triangles.push_back({corner(), corner(), corner()});
    RawMesh mesh = meshOf(5, triangles);
    repair(mesh);
    std::set<std::multiset<unsigned int>> distinct;
    for (unsigned int const t : trianglesOf(mesh)) {
      EXPECT_EQ(mesh.triangle(t), triangles[t]);
      distinct.insert({triangles[t].x, triangles[t].y, triangles[t].z});
    }
    EXPECT_EQ(distinct.size(), mesh.numTriangles());
    expectTrueTopology(mesh);
  }
  RawMesh empty;
  EXPECT_EQ(repair(empty), "============\n");
}

TEST(TopologyRepair, KeepsPositionsAndAttributesOfTheOthers) {
  // Appends a second layer of the same triangles, with points of its own.
  RawMesh mesh = soupOf(torus(6, 5));
  mesh.createNormals();
  auto const look = lookOf(mesh);
  for (unsigned int t = 0; t < 60; ++t) {
    for (int c = 0; c < 3; ++c) mesh.addPoint(mesh.point(mesh.triangle(t)[c]));
    mesh.addTriangle(3 * (60 + t), 3 * (60 + t) + 1, 3 * (60 + t) + 2);
  }
  EXPECT_EQ(repair(mesh), "============\n");
  EXPECT_TRUE(lookOf(mesh) == look);
  EXPECT_EQ(mesh.numPoints(), 30u);
}
