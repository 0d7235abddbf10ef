// Tests the features of points, edges and triangles, which points store together with their state.

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

TEST(Features, OfAPointShareAWordWithItsState) {
  RawMesh mesh = meshOf(4, {{0, 1, 2}}, RawMesh::CREATE_NEIGHBORS);
  mesh.setPointPinned(0, true);
  mesh.setPointFeature(0, 0x40000005);
  mesh.addPointFeature(0, 2);
  EXPECT_EQ(mesh.pointState(0), POINT_BOUNDARY);
  EXPECT_EQ(mesh.pointFeature(0), 0x40000007u);
  EXPECT_TRUE(mesh.checkPointFeature(0, 9));
  EXPECT_TRUE(mesh.checkPointFeatureNumber(0, 30));

  mesh.removePointFeature(0, 0xFFFFFFFF);
  EXPECT_EQ(mesh.pointFeature(0), 0u);
  EXPECT_TRUE(mesh.boundaryPoint(0) && mesh.pointPinned(0));
  EXPECT_FALSE(mesh.regularPoint(0) || mesh.nonmanifoldPoint(0) || mesh.unusedPoint(0));
  EXPECT_TRUE(mesh.unusedPoint(3));
}

TEST(Features, OfAnEdgeAreGivenToItsPointsWhenTheMaskContainsThem) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}, {0, 1, NO_ID}}, RawMesh::CREATE_NEIGHBORS);
  mesh.createEdgeFeatures();
  mesh.addEdgeFeature(0, 0x100);
  mesh.setEdgeFeature(1, 1);
  mesh.removeEdgeFeature(1, 1);
  EXPECT_TRUE(mesh.checkEdgeFeature(0, RawMesh::TEXCOORD_CUT_0));
  EXPECT_TRUE(mesh.checkEdgeFeatureNumber(0, 8 + 32));
  EXPECT_EQ(mesh.edgeFeature(1), 0u);
  // Points keep the features of an edge when the edge loses them.
  EXPECT_EQ(mesh.pointFeature(0), 0x100u);
  EXPECT_EQ(mesh.pointFeature(1), 0x101u);
  EXPECT_EQ(mesh.pointFeature(2), 1u);

  mesh.setUpdatePointStateFeatureMask(2);
  mesh.addEdgeFeature(2, 4);
  EXPECT_EQ(mesh.pointFeature(2), 1u);

  // Edge 4 ends at an id that is not a point, so only its start gets the feature. After the
  // features of points are deleted, edges can still have features.
  mesh.addEdgeFeature(4, 2);
  mesh.setEdgeFeature(4, 2);
  EXPECT_EQ(mesh.pointFeature(1), 0x103u);
  mesh.deletePointStateFeatures();
  mesh.addEdgeFeature(0, 2);
  mesh.removeEdgeFeature(0, 2);
  EXPECT_EQ(mesh.edgeFeature(0), 0x100u);
}

TEST(Features, OfTrianglesAreStoredFromTheFirstAddedOneOn) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}, {0, 2, 1}});
  mesh.addTriangleFeature(1, 5);
  mesh.removeTriangleFeature(1, 4);
  EXPECT_EQ(mesh.getTriangleFeature(0), 0u);
  EXPECT_TRUE(mesh.checkTriangleFeature(1, 1));
  EXPECT_FALSE(mesh.checkTriangleFeature(1, 3));

  EXPECT_EQ(mesh.getMaxTriangleFaceIdx(), 0u);
  mesh.createTriangleFaceIdxArray();
  EXPECT_EQ(mesh.getMaxTriangleFaceIdx(), 0u);
  mesh.setTriangleFaceIdx(1, 7);
  EXPECT_EQ(mesh.getMaxTriangleFaceIdx(), 7u);
}
