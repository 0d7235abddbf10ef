// Tests inserting a point into an edge or a triangle.

#include <gtest/gtest.h>

#include "expected_topology.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

std::vector<Triangle> trianglesOf(RawMesh const& mesh) {
  auto const all = mesh.triangles()->slots();
  return {all.begin(), all.end()};
}

}  // namespace

TEST(EdgeSplit, DividesTheTriangleOnEachSide) {
  RawMesh mesh = meshOf(4, {{0, 1, 2}, {1, 0, 3}});
  mesh.createTriangleFaceIdxArray();
  mesh.setTriangleFaceIdx(1, 7);
  mesh.createEdgeFeatures();
  for (unsigned int e = 0; e < 6; ++e) mesh.setEdgeFeature(e, 1 << e);
  mesh.buildNeighborInfo(false, false);

  Vec4<unsigned int> pairs;
  EXPECT_EQ(mesh.splitEdge(0, Vec3<float>(), 0.5f, pairs), 4u);
  EXPECT_EQ(trianglesOf(mesh), (std::vector<Triangle>{{0, 4, 2}, {4, 0, 3}, {4, 1, 2}, {4, 3, 1}}));
  EXPECT_EQ(pairs, Vec4<unsigned int>(0, 2, 1, 3));
  expectTrueTopology(mesh);
  // Each new triangle has the face index of the triangle from which it was cut. Both halves of an
  // edge have its features.
  EXPECT_EQ(mesh.getTriangleFaceIdx(2), NO_ID);
  EXPECT_EQ(mesh.getTriangleFaceIdx(3), 7u);
  std::vector<unsigned int> features;
  for (unsigned int e = 0; e < 12; ++e) features.push_back(mesh.edgeFeature(e));
  EXPECT_EQ(features, (std::vector<unsigned int>{1, 0, 4, 8, 16, 0, 1, 2, 0, 0, 32, 8}));

  // At a boundary there is only one triangle to split. The new triangle gets the id of the removed
  // one.
  mesh.doUpdateNeighborInfo(true);
  mesh.removeTriangle(1);
  EXPECT_EQ(mesh.splitEdge(2, Vec3<float>(), 0.5f, pairs), 5u);
  EXPECT_EQ(pairs, Vec4<unsigned int>(0, 1, NO_ID, NO_ID));
  EXPECT_EQ(mesh.triangle(0), Triangle(5, 4, 2));
  EXPECT_EQ(mesh.triangle(1), Triangle(5, 0, 4));
  expectTrueTopology(mesh);
}

TEST(EdgeSplit, InterpolatesAttributesOnEachSide) {
  RawMesh mesh = meshOf(4, {{0, 1, 2}, {1, 0, 3}});
  mesh.createNormals();
  mesh.setNormal(0, {0, 0, 1});
  mesh.setNormal(1, {0, 0, -1});
  for (unsigned int set : {0, 1}) {
    mesh.createTexCoordIndices(set);
    for (unsigned int p = 0; p < 4; ++p) mesh.setTexCoord(p, {4.0f * p, 0}, set);
  }
  // In set 1, the second triangle has another texture coordinate at point 1.
  mesh.setTexCoordIndices(1, {mesh.addTexCoord(40, 0, 1), 0, 3}, 1, false);
  mesh.createColorIndices(0);
  mesh.setColor(1, {8, 0, 0, 1}, 0);
  mesh.buildNeighborInfo(false, false);
  mesh.buildTexCoordNeighborInfo(1, false, false);

  mesh.splitEdge(0, {}, 0.25f);
  EXPECT_EQ(mesh.normal(4), Vec3<float>(0, 0, 1));
  auto const texCoordsAt4 = [&](unsigned int set) {
    // The corners at the new point: corner 0 of each new triangle, and the moved corner of each old
    // one.
    return std::vector{mesh.edgeStartTexCoord(6, set), mesh.edgeStartTexCoord(1, set),
                       mesh.edgeStartTexCoord(9, set), mesh.edgeStartTexCoord(3, set)};
  };
  EXPECT_EQ(texCoordsAt4(0), std::vector(4, Vec2<float>(1, 0)));
  EXPECT_EQ(texCoordsAt4(1), (std::vector<Vec2<float>>{{1, 0}, {1, 0}, {10, 0}, {10, 0}}));
  EXPECT_EQ(mesh.numTexCoords(0), 5u);
  EXPECT_EQ(mesh.numTexCoords(1), 7u);
  EXPECT_EQ(mesh.edgeStartColor(9, 0), Vec4<float>(2, 0, 0, 0.25f));
  expectTrueTexCoordTopology(mesh, 1);

  // The average of two opposite normals is zero.
  mesh.setNormal(4, {0, 0, 1});
  EXPECT_EQ(mesh.normal(mesh.splitEdge(6, {}, 0.5f)), Vec3<float>());
}

TEST(EdgeSplit, KeepsTextureNeighboursCorrectAtDegeneratedTriangles) {
  for (Triangle const& ids : {Triangle(0, 0, 1), Triangle(0, 1, 0), Triangle(1, 0, 0)}) {
    for (unsigned int const edge : {0, 1, 2}) {
      RawMesh mesh = meshOf(4, {{0, 1, 2}, {1, 0, 3}});
      mesh.createTexCoordIndices(0);
      mesh.setTexCoordIndices(0, ids, 0, false);
      mesh.buildNeighborInfo(false, false);
      mesh.buildTexCoordNeighborInfo(0, false, false);
      mesh.splitEdge(edge, {}, 0.5f);
      ASSERT_TRUE(mesh.validTexCoordNeighborInfo(0));
      expectTrueTexCoordTopology(mesh, 0);
    }
  }
}

TEST(EdgeSplit, ChangesNothingAtNonmanifoldEdges) {
  // Three triangles meet at one edge. The last triangle is its own neighbour.
  std::vector<Triangle> const triangles = {{0, 1, 2}, {1, 0, 3}, {1, 0, 4}, {5, 5, 6}};
  RawMesh mesh = meshOf(7, triangles);
  EXPECT_EQ(mesh.splitEdge(0, {}, 0.5f), NO_ID);  // the mesh has no neighbours yet
  EXPECT_EQ(mesh.numPoints(), 7u);
  mesh.buildNeighborInfo(false, false);
  Vec4<unsigned int> pairs;
  EXPECT_EQ(mesh.splitEdge(0, Vec3<float>(), 0.5f, pairs), 7u);
  EXPECT_EQ(pairs, Vec4<unsigned int>(NO_ID, NO_ID, NO_ID, NO_ID));
  EXPECT_EQ(mesh.splitEdge(10, 7u, 0.5f, pairs), 7u);
  EXPECT_EQ(mesh.splitEdge(0, NO_ID, 0.5f, pairs), NO_ID);
  EXPECT_EQ(mesh.splitEdge(99, {}, 0.5f), NO_ID);
  EXPECT_EQ(mesh.splitTriangle(99, NO_ID), NO_ID);
  EXPECT_EQ(trianglesOf(mesh), triangles);
}

TEST(TriangleSplit, MakesThreeAroundTheCentre) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}});
  mesh.createNormals();
  mesh.createNormalIndices();
  mesh.createTexCoords(0);
  mesh.setTexCoord(1, {3, 6}, 0);
  mesh.createEdgeFeatures();
  for (unsigned int e = 0; e < 3; ++e) mesh.setEdgeFeature(e, 1 << e);
  mesh.buildNeighborInfo(false, false);

  // The given point is moved to the centre of the triangle.
  unsigned int const point = mesh.addPoint(100, 100, 100);
  Vec4<unsigned int> parts;
  EXPECT_EQ(mesh.splitTriangle(0, point, parts), point);
  EXPECT_EQ(parts, Vec4<unsigned int>(0, 1, 2, NO_ID));
  EXPECT_EQ(trianglesOf(mesh), (std::vector<Triangle>{{0, 1, 3}, {3, 1, 2}, {3, 2, 0}}));
  EXPECT_TRUE(mesh.point(3).isEqual({1, 5 / 3.0f, 3}, 1e-6f));
  EXPECT_TRUE(mesh.texCoord(3, 0).isEqual({1, 2}, 1e-6f));
  EXPECT_EQ(mesh.normalTriIndices(1), Triangle(3, 1, 2));
  std::vector<unsigned int> features;
  for (unsigned int e = 0; e < 9; ++e) features.push_back(mesh.edgeFeature(e));
  EXPECT_EQ(features, (std::vector<unsigned int>{1, 0, 0, 0, 2, 0, 0, 4, 0}));
  expectTrueTopology(mesh);
}

TEST(TriangleSplit, OfManyTrianglesReturnsTheNewPointOfEach) {
  RawMesh mesh = torus(4, 4);
  mesh.buildNeighborInfo(false, false);
  std::map<unsigned int, unsigned int> points;
  EXPECT_TRUE(mesh.splitTriangles({5, 3, 5, 99}, points));
  // Triangle 5 is listed twice, so one of its new points stays unused.
  EXPECT_EQ(points, (std::map<unsigned int, unsigned int>{{3, 17}, {5, 18}}));
  EXPECT_EQ(mesh.numPoints(), 19u);
  EXPECT_EQ(mesh.numTriangles(), 36u);
  EXPECT_TRUE(mesh.unusedPoint(16));
  expectTrueTopology(mesh);
}
