// Tests filling small holes with triangles around a new point.

#include <gtest/gtest.h>

#include "expected_topology.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

// Closes the three-sided hole of an open tetrahedron, then checks the new point, its attribute
// values, the added triangles and which neighbour information is still valid.
TEST(HoleFilling, JoinsTheEdgesToAPointInTheMiddle) {
  // A tetrahedron without the triangle (2, 0, 3).
  RawMesh mesh = meshOf(4, {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}});
  mesh.createNormals();
  // Only point 1, which is not on the hole, gets a tilted normal. If it took part, the new normal
  // could not be (0, 0, 1).
  for (unsigned int p = 0; p < 4; ++p) mesh.setNormal(p, {0, p == 1 ? 9.0f : 0, 2});
  mesh.createTexCoordIndices(0);
  mesh.setTexCoord(3, {5, 5}, 0);
  mesh.createColors(0);
  mesh.buildNeighborInfo(false, false);
  mesh.buildTexCoordNeighborInfo(0, false, false);

  // The edges belong to existing triangles and run 0, 2, 3, 0. New triangles run against them, so
  // the edge from 0 to 2 gives (2, 0, 4).
  std::vector<unsigned int> const hole = {mesh.findEdge(0, 2), mesh.findEdge(2, 3),
                                          mesh.findEdge(3, 0)};
  std::vector<unsigned int> added = {77};
  unsigned int point = 0;
  mesh.fillSmallHole(hole, added, point);
  EXPECT_EQ(point, 4u);
  EXPECT_EQ(added, (std::vector<unsigned int>{77, 3, 4, 5}));
  EXPECT_EQ(mesh.triangle(3), Triangle(2, 0, 4));
  EXPECT_TRUE(mesh.point(4).isEqual({5 / 3.0f, 13 / 3.0f, 35 / 3.0f}, 1e-5f));
  EXPECT_EQ(mesh.normal(4), Vec3<float>(0, 0, 1));
  EXPECT_EQ(mesh.color(4, 0), Vec4<float>(0, 0, 0, 1));
  EXPECT_EQ(mesh.texCoordTriIndices(4, 0), Triangle(3, 2, 4));
  EXPECT_TRUE(mesh.validNeighborInfo());
  EXPECT_FALSE(mesh.validTexCoordNeighborInfo(0));
  expectTrueTopology(mesh);

  // Without a valid edge, nothing is added.
  mesh.fillSmallHole({99}, added, point);
  EXPECT_EQ(point, NO_ID);
  EXPECT_EQ(mesh.numPoints(), 5u);
}
