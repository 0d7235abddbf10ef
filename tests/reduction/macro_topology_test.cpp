/*
 * Checks how MeshMacroTopology chains the triangle edges between faces into borders. The tests
 * build small meshes, set face indices and neighbour information, and then read topoEdges(), which
 * maps a face to its borders. A border between two faces is expected once, under the lower face
 * index. expectHeadToTail() checks the chain within a border, and the tests check its length, ends
 * and neighbours.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "shapekernel/reduction/mesh_macro_topology.h"
#include "tests/reduction/shapes.h"

namespace pxg::geometry {
namespace {

using TopoEdge = MeshMacroTopology::TopoEdge;

/// Returns the mesh with its triangles in the given order. `faceOf` returns the face index of each
/// triangle.
std::shared_ptr<RawMesh> withFaces(RawMesh const& mesh, std::vector<unsigned int> const& order,
                                   std::function<unsigned int(unsigned int)> const& faceOf) {
  auto result = std::make_shared<RawMesh>(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  result->createTriangleFaceIdxArray();
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) result->addPoint(mesh.point(p));
  // `faceOf` gets the id that the triangle has in `mesh`, not its new id, so each triangle keeps
  // its face when the order is shuffled.
  for (unsigned int const t : order) {
    result->setTriangleFaceIdx(result->addTriangle(mesh.triangle(t)), faceOf(t));
  }
  result->buildNeighborInfo(true, false);
  return result;
}

std::vector<unsigned int> ownOrder(RawMesh const& mesh) {
  std::vector<unsigned int> order(mesh.numTriangles());
  std::iota(order.begin(), order.end(), 0u);
  return order;
}

// Carries the end of each edge over to the next one, which has to start there and belong to a
// triangle of the border's own face. A closed border passes too, as its end is its start.
void expectHeadToTail(TopoEdge const& border) {
  unsigned int end = border.edgeStart();
  for (unsigned int const e : border.triangleEdges()) {
    EXPECT_EQ(border.mesh()->getTriangleFaceIdx(edge::triangle(e)), border.faceIdx());
    EXPECT_EQ(border.mesh()->edgeStart(e), end);
    end = border.mesh()->edgeEnd(e);
  }
  EXPECT_EQ(border.edgeEnd(), end);
}

TEST(MeshMacroTopology, ACubeHasTwelveBordersInWhateverOrderItsTrianglesCome) {
  constexpr unsigned int SIZE = 9;
  RawMesh const cube = test::cube(SIZE);
  std::vector<unsigned int> order = ownOrder(cube);
  std::ranges::shuffle(order, std::mt19937(1));
  // Each side of the cube has 2 * 9 * 9 = 162 triangles, so triangles 0 to 161 get face 10 and the
  // last ones, 810 to 971, get face 15.
  auto const mesh =
      withFaces(cube, order, [](unsigned int t) { return 10 + t / (2 * SIZE * SIZE); });
  // The topology has to cope without back references, and the last check makes sure that it leaves
  // none behind.
  mesh->deleteBackRefs();

  MeshMacroTopology const topology(mesh, true, false);
  std::set<std::pair<unsigned int, unsigned int>> faces;
  for (auto const& [face, borders] : topology.topoEdges()) {
    for (TopoEdge const& border : borders) {
      expectHeadToTail(border);
      EXPECT_EQ(border.faceIdx(), face);
      EXPECT_GT(border.neighFaceIdx(), face);
      EXPECT_EQ(border.triangleEdges().size(), SIZE);
      faces.emplace(face, border.neighFaceIdx());
    }
  }
  EXPECT_EQ(faces.size(), 12u);
  EXPECT_FALSE(mesh->hasBackRefs());
}

TEST(MeshMacroTopology, TheBorderOfAnIslandCanBeSplitIntoHalves) {
  RawMesh const sheet = test::sheet(5, [](double, double) { return 0; });
  auto const isIsland = [](unsigned int t) {
    // A row has 5 squares of two triangles. Triangle 27 is in row 2 and column 7 / 2 = 3, so it
    // belongs to the island of 3 by 3 squares.
    unsigned int const row = t / 10, column = t % 10 / 2;
    return row >= 1 && row <= 3 && column >= 1 && column <= 3;
  };
  auto const mesh = withFaces(sheet, ownOrder(sheet), isIsland);
  for (bool const splits : {false, true}) {
    MeshMacroTopology const topology(mesh, splits, false);
    // Only face 0 has an entry. It is the lower face at the island, and the rim of the sheet has
    // no other face beside it.
    ASSERT_EQ(topology.topoEdges().size(), 1u);
    std::vector<TopoEdge> island, outside;
    for (TopoEdge const& border : topology.topoEdges().at(0)) {
      expectHeadToTail(border);
      (border.neighFaceIdx() == 1 ? island : outside).push_back(border);
    }
    ASSERT_EQ(island.size(), splits ? 2u : 1u);
    ASSERT_EQ(outside.size(), island.size());
    // An unsplit border is both front and back here, so this checks that it is closed. Two halves
    // have to meet at both ends.
    EXPECT_EQ(island.front().edgeStart(), island.back().edgeEnd());
    EXPECT_EQ(island.front().edgeEnd(), island.back().edgeStart());
    EXPECT_EQ(island.front().triangleEdges().size(), splits ? 6u : 12u);
    EXPECT_EQ(outside.front().triangleEdges().size(), splits ? 10u : 20u);
  }
}

TEST(MeshMacroTopology, WhereThreeFacesMeetEachHasABorder) {
  auto const mesh = std::make_shared<RawMesh>(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  mesh->createTriangleFaceIdxArray();
  for (int p = 0; p < 5; ++p) mesh->addPoint(Vec3<float>(p == 1, p == 2, p == 3));
  // All three triangles share the edge from point 0 to point 1. They get the faces 2, 5 and 8.
  for (unsigned int face = 0; face < 3; ++face) {
    mesh->setTriangleFaceIdx(mesh->addTriangle(0, 1, 2 + face), 3 * face + 2);
  }
  mesh->buildNeighborInfo(true, false);

  auto const inner = [&](bool wholeCandidates) {
    std::vector<TopoEdge> found;
    MeshMacroTopology const topology(mesh, false, wholeCandidates);
    for (auto const& [face, borders] : topology.topoEdges()) {
      for (TopoEdge const& border : borders) {
        // Only the shared edge gives borders of a single edge. The other two edges of each
        // triangle form a longer one.
        if (border.triangleEdges().size() == 1) found.push_back(border);
      }
    }
    return found;
  };
  std::vector<TopoEdge> const pairs = inner(false), whole = inner(true);
  ASSERT_EQ(pairs.size(), 2u);
  EXPECT_EQ(pairs[0].neighFaceIndices(), std::set{5u});
  EXPECT_EQ(pairs[1].faceIdx(), 8u);
  EXPECT_EQ(pairs[1].neighFaceIdx(), NO_ID);
  // Faces 2 and 5 form a pair and face 8 is left over. Its edge is the first of triangle 2, with
  // the id 3 * 2 = 6.
  EXPECT_EQ(pairs[1].triangleEdges().front(), 6u);
  ASSERT_EQ(whole.size(), 1u);
  EXPECT_EQ(whole[0].neighFaceIndices(), (std::set{5u, 8u}));
}

TEST(MeshMacroTopology, AMeshWithoutFacesOrNeighboursHasNoBorders) {
  auto const mesh = std::make_shared<RawMesh>(test::cube(1));
  EXPECT_TRUE(MeshMacroTopology(nullptr, false, false).topoEdges().empty());
  mesh->buildNeighborInfo(true, false);
  EXPECT_TRUE(MeshMacroTopology(mesh, false, false).topoEdges().empty());
  mesh->createTriangleFaceIdxArray();
  mesh->deleteNeighbors();
  EXPECT_TRUE(MeshMacroTopology(mesh, false, false).topoEdges().empty());
  EXPECT_EQ(TopoEdge(mesh, 0, 1).edgeStart(), NO_ID);
  EXPECT_EQ(TopoEdge(mesh, 0, 1).edgeEnd(), NO_ID);
}

}  // namespace
}  // namespace pxg::geometry
