// Tests normals of points, and reversing triangles and normals.

#include <gtest/gtest.h>

#include "expected_topology.h"
#include "shapekernel/mesh/corner_attribute.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

TEST(Orientation, SmoothedNormalsAreWeightedByArea) {
  // Two triangles meet at point 0: one in the xy plane, and one with twice its area in the xz
  // plane.
  RawMesh const mesh = meshOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 2}, {5, 5, 5}},
                              {{0, 1, 2}, {0, 3, 1}}, RawMesh::CREATE_NEIGHBORS);
  EXPECT_TRUE(mesh.smoothedNormal(0).isEqual(Vec3<float>(0, 2, 1) / std::sqrt(5.f), 1e-6f));
  EXPECT_EQ(mesh.smoothedNormal(4), Vec3<float>());
}

TEST(Orientation, ReversedTrianglesKeepTheirAttributesAndFeatures) {
  RawMesh mesh = meshOf(4, {{0, 1, 2}, {2, 1, 3}}, RawMesh::CREATE_NEIGHBORS);
  mesh.createNormals();
  mesh.createNormalIndices();
  mesh.createColorIndices(0);
  mesh.createTangentSpaceIndices(1);
  mesh.createTexCoordNeighbors(1);
  mesh.buildTexCoordNeighborInfo(1, false, false);
  for (unsigned int i = 0; i < 4; ++i) {
    float const x = static_cast<float>(i);
    mesh.setNormal(i, {x, 0, 0});
    mesh.setColor(i, {x, 0, 0, 0}, 0);
    mesh.setTexCoord(i, {x, 0}, 1);
    mesh.addTangentSpace({x, 0, 0}, {});
  }
  mesh.createEdgeFeatures();
  mesh.setEdgeFeature(3, 7);  // the edge from 2 to 1
  mesh.setEdgeFeature(5, 9);  // the edge from 3 to 2
  Vec3<float> const normal = mesh.triangleNormal(1, false);

  mesh.changeOrientation();
  EXPECT_EQ(mesh.triangle(1), Triangle(2, 3, 1));
  EXPECT_EQ(mesh.triangleNormal(1, false), -normal);
  EXPECT_EQ(mesh.edgeFeature(mesh.findEdge(1, 2)), 7u);
  EXPECT_EQ(mesh.edgeFeature(mesh.findEdge(2, 3)), 9u);
  mesh.forEachAttribute([&](auto const& attribute) {
    for (unsigned int e = 0; e < 6; ++e) {
      EXPECT_EQ(attribute.value(e).x, static_cast<float>(mesh.edgeStart(e)));
    }
  });
  expectTrueTopology(mesh);
  expectTrueTexCoordTopology(mesh, 1);

  mesh.flipAllNormals();
  EXPECT_EQ(mesh.normal(2), Vec3<float>(-2, 0, 0));
}
