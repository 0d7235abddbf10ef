#include "shapekernel/brep/sewing/segment_points.h"

#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Tree = Body::TrimLoopSegmentPointTree;
using Indices = Array<unsigned int>;

struct OpenBody : Body {
  using Body::fillSegmentEndPointsTree;
};

struct SegmentPoints : testing::Test {
  OpenBody body;
  Tree tree{0.1};

  SegmentPoints() { addBox(body, {}, {10, 20, 30}); }

  Face::TrimLoopSegment* segment(int face, int i) {
    return body.face(face)->trimmingLoop(0)->segment(i);
  }
  unsigned int add(Vec3<double> const& p, Face::TrimLoopSegment* segment, double t = 0) {
    Body::TrimLoopSegmentPoint point;
    point.point = p;
    point.segment = segment;
    point.t = t;
    return tree.addPoint(point);
  }
};

TEST_F(SegmentPoints, AreMergedOnlyIfTheyAreCloseAndOnTheSameSegment) {
  auto *const a = segment(0, 0), *const b = segment(1, 0);
  EXPECT_EQ(add({0, 0, 0}, a), 0u);
  EXPECT_EQ(add({0.05, 0, 0}, a), 0u);
  EXPECT_EQ(add({0.05, 0, 0}, b), 1u);
  // Segment a has a point close to this position, although a point of b is nearer.
  EXPECT_EQ(add({0.06, 0, 0}, a), 0u);
  EXPECT_EQ(add({0.2, 0, 0}, a), 2u);
  EXPECT_EQ(tree.numPoints(), 3u);
  tree.clear(false);
  EXPECT_EQ(tree.numPoints(), 0u);
  EXPECT_EQ(add({0.05, 0, 0}, a), 0u);
}

TEST_F(SegmentPoints, AreFoundTheFarthestFirstButNotOnTheExcludedFace) {
  Indices found = {7};
  unsigned int index = 0;
  EXPECT_EQ(tree.nearest(found, {}, 10, nullptr), std::numeric_limits<double>::max());
  EXPECT_TRUE(found.empty());
  auto *const a = segment(0, 0), *const b = segment(1, 0);
  add({1, 0, 0}, a);
  add({2, 0, 0}, b);
  add({3, 0, 0}, a);
  add({9, 0, 0}, b);
  EXPECT_EQ(tree.nearest(found, {}, 5, nullptr), 3);
  EXPECT_EQ(found, (Indices{2, 1, 0}));
  EXPECT_EQ(tree.nearest(found, {}, 5, segment(0, 2)), 2);
  EXPECT_EQ(found, Indices{1});
  EXPECT_EQ(tree.nearest(index, {}, 5, nullptr), 3);
  EXPECT_EQ(index, 2u);
  EXPECT_EQ(tree.nearest(index, {}, 1.5, segment(0, 2)), std::numeric_limits<double>::max());
  EXPECT_EQ(index, NO_ID);
}

TEST_F(SegmentPoints, AreSortedBySegmentAndParameterWithoutRepetitions) {
  auto *const a = segment(0, 0), *const b = segment(1, 0);
  add({5, 0, 0}, b, 0.5);
  add({1, 0, 0}, a, 0.9);
  add({2, 0, 0}, b, 0.2);
  add({3, 0, 0}, a, 0.1);
  tree.point(1).point = tree.point(3).point;
  tree.point(1).t = tree.point(3).t;
  tree.sort();
  ASSERT_EQ(tree.numPoints(), 3u);
  EXPECT_EQ(tree.point(0).t, 0.2);
  EXPECT_EQ(tree.point(1).t, 0.5);
  EXPECT_EQ(tree.point(2).segment, a);
}

TEST_F(SegmentPoints, OfABodyAreTheEndsOfItsSegments) {
  segment(0, 0)->setNeighbor(segment(1, 0));
  body.fillSegmentEndPointsTree(tree, {}, false, false, false);
  EXPECT_EQ(tree.numPoints(), 48u);
  tree.clear(true);
  body.fillSegmentEndPointsTree(tree, {0, 1, 99}, true, true, false);
  ASSERT_EQ(tree.numPoints(), 12u);
  EXPECT_EQ(tree.point(0).normal, Vec3<double>(-1, 0, 0));
  EXPECT_EQ(tree.point(0).segment->trimmingLoop()->segmentIdx(tree.point(0).segment), 1u);
}

TEST_F(SegmentPoints, OfKnotLinesLieOnTheSidesThatTheyCross) {
  OpenBody ball;
  addFace(ball, NURBSSurface::createEllipsoid({}, {5, 0, 0}, {0, 5, 0}, {0, 0, 5}));
  ball.face(0)->trimmingLoop(0)->createSegment()->copy(
      Face::DomainCurve::createLine({0.1, 0.1}, {0.9, 0.1}, 0, 1));
  ball.fillSegmentEndPointsTree(tree, {}, false, false, true);
  NURBSSurface const& surface = *ball.face(0)->surface();
  // At a pole, all knot lines end in the same point, which is stored once.
  ASSERT_EQ(int(tree.numPoints()), 2 * (surface.numKnotsV() - 2) + 2);
  for (unsigned int i = 0; i < tree.numPoints(); ++i) {
    Vec2<double> const uv = tree.point(i).uv;
    EXPECT_NE(surface.findKnotUIdx(uv.x, 1e-9), 0xFFFFFFFF);
    EXPECT_NE(surface.findKnotVIdx(uv.y, 1e-9), 0xFFFFFFFF);
  }
}

}  // namespace
}  // namespace pxg::geometry
