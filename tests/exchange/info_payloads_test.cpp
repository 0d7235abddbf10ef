/*
 * Checks how information about faces and wires is stored in chunks and read back. Small helpers
 * turn a BodyInfo into a payload and a payload into a BodyInfo, so that tests can compare sizes,
 * write payloads of old versions by hand or damage single bytes. A payload that can't be read has
 * to leave an info without faces or wires, not a half-filled one.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/wire_set_chunk.h"
#include "tests/exchange/payloads.h"

namespace pxg::geometry {
namespace {

bool decode(Bytes const& payload, BodyInfo& info) {
  BodyChunk chunk;
  Bytes const block = plainBlock(payload);
  // The last argument is false because plainBlock() builds a block of one chunk.
  chunk.setCompressedBodyInfo(block.data(), static_cast<int>(block.size()), false);
  return chunk.decodeBodyInfo(info);
}

Bytes encoded(BodyInfo const& info) {
  BodyChunk chunk;
  chunk.encodeBodyInfo(info, false);
  bool multiChunk;
  return payloadOf(chunk.compressedBodyInfo(multiChunk), false);
}

BodyInfo makeInfo() {
  BodyInfo info;
  info.resizeFaceInfo(3);
  for (int i = 0; i < 3; ++i) info.faceInfo(i).shellId = i < 2 ? 5 : 3;
  BodyInfo::FaceInfo& face = info.faceInfo(1);
  face.name = "lid";
  // The new index is 1, because even an empty info has an origin entry at 0.
  face.fileOriginIndex = info.addFileOriginInfo("part|2020");
  face.boundingBox = {{1, 2, 3}, {4, 5, 6}};
  face.isVisible = false;
  face.neighborInfos.push_back({2, 45, {0, 0, 1}, 3});
  face.startTriangleIdx = 12;
  face.distributionValue = 13;
  face.coneAxis = {0, 1, 0};
  face.coneAngle = 0.5f;
  face.auxLineStripData = {9, 8, 7};
  face.indexSet = {0, 3, 8};
  // A box with an infinite corner is expected back as an empty box.
  info.faceInfo(2).boundingBox = {{0, 0, 0}, {1, 1, INFINITY}};
  info.setSizeInMemory(4711);
  return info;
}

TEST(InfoPayloads, KeepTheInformationAboutFaces) {
  BodyInfo const source = makeInfo();
  Bytes const payload = encoded(source);
  EXPECT_EQ(encoded(BodyInfo()).size(), 1048u);
  // The empty info above has 1040 bytes plus 8 for its single origin entry; here there are two
  // entries. Each face takes 70 bytes, "lid" 3, the neighbour 24 (six numbers of 4 bytes), the
  // line data 3 and "part|2020" 9.
  EXPECT_EQ(payload.size(), 1040u + 2 * 8 + 3 * 70 + 3 + 24 + 3 + 3 * 4 + 9);
  BodyInfo info;
  ASSERT_TRUE(decode(payload, info));
  ASSERT_EQ(info.numFaces(), 3);
  EXPECT_TRUE(info.faceInfo(0).shellId == 5 && info.faceInfo(2).shellId == 3);
  EXPECT_EQ(info.numFacesInShell(5), 2);
  EXPECT_EQ(info.sizeInMemory(), 4711u);
  BodyInfo::FaceInfo const& face = info.faceInfo(1);
  EXPECT_EQ(face.name, ZYLString("lid"));
  EXPECT_EQ(info.getFileOriginInfo(1), ZYLString("part|2020"));
  EXPECT_EQ(face.boundingBox.max, Vec3<float>(4, 5, 6));
  // makeInfo() doesn't set isASide, so the value expected here is the default.
  EXPECT_TRUE(face.isASide && !face.isVisible);
  ASSERT_EQ(face.neighborInfos.size(), 1u);
  EXPECT_TRUE(face.neighborInfos[0].neighborFaceIdx == 2 && face.neighborInfos[0].maxAngle == 45);
  EXPECT_EQ(face.neighborInfos[0].avgNeighborNormal, Vec3<float>(0, 0, 1));
  EXPECT_TRUE(face.startTriangleIdx == 12 && face.distributionValue == 13);
  EXPECT_TRUE(face.coneAxis.y == 1 && face.coneAngle == 0.5f);
  EXPECT_EQ(face.auxLineStripData, (std::vector<unsigned char>{9, 8, 7}));
  // The format can only store the numbers 0 to 7.
  EXPECT_EQ(face.indexSet, (std::set<unsigned int>{0, 3}));
  EXPECT_TRUE(info.faceInfo(2).boundingBox.isEmpty());
}

TEST(InfoPayloads, ReadOldVersions) {
  // Version 17 adds file origins, 18 the size in memory and 20 the line data. What a version lacks
  // is expected back as an empty text, 0 or no data.
  for (int version : {16, 17, 18, 19, 20}) {
    PayloadWriter out;
    for (int n : {version, 1, 5, 1, 2}) out.value(n);
    for (int i = 0; i < 6; ++i) out.value(float(i));
    for (int n : {3, 0}) out.value(n);                // length of the name, number of neighbours
    for (int i = 0; i < 4; ++i) out.value(float(i));  // normal cone
    if (version >= 17)
      for (int n : {1, 2, 0}) out.value(n);  // file origins
    if (version >= 18) out.value(99);        // size in memory
    if (version >= 20) out.value(1);         // length of the line data
    // This zero byte is written for every version, but makes the face invisible only from version
    // 19 on. Older payloads give a visible face.
    out.integer(0, 1);
    out.copy("abc", 3);
    if (version >= 17) out.copy("xy", 2);
    if (version >= 20) out.integer(4, 1);
    BodyInfo info;
    ASSERT_TRUE(decode(out.array(), info)) << version;
    EXPECT_EQ(info.faceInfo(0).name, ZYLString("abc"));
    EXPECT_EQ(info.faceInfo(0).isVisible, version < 19);
    EXPECT_EQ(info.faceInfo(0).auxLineStripData.size(), version < 20 ? 0u : 1u);
    EXPECT_EQ(info.fileOriginInfos().at(0), ZYLString(version < 17 ? "" : "xy"));
    EXPECT_EQ(info.sizeInMemory(), version < 18 ? 0u : 99u);
  }
}

TEST(InfoPayloads, ThatCannotBeReadLeaveAnEmptyInfo) {
  BodyInfo info = makeInfo();
  // A chunk without data isn't an error: decoding succeeds and removes the faces that the info had
  // before.
  EXPECT_TRUE(BodyChunk().decodeBodyInfo(info));
  EXPECT_TRUE(info.numFaces() == 0 && info.isValid());
  Bytes newer = encoded(makeInfo());
  // The version is at the start of the payload, low byte first, so this changes it to 22, which
  // must be refused as too new.
  newer[0] = 22;
  EXPECT_FALSE(decode(newer, info));
  EXPECT_FALSE(info.isValid());
  // The entry at 0 is there even after a failure, so a face with origin index 0 still has
  // something to refer to.
  EXPECT_EQ(info.fileOriginInfos().size(), 1u);

  feedDamaged(encoded(makeInfo()), 3000, [](Bytes const& payload) {
    BodyInfo read;
    ASSERT_TRUE(decode(payload, read) || (read.numFaces() == 0 && !read.isValid()));
    ASSERT_FALSE(read.fileOriginInfos().empty());
  });
}

TEST(InfoPayloads, KeepTheInformationAboutWires) {
  WireSetInfo source;
  source.resizeWireInfo(2);
  source.wireInfo(1).name = "axis";
  source.wireInfo(1).stripIdx = 5;
  source.wireInfo(1).isVisible = false;
  source.wireInfo(1).boundingBox = {{1, 2, 3}, {4, 5, 6}};
  source.wireInfo(1).fileOriginIndex = source.addFileOriginInfo("part|2020");
  WireSetChunk chunk;
  chunk.encodeWireSetInfo(source);
  WireSetInfo info;
  // The id belongs to the receiving object. It is noted before decoding to show that the payload
  // doesn't replace it.
  unsigned int const id = info.wireSetId();
  ASSERT_TRUE(chunk.decodeWireSetInfo(info));
  ASSERT_EQ(info.numWires(), 2);
  EXPECT_EQ(info.wireInfo(1).name, ZYLString("axis"));
  EXPECT_EQ(info.wireInfo(1).stripIdx, 5u);
  EXPECT_TRUE(info.wireInfo(0).isVisible && !info.wireInfo(1).isVisible);
  EXPECT_EQ(info.wireInfo(1).boundingBox.max, Vec3<float>(4, 5, 6));
  EXPECT_EQ(info.getFileOriginInfo(1), ZYLString("part|2020"));
  EXPECT_EQ(info.wireSetId(), id);

  Bytes payload;
  StoredBlock::ofUnknownLength(chunk.compressedWireSetInfo(), BlockForm::ONE_STREAM)
      .unpack(payload);
  feedDamaged(payload, 2000, [&](Bytes const& damaged) {
    // Wire set infos use the form ONE_STREAM, so plainBlock(), which writes a single chunk, can't
    // be used here.
    Bytes const block = StoredBlock::pack(damaged, BlockForm::ONE_STREAM);
    chunk.setCompressedWireSetInfo(block.data(), static_cast<int>(block.size()));
    // All runs share this info, so a refused payload must also remove wires that an earlier run
    // has left in it.
    ASSERT_TRUE(chunk.decodeWireSetInfo(info) || info.numWires() == 0);
  });
}

}  // namespace
}  // namespace pxg::geometry
