#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Curve = Face::DomainCurve;
using Uv = Vec2<double>;

using enum adjacency::Result;

Curve line(Uv const& a, Uv const& b) { return Curve::createLine(a, b, 0, 1); }
Curve polyline(Array<Uv> const& points) { return Curve::createPolyLine(points, 0, 1); }
Curve reversed(Curve curve) {
  curve.swapDirection();
  return curve;
}
Curve circle(double radius, Uv const& direction = {1, 0}) {
  return Curve::createCircle({5, 5}, radius * direction, radius * Uv(-direction.y, direction.x), 0,
                             1);
}

/// Compares curves in a square plane, where distances in the domain and in space are the same.
struct EdgeMatch : testing::Test {
  Face plane;
  double deviation = -1;

  EdgeMatch() { plane.surface()->copy(makeRectangle({}, {10, 0, 0}, {0, 10, 0})); }

  int compare(Curve const& a, Curve const& b, double tolerance, int numSamples = 5) {
    deviation = -1;
    return Face::checkAdjacency(&a, plane.surface(), &b, plane.surface(), tolerance, deviation,
                                numSamples);
  }
};

TEST_F(EdgeMatch, TellsTheSameEdgeAndItsDirection) {
  struct Case {
    char const* what;
    Curve a, b;
    double tolerance;
    int expected;
  };
  Curve const edge = line({1, 1}, {9, 1});
  Curve const arch = polyline({{1, 1}, {5, 3}, {9, 1}});
  Case const cases[] = {
      {"itself", edge, edge, 0.01, SAME_DIRECTION},
      {"reversed", edge, line({9, 1}, {1, 1}), 0.01, OPPOSITE},
      {"beside it", edge, line({1, 1.02}, {9, 1.02}), 0.01, DIFFERENT},
      {"beside it, within the tolerance", edge, line({9, 1.02}, {1, 1.02}), 0.03, OPPOSITE},
      {"another way between the same ends", arch, polyline({{1, 1}, {5, -1}, {9, 1}}), 0.1,
       DIFFERENT},
      {"a quarter shorter", line({0, 1}, {4, 1}), line({0, 1}, {2.9, 1}), 2, DIFFERENT},
      {"hardly shorter", line({0, 1}, {4, 1}), line({0, 1}, {3.1, 1}), 2, SAME_DIRECTION},
      {"a closed one", circle(3), circle(3), 0.01, SAME_DIRECTION},
      {"a closed one, reversed", circle(3), reversed(circle(3)), 0.01, OPPOSITE},
      {"closed ones that begin elsewhere", circle(3), circle(3, {0, 1}), 0.01, DIFFERENT},
      {"too short for inner samples", line({1, 1}, {1.0009, 1}), line({1, 1}, {1.0009, 1}), 0.01,
       SAME_DIRECTION},
      {"short ones, reversed", line({1, 1}, {1.0009, 1}), line({1.0009, 1}, {1, 1}), 0.01,
       OPPOSITE},
      {"no length", line({1, 1}, {1, 1}), line({1, 1}, {1, 1}), 0.01, DIFFERENT},
      {"no curve", {}, edge, 0.01, DIFFERENT},
  };
  for (Case const& c : cases) {
    for (int const numSamples : {5, 2}) {
      // Skips bent curves: with 2 samples only the ends are compared, so the result would differ.
      if (numSamples == 2 && c.a.numPoints() == 3) continue;
      EXPECT_EQ(compare(c.a, c.b, c.tolerance, numSamples), c.expected) << c.what << numSamples;
    }
    Array<double> parameters;
    Face::CheckAdjacencyData a, b;
    Face::prepareCheckAdjacencyData(parameters, a, &c.a, plane.surface(), c.tolerance);
    Face::prepareCheckAdjacencyData(parameters, b, &c.b, plane.surface(), c.tolerance);
    EXPECT_EQ(Face::checkAdjacency(parameters, a, b, c.tolerance, deviation, 5), c.expected)
        << c.what;
  }
}

TEST_F(EdgeMatch, MeasuresHowFarTheEdgesAreApart) {
  EXPECT_EQ(compare(line({1, 1}, {9, 1}), line({9, 1.02}, {1, 1.02}), 0.1), OPPOSITE);
  EXPECT_NEAR(deviation, 0.0004, 1e-12);
  EXPECT_EQ(compare(line({1, 1}, {9, 1}), line({1, 2}, {9, 2}), 0.1), DIFFERENT);
  EXPECT_EQ(deviation, -1);
}

TEST_F(EdgeMatch, MeasuresShortEdgesAlikeInAnyUnit) {
  double const scale = 1.0 / 1024;  // a power of two, so that scaling causes no rounding errors
  double deviations[2];
  for (double const unit : {1.0, scale}) {
    plane.surface()->copy(NURBSSurface::createPlane({}, {unit, 0, 0}, {0, unit, 0}, 0, 10, 0, 10));
    plane.surface()->setNurbsPointEpsilon(1e-4 * unit);
    EXPECT_EQ(compare(circle(0.001), circle(0.0011), 0.01 * unit), SAME_DIRECTION);
    deviations[unit == scale] = deviation / (unit * unit);
  }
  EXPECT_EQ(deviations[0], deviations[1]);
}

TEST_F(EdgeMatch, ComparesCurvesOfDifferentSurfaces) {
  Body const body = makeCylinder(5, 10);
  Face::TrimLoop const& wall = *body.face(0)->trimmingLoop(0);
  Face::TrimLoopSegment const& lid = *body.face(2)->trimmingLoop(0)->segment(0);
  // The upper edge of the wall is segment 2.
  int const expected[] = {DIFFERENT, DIFFERENT, OPPOSITE, DIFFERENT};
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(Face::checkAdjacency(wall.segment(i), wall.surface(), &lid, lid.surface(), 0.01,
                                   deviation, 5),
              expected[i]);
  }
}

TEST_F(EdgeMatch, ComparesCurvesOfOneDomain) {
  auto const compare = [](Curve const& a, Curve const& b, double tolerance) {
    return Face::checkEquality(&a, &b, tolerance, 5);
  };
  Curve const edge = line({1, 1}, {9, 1});
  EXPECT_EQ(compare(edge, edge, 0.01), SAME_DIRECTION);
  EXPECT_EQ(compare(edge, line({9, 1}, {1, 1}), 0.01), OPPOSITE);
  // The lines are 0.008 apart. That is within the tolerance, but ends may only differ by half of
  // it.
  EXPECT_EQ(compare(edge, line({1, 1.008}, {9, 1.008}), 0.01), DIFFERENT);
  EXPECT_EQ(compare(circle(3), reversed(circle(3)), 0.01), OPPOSITE);
  EXPECT_EQ(compare(polyline({{1, 1}, {5, 3}, {9, 1}}), polyline({{1, 1}, {5, -1}, {9, 1}}), 0.1),
            DIFFERENT);
  EXPECT_EQ(compare({}, edge, 0.01), DIFFERENT);
}

TEST(EdgeAngles, AreThoseBetweenTheNormals) {
  Body body = makeBox();
  linkEdges(body);
  Array<Vec3<double>> normals;
  Face::TrimLoopSegment& segment = *body.face(4)->trimmingLoop(0)->segment(0);
  EXPECT_NEAR(segment.maxAngleToNeighbor(0.01, normals), 90, 1e-9);
  ASSERT_GT(normals.size(), 2u);
  EXPECT_NEAR((normals[1] - Vec3<double>(-1, 0, 0)).length(), 0, 1e-12);
  segment.setNeighbor(nullptr);
  EXPECT_EQ(segment.maxAngleToNeighbor(0.01, normals), -1);

  Body tiny = makeBox({0.009, 0.009, 0.009});
  linkEdges(tiny);
  EXPECT_EQ(tiny.face(0)->trimmingLoop(0)->segment(0)->maxAngleToNeighbor(0.01, normals), -1);
}

}  // namespace
}  // namespace pxg::geometry
