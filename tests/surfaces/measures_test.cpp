#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;

namespace {

using Surface = NURBSSurface;
using Vec = Vec3<double>;
using DomainCurve = Surface::DomainCurve;

constexpr double PI = std::numbers::pi;

}  // namespace

TEST(SurfaceMeasures, CurvesHaveTheirLengthOnTheSurface) {
  Surface const cylinder = Surface::createCone({}, {1, 0, 0}, {0, 1, 0}, 2, 2, 0, 0, 6);
  DomainCurve const around = DomainCurve::createLine({0, 1}, {2 * PI, 1}, 0, 1);
  Array<double> parameters;
  Array<Vec> points, normals;
  double const length = cylinder.arcLength(parameters, points, normals, around, 1e-5);
  EXPECT_NEAR(length, 4 * PI, 1e-4);
  EXPECT_EQ(parameters.front(), 0);
  EXPECT_EQ(parameters.back(), 1);
  for (std::size_t i = 0; i < points.size(); ++i) {
    EXPECT_LE((points[i] - Vec(0, 0, 1) - 2.0 * normals[i]).length(), 1e-9);
  }
  double longestChord;
  EXPECT_EQ(cylinder.arcLength(parameters, points, longestChord, around, 1e-5), length);
  EXPECT_GE(longestChord, length / double(points.size() - 1));
  EXPECT_LE(longestChord, 2 * length / double(points.size() - 1));
  // Because of symmetry, a third of the domain has a third of the length.
  EXPECT_NEAR(cylinder.arcLength(around, 1.0 / 3, 2.0 / 3, 1e-5), length / 3, 1e-4);

  cylinder.enableFixedParameterEval(1);
  cylinder.setFixedV(1, 0);
  EXPECT_NEAR(cylinder.arcLengthFixedV(0, 4 * PI / 3, 1e-5), 8 * PI / 3, 1e-4);
  cylinder.setFixedU(1, 0);
  EXPECT_NEAR(cylinder.arcLengthFixedU(1, 5.5, 1e-5), 4.5, 1e-12);
}

TEST(SurfaceMeasures, CurvesFollowEachCornerOfASurface) {
  // 1,000 strips that lead up and down, each of them sqrt(2) wide
  constexpr int COUNT = 1000;
  Array<Vec> points;
  Array<double> knots;
  Array<int> multiplicities(COUNT + 1, 1);
  multiplicities.front() = multiplicities.back() = 2;
  for (int i = 0; i <= COUNT; ++i) knots.push_back(double(i) / COUNT);
  for (int y : {0, 1}) {
    for (int i = 0; i <= COUNT; ++i) points.emplace_back(i, y, i % 2);
  }
  Surface const pleats(1, 1, points, {}, knots, multiplicities, {0, 1}, {2, 2}, 0);
  double const length = COUNT * std::numbers::sqrt2;
  DomainCurve const line = DomainCurve::createLine({0, 0}, {1, 0}, 0, 1);
  EXPECT_NEAR(pleats.arcLength(line, 0.01), length, 1e-6);
  EXPECT_NEAR(pleats.arcLength(line, 0.25, 0.5, 0.01), length / 4, 1e-6);
  DomainCurve const polyline =
      DomainCurve::createPolyLine(Array<Vec2<double>>{{1, 0}, {0.3, 0}, {0, 0}}, 0, 1);
  EXPECT_NEAR(pleats.arcLength(polyline, 0.01), length, 1e-6);
  // a curve of degree 2 along the same line
  DomainCurve const curve(2, Array<Vec2<double>>{{0, 0}, {0.3, 0}, {1, 0}}, {}, {0, 1}, {3, 3});
  EXPECT_NEAR(pleats.arcLength(curve, 0.01), length, 0.02 * length);
}

TEST(SurfaceMeasures, AnEmptyRangeHasNoLength) {
  Surface const plane = makePatch({}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0});
  DomainCurve const line = DomainCurve::createLine({0, 0}, {1, 0}, 0, 1);
  for (auto [start, end] : {std::pair{0.5, 0.5}, {0.7, 0.2}, {0.0, std::nan("")}}) {
    Array<double> parameters{1, 2, 3};
    Array<Vec> points(7);
    double longestChord = 9;
    EXPECT_EQ(plane.arcLength(parameters, points, longestChord, line, start, end, 0.1), 0);
    EXPECT_TRUE(parameters.empty() && points.empty());
    EXPECT_EQ(longestChord, 0);
  }
  EXPECT_EQ(plane.arcLength(line, 0.25, 0.5, 0), 0.25);
}

TEST(SurfaceMeasures, AreasAreThoseOfKnownShapes) {
  double const sine = 0.5;  // a rhombus with an angle of 30 degrees
  Surface const rhombus =
      makePatch({}, {1, 0, 0}, {std::sqrt(0.75), sine, 0}, {1 + std::sqrt(0.75), sine, 0});
  EXPECT_NEAR(rhombus.surfaceArea(0.1), sine, 1e-12);
  Surface const ball = makeBall(10);
  EXPECT_NEAR(ball.surfaceArea(1e-3) / (400 * PI), 1, 1e-3);
  EXPECT_FALSE(ball.isBezierEvalEnabled() || ball.isFixedParameterEvalEnabled());
  EXPECT_EQ(Surface().surfaceArea(1), 0);

  EXPECT_FALSE(rhombus.isDegenerated(0.49));
  EXPECT_TRUE(rhombus.isDegenerated(0.51));
  EXPECT_TRUE(Surface().isDegenerated(0));
  // The computation stops as soon as the area is large enough.
  EXPECT_FALSE(makeBall(1e6).isDegenerated(1e-12));
}

TEST(SurfaceMeasures, TheNormalConeContainsAllNormals) {
  Vec axis;
  double angle;
  makePatch({}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}).normalCone(axis, angle, 0.1);
  EXPECT_EQ(axis, Vec(0, 0, 1));
  EXPECT_NEAR(angle, 0, 1e-7);
  Surface cap = makeBall(1);
  cap.trimV(1, Surface::VMin);
  cap.normalCone(axis, angle, 0.01);
  EXPECT_LE((axis - Vec(0, 0, 1)).length(), 0.05);
  EXPECT_NEAR(angle, PI / 2, 0.05);
  Surface().normalCone(axis, angle, 0.01);
  EXPECT_EQ(axis, Vec());
}

TEST(SurfaceMeasures, SurfacesWithRowsOfDifferentLengthsAreNotEqual) {
  Knots const few{{0, 1}, {3, 3}}, many{{0, 1}, {4, 4}};
  Surface const sheet = makeSheet(2, few, 2, few);
  Surface other = sheet;
  EXPECT_TRUE(sheet.isEqual(other, 0));
  other.setKnotU(1, 1.01);
  EXPECT_TRUE(sheet.isEqual(other, 0.02));
  EXPECT_TRUE(sheet.isNotEqual(other, 0.001));
  // The surfaces have the same number of points, but in rows of different lengths.
  Knots const u{{0, 1, 2, 3}, {2, 1, 1, 2}}, v{{0, 1, 2}, {2, 1, 2}}, w{{0, 1, 2}, {2, 2, 2}};
  EXPECT_FALSE(makeSheet(1, w, 1, v).isEqual(makeSheet(1, v, 1, w), 1e9));
  EXPECT_FALSE(makeSheet(1, u, 1, u).isEqual(makeSheet(1, u, 1, u, false), 1e9));
}
