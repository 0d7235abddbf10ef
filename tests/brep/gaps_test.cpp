#include <gtest/gtest.h>

#include <limits>
#include <numbers>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Curve = Face::DomainCurve;
using Segment = Face::TrimLoopSegment;
using Uv = Vec2<double>;
using Vec = Vec3<double>;

constexpr double PI = std::numbers::pi;

struct Gaps : testing::Test {
  Face face;

  void SetUp() override { face.surface()->copy(makeRectangle({}, {10, 0, 0}, {0, 10, 0})); }

  static Uv startOf(Segment const& s) { return s.point(0); }
  static Uv endOf(Segment const& s) { return s.point(s.numPoints() - 1); }
  static void expectNear(Uv const& a, Uv const& b) { EXPECT_LT((a - b).length(), 1e-12); }
};

TEST_F(Gaps, ShortSegmentsAreDeletedAndTheirNeighboursJoined) {
  Face::TrimLoop& loop = addLoop(face, {{0, 0}, {10, 0}, {10, 0.008}, {10, 10}, {0, 10}});
  for (double const rounding : {-1e-12, 0.0, 1e-12}) {
    EXPECT_FALSE(loop.deleteShortSegments(0.008 + rounding));
  }
  EXPECT_FALSE(loop.deleteShortSegments(std::nan("")));
  EXPECT_TRUE(loop.deleteShortSegments(0.01));
  ASSERT_EQ(loop.numSegments(), 4);
  expectNear(endOf(*loop.segment(0)), {10, 0.002});
  expectNear(startOf(*loop.segment(1)), {10, 0.006});

  // If only one of the adjacent segments reaches the short one, the other segment is extended to
  // the far end of the short one.
  Segment& side = *loop.segment(3);
  side.copy(Curve::createLine({0, 10}, {0, 0.5}, 0, 1));
  loop.createSegment()->copy(Curve::createLine({0, 0.5}, {0, 0.495}, 0, 1));
  EXPECT_TRUE(loop.deleteShortSegments(0.01));
  expectNear(endOf(side), {0, 0.5});
  expectNear(startOf(*loop.segment(0)), {0, 0.5});
}

TEST_F(Gaps, TheNearerEndMovesWhateverTheDirectionOfTheNeighbour) {
  for (int reversed = 0; reversed < 8; ++reversed) {
    Face::TrimLoop& loop = addLoop(face, {{0, 0}, {10, 0}, {10, 0.008}, {10, 10}, {0, 10}});
    for (int i = 0; i < 3; ++i) {
      if (reversed >> i & 1) loop.segment(i)->swapDirection();
    }
    EXPECT_TRUE(loop.deleteShortSegments(0.01));
    Segment const &before = *loop.segment(0), &after = *loop.segment(1);
    expectNear(reversed & 1 ? startOf(before) : endOf(before), {10, 0.002});
    expectNear(reversed & 1 ? endOf(before) : startOf(before), {0, 0});
    expectNear(reversed & 4 ? endOf(after) : startOf(after), {10, 0.006});
    expectNear(reversed & 4 ? startOf(after) : endOf(after), {10, 10});
    face.deleteTrimmingLoop(0);
  }
}

TEST_F(Gaps, ALoopOfShortSegmentsVanishes) {
  Face::TrimLoop& loop = addLoop(face, {{1, 1}, {1.001, 1}, {1, 1.001}});
  loop.createSegment();  // has no curve, so it isn't examined
  EXPECT_TRUE(loop.deleteShortSegments(0.01));
  EXPECT_EQ(loop.numSegments(), 1);
}

TEST_F(Gaps, MovedEndsKeepTheirWeights) {
  Face::TrimLoop& loop = *face.createTrimmingLoop();
  Segment& arc = *loop.createSegment();
  arc.copy(Curve::createArc({0, 0}, {5, 0}, {0, 5}, 0, PI / 2, 0, 1));
  arc.beginEdit();
  for (int i = 0; i < 3; ++i) arc.setPoint(i, arc.point(i), 2 * arc.pointWeight(i));
  arc.endEdit();
  loop.createSegment()->copy(Curve::createLine({0, 5}, {0, 4.9995}, 0, 1));
  loop.createSegment()->copy(Curve::createLine({0, 4.9995}, {5, 0}, 0, 1));
  EXPECT_TRUE(loop.deleteShortSegments(0.001));
  for (int i = 0; i <= 8; ++i) {
    Uv uv;
    arc.eval(uv, i / 8.0);
    EXPECT_NEAR(uv.length(), 5, 0.001);
  }
}

TEST_F(Gaps, NearAPoleNeighboursOfADeletedSegmentStayStraight) {
  face.surface()->copy(NURBSSurface::createEllipsoid({}, {50, 0, 0}, {0, 50, 0}, {0, 0, 50}));
  BoundingBox<Uv> const domain = face.surface()->boundingBox2D();
  double const top = domain.max.y, left = domain.min.x, right = 0.5 * (left + domain.max.x);

  // The upper side of the rectangle lies on a pole. It has no length in space, but it isn't
  // deleted.
  Face::TrimLoop& slice = addRectangle(face, {left, top - 1}, {right, top});
  EXPECT_FALSE(slice.deleteShortSegments(0.001));

  // Here the upper side lies just beside the pole and is 0.0006 long in space, so it is deleted.
  double const height = top - 0.0002 / 50;
  Face::TrimLoop& cut = addRectangle(face, {left, top - 1}, {right, height});
  EXPECT_TRUE(cut.deleteShortSegments(0.001));
  EXPECT_EQ(endOf(*cut.segment(1)), Uv(right, height));
  EXPECT_EQ(startOf(*cut.segment(2)), Uv(left, height));
}

TEST_F(Gaps, WideGapsInSpaceAreBridged) {
  Face::TrimLoop& loop = *face.createTrimmingLoop();
  Segment& side = *loop.createSegment();
  side.copy(Curve::createLine({0, 0}, {10, 0}, 0, 1));
  loop.forceClosed(std::nan(""));
  loop.forceClosed(10);
  EXPECT_EQ(loop.numSegments(), 1);

  loop.createSegment()->copy(Curve::createLine({10, 0.25}, {10, 10}, 0, 1));
  loop.createSegment();
  loop.forceClosed(0.25);
  EXPECT_EQ(loop.numSegments(), 4);
  loop.forceClosed(0.125);
  ASSERT_EQ(loop.numSegments(), 5);
  EXPECT_EQ(loop.segment(0), &side);
  EXPECT_EQ(startOf(*loop.segment(1)), Uv(10, 0));
  EXPECT_EQ(endOf(*loop.segment(1)), Uv(10, 0.25));
  EXPECT_EQ(startOf(*loop.segment(3)), Uv(10, 10));
  EXPECT_EQ(endOf(*loop.segment(3)), Uv(0, 0));
  EXPECT_EQ(loop.segment(3)->trimmingLoop(), &loop);
}

}  // namespace
}  // namespace pxg::geometry
