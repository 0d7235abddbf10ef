// Tests access to the points, attributes and neighbours of edges and triangles.

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

/// Returns a square with sides of length 3, made of the triangles (0, 1, 2) and (2, 1, 3).
RawMesh square() {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_NEIGHBORS);
  // The inner loop runs over x, so the points are 0 at (0, 0), 1 at (3, 0), 2 at (0, 3) and 3 at
  // (3, 3). Many expected values below depend on this order.
  for (float const y : {0.f, 3.f}) {
    for (float const x : {0.f, 3.f}) mesh.addPoint(x, y, 0);
  }
  mesh.addTriangle(0, 1, 2);
  mesh.addTriangle(2, 1, 3);
  return mesh;
}

std::vector<unsigned int> edgesBetween(RawMesh const& mesh, unsigned int a, unsigned int b) {
  // The entry 99 is there to show that findEdges replaces the contents of the array and doesn't
  // append to them.
  Array<unsigned int> edges = {99};
  mesh.findEdges(edges, a, b);
  return edges;
}

}  // namespace

TEST(EdgeAccess, AnEdgeRunsFromItsCornerToTheNext) {
  RawMesh const mesh = square();
  // Edge 5 belongs to triangle 5 / 3 = 1 and starts at its corner 5 % 3 = 2, which is point 3. The
  // next corner wraps round to corner 0, point 2.
  EXPECT_EQ(mesh.edgeStart(5), 3u);
  EXPECT_EQ(mesh.edgeEnd(5), 2u);
  EXPECT_EQ(mesh.edgeVector(5), Vec3<float>(-3, 0, 0));
  EXPECT_EQ(mesh.reverseEdgeVector(5), Vec3<float>(3, 0, 0));
  EXPECT_EQ(mesh.edgeMidPoint(5), Vec3<float>(1.5, 3, 0));

  EXPECT_EQ(mesh.neighbor(1), 3u);
  EXPECT_TRUE(mesh.regularEdge(3));
  EXPECT_TRUE(mesh.boundaryEdge(5));
  EXPECT_FALSE(mesh.nonmanifoldEdge(5, true));

  // Without normalisation, the length is twice the area of the triangle: 2 * 4.5 = 9.
  EXPECT_EQ(mesh.triangleNormal(0, false), Vec3<float>(0, 0, 9));
  EXPECT_EQ(mesh.triangleNormal(0, true), Vec3<float>(0, 0, 1));
  EXPECT_EQ(mesh.triangleNormal({2, 2, 2}, true), Vec3<float>());
  EXPECT_EQ(mesh.triangleCenter(0), Vec3<float>(1, 1, 0));
}

TEST(EdgeAccess, EdgesAreFoundByTheirPointsInOneDirection) {
  RawMesh mesh = square();
  EXPECT_EQ(mesh.findEdge(1, 2), 1u);
  EXPECT_EQ(mesh.findEdge(2, 1), 3u);
  EXPECT_EQ(mesh.findEdge(0, 3), NO_ID);
  EXPECT_EQ(mesh.findEdge(NO_ID, 3), NO_ID);
  // This triangle runs from 1 to 2 in the same direction as triangle 0, so two edges, 1 and 6, now
  // match.
  mesh.addTriangle(1, 2, 3);
  EXPECT_EQ(edgesBetween(mesh, 1, 2), (std::vector{1u, 6u}));
  EXPECT_TRUE(edgesBetween(mesh, 0, 3).empty());
  // The mesh has only the points 0 to 3, so point 4 doesn't exist.
  EXPECT_TRUE(edgesBetween(mesh, 4, 3).empty());
}

TEST(EdgeAccess, AttributesUsePointIdsUntilTheyHaveIndexTriples) {
  RawMesh mesh = square();
  mesh.createNormals();
  mesh.createTexCoords(1);
  mesh.createColors(0);
  mesh.setNormal(1, {0, 0, 1});
  mesh.setTexCoord(1, {3, 4}, 1);
  mesh.setColor(1, {1, 2, 3, 4}, 0);
  auto const expectAtEnd = [&](unsigned int edge) {
    EXPECT_EQ(mesh.edgeEndNormal(edge), Vec3<float>(0, 0, 1));
    EXPECT_EQ(mesh.edgeEndTexCoord(edge, 1), Vec2<float>(3, 4));
    EXPECT_EQ(mesh.edgeEndColor(edge, 0), Vec4<float>(1, 2, 3, 4));
  };
  // Edges 0 and 3 lie in different triangles but both end at point 1, whose id also selects the
  // value.
  expectAtEnd(0);
  expectAtEnd(3);

  mesh.createNormalIndices();
  mesh.createTexCoordIndices(1);
  mesh.createColorIndices(0);
  // Moves value 1 to corner 2 of triangle 1, so there it is found at the end of edge 4 and no
  // longer of edge 3. Triangle 0 isn't touched and must still have its point ids as indices.
  mesh.setNormalIndices(1, 0, 2, 1);
  mesh.setTexCoordIndices(1, 0, 2, 1, 1, false);
  mesh.setColorIndices(1, 0, 2, 1, 0);
  expectAtEnd(0);
  expectAtEnd(4);

  Vec3<float> n[3];
  Vec2<float> uv[3];
  Vec4<float> c[3];
  mesh.triangleNormals(1, n[0], n[1], n[2]);
  mesh.triangleTexCoords(1, uv[0], uv[1], uv[2], 1);
  mesh.triangleColors(1, c[0], c[1], c[2], 0);
  EXPECT_EQ(n[2], Vec3<float>(0, 0, 1));
  EXPECT_EQ(uv[2], Vec2<float>(3, 4));
  EXPECT_EQ(c[2], Vec4<float>(1, 2, 3, 4));
  EXPECT_EQ(mesh.triangle(1), Triangle(2, 1, 3));
}
