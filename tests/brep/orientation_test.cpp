#include <gtest/gtest.h>

#include <numbers>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Curve = Face::DomainCurve;
using Segment = Face::TrimLoopSegment;
using Uv = Vec2<double>;
using Vec = Vec3<double>;

constexpr double PI = std::numbers::pi;

Uv startOf(Segment const& segment) { return segment.point(0); }

bool isChained(Face::TrimLoop const& loop) {
  for (int i = 0; i < loop.numSegments(); ++i) {
    Segment const &a = *loop.segment(i), &b = *loop.segment((i + 1) % loop.numSegments());
    if ((a.point(a.numPoints() - 1) - b.point(0)).length() > 1e-9) return false;
  }
  return true;
}

struct Orientation : testing::Test {
  Face face;

  void setPlane(double size) {
    face.surface()->copy(makeRectangle({}, {size, 0, 0}, {0, size, 0}));
  }
  bool isLoopOk(Face::TrimLoop const& loop, int index) {
    bool isOk = false, isNormalOk = false;
    loop.determineOrientation(isOk, isNormalOk, index);
    EXPECT_TRUE(isNormalOk);
    return isOk;
  }
};

TEST_F(Orientation, OuterLoopsRunCounterClockwiseAndHolesClockwise) {
  setPlane(10);
  Face::TrimLoop& loop = addRectangle(face, {1, 1}, {9, 9});
  EXPECT_TRUE(isLoopOk(loop, 0));
  EXPECT_FALSE(isLoopOk(loop, 1));
  loop.swapDirection();
  EXPECT_EQ(startOf(*loop.segment(0)), Uv(1, 1));
  EXPECT_TRUE(isChained(loop));
  EXPECT_FALSE(isLoopOk(loop, 0));
  EXPECT_TRUE(isLoopOk(loop, 1));
}

TEST_F(Orientation, ThinBandsOfSmallModelsKeepTheirDirection) {
  // The coordinates are in metres. The band is a quarter of a ring, 1 mm wide.
  setPlane(1);
  for (double const radius : {0.01, 0.1, 0.3}) {
    Face::TrimLoop& band = *face.createTrimmingLoop();
    auto const addArc = [&](double r) -> Segment& {
      Segment& arc = *band.createSegment();
      arc.copy(Curve::createArc({0.5, 0.5}, {r, 0}, {0, r}, 0.3, 0.3 + PI / 2, 0, 1));
      return arc;
    };
    addArc(radius + 0.001);
    Segment& straight = *band.createSegment();
    addArc(radius).swapDirection();
    Segment& closing = *band.createSegment();
    auto const endOf = [](Segment const& s) { return s.point(s.numPoints() - 1); };
    straight.copy(Curve::createLine(endOf(*band.segment(0)), startOf(*band.segment(2)), 0, 1));
    closing.copy(Curve::createLine(endOf(*band.segment(2)), startOf(*band.segment(0)), 0, 1));
    testing::internal::CaptureStderr();
    EXPECT_TRUE(isLoopOk(band, 0)) << radius;
    band.swapDirection();
    EXPECT_FALSE(isLoopOk(band, 0)) << radius;
    testing::internal::GetCapturedStderr();
  }
}

TEST_F(Orientation, WallsOfSmallPinsFaceOutwardsInAnyUnit) {
  testing::internal::CaptureStderr();
  for (double const unit : {1.0, 0.001}) {
    for (int i = 0; i < 200; ++i) {
      double const radius = (0.1 + 0.01 * i) * unit, height = (0.3 + 0.01 * i) * unit;
      Vec const axis = Vec(std::cos(i), std::sin(i), std::sin(3.0 * i)).normalized(0);
      Vec const x = axis.cross({0, 0, 1}).normalized(0), y = axis.cross(x);
      face.surface()->copy(
          NURBSSurface::createCone({i * unit, 0, 0}, x, y, radius, radius, 0, 0, height));
      face.setNurbsPointEpsilon(1e-4 * unit);
      face.setDefaultTrimmingLoop(true);
      face.normalizeDomain();
      EXPECT_TRUE(isLoopOk(*face.trimmingLoop(0), 0)) << radius;
    }
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_F(Orientation, ALoopWithoutExtentIsReportedAndLeftAlone) {
  setPlane(10);
  Face::TrimLoop& loop = addLoop(face, {{5, 5}, {5, 5}});
  testing::internal::CaptureStderr();
  EXPECT_FALSE(isLoopOk(loop, 0));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "couldn't determine orientation\n");
}

TEST_F(Orientation, SegmentsAreChainedAndRepetitionsRemoved) {
  setPlane(10);
  // Tests all combinations of reversed sides, for a triangle and for a square.
  for (std::vector<Uv> const& corners :
       {std::vector<Uv>{{1, 1}, {9, 1}, {5, 8}}, {{1, 1}, {9, 1}, {9, 9}, {1, 9}}}) {
    for (int reversed = 0; reversed < 1 << corners.size(); ++reversed) {
      Face::TrimLoop& loop = addLoop(face, corners);
      loop.createSegment();  // an empty segment, which is ignored
      for (std::size_t i = 0; i < corners.size(); ++i) {
        if (reversed >> i & 1) loop.segment(int(i))->swapDirection();
      }
      face.fixOrientation(true);
      loop.deleteSegment(loop.numSegments() - 1);
      EXPECT_TRUE(isChained(loop)) << corners.size() << " " << reversed;
      face.deleteTrimmingLoop(0);
    }
  }

  Face::TrimLoop& loop = addRectangle(face, {1, 1}, {9, 9});
  SmartPtr<Segment> const repeated = loop.segment(2)->getCopy();
  loop.createSegment();
  for (int i = 4; i > 3; --i) loop.setSegment(i, loop.segment(i - 1));
  loop.setSegment(3, repeated.get());
  face.fixOrientation(true);
  EXPECT_EQ(loop.numSegments(), 4);
  EXPECT_TRUE(isChained(loop));
}

TEST_F(Orientation, TwoArcsOfACircleFollowEachOther) {
  setPlane(10);
  for (int reversed = 0; reversed < 4; ++reversed) {
    Face::TrimLoop& loop = *face.createTrimmingLoop();
    for (int i = 0; i < 2; ++i) {
      loop.createSegment()->copy(
          Curve::createArc({5, 5}, {3, 0}, {0, 3}, i * PI, i * PI + PI, 0, 1));
      if (reversed >> i & 1) loop.segment(i)->swapDirection();
    }
    // If the two arcs disagree, the first one is reversed.
    EXPECT_EQ(face.fixOrientation(false), reversed >= 2) << reversed;
    EXPECT_TRUE(isChained(loop));
    EXPECT_TRUE(isLoopOk(loop, 0));
    face.deleteTrimmingLoop(0);
  }
}

TEST_F(Orientation, OnlyRepeatedSegmentsAreRemovedHoweverWideTheDomainIs) {
  for (double const height : {1e-6, 1.0, 1e6}) {
    setPlane(10);
    face.surface()->reparametrize(0, 1, 0, height);
    // two halves of a hole, and a copy of the second one that is 1e-5 beside it in space
    Face::TrimLoop& loop = *face.createTrimmingLoop();
    for (auto const& [start, offset] : {std::pair{0.0, 0.0}, {PI, 0.0}, {PI, 1e-6 * height}}) {
      loop.createSegment()->copy(Curve::createArc({0.5, 0.5 * height + offset}, {0.3, 0},
                                                  {0, 0.3 * height}, start, start + PI, 0, 1));
    }
    loop.deleteEqualSegments();
    EXPECT_EQ(loop.numSegments(), 2) << height;
    face.deleteTrimmingLoop(0);
  }
}

TEST_F(Orientation, AFlippedFaceKeepsItsPositionAndItsNeighbours) {
  Body body;
  for (int i = 0; i < 3; ++i) addFace(body, makeRectangle({2.0 * i, 0, 0}, {2, 0, 0}, {0, 3, 0}));
  auto const surface = [&](int i) { return body.face(i)->surface(); };
  for (int i = 0; i < 2; ++i) {
    surface(i)->setNeighbor(side::RIGHT, surface(i + 1), 0);
    surface(i + 1)->setNeighbor(side::LEFT, surface(i), 0);
  }
  linkEdges(body);
  Face& middle = *body.face(1);
  for (bool const inU : {true, false}) {
    middle.changeOrientation(inU);
    Vec corner, normal;
    middle.surface()->evalNormal(corner, normal, middle.surface()->boundingBox2D().min);
    EXPECT_LT((corner - (inU ? Vec(4, 0, 0) : Vec(2, 3, 0))).length(), 1e-12);
    EXPECT_EQ(normal.z, -1);
    EXPECT_TRUE(isLoopOk(*middle.trimmingLoop(0), 0));
    int numAgreeing = 0;
    forEachSegment(middle, [&](Segment const& segment) {
      numAgreeing += segment.neighbor() && segment.hasNeighborSameOrientation();
    });
    EXPECT_EQ(numAgreeing, 0);

    unsigned int const code = inU ? 0 : side::REVERSED;
    unsigned int const left = inU ? side::RIGHT : side::LEFT;
    EXPECT_EQ(middle.surface()->neighbor(left), surface(0));
    EXPECT_EQ(middle.surface()->neighborOrientation(left), code);
    EXPECT_EQ(surface(0)->neighbor(side::RIGHT), middle.surface());
    EXPECT_EQ(surface(0)->neighborOrientation(side::RIGHT), code);
    EXPECT_EQ(surface(2)->neighborOrientation(side::LEFT), code);
    middle.changeOrientation(inU);
    forEachSegment(middle, [&](Segment const& segment) {
      numAgreeing += segment.neighbor() && segment.hasNeighborSameOrientation();
    });
    EXPECT_EQ(numAgreeing, 2);
  }
}

}  // namespace
}  // namespace pxg::geometry
