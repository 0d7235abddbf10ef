// Tests flipping the common edge of two triangles.

#include <gtest/gtest.h>

#include "expected_topology.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

// Checks flipEdge, which replaces the common edge of two triangles by one between their opposite
// corners. The first test follows points, normals and neighbours through a flip in both variants.
// The second lists the cases in which the flip must return false and leave the triangle unchanged.
// A flip needs neighbour information, so buildNeighborInfo has to come first.
TEST(EdgeFlip, JoinsTheOppositeCorners) {
  // Two triangles meet at the edge from 0 to 1. There is another triangle at each of their outer
  // edges.
  RawMesh const original = [] {
    RawMesh mesh = meshOf(8, {{0, 1, 2}, {1, 0, 3}, {2, 1, 4}, {0, 2, 5}, {3, 0, 6}, {1, 3, 7}});
    mesh.createNormals();
    mesh.createNormalIndices();
    // Gives each corner of the two triangles a normal of its own.
    for (unsigned int t : {0, 1}) mesh.setNormalIndices(t, 10 * t, 10 * t + 1, 10 * t + 2);
    mesh.buildNeighborInfo(false, false);
    return mesh;
  }();
  RawMesh mesh = original;
  ASSERT_TRUE(mesh.flipEdge(0, false));
  EXPECT_EQ(mesh.triangle(0), Triangle(3, 2, 0));
  EXPECT_EQ(mesh.triangle(1), Triangle(2, 3, 1));
  // Each corner brings its own normal along: point 3 has 12 from triangle 1, and points 2 and 0
  // have 2 and 0 from triangle 0.
  EXPECT_EQ(mesh.normalTriIndices(0), Triangle(12, 2, 0));
  EXPECT_EQ(mesh.normalTriIndices(1), Triangle(2, 12, 10));
  expectTrueTopology(mesh);
  // After a second flip, the triangles have exchanged their ids.
  ASSERT_TRUE(mesh.flipEdge(0, false));
  EXPECT_EQ(mesh.triangle(0), Triangle(1, 0, 3));
  EXPECT_EQ(mesh.triangle(1), Triangle(0, 1, 2));

  // The second argument decides which end of the old edge triangle 0 keeps. With false it kept
  // point 0 and normal 0, with true it keeps point 1 and normal 1.
  mesh = original;
  ASSERT_TRUE(mesh.flipEdge(0, true));
  EXPECT_EQ(mesh.triangle(0), Triangle(2, 3, 1));
  EXPECT_EQ(mesh.triangle(1), Triangle(3, 2, 0));
  EXPECT_EQ(mesh.normalTriIndices(0), Triangle(2, 12, 1));
  EXPECT_EQ(mesh.normalTriIndices(1), Triangle(12, 2, 11));
  expectTrueTopology(mesh);
}

TEST(EdgeFlip, IsRefusedWhereTheSurfaceOrItsTextureWouldBreak) {
  struct Case {
    char const* what;
    std::vector<Triangle> triangles;
  };
  // In the two cases with an edge between 2 and 3, the flip would add another edge between these
  // points. Back to back, both opposite corners are point 2, so the new edge would start and end
  // there.
  for (Case const& c : std::vector<Case>{
           {"boundary", {{0, 1, 2}}},
           {"three triangles", {{0, 1, 2}, {1, 0, 3}, {1, 0, 4}}},
           {"an edge runs there", {{0, 1, 2}, {1, 0, 3}, {2, 3, 4}}},
           {"an edge runs back there", {{0, 1, 2}, {1, 0, 3}, {3, 2, 4}}},
           {"back to back", {{0, 1, 2}, {1, 0, 2}}},
           {"a point named twice", {{0, 1, 1}}},
       }) {
    RawMesh mesh = meshOf(5, c.triangles);
    EXPECT_FALSE(mesh.flipEdge(0, false)) << "without a neighbourhood";
    mesh.buildNeighborInfo(false, false);
    EXPECT_FALSE(mesh.flipEdge(0, false)) << c.what;
    EXPECT_FALSE(mesh.flipEdge(99, false));
    EXPECT_EQ(mesh.triangle(0), c.triangles[0]) << c.what;
  }

  RawMesh seam = meshOf(4, {{0, 1, 2}, {1, 0, 3}});
  seam.createTexCoordIndices(0);
  // At point 0, triangle 1 gets a texture coordinate that triangle 0 doesn't use, so the triangles
  // share the edge in space but not in the texture.
  seam.setTexCoordIndices(1, {1, seam.addTexCoord(0, 0, 0), 3}, 0, false);
  seam.buildNeighborInfo(false, false);
  seam.buildTexCoordNeighborInfo(0, false, false);
  EXPECT_FALSE(seam.flipEdge(0, false));
  // Without texture neighbours the seam no longer prevents the flip, although the index triples
  // still differ.
  seam.deleteTexCoordNeighbors(0);
  EXPECT_TRUE(seam.flipEdge(0, false));
}
