/*
 * Compares the areas that two tessellators fill inside closed lines with areas worked out by hand,
 * and checks the area and inside test of such a line itself. `loop` appends corners to a shared
 * point array, and its line refers to them by index, so the array has to outlive the line.
 * `areaInside` reads the sum kept by one tessellator, while `areaBetween` adds up the triangles of
 * the other. Both start the tessellation before they read a result.
 */
#include "shapekernel/spatial/polygon_triangulators.h"

#include <gtest/gtest.h>

#include <random>

#include "shapekernel/spatial/point_distances.h"

namespace {

using namespace pxg::geometry;
using pxg::math::Vec2;
using pxg::math::Vec3;

using Points = Array<Vec3<double>>;
using PolyLine = IndexedPolyLine<Points>;

/// Appends the corners to the points and returns a closed line through them.
PolyLine loop(Points& points, std::vector<Vec3<double>> const& corners) {
  PolyLine line(&points);
  // Taken before the corners are appended: the second square in an array gets the indices 4, 5, 6,
  // 7, 4.
  auto const first = static_cast<unsigned int>(points.size());
  for (auto const& corner : corners) {
    line.pushBack(static_cast<unsigned int>(points.size()));
    points.pushBack(corner);
  }
  line.pushBack(first);
  return line;
}

std::vector<Vec3<double>> square(double low, double high, bool clockwise) {
  std::vector<Vec3<double>> corners = {
      {low, low, 0}, {high, low, 0}, {high, high, 0}, {low, high, 0}};
  if (clockwise) std::reverse(corners.begin(), corners.end());
  return corners;
}

double areaInside(PolyLine const& line) {
  PolygonTessellator tessellator(line);
  tessellator.startTessellation();
  return tessellator.area();
}

double areaBetween(Array<PolyLine*> const& lines) {
  Polygon3DTessellator tessellator(lines);
  tessellator.startTessellation();
  Points const& corners = tessellator.meshPoints();
  double area = 0;
  for (std::size_t i = 0; i < corners.size(); i += 3) {
    area += pxg::math::triangleArea(corners[i], corners[i + 1], corners[i + 2]);
  }
  return area;
}

TEST(PolygonTriangulators, FillLoopsOfBothDirectionsAndLeaveHolesOut) {
  Points points;
  PolyLine outer = loop(points, square(0, 4, false));
  PolyLine outerReversed = loop(points, square(0, 4, true));
  PolyLine hole = loop(points, square(1, 2, true));
  PolyLine island = loop(points, square(1, 2, false));
  EXPECT_DOUBLE_EQ(areaInside(outer), 16);
  EXPECT_DOUBLE_EQ(areaInside(outerReversed), 16);
  // An inner loop cuts a hole only if it runs against the outer one: 16 - 1 = 15. In the same
  // direction, the inner square stays filled and counts once.
  EXPECT_DOUBLE_EQ(areaBetween({&outer, &hole}), 15);
  EXPECT_DOUBLE_EQ(areaBetween({&outer, &island}), 16);

  // The first polygon stands upright in space. The second one crosses itself; only the larger of
  // its two loops is filled, because the other one runs in the opposite direction.
  PolyLine upright = loop(points, {{0, 0, 0}, {0, 0, 3}, {0, 2, 3}, {0, 2, 0}});
  EXPECT_DOUBLE_EQ(areaBetween({&upright}), 6);
  // Two edges cross at (1.5, 1.5). The larger loop has the area 6 * 4.5 / 2 = 13.5, the smaller
  // one 2 * 1.5 / 2 = 1.5.
  PolyLine bowTie = loop(points, {{0, 0, 0}, {6, 6, 0}, {6, 0, 0}, {0, 2, 0}});
  EXPECT_NEAR(areaBetween({&bowTie}), 13.5, 1e-12);
}

TEST(PolygonTriangulators, MeasureTheAreaAfterMappingTheCorners) {
  struct Stretched : PolygonTessellator {
    using PolygonTessellator::PolygonTessellator;
    // Turns the 2 by 2 square into a 2 by 6 rectangle. Without the mapping, the area would be 4.
    void mapVertex(Vec3<double>& corner) override { corner = {corner.x, 0, 3 * corner.y}; }
  };
  Points points;
  PolyLine const line = loop(points, square(0, 2, false));
  Stretched tessellator(line);
  tessellator.startTessellation();
  EXPECT_DOUBLE_EQ(tessellator.area(), 12);
}

TEST(PolygonTriangulators, SurviveBrokenLoops) {
  Points points;
  PolyLine none(&points), single(&points);
  points.pushBack({1, 2, 3});
  single.pushBack(0);
  EXPECT_EQ(areaInside(none), 0);
  EXPECT_EQ(areaInside(single), 0);
  EXPECT_EQ(areaBetween({&none, &single}), 0);

  for (double const bad : {std::nan(""), std::numeric_limits<double>::infinity()}) {
    auto corners = square(0, 2, false);
    corners[1].y = bad;
    // Without the broken corner, the triangle (0, 0), (2, 2), (0, 2) remains.
    EXPECT_DOUBLE_EQ(areaInside(loop(points, corners)), 2);
  }

  std::mt19937 random(1);
  for (int i = 0; i < 2000; ++i) {
    std::vector<Vec3<double>> corners(random() % 12);
    for (auto& c : corners) c = {double(random() % 4), double(random() % 4), double(random() % 2)};
    PolyLine line = loop(points, corners);
    // Passing the line twice makes all its edges coincide. A NaN area fails here too, because
    // comparing it gives false.
    EXPECT_GE(areaBetween({&line, &line}), 0);
  }
}

TEST(IndexedPolyLine, KnowsItsAreaAndInside) {
  Array<Vec2<double>> points = {{0, 0}, {4, 0}, {4, 4}, {2, 1}, {0, 4}};
  IndexedPolyLine<Array<Vec2<double>>> line(&points);
  for (unsigned int i = 0; i < 5; ++i) line.pushBack(i);
  EXPECT_FALSE(line.isInside({1, 1}));
  EXPECT_EQ(line.signedArea(), 0);
  // Repeating the first index closes the line; until then it has no area and no inside. The cross
  // products 0 + 16 - 4 + 8 + 0 = 20 are then halved.
  line.pushBack(0);
  EXPECT_EQ(line.signedArea(), 10);
  EXPECT_TRUE(line.isInside({1, 1}));
  EXPECT_TRUE(line.isInside({3.5, 3}));
  EXPECT_FALSE(line.isInside({2, 2}));
  EXPECT_FALSE(line.isInside({5, 1}));
  EXPECT_EQ(line.boundingBox().max, Vec2<double>(4, 4));
}

}  // namespace
