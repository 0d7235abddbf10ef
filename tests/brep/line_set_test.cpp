#include "shapekernel/brep/line_set.h"

#include <gtest/gtest.h>

namespace pxg::geometry {
namespace {

/// Creates a line set with strips of three, no and five indices.
LineSet makeStrips() {
  LineSet lines;
  lines.beginStrip();
  for (unsigned int const i : {7, 2, 9}) lines.addIndex(i);
  lines.endStrip(true);
  lines.beginStrip();
  lines.endStrip(true);
  EXPECT_EQ(lines.numStrips(), 1u);
  lines.beginStrip();
  lines.endStrip(false);
  lines.beginStrip();
  for (unsigned int const i : {0, 1, 2, 3, 4}) lines.addIndex(i);
  return lines;
}

TEST(LineSets, SegmentsNeverJoinTwoStrips) {
  LineSet const lines = makeStrips();
  EXPECT_EQ(lines.numSegments(), 6u);
  std::vector<unsigned int> positions;
  for (auto i = lines.segmentStart(); !i.stop(); ++i) {
    if (!i.valid()) continue;
    positions.push_back(i.segmentIndex());
    EXPECT_EQ(*i, lines.segment(i.segmentIndex()));
  }
  EXPECT_EQ(positions, (std::vector<unsigned int>{0, 1, 3, 4, 5, 6}));
  EXPECT_TRUE(LineSet().segmentStart().stop());
  EXPECT_TRUE(lines.stripStart(1).stop());
}

TEST(LineSets, AStripKnowsItsVertices) {
  LineSet lines = makeStrips();
  lines.beginStrip();
  lines.addIndex(6);
  struct Case {
    unsigned int strip;
    std::vector<unsigned int> vertices;
    unsigned int lowest, highest;
  };
  for (Case const& c : {Case{0, {7, 2, 9}, 2, 9}, Case{1, {}, 0xFFFFFFFF, 0},
                        Case{2, {0, 1, 2, 3, 4}, 0, 4}, Case{3, {6}, 6, 6}}) {
    std::vector<unsigned int> vertices;
    for (auto i = lines.stripVertexStart(c.strip); !i.stop(); i++) vertices.push_back(*i);
    EXPECT_EQ(vertices, c.vertices);
    unsigned int lowest, highest;
    lines.stripVertexRange(c.strip, lowest, highest);
    EXPECT_EQ(lowest, c.lowest);
    EXPECT_EQ(highest, c.highest);
  }
  EXPECT_EQ(lines.stripLength(3), 0u);
}

TEST(LineSets, TheBoxFollowsThePoints) {
  LineSet lines;
  lines.addPoint({1, 2, 3});
  EXPECT_EQ(lines.boundingBox().max, Vec3<float>(1, 2, 3));
  EXPECT_EQ(lines.addPoint({-1, 0, 5}), 1u);
  EXPECT_EQ(lines.boundingBox(),
            BoundingBox<Vec3<float>>(Vec3<float>(-1, 0, 3), Vec3<float>(1, 2, 5)));
  lines.clear();
  EXPECT_TRUE(lines.boundingBox().isEmpty());
}

TEST(LineSets, MovingLineStripsEmptiesOnlyTheUvCutsOfTheSource) {
  AuxLineStrips source;
  source.lines = makeStrips();
  source.uvCuts[3] = makeStrips();
  AuxLineStrips const moved = std::move(source);
  EXPECT_EQ(moved.uvCuts.at(3).numSegments(), 6u);
  EXPECT_EQ(moved.lines.numSegments(), 6u);
  EXPECT_EQ(source.lines.numSegments(), 6u);
  EXPECT_TRUE(source.uvCuts.empty());
}

}  // namespace
}  // namespace pxg::geometry
