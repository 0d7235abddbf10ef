#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Segment = Face::TrimLoopSegment;
using Surface = Face::Surface;

struct Segments : testing::Test {
  Face face;
  Face::TrimLoop& loop = *face.createTrimmingLoop();
  Segment &a = *loop.createSegment(), &b = *loop.createSegment(), &c = *loop.createSegment(),
          &d = *loop.createSegment();
};

TEST_F(Segments, LinkingTwoSegmentsUnlinksTheirFormerNeighbours) {
  a.setNeighbor(&b, false);
  c.setNeighbor(&d, true);
  EXPECT_FALSE(b.hasNeighborSameOrientation());
  b.setNeighbor(&c, true);
  EXPECT_EQ(a.neighbor(), nullptr);
  EXPECT_EQ(d.neighbor(), nullptr);
  EXPECT_EQ(b.neighbor(), &c);
  EXPECT_EQ(c.neighbor(), &b);
  EXPECT_TRUE(b.hasNeighborSameOrientation());
  b.setNeighbor(&b, false);
  b.setNeighbor(&c);
  EXPECT_EQ(c.neighbor(), &b);
  EXPECT_TRUE(c.hasNeighborSameOrientation());
  c.setNeighbor(nullptr);
  EXPECT_EQ(b.neighbor(), nullptr);
}

TEST_F(Segments, DestroyingACopyLeavesTheOriginalPairLinked) {
  a.setNeighbor(&b, true);
  {
    Segment copy(a);
    EXPECT_EQ(copy.neighbor(), &b);
    copy.setNeighborOrientation(false);
    EXPECT_TRUE(b.hasNeighborSameOrientation());
  }
  EXPECT_EQ(b.neighbor(), &a);
  {
    SmartPtr<Segment> const copy = new Segment(a);
    copy->setNeighbor(&b, false);  // takes the neighbour b from a
    EXPECT_EQ(a.neighbor(), nullptr);
    EXPECT_EQ(b.neighbor(), copy.get());
    copy->setNeighbor(nullptr);
  }
  c.setNeighbor(&d);
  c = a;  // c gets a's curve, but stays in its own loop
  EXPECT_EQ(d.neighbor(), nullptr);
  EXPECT_EQ(c.trimmingLoop(), &loop);
}

TEST_F(Segments, ReversingASegmentTogglesWhetherTheFacesAgree) {
  a.copy(Face::DomainCurve::createLine({0, 0}, {1, 0}, 0, 1));
  a.setNeighbor(&b, true);
  a.swapDirection();
  EXPECT_FALSE(a.hasNeighborSameOrientation());
  EXPECT_FALSE(b.hasNeighborSameOrientation());
}

TEST(Links, ADestroyedLoopUnlinksItsSegments) {
  Face face;
  Segment& segment = *face.createTrimmingLoop()->createSegment();
  SmartPtr<Face::TrimLoop> loop = face.createUnboundTrimmingLoop();
  SmartPtr<Segment> const held = loop->createSegment();
  held->setNeighbor(&segment);
  loop = nullptr;
  EXPECT_EQ(segment.neighbor(), nullptr);
  EXPECT_EQ(held->trimmingLoop(), nullptr);
  EXPECT_EQ(held->face(), nullptr);
  EXPECT_EQ(held->nextSegment(), nullptr);
}

/// A list of surfaces, with functions that link them and walk along the surface rows.
struct Patches {
  explicit Patches(int count) : faces(count) {}
  void link(int a, unsigned int sideA, int b, unsigned int sideB, unsigned int code = 0) {
    at(a).setNeighbor(sideA, &at(b), code);
    at(b).setNeighbor(sideB, &at(a), code);
  }
  Surface& at(int i) { return *faces[i].surface(); }
  std::vector<int> walk(int from, unsigned int side) {
    std::vector<int> passed;
    for (auto i = at(from).neighborStart(side); !i.stop(); ++i) {
      for (std::size_t f = 0; f < faces.size(); ++f) {
        if (faces[f].surface() == i.operator->()) passed.push_back(int(f));
      }
      if (passed.size() > 100) break;
    }
    return passed;
  }

  std::vector<Face> faces;
};

TEST(Links, AWalkFollowsTheSurfaceRowToItsEndOrBackToTheStart) {
  Patches row(4);
  row.link(0, side::RIGHT, 1, side::LEFT);
  row.link(1, side::RIGHT, 2, side::TOP, side::CROSSED);
  row.link(2, side::BOTTOM, 3, side::LEFT, side::CROSSED);
  EXPECT_EQ(row.walk(0, side::RIGHT), (std::vector<int>{1, 2, 3}));
  EXPECT_EQ(row.walk(3, side::LEFT), (std::vector<int>{2, 1, 0}));
  EXPECT_EQ(row.walk(1, side::TOP), std::vector<int>());
  row.link(3, side::RIGHT, 0, side::LEFT);
  EXPECT_EQ(row.walk(1, side::RIGHT), (std::vector<int>{2, 3, 0}));
  row.at(2).setNeighbor(side::TOP, nullptr, 0);  // removes the link between surfaces 1 and 2
  EXPECT_EQ(row.walk(0, side::RIGHT), (std::vector<int>{1}));
}

// Patches 1 and 2 are linked along three sides. So a row that enters them goes round between them
// for ever, unless the walk notices it.
TEST(Links, AWalkEndsWhereTheRowRunsIntoItself) {
  Patches patches(3);
  patches.link(0, side::RIGHT, 1, side::BOTTOM, side::CROSSED);
  for (unsigned int const side : {side::LEFT, side::RIGHT, side::TOP}) {
    patches.link(1, side, 2, side);
  }
  EXPECT_EQ(patches.walk(0, side::RIGHT), (std::vector<int>{1, 2, 1}));
  patches.at(2).sampleSlotU(0) = {0, 1};
  patches.at(0).clearSamples();
  EXPECT_TRUE(patches.at(2).sampleSlotU(0).empty());
}

TEST(Links, TheWalkTellsWhetherTheOtherParameterIsReversed) {
  Patches pair(2);
  pair.link(0, side::RIGHT, 1, side::RIGHT, side::REVERSED);
  auto const walk = pair.at(0).neighborStart(side::RIGHT);
  EXPECT_EQ(walk.orientation(), 1u);
  EXPECT_TRUE(walk.swapOtherParameter());
  EXPECT_TRUE(pair.at(0).changeOrientOfSamplesV());
  EXPECT_TRUE(pair.at(1).changeOrientOfSamplesV());
  pair.link(0, side::TOP, 1, side::LEFT, side::CROSSED);
  EXPECT_FALSE(pair.at(0).neighborStart(side::TOP).swapOtherParameter());
}

/// Returns one half of a cylinder wall; `start` is the angle at which it begins.
NURBSSurface halfWall(double start) {
  NURBSSurface wall = makeCylinderWall(1, 2);
  wall.setPeriodicU(false);
  wall.trimRangeU(start, start + std::numbers::pi);
  return wall;
}

// Two sides of each half are linked to the other half. Only the corners tell which sides belong
// together.
TEST(Links, CornersTellTheSidesOfTwoPatchesThatMeetTwice) {
  for (bool const reverseU : {false, true}) {
    for (bool const reverseV : {false, true}) {
      Patches halves(2);
      halves.at(0).copy(halfWall(0));
      halves.at(1).copy(halfWall(std::numbers::pi));
      if (reverseU) halves.at(1).swapDirectionU();
      if (reverseV) halves.at(1).swapDirectionV();
      unsigned int const right = reverseU ? side::RIGHT : side::LEFT;
      unsigned int const code = reverseV ? side::REVERSED : 0;
      halves.link(0, side::RIGHT, 1, right, code);
      halves.link(0, side::LEFT, 1, side::opposite(right), code);
      for (unsigned int const side : {side::LEFT, side::RIGHT}) {
        unsigned int const expected = side == side::RIGHT ? right : side::opposite(right);
        EXPECT_EQ(halves.at(0).neighborSide(side), expected) << reverseU << reverseV << side;
      }
    }
  }
}

// Two slanted surfaces lie on each other, and their v parameters run in opposite directions.
TEST(Links, CornersTellTheSidesOfSlantedPatches) {
  for (double const slant : {-3.0, 3.0}) {
    Patches sheets(2);
    for (int const i : {0, 1}) {
      sheets.at(i).copy(NURBSSurface::createPlane({}, {1, 0, 0}, {slant, 1, 0}, 0, 1, 0, 1));
    }
    sheets.at(1).swapDirectionV();
    for (unsigned int const side : {side::LEFT, side::RIGHT}) {
      sheets.link(0, side, 1, side, side::REVERSED);
    }
    EXPECT_EQ(sheets.at(0).neighborSide(side::LEFT), side::LEFT);
    EXPECT_EQ(sheets.at(0).neighborSide(side::RIGHT), side::RIGHT);
  }
}

}  // namespace
}  // namespace pxg::geometry
