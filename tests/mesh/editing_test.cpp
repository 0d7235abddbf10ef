// Tests that the neighbours, back references and point states of a mesh stay correct during random
// edits.

#include <gtest/gtest.h>

#include <random>

#include "expected_topology.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

using Random = std::minstd_rand;

/// Returns a torus with every attribute. Its texture coordinates in set 0 have seams.
RawMesh richTorus(unsigned int numRings, unsigned int numSides) {
  RawMesh mesh = torus(numRings, numSides);
  mesh.createNormals();
  mesh.createNormalIndices();
  mesh.createTexCoordIndices(0);
  mesh.createTexCoords(1);
  mesh.createColorIndices(0);
  mesh.createTangentSpaceIndices(0);
  mesh.createEdgeFeatures();
  mesh.createTriangleFeatureArray();
  mesh.createTriangleFaceIdxArray();
  mesh.createTriangleGroupIdArray();
  unsigned int const n = mesh.numPoints();
  // Adds a second texture coordinate for each point, with ids from n to 2n - 1. The first n
  // triangles are moved to these, so a seam runs wherever one of them meets a triangle that still
  // uses the ids below n.
  for (unsigned int p = 0; p < n; ++p) mesh.addTexCoord(0, 0, 0);
  for (unsigned int t = 0; t < n; ++t) {
    mesh.setTexCoordIndices(t, mesh.triangle(t) + Triangle(n, n, n), 0, false);
  }
  return mesh;
}

Triangle anyTriangle(unsigned int numPoints, Random& random) {
  auto const point = [&] { return static_cast<unsigned int>(random() % numPoints); };
  return {point(), point(), point()};
}

// Draws until the three corners differ, so numPoints must be at least 3 or the loop never ends.
Triangle properTriangle(unsigned int numPoints, Random& random) {
  for (;;) {
    Triangle const t = anyTriangle(numPoints, random);
    if (!RawMesh::degeneratedTriangle(t)) return t;
  }
}

// Draws slots until one is in use, since removed triangles leave free slots behind. The mesh must
// have at least one triangle, or the loop can't end.
unsigned int anyEdge(RawMesh const& mesh, Random& random) {
  unsigned int t;
  do {
    t = random() % mesh.triangles()->numSlots();
  } while (!mesh.triangleValid(t));
  return 3 * t + random() % 3;
}

/// Splits, flips or collapses a random edge, or splits a triangle.
void edit(RawMesh& mesh, Random& random, bool isCollapseChecked) {
  unsigned int const e = anyEdge(mesh, random);
  // Gives 0, 0.5 or 1, which are the two ends and the middle of the edge.
  float const t = static_cast<float>(random() % 3) / 2;
  switch (random() % 4) {
    case 0:
      mesh.splitEdge(e, Vec3<float>(), t);
      break;
    case 1:
      mesh.splitTriangle(e / 3, NO_ID);
      break;
    case 2:
      mesh.flipEdge(e, random() % 2);
      break;
    default:
      // Without the check, collapses also happen where they aren't valid. The neighbours must be
      // correct even then.
      if (!isCollapseChecked || mesh.isEdgeCollapseValid(e)) mesh.edgeCollapse(e, t);
  }
}

/// Removes a random triangle. In half of the cases, fills the hole.
void removeTriangle(RawMesh& mesh, Random& random) {
  unsigned int const triangle = anyEdge(mesh, random) / 3;
  std::vector<unsigned int> hole, added;
  // The neighbours are the edges around the future hole. They must be read before the removal,
  // because afterwards the triangle has no links to read. At a boundary, the list contains a
  // NEIGHBOR constant instead of an edge.
  for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) hole.push_back(mesh.neighbor(e));
  mesh.removeTriangle(triangle);
  unsigned int point;
  if (random() % 2) mesh.fillSmallHole(hole, added, point);
}

}  // namespace

TEST(Editing, KeepsTheNeighboursOfASurfaceCorrect) {
  for (unsigned int run = 0; run < 40; ++run) {
    // The fixed seed makes a failing run repeatable. Seeds start at 1 because minstd_rand replaces
    // 0 by 1, so runs 0 and 1 would otherwise be the same.
    Random random(run + 1);
    RawMesh mesh = richTorus(3 + run % 3, 3 + run % 4);
    mesh.doUpdateNeighborInfo(true);
    mesh.buildTexCoordNeighborInfo(0, false, false);
    for (int i = 0; i < 60; ++i) {
      // Collapses are checked here, so that the edits start from a surface and keep it one.
      random() % 5 ? edit(mesh, random, true) : removeTriangle(mesh, random);
      expectTrueTopology(mesh);
      expectTrueTexCoordTopology(mesh, 0);
      // An ASSERT that fails inside a helper only leaves the helper. This line stops the test at
      // the first bad edit and names it.
      ASSERT_FALSE(HasFatalFailure()) << "run " << run << ", edit " << i;
    }
  }
}

TEST(Editing, KeepsTheNeighboursOfRandomTrianglesCorrect) {
  for (unsigned int run = 0; run < 200; ++run) {
    Random random(run + 1);
    unsigned int const numPoints = 6 + run % 9;
    RawMesh mesh = meshOf(numPoints, {});
    mesh.createTexCoordIndices(0);
    for (unsigned int i = 0; i < 6 + run % 20; ++i) {
      unsigned int const t = mesh.addTriangle(properTriangle(numPoints, random));
      // The texture triple is drawn independently of the points, so the texture neighbours have
      // little in common with those of the points and must be kept correct by themselves.
      mesh.setTexCoordIndices(t, properTriangle(numPoints, random), 0, false);
    }
    mesh.buildNeighborInfo(false, false);
    mesh.buildTexCoordNeighborInfo(0, false, false);
    // Collapses can remove the last triangle, and anyEdge needs one.
    for (int i = 0; i < 30 && mesh.numTriangles() > 0; ++i) {
      edit(mesh, random, false);
      expectTrueTopology(mesh);
      expectTrueTexCoordTopology(mesh, 0);
      ASSERT_FALSE(HasFatalFailure()) << "run " << run << ", edit " << i;
    }
  }
}

TEST(Editing, WithNeighboursThatAreOutOfDateChangesNoRemovedTriangle) {
  // Free slots store the list of free slots, so an edit that writes to them would destroy it.
  for (unsigned int run = 0; run < 200; ++run) {
    Random random(run + 1);
    RawMesh mesh = randomSoup(random, 8, 40);
    for (int i = 0; i < 12; ++i) {
      // Changes corners and removes a triangle without rebuilding the neighbours, so the edit that
      // follows may find links that lead to the wrong edges or to a removed triangle.
      mesh.setTriangle(anyEdge(mesh, random) / 3, anyTriangle(8, random));
      mesh.removeTriangle(anyEdge(mesh, random) / 3);
      edit(mesh, random, false);
      // Triangles and their neighbours are stored under the same ids, so both arrays must have the
      // same slots in use and free.
      ASSERT_TRUE(haveSameSlots(mesh.getArray(RawMesh::ID_TRIANGLES),
                                mesh.getArray(RawMesh::ID_EDGE_NEIGHBORS)))
          << "run " << run << ", edit " << i;
    }
    // A rebuild needs nothing but intact triangles, so it must give the true topology whatever the
    // links were before.
    mesh.buildNeighborInfo(false, false);
    expectTrueTopology(mesh);
  }
}

TEST(Editing, MarksTextureSetsThatItDoesNotUpdateAsOutOfDate) {
  RawMesh const mesh = [] {
    RawMesh mesh = torus(3, 4);
    mesh.doUpdateNeighborInfo(true);
    mesh.createTexCoordNeighbors(0);
    // Leaves set 0 with neighbours but without index triples of its own.
    mesh.deleteTexCoordIndices(0);
    mesh.buildTexCoordNeighborInfo(0, false, false);
    return mesh;
  }();
  EXPECT_TRUE(mesh.validTexCoordNeighborInfo(0));
  auto const isValidAfter = [&](auto change) {
    // Each change gets a fresh copy, so one change can't hide the effect of another.
    RawMesh changed = mesh;
    change(changed);
    return changed.validTexCoordNeighborInfo(0);
  };
  EXPECT_FALSE(isValidAfter([](RawMesh& m) { m.addTriangle(0, 1, 2); }));
  EXPECT_FALSE(isValidAfter([](RawMesh& m) { m.edgeCollapse(0, 0); }));
  // Without back references the removal can't keep the texture neighbours up to date, so it must
  // mark them instead.
  EXPECT_FALSE(isValidAfter([](RawMesh& m) {
    m.deleteTexCoordBackRefs(0);
    m.removeTriangle(0);
  }));
}

TEST(Editing, KeepsNeighboursMutualAndStatesCorrect) {
  // This must also hold for degenerated triangles, which name the same point at two corners.
  for (unsigned int run = 0; run < 300; ++run) {
    Random random(run + 1);
    unsigned int const numPoints = 3 + run % 9;
    RawMesh mesh = meshOf(numPoints, {}, RawMesh::CREATE_POINTS | RawMesh::CREATE_NEIGHBORS);
    for (int i = 0; i < 40; ++i) {
      // An empty mesh must get a triangle first, as both edit and removeTriangle call anyEdge. The
      // corners are drawn freely, so with three points many triangles name a point twice.
      if (mesh.numTriangles() == 0 || random() % 3 == 0) {
        mesh.addTriangle(anyTriangle(numPoints, random));
      } else {
        random() % 5 ? edit(mesh, random, false) : removeTriangle(mesh, random);
      }
      Topology const topology = mesh.topology();
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
          unsigned int const neighbor = topology.neighbor(e);
          EXPECT_EQ(neighbor == NEIGHBOR_DEGENERATED, topology.start(e) == topology.end(e));
          EXPECT_NE(neighbor, NEIGHBOR_NONE);
          if (!edge::isEdge(neighbor)) continue;
          EXPECT_EQ(topology.neighbor(neighbor), e);
          // As the link is mutual, this check also runs from the other side. Together the two show
          // that linked edges join the same points in opposite directions.
          EXPECT_EQ(topology.start(neighbor), topology.end(e));
        }
      });
      // Works out every point state again from the neighbours and back references. This happens in
      // a copy, so that the states kept during the edits stay as they are for the comparison and
      // for the next edit.
      RawMesh fresh = mesh;
      auto& states = *fresh.findArray<unsigned int>(RawMesh::ID_POINT_STATE);
      fresh.points()->forEachUsed([&](unsigned int p) {
        RawMesh::updatePointState(fresh.findArray<Triangle>(RawMesh::ID_EDGE_NEIGHBORS), &states,
                                  nullptr, p, fresh.backRefs(p));
        EXPECT_EQ(mesh.pointState(p), fresh.pointState(p)) << "point " << p;
      });
      ASSERT_FALSE(HasFailure()) << "run " << run << ", edit " << i;
    }
  }
}
