// Tests chains of feature edges and the consistency check.

#include "shapekernel/mesh/raw_mesh_utils.h"

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

constexpr int WITH_NEIGHBORS = RawMesh::CREATE_POINTS | RawMesh::CREATE_NEIGHBORS;

/// Returns the points along each chain of edges that have the feature 0x100.
std::vector<std::vector<unsigned int>> chainsOf(RawMesh const& mesh) {
  std::list<std::list<unsigned int>> chains;
  RawMeshUtils::getFeatureEdgeLists(chains, mesh, 0x100);
  std::vector<std::vector<unsigned int>> points;
  for (auto const& chain : chains) {
    points.push_back({mesh.edgeStart(chain.front())});
    for (unsigned int const e : chain) {
      EXPECT_EQ(mesh.edgeStart(e), points.back().back());
      points.back().push_back(mesh.edgeEnd(e));
    }
  }
  return points;
}

void mark(RawMesh& mesh, unsigned int a, unsigned int b) {
  for (unsigned int const e : {mesh.findEdge(a, b), mesh.findEdge(b, a)}) {
    if (e != NO_ID) mesh.addEdgeFeature(e, 0x101);
  }
}

using Chains = std::vector<std::vector<unsigned int>>;

}  // namespace

TEST(FeatureChains, ListEdgesFromOneEndToTheOther) {
  // Marks a closed ring around the tube of the torus, and elsewhere a line of three edges along the
  // tube.
  RawMesh mesh = torus(8, 5, WITH_NEIGHBORS);
  EXPECT_TRUE(chainsOf(mesh).empty());
  mesh.createEdgeFeatures();
  for (unsigned int s = 0; s < 5; ++s) mark(mesh, 5 + s, 5 + (s + 1) % 5);
  for (unsigned int r = 3; r < 6; ++r) mark(mesh, 5 * r, 5 * (r + 1));
  // lacks the feature bit 0x100, so it is in no chain
  mesh.addEdgeFeature(mesh.findEdge(10, 11), 1);

  Chains const chains = chainsOf(mesh);
  ASSERT_EQ(chains.size(), 2u);
  EXPECT_EQ(chains[0].size(), 6u);
  EXPECT_EQ(chains[0].front(), chains[0].back());
  EXPECT_TRUE(chains[1] == (std::vector{15u, 20u, 25u, 30u}) ||
              chains[1] == (std::vector{30u, 25u, 20u, 15u}));
}

TEST(FeatureChains, EndAtBoundariesAndAtOtherChains) {
  // Three edges are marked at point 0. Two of them form a chain, the third one is a chain of its
  // own.
  RawMesh mesh = meshOf(5, {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 1}}, WITH_NEIGHBORS);
  mesh.createEdgeFeatures();
  for (unsigned int const p : {1u, 2u, 3u}) mark(mesh, 0, p);
  Chains const chains = chainsOf(mesh);
  ASSERT_EQ(chains.size(), 2u);
  EXPECT_EQ(chains[0].size() + chains[1].size(), 5u);

  // Every edge has the feature 0, so each pair of neighbouring edges must be in exactly one chain.
  std::list<std::list<unsigned int>> all(1);
  RawMeshUtils::getFeatureEdgeLists(all, mesh, 0);
  std::size_t numEdges = 0;
  for (auto const& chain : all) numEdges += chain.size();
  EXPECT_EQ(numEdges, 8u);
  // the chain that was in the list before the call is still there
  EXPECT_TRUE(all.front().empty());
}

TEST(ConsistencyCheck, FindsContradictoryNeighbours) {
  constexpr unsigned int B = NEIGHBOR_BOUNDARY, N = NEIGHBOR_NONMANIFOLD;
  RawMesh mesh = meshOf(4, {{0, 1, 2}, {2, 1, 3}});
  EXPECT_TRUE(RawMeshUtils::consistencyCheck(RawMesh()));
  EXPECT_TRUE(RawMeshUtils::consistencyCheck(mesh));
  mesh.createTexCoordNeighbors(0);
  mesh.buildNeighborInfo(false, false);
  mesh.buildTexCoordNeighborInfo(0, false, false);
  EXPECT_TRUE(RawMeshUtils::consistencyCheck(mesh));

  // The two triangles meet at edges 1 and 3. None of these neighbour words is possible in the
  // texture plane.
  using Word = std::pair<unsigned int, unsigned int>;
  for (auto const& [edge, word] : {Word{1, B}, {0, 3}, {0, N}, {0, NEIGHBOR_NONE}, {1, 99}}) {
    RawMesh changed = mesh;
    changed.setTexCoordNeighbor(0, edge, word);
    EXPECT_FALSE(RawMeshUtils::consistencyCheck(changed)) << edge << ' ' << word;
  }
  RawMesh seam = mesh;
  seam.setTexCoordNeighbor(0, 1, B);
  seam.setTexCoordNeighbor(0, 3, B);
  EXPECT_TRUE(RawMeshUtils::consistencyCheck(seam));

  // These neighbour words are not possible in the mesh itself.
  for (unsigned int const word : {4u, 99u, NO_ID - 5}) {
    RawMesh changed = mesh;
    changed.deleteTexCoordNeighbors(0);
    (*changed.findArray<Triangle>(RawMesh::ID_EDGE_NEIGHBORS))[0].y = word;
    EXPECT_FALSE(RawMeshUtils::consistencyCheck(changed)) << word;
  }
}

TEST(ConsistencyCheck, ATextureCoordinateBelongsToOnePoint) {
  RawMesh mesh = meshOf(4, {{0, 1, 2}, {2, 1, 3}});
  mesh.createTexCoordIndices(1);
  for (Triangle const& indices : {Triangle(2, 0, 3), Triangle(2, 1, 4), Triangle(2, 1, NO_ID)}) {
    mesh.setTexCoordIndices(1, indices, 1, false);
    EXPECT_FALSE(RawMeshUtils::consistencyCheck(mesh));
  }
  mesh.setTexCoordIndices(1, 2, mesh.addTexCoord(0, 0, 1), 3, 1, false);
  EXPECT_TRUE(RawMeshUtils::consistencyCheck(mesh));
}
