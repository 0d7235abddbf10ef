#include <gtest/gtest.h>

#include <numbers>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Curve = Face::DomainCurve;
using Segment = Face::TrimLoopSegment;
using Uv = Vec2<double>;
using Vec = Vec3<double>;

/// Gives access to the protected function splitBoundarySegments.
struct SplittingBody : Body {
  using Body::splitBoundarySegments;

  /// Splits segments where edges of other faces end on them.
  bool split(double tolerance, double endTolerance, double normalAngle = 0) {
    changed.clear();
    return splitBoundarySegments(&changed, tolerance, endTolerance, {}, normalAngle, false, false);
  }
  /// The number of segments in the loops of each face.
  std::vector<int> counts() const {
    std::vector<int> result;
    for (int f = 0; f < numFaces(); ++f) {
      result.push_back(0);
      forEachSegment(static_cast<Face const&>(*face(f)), [&](Segment const&) { ++result.back(); });
    }
    return result;
  }
  FaceSet changed;
};

/// Appends a square of 10 by 10 and two rectangles along its right side, which touch each other at
/// the given height.
void addJunction(Body& body, double height, double gap = 0) {
  addFace(body, makeRectangle({}, {10, 0, 0}, {0, 10, 0}));
  addFace(body, makeRectangle({10 + gap, 0, 0}, {5, 0, 0}, {0, height, 0}));
  addFace(body, makeRectangle({10 + gap, height, 0}, {5, 0, 0}, {0, 10 - height, 0}));
}

TEST(Splitting, AnEdgeIsSplitWhereOthersEndOnIt) {
  struct Case {
    double height, gap, tolerance, endTolerance;
    bool splits;
  };
  Case const cases[] = {
      {4, 0, 0.01, 0.01, true},       {4, 0.009, 0.01, 0.01, true}, {4, 0.011, 0.01, 0.01, false},
      {0.49, 0, 0.01, 0.5, false},    {0.51, 0, 0.01, 0.5, true},   {9.49, 0, 0.01, 0.5, true},
      {9.51, 0, 0.01, 0.5, false},    {0.02, 0, 0.1, 0.01, true},   {4, 0, 5, 0.01, true},
      {4, 0, std::nan(""), 1, false},
  };
  for (Case const& c : cases) {
    SplittingBody body;
    addJunction(body, c.height, c.gap);
    EXPECT_EQ(body.split(c.tolerance, c.endTolerance), c.splits) << c.height << " " << c.gap;
    ASSERT_EQ(body.counts()[0], c.splits ? 5 : 4) << c.height << " " << c.gap;
    if (!c.splits) continue;
    EXPECT_TRUE(body.changed.contains(0));
    EXPECT_LT((body.face(0)->trimmingLoop(0)->segment(2)->point(0) - Uv(10, c.height)).length(),
              1e-6);
  }
}

TEST(Splitting, BentEdgesAreSplitInMetresToo) {
  // Two pipes stand on top of each other, rotated against each other. So the seam of each pipe ends
  // on the circle of the other one.
  for (double const scale : {1.0, 1e-3}) {
    SplittingBody body;
    double const r = 50 * scale;
    addFace(body, makeCylinderWall(r, r));
    addFace(body, NURBSSurface::createCone({0, 0, r}, {std::cos(1), std::sin(1), 0},
                                           {-std::sin(1), std::cos(1), 0}, r, r, 0, 0, r));
    EXPECT_TRUE(body.split(0.01 * scale, 0.01 * scale));
    EXPECT_EQ(body.counts(), (std::vector{5, 5})) << scale;
  }
}

TEST(Splitting, LinkedEdgesAndThoseOfOneFaceStay) {
  SplittingBody body;
  addJunction(body, 4);
  // Adds a slot to the square (face 0). The loop of the slot touches the left side of the square.
  addRectangle(*body.face(0), {0, 3}, {2, 4});
  Segment& right = *body.face(0)->trimmingLoop(0)->segment(1);
  Face other;
  other.surface()->copy(makeRectangle({10, 0, 0}, {0, 10, 0}, {0, 0, 1}));
  other.setDefaultTrimmingLoop(true);
  right.setNeighbor(other.trimmingLoop(0)->segment(0));
  EXPECT_FALSE(body.split(0.01, 0.01));
  EXPECT_TRUE(body.changed.empty());
  right.setNeighbor(nullptr);
  EXPECT_TRUE(body.split(0.01, 0.01));
  EXPECT_EQ(body.counts(), (std::vector<int>{9, 4, 4}));
}

TEST(Splitting, WithAnAngleLimitOnlyFacesAtALargerAngleSplitEdges) {
  for (double const angle : {0.0, 30.0, 89.0, 91.0}) {
    SplittingBody body;
    addFace(body, makeRectangle({}, {10, 0, 0}, {0, 10, 0}));
    addFace(body, makeRectangle({2, 10, 0}, {5, 0, 0}, {0, 0, 5}));  // perpendicular to the square
    addFace(body, makeRectangle({10, 2, 0}, {5, 0, 0}, {0, 5, 0}));  // in the plane of the square
    body.split(0.01, 0.01, angle);
    EXPECT_EQ(body.counts()[0], angle == 0 ? 8 : angle < 90 ? 6 : 4) << angle;
  }
}

TEST(Splitting, ManyEdgesEndOnACurvedOne) {
  // Appends twenty rectangles that each have one corner on the edge of a cylinder.
  SplittingBody body;
  NURBSSurface const wall = makeCylinderWall(5, 10);
  addFace(body, wall);
  double const turn = wall.boundingBox2D().max.x;
  std::vector<Vec> ends;
  for (int i = 1; i <= 20; ++i) {
    Vec corner;
    wall.eval(corner, turn * i / 21, 0);
    ends.push_back(corner);
    addFace(body, makeRectangle(corner, Vec(corner.x, corner.y, 0), {0, 0, -5}));
  }
  EXPECT_TRUE(body.split(0.01, 0.01));
  ASSERT_EQ(body.counts()[0], 24);
  for (int i = 0; i < 20; ++i) {
    Vec start, end;
    body.face(0)->trimmingLoop(0)->segment(i)->boundaryPoints(start, end);
    EXPECT_LT((end - ends[i]).length(), 1e-3);
  }
}

TEST(Splitting, EdgesWithCloseCornersAreBothSplitOrBothKept) {
  constexpr double TOLERANCE = 0.05;
  for (int i = 0; i < 40; ++i) {
    double const offset = TOLERANCE * (0.998 + 0.0005 * i);
    SCOPED_TRACE(offset);
    SplittingBody body;
    addFace(body, makeCylinderWall(5, 10));
    Face& plate = *body.createFace(1);
    plate.surface()->copy(NURBSSurface::createPlane({}, {1, 0, 0}, {0, 1, 0}, -9, 9, -9, 9));
    double const turn = 2 * std::asin(offset / 10);
    plate.createTrimmingLoop()->createSegment()->copy(
        Curve::createArc({0, 0}, {5, 0}, {0, 5}, turn, turn + 2 * std::numbers::pi, 0, 1));
    body.split(TOLERANCE, TOLERANCE);
    EXPECT_EQ(body.counts()[0] - 4, body.counts()[1] - 1);
  }
}

TEST(Splitting, CornersAreSplitOnRequest) {
  SplittingBody body;
  addFace(body, makeRectangle({}, {10, 0, 0}, {0, 10, 0}));
  Segment& bottom = *body.face(0)->trimmingLoop(0)->segment(0);
  bottom.copy(Curve::createPolyLine(Array<Uv>{{0, 0}, {3, 1}, {6, 2}, {8, 1}, {10, 0}}, 0, 1));
  EXPECT_TRUE(body.splitBoundarySegments(nullptr, 0.01, 0.01, {}, 0, false, true));
  EXPECT_EQ(body.counts()[0], 5);
  EXPECT_EQ(bottom.numPoints(), 3);
  EXPECT_FALSE(body.splitBoundarySegments(nullptr, 0.01, 0.01, {}, 0, false, true));
}

TEST(Splitting, CornersAreFoundInAVeryShortParameterRange) {
  SplittingBody body;
  addFace(body, makeRectangle({}, {10, 0, 0}, {0, 10, 0}));
  Segment& bottom = *body.face(0)->trimmingLoop(0)->segment(0);
  Curve gable = Curve::createPolyLine(
      Array<Uv>{{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 2}, {5, 1}, {6, 0}}, 0, 1);
  gable.reparametrize(0, 2.4e-7);
  bottom.copy(gable);
  EXPECT_TRUE(body.splitBoundarySegments(nullptr, 0.01, 0.01, {}, 0, false, true));
  EXPECT_EQ(body.counts()[0], 5);

  // The range of parameters is so short now that every corner is too close to an end, so nothing is
  // split.
  gable.reparametrize(0, 1e-7);
  bottom.copy(gable);
  EXPECT_FALSE(body.splitBoundarySegments(nullptr, 0.01, 0.01, {}, 0, false, true));
}

TEST(Splitting, KnotLinesOfNeighboursSplitOnRequest) {
  SplittingBody body;
  addJunction(body, 4);
  body.face(1)->surface()->insertKnotV(1.5, 1);
  body.face(1)->surface()->insertKnotU(2.5, 1);
  EXPECT_TRUE(body.splitBoundarySegments(nullptr, 0.01, 0.01, {}, 0, true, false));
  EXPECT_EQ(body.counts(), (std::vector<int>{5, 4, 5}));
  EXPECT_NEAR(body.face(0)->trimmingLoop(0)->segment(1)->point(1).y, 1.5, 1e-12);

  // The knot line at 1.5 continues in the neighbour, so only the one at 2.5 splits an edge.
  SplittingBody row;
  addJunction(row, 4);
  row.face(0)->surface()->insertKnotV(1.5, 1);
  row.face(0)->surface()->insertKnotV(2.5, 1);
  row.face(1)->surface()->insertKnotV(1.5, 1);
  EXPECT_TRUE(row.splitBoundarySegments(nullptr, 0.01, 0.01, {}, 0, true, false));
  EXPECT_EQ(row.counts(), (std::vector<int>{4, 5, 4}));
}

}  // namespace
}  // namespace pxg::geometry
