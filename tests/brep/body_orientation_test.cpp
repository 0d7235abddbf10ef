#include <gtest/gtest.h>

#include <random>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Segment = Face::TrimLoopSegment;

Array<unsigned int> indices(std::initializer_list<unsigned int> list) { return {list}; }

/// Creates a row of squares, each linked to the next one.
Body makeRow(int count, double size = 2) {
  Body body;
  for (int i = 0; i < count; ++i) {
    addFace(body, makeRectangle({size * i, 0, 0}, {size, 0, 0}, {0, size, 0}));
  }
  linkEdges(body);
  return body;
}

TEST(BodyOrientation, TheSmallerGroupOfFacesIsFlipped) {
  struct Case {
    int count;
    std::vector<int> flipped;
    Array<unsigned int> expected;
  };
  Case const cases[] = {
      {1, {0}, {}},
      {2, {0}, indices({1})},
      {2, {1}, indices({1})},
      {3, {2}, indices({2})},
      {4, {0}, indices({0})},
      {4, {1, 2, 3}, indices({0})},
      {5, {1, 3}, indices({1, 3})},
      {5, {0, 2, 3, 4}, indices({1})},
  };
  for (Case const& c : cases) {
    Body body = makeRow(c.count);
    for (int const f : c.flipped) body.face(f)->changeOrientation(f % 2 == 0);
    EXPECT_EQ(body.fixOrientation(false), c.expected) << c.count;
    EXPECT_EQ(body.fixOrientation(false), indices({})) << c.count;
  }
}

TEST(BodyOrientation, OnlyLinksWithinTheBodyCountAndOnRequestOnlyThoseWithinAShell) {
  Body body = makeRow(3);
  body.face(2)->changeOrientation(true);
  body.face(2)->setShellId(1);
  EXPECT_EQ(body.fixOrientation(true), indices({}));
  EXPECT_EQ(body.fixOrientation(false), indices({2}));

  Body other;
  addFace(other, makeRectangle({6, 0, 0}, {2, 0, 0}, {0, 2, 0}));
  body.face(2)->trimmingLoop(0)->segment(1)->setNeighbor(other.face(0)->trimmingLoop(0)->segment(3),
                                                         false);
  EXPECT_EQ(body.fixOrientation(false), indices({}));
  EXPECT_EQ(other.fixOrientation(false), indices({}));
}

TEST(BodyOrientation, ShortEdgesDontJoinFacesThatHaveLongOnes) {
  // Faces 0 and 1 agree along a short edge only, faces 2 and 3 along a long one. So faces 2 and 3
  // are the largest group, and the other two are flipped.
  Body body;
  addFace(body, makeRectangle({0, 0, 0}, {0.1, 0, 0}, {0, 5, 0}));
  addFace(body, makeRectangle({0, 5, 0}, {0.1, 0, 0}, {0, 5, 0}));
  addFace(body, makeRectangle({0.1, 5, 0}, {5, 0, 0}, {0, 5, 0}));
  addFace(body, makeRectangle({5.1, 5, 0}, {5, 0, 0}, {0, 5, 0}));
  linkEdges(body);
  body.face(2)->changeOrientation(true);
  body.face(3)->changeOrientation(true);
  EXPECT_EQ(body.fixOrientation(false), indices({0, 1}));
}

TEST(BodyOrientation, TheFirstOfContradictoryLinksCounts) {
  Body body;
  for (double const y : {0.0, 1.0, 2.0})
    addFace(body, makeRectangle({0, y, 0}, {2, 0, 0}, {0, 0.1, 0}));
  auto const link = [&](int a, int b, int side, bool agree) {
    body.face(a)->trimmingLoop(0)->segment(side)->setNeighbor(
        body.face(b)->trimmingLoop(0)->segment(side), agree);
  };
  link(0, 1, 0, false);
  link(1, 2, 1, true);
  link(1, 2, 2, false);
  // Face 1 is flipped, because it disagrees with face 0. Flipping reverses the order of its links,
  // so the last one, in which faces 1 and 2 disagree, now decides about face 2.
  EXPECT_EQ(body.fixOrientation(false), indices({1}));
}

TEST(BodyOrientation, RandomlyFlippedFacesOfAClosedBodyAgreeAgain) {
  Body body = makeBox();
  linkEdges(body);
  std::minstd_rand random(1);
  for (int run = 0; run < 20; ++run) {
    for (int f = 0; f < body.numFaces(); ++f) {
      if (random() & 1) body.face(f)->changeOrientation((random() & 1) != 0);
    }
    body.fixOrientation(false);
    for (int f = 0; f < body.numFaces(); ++f) {
      forEachSegment(*body.face(f), [](Segment const& segment) {
        EXPECT_TRUE(segment.neighbor() && segment.hasNeighborSameOrientation());
      });
    }
  }
}

}  // namespace
}  // namespace pxg::geometry
