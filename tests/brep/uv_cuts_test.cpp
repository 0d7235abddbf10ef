#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Curve = Face::DomainCurve;
using Uv = Vec2<double>;

struct UvCuts : testing::Test {
  Body body;
  Body::Face& face = addFace(body, makeRectangle({}, {1, 0, 0}, {0, 1, 0}));
};

TEST_F(UvCuts, WithoutAnIntervalTheKnotsAreCounted) {
  Array<Uv> points(8);
  for (int i = 0; i < 8; ++i) points[i] = {i / 8.0, 0.5};
  face.createUvCutSegment(Curve::createUniformCurve(3, points, 0, 1), 3);
  EXPECT_EQ(face.uvCutSegmentInterval(0), Uv(0, 5));
  EXPECT_EQ(face.uvCutSegmentUvSetIndex(0), 3u);
}

TEST_F(UvCuts, ACutRunsStraightIntoAPole) {
  face.surface()->copy(NURBSSurface::createEllipsoid({}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}));
  double const pole = face.surface()->domainRangeV().y;
  Face::TrimLoopSegment const& cut =
      *face.createUvCutSegment(Curve::createLine({1, 0}, {2, pole}, 0, 1), 0, 1, 0);
  EXPECT_EQ(cut.point(0), Uv(1, 0));
  EXPECT_EQ(cut.point(1), Uv(1, pole));
}

TEST_F(UvCuts, TrimSegmentsLearnWhereCutsEndOnThem) {
  face.createUvCutSegment(Curve::createLine({0.25, 0}, {0.25, 0.5}, 0, 1), 0, 1, 0);
  face.createUvCutSegment(Curve::createLine({0.5, 0.5}, {0.75, 0}, 0, 1), 0, 1, 0);
  face.createUvCutSegment(Curve::createLine({0.5, 0.5}, {0.75, 0.75}, 0, 1), 0, 1, 0);
  std::map<Face::TrimLoopSegment const*, Array<double>> found;
  face.findUvCutSegmentsIntersections(found, 1e-4);
  ASSERT_EQ(found.size(), 1u);
  Array<double> const& onBottom = found[face.trimmingLoop(0)->segment(0)];
  ASSERT_EQ(onBottom.size(), 2u);
  EXPECT_NEAR(onBottom[0], 0.25, 1e-4);
  EXPECT_NEAR(onBottom[1], 0.75, 1e-4);
}

}  // namespace
}  // namespace pxg::geometry
