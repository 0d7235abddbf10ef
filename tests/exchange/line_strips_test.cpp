/*
 * Stores the auxiliary line strips of a face (isolines, lines and UV cuts) in its byte array and
 * reads them back. The tests build small line sets, encode them into a FaceInfo and compare the
 * decoded points by way of their indices. Flags let encoding keep parts that are already in the
 * array, and let decoding skip parts, which is also tried with data of older versions and with
 * damaged data.
 */
#include <gtest/gtest.h>

#include "shapekernel/brep/line_set.h"
#include "shapekernel/exchange/body_chunk.h"
#include "tests/exchange/payloads.h"

namespace pxg::geometry {
namespace {

using FaceInfo = BodyInfo::FaceInfo;

LineSet strip(std::vector<Vec3<float>> const& points, std::vector<unsigned int> const& indices,
              bool hasTexCoords = false) {
  LineSet lines;
  for (Vec3<float> const& point : points) lines.addPoint(point);
  if (hasTexCoords) {
    // The coordinates derive from z, so each point of threePoints() gets its own: the last one has
    // z = 5 and gives (5, 7).
    for (Vec3<float> const& point : points) lines.addTexCoord({point.z, 7});
  }
  lines.beginStrip();
  for (unsigned int i : indices) lines.addIndex(i);
  return lines;
}

LineSet threePoints(bool hasTexCoords = false) {
  return strip({{1, 2, 3}, {1, 2, 4}, {1, 2, 5}}, {0, 1, 2}, hasTexCoords);
}

FaceInfo encoded(AuxLineStrips const& strips) {
  FaceInfo info;
  // With flags of 0, no part is kept from earlier data.
  BodyChunk::encodeAuxillaryLineStrips(info, strips, 0);
  return info;
}

void expectThreePoints(LineSet const& lines) {
  // A failed ASSERT leaves this helper but not the test that called it.
  ASSERT_TRUE(lines.numStrips() == 1 && lines.numPoints() == 3 && lines.numIndices() == 3);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(lines.point(lines.index(i)), Vec3<float>(1, 2, 3 + i));
}

TEST(LineStrips, ComeBackWithAPointForEachIndex) {
  AuxLineStrips strips;
  EXPECT_EQ(encoded(strips).auxLineStripData.size(), 28u + 4 + 4 + 4);
  strips.isolines = threePoints();
  // An empty part takes 4 bytes. One strip of three points takes 4 for the number of strips, 4 for
  // the number of points and 3 * 12 for the coordinates, which makes 44.
  EXPECT_EQ(encoded(strips).auxLineStripData.size(), 28u + 44 + 4 + 4);
  strips.lines = threePoints(true);
  strips.uvCuts[3] = threePoints();
  FaceInfo const info = encoded(strips);
  EXPECT_EQ(BodyChunk::numIsolinesOfAuxillaryLineStrips(info), 1);
  EXPECT_EQ(BodyChunk::numUvCutsOfAuxillaryLineStrips(info), 1);
  AuxLineStrips read;
  ASSERT_TRUE(BodyChunk::decodeAuxillaryLineStrips(read, info, 0));
  expectThreePoints(read.isolines);
  expectThreePoints(read.lines);
  expectThreePoints(read.uvCuts[3]);
  ASSERT_EQ(read.lines.numTexCoords(), 3u);
  EXPECT_EQ(read.lines.texCoord(2), Vec2<float>(5, 7));
}

TEST(LineStrips, EndAtThePositionOfTheLastPoint) {
  std::vector<Vec3<float>> const square = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  AuxLineStrips strips, read;
  // Five indices go in, the last of which returns to point 0. The count expected after decoding is
  // 4.
  strips.lines = strip(square, {0, 1, 2, 3, 0});
  ASSERT_TRUE(BodyChunk::decodeAuxillaryLineStrips(read, encoded(strips), 0));
  EXPECT_EQ(read.lines.numIndices(), 4u);
}

TEST(LineStrips, CanKeepPartsStoredByOlderVersions) {
  // Data as older versions wrote it: a header, then lines with a single strip of one point.
  for (unsigned int version : {1, 2}) {
    PayloadWriter out;
    // Each 20 is the size in bytes of a part written below: two counts of 4 bytes and three
    // coordinates of 4 bytes.
    for (unsigned int n : {version, 1u, 20u, 1u, 20u}) out.value(n);
    if (version == 2) {
      for (unsigned int n : {1, 20}) out.value(n);
    }
    // Part 0 holds the isolines, part 1 the lines and part 2, which only version 2 has, the UV
    // cuts. The coordinates start at 10 * part, so that a mix-up of parts would show.
    for (unsigned int part = 0; part <= version; ++part) {
      for (unsigned int n : {1, 1}) out.value(n);
      for (int c : {0, 1, 2}) out.value(float(10 * part + c));
    }
    FaceInfo info;
    info.auxLineStripData = out.array();
    AuxLineStrips other, read;
    // Only the isolines are replaced. The lines and UV cuts of this object are empty and must not
    // overwrite the stored ones.
    other.isolines = threePoints();
    ASSERT_TRUE(BodyChunk::encodeAuxillaryLineStrips(
        info, other, BodyChunk::KEEP_LINES | BodyChunk::KEEP_UV_CUTS));
    // Filled beforehand to show that decoding replaces these lines with the stored point (10, 11,
    // 12).
    read.lines = threePoints();
    ASSERT_TRUE(BodyChunk::decodeAuxillaryLineStrips(read, info, 0));
    expectThreePoints(read.isolines);
    EXPECT_EQ(read.lines.point(0), Vec3<float>(10, 11, 12));
    ASSERT_EQ(read.uvCuts.size(), version - 1);
    for (auto const& [uvSet, lines] : read.uvCuts) {
      EXPECT_TRUE(uvSet == 0 && lines.point(0) == Vec3<float>(20, 21, 22));
    }
    EXPECT_EQ(BodyChunk::numUvCutsOfAuxillaryLineStrips(info), int(version) - 1);

    // With KEEP_LINES, the lines aren't read: the result keeps its own, which are empty here.
    AuxLineStrips kept;
    ASSERT_TRUE(BodyChunk::decodeAuxillaryLineStrips(kept, info, BodyChunk::KEEP_LINES));
    EXPECT_EQ(kept.lines.numPoints(), 0u);
    expectThreePoints(kept.isolines);
  }
}

TEST(LineStrips, RefuseDamage) {
  AuxLineStrips strips;
  strips.isolines = strips.uvCuts[3] = threePoints();
  strips.lines = threePoints(true);
  auto const stored = encoded(strips).auxLineStripData;
  feedDamaged({stored.begin(), stored.end()}, 5000, [&](Bytes const& data) {
    FaceInfo info;
    info.auxLineStripData = data;
    // Starts with full strips, so that the check after a failure proves that decoding has emptied
    // them.
    AuxLineStrips read = strips;
    if (!BodyChunk::decodeAuxillaryLineStrips(read, info, 0)) {
      ASSERT_TRUE(read.isolines.numPoints() == 0 && read.uvCuts.empty());
    }
    // Encoding over damaged data must give data that can be decoded again with the same flags,
    // whatever the old bytes were.
    BodyChunk::encodeAuxillaryLineStrips(info, strips, 5);
    ASSERT_TRUE(BodyChunk::decodeAuxillaryLineStrips(read, info, 5));
  });
}

}  // namespace
}  // namespace pxg::geometry
