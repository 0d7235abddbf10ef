#include "shapekernel/spatial/polygon_clipper.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>

namespace {

using pxg::geometry::BoxClipper;
using pxg::geometry::ClipPoint;
using pxg::math::Vec2;

using Polygon = std::vector<Vec2<double>>;

constexpr double BOX[] = {2, 2, 7, 6};

BoxClipper clip(Polygon const& polygon,
                pxg::geometry::AxisIntersectionCallback callback = nullptr) {
  BoxClipper clipper;
  clipper.pieces.resize(1);
  for (Vec2<double> const& point : polygon) {
    ClipPoint corner;
    corner.point = point;
    corner.tag = static_cast<unsigned int>(clipper.pieces[0].size()) + 1;
    clipper.pieces[0].push_back(corner);
  }
  clipper.clipToBox(BOX, callback);
  return clipper;
}

double area(Polygon const& polygon) {
  double sum = 0;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    Vec2<double> const &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
    sum += (a.x * b.y - a.y * b.x) / 2;
  }
  return sum;
}

double area(BoxClipper::Piece const& piece) {
  Polygon polygon;
  for (ClipPoint const& corner : piece) polygon.push_back(corner.point);
  return area(polygon);
}

/// Returns the area of a polygon inside the box. Clips it in a simpler way, into a single polygon.
/// This polygon may contain edges that run back and forth along a side of the box, but these add no
/// area.
double areaInBox(Polygon polygon) {
  for (int side = 0; side < 4; ++side) {
    int const axis = side % 2;
    auto const depth = [&](Vec2<double> const& p) {
      return side < 2 ? p[axis] - BOX[side] : BOX[side] - p[axis];
    };
    Polygon inside;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
      Vec2<double> const &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
      if (depth(a) >= 0) inside.push_back(a);
      if (depth(a) * depth(b) < 0)
        inside.push_back(a + (b - a) * (depth(a) / (depth(a) - depth(b))));
    }
    polygon = inside;
  }
  return area(polygon);
}

TEST(PolygonClipper, TellsWhatIsLeftOfAPolygon) {
  struct Case {
    char const* name;
    Polygon polygon;
    unsigned int status;
    std::vector<double> areas;
  };
  double const nan = std::numeric_limits<double>::quiet_NaN();
  for (Case const& c : {
           Case{"beside the box", {{8, 0}, {9, 0}, {9, 9}}, BoxClipper::NOTHING_LEFT, {}},
           {"along a side, outside",
            {{7, 3}, {9, 4}, {7, 5}, {7, 4}},
            BoxClipper::NOTHING_LEFT,
            {}},
           {"around the box", {{0, 0}, {9, 0}, {9, 9}, {0, 9}}, BoxClipper::ON_SIDES, {20}},
           {"into the box", {{0, 3}, {4, 3}, {4, 5}, {0, 5}}, BoxClipper::CLIPPED, {4}},
           {"two prongs",
            {{0, 2.5}, {4, 2.5}, {4, 3}, {1, 3}, {1, 5}, {3, 5}, {3, 5.5}, {0, 5.5}},
            BoxClipper::CLIPPED,
            {1, 0.5}},
           {"no number", {{0, 3}, {4, nan}, {4, 5}, {0, 5}}, BoxClipper::NOTHING_LEFT, {}},
       }) {
    SCOPED_TRACE(c.name);
    BoxClipper const clipper = clip(c.polygon);
    EXPECT_EQ(clipper.status, c.status);
    ASSERT_EQ(clipper.pieces.size(), c.areas.size());
    for (std::size_t i = 0; i < c.areas.size(); ++i) {
      EXPECT_DOUBLE_EQ(area(clipper.pieces[i]), c.areas[i]);
    }
  }
}

// All corners have whole numbers as coordinates. So many of them lie exactly on the sides of the
// box, and edges overlap there.
TEST(PolygonClipper, LosesNoPartAndNoCornerWhereCornersLieOnTheBox) {
  std::mt19937 random(1);
  auto const upTo = [&](unsigned int n) { return random() % (n + 1); };
  for (int round = 0; round < 5000; ++round) {
    // Makes a jagged strip from its lower line, from left to right, and its upper line, from right
    // to left.
    Polygon strip, upper;
    for (unsigned int x = upTo(3), end = x + 2 + upTo(8); x <= end; ++x) {
      unsigned int const low = upTo(7);
      strip.emplace_back(x, low);
      upper.emplace_back(x, low + 1 + upTo(8 - low));
    }
    strip.insert(strip.end(), upper.rbegin(), upper.rend());
    if (round % 2) std::reverse(strip.begin(), strip.end());
    if (round % 4 < 2) {
      for (Vec2<double>& point : strip) std::swap(point.x, point.y);
    }
    BoxClipper const clipper = clip(strip);

    double sum = 0;
    std::vector<bool> isKept(strip.size() + 1);
    for (BoxClipper::Piece const& piece : clipper.pieces) {
      sum += area(piece);
      for (ClipPoint const& corner : piece) isKept[corner.tag] = true;
    }
    ASSERT_NEAR(sum, areaInBox(strip), 1e-9) << round;
    for (std::size_t i = 0; i < strip.size(); ++i) {
      Vec2<double> const& p = strip[i];
      bool const isInside = BOX[0] < p.x && p.x < BOX[2] && BOX[1] < p.y && p.y < BOX[3];
      ASSERT_TRUE(isKept[i + 1] || !isInside) << round;
    }
  }
}

TEST(PolygonClipper, LosesNothingBesideSlitsNarrowerThanItsRounding) {
  BoxClipper clipper;
  clipper.epsilon = 1e-4;
  clipper.pieces.resize(1);
  // The polygon has two slits, one from above and one from below. They lead through the left side
  // of the box and end inside the box.
  for (Vec2<double> const& point : Polygon{{0, 0},
                                           {9, 0},
                                           {9, 9},
                                           {0, 9},
                                           {0, 5.00003},
                                           {3, 4.50003},
                                           {3, 4.50001},
                                           {0, 5.00001},
                                           {0, 3.00002},
                                           {3, 3.60002},
                                           {3, 3.60001},
                                           {0, 3.00001}}) {
    clipper.pieces[0].push_back({});
    clipper.pieces[0].back().point = point;
  }
  clipper.clipToBox(BOX);
  ASSERT_EQ(clipper.pieces.size(), 1u);
  EXPECT_NEAR(area(clipper.pieces[0]), 20, 1e-3);
}

TEST(PolygonClipper, KeepsTheCornersOfAnOutlineThatRunsAlongASide) {
  BoxClipper const clipper = clip({{2, 1}, {5, 1}, {5, 9}, {2, 9}, {2, 5}, {2, 4}, {2, 3}});
  ASSERT_EQ(clipper.pieces.size(), 1u);
  std::vector<unsigned int> tags;
  for (ClipPoint const& corner : clipper.pieces[0]) {
    if (corner.tag) tags.push_back(corner.tag);
  }
  std::ranges::sort(tags);
  EXPECT_EQ(tags, (std::vector<unsigned int>{5, 6, 7}));
}

/// Clips against any line. A derived class only has to tell where the corners lie.
struct LineClipper : pxg::geometry::PolygonClipper {
  LineClipper(Vec2<double> const& point, Vec2<double> const& direction) {
    linePoint = point;
    lineDirection = direction;
    onBit = 0x10;
    innerBit = 0x100;
  }
  double depth(Vec2<double> const& p) const {
    return lineDirection.x * (p.y - linePoint.y) - lineDirection.y * (p.x - linePoint.x);
  }
  bool classify(Piece& piece) override {
    if (!PolygonClipper::classify(piece)) return false;
    for (ClipPoint& corner : piece) {
      double const d = depth(corner.point);
      corner.flags |= d > 0 ? innerBit : d == 0 ? onBit : 0;
    }
    return true;
  }
};

TEST(PolygonClipper, CutsAtAnyLineOnceItIsToldWhereCornersLie) {
  // A comb with its teeth upwards is clipped at the line x + 2 y = 10, which passes through one of
  // its corners.
  Polygon const comb = {{0, 0}, {10, 0}, {10, 9}, {8, 9}, {8, 2}, {6, 2},
                        {6, 9}, {4, 9},  {4, 2},  {2, 2}, {2, 9}, {0, 9}};
  for (double const sign : {1.0, -1.0}) {
    LineClipper clipper({0, 5}, {2 * sign, -1 * sign});
    clipper.pieces.resize(1);
    for (Vec2<double> const& point : comb) clipper.pieces[0].push_back({point});
    clipper.clipAgainstSide();
    double sum = 0;
    for (BoxClipper::Piece const& piece : clipper.pieces) {
      sum += area(piece);
      for (ClipPoint const& corner : piece) EXPECT_GE(clipper.depth(corner.point), -1e-12);
    }
    // Above the line there are three separate teeth. Below it there is one connected piece.
    EXPECT_EQ(clipper.pieces.size(), sign > 0 ? 3u : 1u);
    EXPECT_NEAR(sum, sign > 0 ? 40 : 22, 1e-9);
  }
}

TEST(PolygonClipper, AsksTheCallbackForCrossingsOfThePolygonOnly) {
  // Clipping at the left side leaves an edge along that side. The bottom side cuts this edge, too,
  // but the callback must not be called for it.
  auto const callback = [](void* data, ClipPoint const& a, ClipPoint const& b, double value,
                           int axis, double epsilon) {
    ClipPoint crossing = pxg::geometry::defaultAxisIntersection(data, a, b, value, axis, epsilon);
    crossing.tag = 100;
    return crossing;
  };
  BoxClipper const clipper = clip({{0, 0}, {4, 0}, {4, 4}, {0, 4}}, callback);
  ASSERT_EQ(clipper.pieces.size(), 1u);
  for (ClipPoint const& corner : clipper.pieces[0]) {
    bool const isBridged = corner.point == Vec2<double>(2, 2);
    bool const isPolygons = corner.point == Vec2<double>(4, 4);
    EXPECT_EQ(corner.tag, isBridged ? 0u : isPolygons ? 3u : 100u);
  }
}

}  // namespace
