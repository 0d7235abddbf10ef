// Tests finding triangles by their corners.

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

TEST(TriangleLookup, FindsTrianglesByTheirCornersWhicheverComesFirst) {
  // Triangle 1 is triangle 0 with reversed orientation. Triangle 3 repeats triangle 2.
  RawMesh mesh = meshOf(6, {{0, 1, 2}, {0, 2, 1}, {2, 3, 4}, {3, 4, 2}});
  mesh.buildNeighborInfo(false, false);

  EXPECT_EQ(mesh.triangleExists({1, 2, 0}), RawMesh::EXISTS_BOTH_ORIENTATIONS);
  EXPECT_EQ(mesh.triangleExists({4, 2, 3}), RawMesh::EXISTS_SAME_ORIENTATION);
  EXPECT_EQ(mesh.triangleExists({4, 3, 2}), RawMesh::EXISTS_OPPOSITE_ORIENTATION);
  EXPECT_EQ(mesh.triangleExists({0, 1, 3}), RawMesh::NOT_EXISTING);

  // A search for a triangle id ignores that triangle. A search for its corners finds it.
  EXPECT_EQ(mesh.findTriangleSingleSided(0), NO_ID);
  EXPECT_EQ(mesh.findTriangleSingleSided(Triangle(2, 0, 1)), 0u);
  EXPECT_EQ(mesh.findTriangleSingleSided(2), 3u);
  EXPECT_EQ(mesh.findTriangleOpposite(0), 1u);
  EXPECT_EQ(mesh.findTriangleOpposite(1), 0u);
  EXPECT_EQ(mesh.findTriangleOpposite(Triangle(2, 4, 3)), 2u);
  EXPECT_EQ(mesh.findTriangleTwoSided(0), 1u);
  EXPECT_EQ(mesh.findTriangleTwoSided(Triangle(1, 0, 2)), 0u);

  // Searches with invalid ids, and with a removed point whose triangles still exist.
  EXPECT_EQ(mesh.findTriangleTwoSided(99), NO_ID);
  EXPECT_EQ(mesh.findTriangleTwoSided(Triangle(NO_ID, 0, 1)), NO_ID);
  EXPECT_EQ(mesh.triangleExists({2, 3, NO_ID}), RawMesh::NOT_EXISTING);
  mesh.removePoint(4);
  EXPECT_EQ(mesh.triangleExists({2, 3, 4}), RawMesh::NOT_EXISTING);
}
