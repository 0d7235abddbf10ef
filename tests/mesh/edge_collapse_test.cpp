// Tests collapsing an edge into a point.

#include <gtest/gtest.h>

#include "expected_topology.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

/// Six triangles around the edge from 0 to 1, at which triangles 0 and 1 meet. The points 4, 0, 1
/// and 5 lie on a horizontal line, point 2 above it and point 3 below.
std::vector<Triangle> const AROUND_AN_EDGE = {{0, 1, 2}, {1, 0, 3}, {0, 2, 4},
                                              {0, 4, 3}, {1, 3, 5}, {1, 5, 2}};

}  // namespace

TEST(EdgeCollapse, KeepsTheNearerEndAndMovesIt) {
  for (float const t : {0.0f, 0.25f, 0.5f, 1.0f}) {
    RawMesh mesh = meshOf(6, AROUND_AN_EDGE);
    mesh.buildNeighborInfo(false, false);
    mesh.setPointFeature(0, 6);
    mesh.setPointFeature(1, 6);
    ASSERT_TRUE(mesh.isEdgeCollapseValid(0));
    Vec3<float> const expected = mesh.point(0) * (1 - t) + mesh.point(1) * t;
    mesh.edgeCollapse(0, t);

    unsigned int const kept = t < 0.5f ? 0 : 1, removed = 1 - kept;
    EXPECT_EQ(mesh.point(kept), expected);
    EXPECT_EQ(mesh.numTriangles(), 4u);
    EXPECT_TRUE(mesh.triangleExists({kept, 2, 4}));
    EXPECT_TRUE(mesh.triangleExists({kept, 5, 2}));
    EXPECT_TRUE(mesh.unusedPoint(removed));
    EXPECT_EQ(mesh.pointFeature(removed), 6u);
    expectTrueTopology(mesh);
  }
}

TEST(EdgeCollapse, IsValidWhereTheSurfaceStaysManifold) {
  std::vector<Triangle> hole = AROUND_AN_EDGE;
  hole.erase(hole.begin() + 1);
  struct Case {
    char const* what;
    RawMesh mesh;
    unsigned int start, end;
    bool isValid;
  };
  for (Case& c : std::vector<Case>{
           {"inner edge", meshOf(6, AROUND_AN_EDGE), 0, 1, true},
           {"between two boundaries", meshOf(6, AROUND_AN_EDGE), 0, 4, true},
           {"boundary", meshOf(6, AROUND_AN_EDGE), 2, 4, true},
           {"tetrahedron", meshOf(4, tetrahedron()), 0, 2, true},
           // Here, point 3 is a common neighbour of 0 and 1, but only an edge that ends at 0
           // connects it with 0.
           {"hole of three edges", meshOf(6, hole), 0, 1, false},
           {"ring of three edges", torus(3, 5), 0, 5, false},
           {"across that ring", torus(3, 5), 0, 1, true},
           {"end of two fans", meshOf(5, {{0, 1, 2}, {1, 3, 4}}), 0, 1, false},
           {"three triangles", meshOf(5, {{0, 1, 2}, {1, 0, 3}, {1, 0, 4}}), 0, 1, false},
       }) {
    EXPECT_FALSE(c.mesh.isEdgeCollapseValid(0)) << "without a neighbourhood";
    c.mesh.buildNeighborInfo(false, false);
    EXPECT_FALSE(c.mesh.isEdgeCollapseValid(99));
    unsigned int const e = c.mesh.findEdge(c.start, c.end);
    EXPECT_EQ(c.mesh.isEdgeCollapseValid(e), c.isValid) << c.what;
    // A collapse that isn't valid must still leave correct neighbours.
    c.mesh.edgeCollapse(e, 0);
    expectTrueTopology(c.mesh);
    ASSERT_FALSE(HasFatalFailure()) << c.what;
  }
}

TEST(EdgeCollapse, CornersGetTheValueOfTheKeptPointUpToACrease) {
  // Collapses point 0 into point 1. Each triangle has normals of its own. The edge from 0 to 4 is a
  // crease, and the triangles below it have the normal (0, below, 0).
  auto const normalsAround = [](std::vector<Triangle> const& triangles, float below) {
    RawMesh mesh = meshOf(6, triangles);
    mesh.createNormals();
    mesh.createNormalIndices();
    for (unsigned int t = 0; t < triangles.size(); ++t) {
      auto const& [a, b, c] = triangles[t];
      bool const isBelow = a == 3 || b == 3 || c == 3;
      for (int i = 0; i < 3; ++i) mesh.addNormal(0, isBelow ? below : 1, 0);
      mesh.setNormalIndices(t, 3 * t, 3 * t + 1, 3 * t + 2);
    }
    mesh.createEdgeFeatures();
    mesh.buildNeighborInfo(false, false);
    mesh.setEdgeFeature(mesh.findEdge(0, 4), 1);
    mesh.setEdgeFeature(mesh.findEdge(4, 0), 1);
    mesh.edgeCollapse(0, 1);
    return std::vector{mesh.normalTriIndices(2).x, mesh.normalTriIndices(3).x};
  };
  // The expected ids are those of the normals at point 1 in triangles 0 and 1.
  EXPECT_EQ(normalsAround(AROUND_AN_EDGE, 1), (std::vector{1u, 1u}));
  EXPECT_EQ(normalsAround(AROUND_AN_EDGE, -1), (std::vector{1u, 3u}));
  // Removes the triangle on the other side of the collapsed edge. Then no normal can be taken from
  // that side.
  std::vector<Triangle> border = AROUND_AN_EDGE;
  border[1] = {3, 4, 5};
  EXPECT_EQ(normalsAround(border, 1), (std::vector{1u, 1u}));
  EXPECT_EQ(normalsAround(border, -1), (std::vector{1u, 9u}));
}

TEST(EdgeCollapse, TextureCoordinatesCollapseOnBothSidesOfASeam) {
  // The triangles below the line from 4 to 5 have texture coordinates of their own. Triangle 6 has
  // other points, but uses the same texture coordinates as points 0 and 1.
  std::vector<Triangle> triangles = AROUND_AN_EDGE;
  triangles.push_back({6, 7, 8});
  RawMesh mesh = meshOf(9, triangles);
  mesh.createTexCoordIndices(0);
  for (unsigned int i = 0; i < 6; ++i) mesh.addTexCoord(0, 0, 0);
  for (unsigned int t : {1, 3, 4}) {
    mesh.setTexCoordIndices(t, mesh.triangle(t) + Triangle(9, 9, 9), 0, false);
  }
  mesh.setTexCoordIndices(6, {0, 1, 8}, 0, false);
  mesh.buildNeighborInfo(false, false);
  mesh.buildTexCoordNeighborInfo(0, false, false);

  mesh.edgeCollapse(0, 1);
  EXPECT_EQ(mesh.texCoordTriIndices(2, 0), Triangle(1, 2, 4));
  EXPECT_EQ(mesh.texCoordTriIndices(3, 0), Triangle(10, 13, 12));
  EXPECT_EQ(mesh.texCoordTriIndices(6, 0), Triangle(0, 1, 8));
  expectTrueTexCoordTopology(mesh, 0);
}
