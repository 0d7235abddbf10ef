/*
 * Checks the records that describe the faces of a body: normals, boxes, neighbors, shells and file
 * origins. The records are filled from a body, from a distribution or one by one, and then
 * reordered or merged. Neighbors and file origins are stored as indices, which must be translated
 * whenever records move or change their owner.
 */
#include "shapekernel/brep/body_info.h"

#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using NeighborInfo = BodyInfo::FaceInfo::NeighborInfo;

TEST(BodyInfo, DescribesTheFacesOfABox) {
  Body body = makeBox();
  // The neighbor records are taken from the links, so these must exist before the info is filled.
  linkEdges(body);
  Face::TrimLoopSegment& open = *body.face(0)->trimmingLoop(0)->segment(0);
  // Opens one edge. Its record remains, but with NO_ID as the neighbor and an angle of 180.
  open.setNeighbor(nullptr);
  BodyInfo info;
  info.setInfoFromBody(body, BodyInfo::RESIZE | BodyInfo::NEIGHBORS | BodyInfo::NORMAL_CONES |
                                 BodyInfo::BOUNDING_BOXES | BodyInfo::SIZE_IN_MEMORY);
  Vec3<float> const normals[] = {{-1, 0, 0}, {1, 0, 0},  {0, -1, 0},
                                 {0, 1, 0},  {0, 0, -1}, {0, 0, 1}};
  ASSERT_EQ(info.numFaces(), 6);
  for (int f = 0; f < 6; ++f) {
    EXPECT_LT((info.faceInfo(f).coneAxis - normals[f]).length(), 1e-6f);
    EXPECT_LT(info.faceInfo(f).coneAngle, 1e-3f);
    ASSERT_EQ(info.faceInfo(f).neighborInfos.size(), 4u);
    std::set<unsigned int> neighbors;
    for (NeighborInfo const& neighbor : info.faceInfo(f).neighborInfos) {
      neighbors.insert(neighbor.neighborFaceIdx);
      if (neighbor.neighborFaceIdx == NO_ID) continue;
      EXPECT_NEAR(neighbor.maxAngle, 90, 1e-3);
      EXPECT_LT((neighbor.avgNeighborNormal - normals[neighbor.neighborFaceIdx]).length(), 1e-6f);
      EXPECT_LT(neighbor.maxNormalDeviation, 0.1f);
    }
    EXPECT_EQ(neighbors.size(), 4u);
    // Opposite sides of the box have the indices 2 k and 2 k + 1, so f ^ 1 is the one side that
    // can't be a neighbor.
    EXPECT_FALSE(neighbors.contains(f) || neighbors.contains(f ^ 1));
  }
  NeighborInfo const& none = info.faceInfo(0).neighborInfos[0];
  EXPECT_EQ(none.neighborFaceIdx, NO_ID);
  EXPECT_EQ(none.maxAngle, 180);
  EXPECT_EQ(info.faceInfo(5).boundingBox, BoundingBox<Vec3<float>>({0, 0, 30}, {10, 20, 30}));
  EXPECT_EQ(info.sizeInMemory(), body.sizeInMemory(false));
}

TEST(BodyInfo, NeighborsFollowAChangedOrderOfFaces) {
  BodyInfo info;
  info.setInfoFromDistribution({{5, 10, 1, 1, 0}, {2, 20, 2, 0, 1}, {5, 30, 3, 1, 1}});
  for (int i = 0; i < 3; ++i) {
    for (unsigned int const neighbor : {0u, 1u, 2u, 77u, NO_ID}) {
      info.faceInfo(i).neighborInfos.push_back({neighbor, 0, {}, 0});
    }
  }
  EXPECT_FALSE(info.faceInfo(0).isVisible);
  // The faces of the shells aren't counted yet at this point. After reorderFaces() and
  // getShellIDs(), the same call returns 2.
  EXPECT_EQ(info.numFacesInShell(5), 0);
  // Entry i names the old index of the face that moves to i. Old faces 0, 1 and 2 thus become 1, 2
  // and 0.
  info.reorderFaces({2, 0, 1});
  EXPECT_EQ(info.faceInfo(0).startTriangleIdx, 30u);
  EXPECT_EQ(info.faceInfo(2).distributionValue, 2u);
  std::vector<unsigned int> neighbors, faces;
  for (NeighborInfo const& n : info.faceInfo(1).neighborInfos)
    neighbors.push_back(n.neighborFaceIdx);
  // The old neighbors 0, 1 and 2 are renumbered to 1, 2 and 0. The index 77 belongs to no face and
  // becomes NO_ID.
  EXPECT_EQ(neighbors, (std::vector<unsigned int>{1, 2, 0, NO_ID, NO_ID}));

  EXPECT_EQ(info.getShellIDs(), (std::vector<unsigned int>{2, 5}));
  EXPECT_EQ(info.numFacesInShell(5), 2);
  info.getFaceIndicesOfShell(faces, 5);
  EXPECT_EQ(faces, (std::vector<unsigned int>{0, 1}));
  // An unknown shell must clear the result of the previous call.
  info.getFaceIndicesOfShell(faces, 7);
  EXPECT_TRUE(faces.empty());
}

TEST(BodyInfo, InsertedRecordsKeepTheirFileOrigin) {
  BodyInfo info;
  BodyInfo::FaceInfo record;
  record.shellId = 3;
  info.insertFaceInfo(0, record, "a.stp|2020");
  // Inserting at 0 pushes the first record to index 1. The empty origin has the index 0, and both
  // records with the same origin text share one index.
  info.insertFaceInfo(0, record, "");
  info.insertFaceInfo(2, record, "a.stp|2020");
  EXPECT_EQ(info.faceInfo(0).fileOriginIndex, 0u);
  EXPECT_EQ(info.faceInfo(1).fileOriginIndex, 2u);
  EXPECT_EQ(info.faceInfo(2).fileOriginIndex, 2u);

  BodyInfo other;
  other.insertFaceInfo(0, record, "b.stp|2020");
  // The origin indices of `info` mean nothing in `other`, so the texts must be carried over along
  // with the records.
  other.insertFaceInfos(1, info);
  // Source and target are the same, so the four records must be read as they were before the
  // insertion moves them.
  other.insertFaceInfos(1, other);
  ASSERT_EQ(other.numFaces(), 8);
  char const *const a = "a.stp|2020", *const b = "b.stp|2020";
  // The last call has inserted a copy of all records of `other` after its first record.
  std::vector<ZYLString> const origins{b, b, "", a, a, "", a, a};
  for (unsigned int i = 0; i < 8; ++i) EXPECT_EQ(other.getFileOriginInfo(i), origins[i]) << i;
}

}  // namespace
}  // namespace pxg::geometry
