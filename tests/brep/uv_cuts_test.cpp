#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Curve = Face::DomainCurve;
using Uv = Vec2<double>;

struct UvCuts : testing::Test {
  Body body;
  Body::Face& face = addFace(body, makeRectangle({}, {1, 0, 0}, {0, 1, 0}));

  /// Returns the start of the interval and the UV set of each cut.
  std::vector<std::pair<double, unsigned int>> cuts(Body::Face const& f) const {
    std::vector<std::pair<double, unsigned int>> result;
    for (int i = 0; i < f.uvCutSegments()->numSegments(); ++i) {
      EXPECT_EQ(f.uvCutSegmentInterval(i).x, f.uvCutSegments()->segment(i)->point(0).x);
      result.emplace_back(f.uvCutSegmentInterval(i).x, f.uvCutSegmentUvSetIndex(i));
    }
    return result;
  }
  /// Adds a vertical cut at u. Its interval also begins at u, so that the tests can recognize the
  /// cut.
  void addCut(double u, unsigned int uvSet) {
    face.createUvCutSegment(Curve::createLine({u, 0.25}, {u, 0.5}, 0, 1), u, u, uvSet);
  }
};

TEST_F(UvCuts, EachCutKeepsItsIntervalAndUvSet) {
  addCut(0.125, 0);
  addCut(0.25, 2);
  addCut(0.5, 1);
  addCut(0.75, 2);
  SmartPtr<Body::Face> const copy = face.getCopy();
  face.clearUvCutSegments(2);
  EXPECT_EQ(cuts(face), (std::vector<std::pair<double, unsigned int>>{{0.125, 0}, {0.5, 1}}));
  EXPECT_EQ(copy->body(), nullptr);
  EXPECT_EQ(copy->uvCutSegments()->face(), copy.get());

  copy->changeOrientation(true);
  EXPECT_EQ(cuts(*copy), (std::vector<std::pair<double, unsigned int>>{
                             {-0.75, 2}, {-0.5, 1}, {-0.25, 2}, {-0.125, 0}}));
  copy->clearUvCutSegments(0xFFFFFFFF);
  EXPECT_EQ(copy->uvCutSegments()->numSegments(), 0);

  face.uvCutSegments()->createSegment();  // adds a segment directly, without the face's functions
  EXPECT_EQ(face.uvCutSegmentUvSetIndex(2), 0u);
}

TEST_F(UvCuts, ALoopThatAnotherFaceHasTakenOverStaysWithIt) {
  SmartPtr<Body::Face> const other = face.getCopy();
  other->setUvCutSegments(face.uvCutSegments());
  body.clear(true);
  EXPECT_EQ(other->uvCutSegments()->face(), other.get());
}

TEST_F(UvCuts, WithoutAnIntervalTheNumberOfKnotIntervalsIsUsed) {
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

TEST_F(UvCuts, TheEndsOfCutsOnTrimSegmentsAreFound) {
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
