// Tests degenerated triangles, which name the same point at two corners: which neighbours they get,
// and how they are removed.

#include <gtest/gtest.h>

#include <random>

#include "expected_topology.h"
#include "shapekernel/mesh/triangle_order.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

// Checks how degenerated triangles are threaded into the neighbourhood: an ordinary edge must
// reach its ordinary partner through any chain of them. ordinaryNeighbor walks such a chain, and
// expectThreaded compares the result with the topology of a copy from which the degenerated
// triangles are removed. The tests apply this to random edits and to full rebuilds, which need the
// static switch that IntegrateDegenerated turns on. The remaining tests cover the removal of
// degenerated and repeated triangles.
constexpr unsigned int B = NEIGHBOR_BOUNDARY, D = NEIGHBOR_DEGENERATED;

/// Goes from the edge of an ordinary triangle across all degenerated triangles next to it. Returns
/// the ordinary edge on the other side, or a NEIGHBOR constant.
unsigned int ordinaryNeighbor(RawMesh const& mesh, unsigned int e) {
  Topology const topology = mesh.topology();
  unsigned int neighbor = topology.neighbor(e);
  while (edge::isEdge(neighbor) &&
         RawMesh::degeneratedTriangle((*mesh.triangles())[neighbor / 3])) {
    // A degenerated triangle reached through a link has one edge whose ends are equal and two that
    // run between the same two points. The walk leaves by the second of these. In {0, 1, 1},
    // entering at the edge from 0 to 1 gives 1 to 1 as the next edge, which is skipped, and then 1
    // to 0.
    unsigned int other = edge::next(neighbor);
    if (topology.start(other) == topology.end(other)) other = edge::next(other);
    neighbor = topology.neighbor(other);
  }
  return neighbor;
}

/// Expects that degenerated triangles lie between ordinary neighbours without separating them.
void expectThreaded(RawMesh const& mesh) {
  Topology const topology = mesh.topology();
  // Removal leaves the ids of the other triangles unchanged, so an edge id taken from this copy
  // names the same edge in mesh. The copy needs no neighbours of its own, as the expected ones are
  // worked out from its triangles.
  RawMesh ordinary = mesh;
  ordinary.doUpdateNeighborInfo(false);
  for (unsigned int const t : RawMesh::getDegeneratedTriangles(mesh.triangles())) {
    ordinary.removeTriangle(t);
  }
  ExpectedTopology const expected(*ordinary.triangles(), *mesh.points());
  for (auto const& [e, neighbor] : expected.neighbors) {
    // A failed ASSERT returns from this function only, so the callers look at HasFailure to stop
    // their loops.
    ASSERT_EQ(ordinaryNeighbor(mesh, e), neighbor) << "edge " << e;
  }
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const neighbor = topology.neighbor(e);
      EXPECT_EQ(neighbor == D, topology.start(e) == topology.end(e));
      EXPECT_NE(neighbor, NEIGHBOR_NONE);
      EXPECT_TRUE(!edge::isEdge(neighbor) || topology.neighbor(neighbor) == e);
    }
  });
  // Here the degenerated triangles count as well, and the edges from each point must also come in
  // the expected order.
  for (auto const& [point, edges] : ExpectedTopology(*mesh.triangles(), *mesh.points()).starts) {
    EXPECT_TRUE(std::ranges::equal(topology.edgesFrom(point), edges)) << "point " << point;
  }
}

// Turns the static switch on for the lifetime of the object, so that an early return from a test
// can't leave it on for the next one. The destructor sets false and not the earlier value, so
// these objects must not be nested.
struct IntegrateDegenerated {
  IntegrateDegenerated() { RawMesh::m_bIntegrateDegeneratedTrianglesIntoTopology = true; }
  ~IntegrateDegenerated() { RawMesh::m_bIntegrateDegeneratedTrianglesIntoTopology = false; }
};

}  // namespace

TEST(DegeneratedTriangles, AreLinkedBetweenOrdinaryNeighbours) {
  IntegrateDegenerated const integrate;
  // Two ordinary triangles meet at the edge from 0 to 1. Two degenerated triangles lie between
  // them.
  RawMesh mesh = meshOf(5, {{0, 1, 2}, {1, 0, 3}, {0, 1, 1}, {1, 0, 0}, {4, 4, 4}});
  mesh.buildNeighborInfo(false, false);
  std::vector<unsigned int> words;
  for (Vec3<unsigned int> const& w :
       *mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_EDGE_NEIGHBORS)) {
    words.insert(words.end(), {w.x, w.y, w.z});
  }
  // Each word is the neighbour of the edge with that index. From edge 0 the chain goes to 8,
  // across triangle 2 to 6, on to 9, across triangle 3 to 11, and ends at 3, the ordinary edge on
  // the other side. Triangle 4 has three equal corners, so it is linked to nothing.
  EXPECT_EQ(words, (std::vector<unsigned int>{8, B, B, 11, B, B, 9, D, 0, 6, D, 3, D, D, D}));
}

TEST(DegeneratedTriangles, SeparateNoNeighboursInRandomMeshes) {
  std::minstd_rand random(1);
  for (int run = 0; run < 300; ++run) {
    unsigned int const numPoints = 3 + random() % 4;
    // One corner in ten is not a valid point.
    auto const corner = [&] { return random() % 10 ? random() % numPoints : NO_ID; };
    RawMesh mesh = meshOf(numPoints, {}, RawMesh::CREATE_POINTS | RawMesh::CREATE_NEIGHBORS);
    for (int edit = 0; edit < 20; ++edit) {
      if (mesh.numTriangles() > 0 && random() % 3 == 0) {
        // The random slot may be free, so nextUsed is needed to get a triangle that exists.
        mesh.removeTriangle(mesh.triangles()->nextUsed(random() % mesh.triangles()->numSlots()));
      } else {
        mesh.addTriangle(corner(), corner(), corner());
      }
      expectThreaded(mesh);
      if (HasFailure()) return;
    }
    // The edits above run with the switch off and must thread degenerated triangles all the same.
    // It is on just for this rebuild.
    IntegrateDegenerated const integrate;
    mesh.buildNeighborInfo(true, false);
    expectThreaded(mesh);
    if (HasFailure()) return;
  }
}

TEST(DegeneratedTriangles, AreLinkedBetweenNeighboursWhenLinksAreKept) {
  IntegrateDegenerated const integrate;
  RawMesh mesh = meshOf(4, {{0, 1, 0}, {1, 0, 1}, {0, 1, 3}, {0, 0, 1}});
  mesh.buildNeighborInfo(true, false);
  // Edge 3 ran from 1 to 0 and now runs from 2 to 0, and the ends of edge 5 are no longer equal.
  // What the first build stored for them doesn't fit any more, while edge 4 still runs from 0 to
  // 1.
  mesh.setTriangle(1, {2, 0, 1});
  mesh.buildNeighborInfo(true, true);
  expectThreaded(mesh);
}

TEST(DegeneratedTriangles, AndRepeatedTrianglesCanBeRemoved) {
  auto const trianglesLeft = [](RawMesh const& mesh) {
    std::vector<unsigned int> ids;
    mesh.triangles()->forEachUsed([&](unsigned int t) { ids.push_back(t); });
    return ids;
  };
  RawMesh mesh = meshOf(6, {{0, 1, 1}, {2, 3, 4}, {5, 5, 5}});
  mesh.removeDegenerated();
  EXPECT_EQ(trianglesLeft(mesh), std::vector(1, 1u));

  // A triangle with rotated corners is the same triangle. With reversed orientation it is another
  // one.
  mesh = meshOf(4, {{0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {2, 0, 1}, {1, 2, 3}});
  mesh.uniqueTrianglesSingleSided();
  // Triangles 2 and 3 are rotations of triangle 0, and of the three the one with the lowest id
  // stays.
  EXPECT_EQ(trianglesLeft(mesh), (std::vector{0u, 1u, 4u}));

  RawMesh empty;
  empty.removeDegenerated();
  empty.uniqueTrianglesSingleSided();
}

TEST(DegeneratedTriangles, AreRemovedFromAroundAPointWithManyOfThem) {
  constexpr unsigned int COUNT = 100;
  for (bool const keepNeighbors : {false, true}) {
    // Builds a fan of 99 ordinary triangles around point 0, with one degenerated triangle {0, 0,
    // i} for each of them.
    RawMesh mesh = meshOf(COUNT + 1, {});
    for (unsigned int i = 1; i < COUNT; ++i) {
      mesh.addTriangle(0, i, i + 1);
      mesh.addTriangle(0, 0, i);
    }
    mesh.doUpdateNeighborInfo(true);
    mesh.buildTexCoordNeighborInfo(0, true, false);
    mesh.doUpdateNeighborInfo(keepNeighbors);
    mesh.removeDegenerated();
    EXPECT_EQ(mesh.numTriangles(), COUNT - 1);
    EXPECT_EQ(mesh.validNeighborInfo(), keepNeighbors);
    EXPECT_EQ(mesh.validTexCoordNeighborInfo(0), keepNeighbors);
    // Point 0 must have one back reference for each remaining triangle, even in the run that gives
    // up the neighbours.
    EXPECT_EQ(mesh.backRefs(0).size(), COUNT - 1);
    EXPECT_EQ(mesh.texCoordBackRefs(0, 0).size(), COUNT - 1);
    if (keepNeighbors) {
      expectTrueTopology(mesh);
      expectTrueTexCoordTopology(mesh, 0);
    }
  }
}
