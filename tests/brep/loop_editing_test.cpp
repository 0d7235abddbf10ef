#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Curve = Face::DomainCurve;
using Segment = Face::TrimLoopSegment;
using Uv = Vec2<double>;

struct LoopEditing : testing::Test {
  Face face, other;

  void SetUp() override {
    face.surface()->copy(makeRectangle({}, {10, 0, 0}, {0, 10, 0}));
    other.surface()->copy(makeRectangle({}, {0, 0, 10}, {10, 0, 0}));
  }
  static Uv pointAt(Segment const& segment, double t) {
    Uv uv;
    segment.eval(uv, t);
    return uv;
  }
};

TEST_F(LoopEditing, ADeletedSegmentNoLongerRefersToItsLoopOrNeighbour) {
  Face::TrimLoop& loop = addRectangle(face, {0, 0}, {10, 10});
  Segment& partner = *addRectangle(other, {0, 0}, {10, 10}).segment(0);
  SmartPtr<Segment> const first = loop.segment(0);
  first->setNeighbor(&partner);
  EXPECT_EQ(face.boundingBox2D().min, Uv(0, 0));
  loop.deleteSegment(&partner);
  EXPECT_EQ(loop.numSegments(), 4);
  loop.deleteSegment(first.get());
  EXPECT_EQ(loop.numSegments(), 3);
  EXPECT_EQ(partner.neighbor(), nullptr);
  EXPECT_EQ(first->trimmingLoop(), nullptr);
  loop.deleteSegment(2);
  EXPECT_EQ(face.boundingBox2D().min, Uv(0, 0));
  loop.deleteSegment(1);
  EXPECT_EQ(face.boundingBox2D().min, Uv(10, 0));
}

TEST_F(LoopEditing, ASegmentIsSplitWhereBothPartsRemain) {
  Face::TrimLoop& loop = addRectangle(face, {0, 0}, {10, 10});
  Segment& segment = *loop.segment(1);
  segment.setNeighbor(addRectangle(other, {0, 0}, {10, 10}).segment(0));
  double const epsilon = segment.nurbsEpsilon();
  for (double const t : {1 + 0.5 * epsilon, 2 - 0.5 * epsilon, 0.0, 3.0, std::nan("")}) {
    EXPECT_FALSE(loop.splitSegment(1, t)) << t;
  }
  EXPECT_NE(segment.neighbor(), nullptr);

  Segment* const rest = loop.splitSegment(&segment, 1.25);
  ASSERT_EQ(loop.numSegments(), 5);
  EXPECT_EQ(loop.segment(1), &segment);
  EXPECT_EQ(loop.segment(2), rest);
  EXPECT_EQ(rest->trimmingLoop(), &loop);
  EXPECT_EQ(segment.neighbor(), nullptr);
  EXPECT_EQ(rest->neighbor(), nullptr);
  EXPECT_EQ(segment.domainRange(), Vec2<double>(1, 1.25));
  EXPECT_EQ(pointAt(segment, 1.25), Uv(10, 2.5));
  EXPECT_EQ(pointAt(*rest, 1.25), Uv(10, 2.5));
  EXPECT_EQ(pointAt(*rest, 2), Uv(10, 10));
}

TEST_F(LoopEditing, ManySegmentsAreJoinedWithoutLosingACorner) {
  // The loop consists of a zigzag of 100 lines and three more sides, one of which has a neighbour.
  std::vector<Uv> points;
  for (int i = 0; i <= 100; ++i) points.push_back({i * 0.1, i % 2 * 0.05});
  points.push_back({10, 10});
  points.push_back({0, 10});
  Face::TrimLoop& loop = addLoop(face, points);
  loop.segment(101)->setNeighbor(addRectangle(other, {0, 0}, {10, 10}).segment(0));
  loop.simplify();

  // The side before the zigzag, the zigzag and the side after it are one curve now.
  ASSERT_EQ(loop.numSegments(), 2);
  Segment const& joined = *loop.segment(1);
  EXPECT_EQ(joined.domainRange(), Vec2<double>(0, 1));
  ASSERT_EQ(joined.numPoints(), 103);
  EXPECT_EQ(joined.point(0), Uv(0, 10));
  for (int i = 0; i <= 100; ++i) {
    EXPECT_EQ(joined.point(i + 1), points[i]);
    EXPECT_NEAR(joined.knot(i + 1), (i + 1) / 102.0, 1e-12);
  }
  EXPECT_EQ(joined.point(102), Uv(10, 10));

  loop.segment(0)->setNeighbor(nullptr);
  loop.segment(0)->setPoint(0, {10, 10 + 1e-14}, 1);
  loop.simplify();
  EXPECT_EQ(loop.numSegments(), 1);
  loop.simplify();
  EXPECT_EQ(loop.numSegments(), 1);
}

TEST_F(LoopEditing, NormalisedSegmentsShareTheUnitRange) {
  Face::TrimLoop& loop = addLoop(face, {{0, 0}, {4, 0}, {0, 4}});
  loop.segment(0)->reparametrize(0, 2);
  loop.normalize();
  EXPECT_EQ(loop.segment(0)->domainRange(), Vec2<double>(0, 0.5));
  EXPECT_EQ(loop.segment(1)->domainRange(), Vec2<double>(0.5, 0.75));
  EXPECT_EQ(loop.segment(2)->domainRange(), Vec2<double>(0.75, 1));
  EXPECT_EQ(pointAt(*loop.segment(1), 0.625), Uv(2, 2));

  // If the widths of the ranges already sum to 1, nothing changes, wherever the ranges begin.
  loop.segment(1)->reparametrize(7, 7.25);
  loop.normalize();
  EXPECT_EQ(loop.segment(1)->domainRange(), Vec2<double>(7, 7.25));
}

}  // namespace
}  // namespace pxg::geometry
