/*
 * Compares the cells that segments and triangles cover with cells listed by hand or taken from a
 * line equation. `cellsOf` follows the iterator of either shape until it stops, so the order of
 * the cells counts as well. Triangles are limited to a raster given to their constructor; segments
 * have none.
 */
#include "shapekernel/spatial/rasterization.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

using namespace pxg::geometry::rasterization;

using Cell = Vec2<int>;
using Cells = std::vector<Cell>;

template <typename Shape>
Cells cellsOf(Shape const& shape) {
  Cells cells;
  for (auto cell = shape.rasterize(); !cell.stop(); ++cell) cells.push_back(*cell);
  return cells;
}

/// The cells from `first` to `last` in row y.
struct Row {
  int first, last, y;
};
/// Returns the cells of all rows, one after the other.
Cells rows(std::vector<Row> const& rows) {
  Cells cells;
  for (Row const& row : rows) {
    for (int x = row.first; x <= row.last; ++x) cells.push_back({x, row.y});
  }
  return cells;
}

TEST(Rasterization, SegmentsRunUpwardsFromCellToCell) {
  // At x = 1 the line is at y = 0.5, halfway between two rows, and the lower cell is taken.
  EXPECT_EQ(cellsOf(LineSegment2D({0, 0}, {2, 1})), (Cells{{0, 0}, {1, 0}, {2, 1}}));
  EXPECT_EQ(cellsOf(LineSegment2D({3, 0}, {0, 0})), (Cells{{3, 0}, {2, 0}, {1, 0}, {0, 0}}));
  // A segment starts at its lower end whatever the order of its ends. The level one above keeps
  // the order given.
  EXPECT_EQ(cellsOf(LineSegment2D({0, 3}, {0, 0})), (Cells{{0, 0}, {0, 1}, {0, 2}, {0, 3}}));
  EXPECT_EQ(cellsOf(LineSegment2D({5, 5}, {5, 5})), (Cells{{5, 5}}));

  LineSegment2D const slope({-7, 9}, {4, -20});
  EXPECT_EQ(slope.rasterStartPoint(), Cell(4, -20));
  EXPECT_EQ(slope.rasterEndPoint(), Cell(-7, 9));
  EXPECT_EQ(slope.numScanLines(), 30);
  Cells const cells = cellsOf(slope);
  ASSERT_EQ(cells.size(), 30u);
  for (Cell const& c : cells) {
    // The line moves 11 cells to the left over 29 rows. It is steep, so each of the 30 rows has
    // one cell.
    double const x = 4 - 11.0 / 29 * (c.y + 20);
    EXPECT_LE(std::abs(c.x - x), 0.5);
  }

  int const far = std::numeric_limits<int>::max();
  // The width of 2 * far does not fit into an int. The slope is just above 1/2, so three steps
  // rise by a little over 1.5, which rounds from row -1 to row 1.
  LineSegment2D const across({-far, -1}, {far, far});
  auto walk = across.rasterize();
  for (int i = 0; i < 3; ++i) ++walk;
  EXPECT_EQ(*walk, Cell(3 - far, 1));
}

TEST(Rasterization, TrianglesTakeCellsByTheirCentres) {
  Vec2<int> const raster(8, 8);
  Triangle2D const triangle({0, 0}, {4, 0}, {0, 4}, false, raster);
  Cells const half = rows({{0, 3, 0}, {0, 2, 1}, {0, 1, 2}, {0, 0, 3}});
  EXPECT_EQ(cellsOf(triangle), half);
  EXPECT_TRUE(triangle.isInside({0.5f, 0.5f}));
  EXPECT_FALSE(triangle.isInside({3, 3}));
  EXPECT_EQ(triangle.rasterize().barycentricCoords(), Vec3<float>(1, 0, 0));

  // A triangle is enlarged only if its corners run counterclockwise.
  EXPECT_EQ(cellsOf(Triangle2D({0, 0}, {4, 0}, {0, 4}, true, raster)),
            rows({{0, 4, 0}, {0, 3, 1}, {0, 2, 2}, {0, 1, 3}, {0, 0, 4}}));
  EXPECT_EQ(cellsOf(Triangle2D({0, 0}, {0, 4}, {4, 0}, true, raster)), half);

  // The centres (2.5, 1.5) and (1.5, 2.5) lie on the sloped edge and count. Those on the left and
  // lower edges, at 0.5, do not.
  EXPECT_EQ(cellsOf(Triangle2D({0.5f, 0.5f}, {3.5f, 0.5f}, {0.5f, 3.5f}, false, raster)),
            rows({{1, 2, 1}, {1, 1, 2}}));
  // The first rows of this triangle contain no cell whose centre lies inside.
  EXPECT_EQ(cellsOf(Triangle2D({0.2f, 0.2f}, {10.3f, 3.3f}, {10.4f, 3.5f}, false, {16, 16})),
            rows({{7, 7, 2}}));
}

TEST(Rasterization, TrianglesWithoutCellsInTheRasterGiveNone) {
  float const nan = std::nanf(""), infinity = std::numeric_limits<float>::infinity();
  Vec2<float> const a(0, 0), b(4, 0), c(0, 4), left(-9, 0);
  EXPECT_TRUE(cellsOf(Triangle2D(b, b, b, true, {8, 8})).empty());
  // The shifted triangle spans x from -9 to -5, left of the raster.
  EXPECT_TRUE(cellsOf(Triangle2D(a + left, b + left, c + left, false, {8, 8})).empty());
  EXPECT_TRUE(cellsOf(Triangle2D(a, b, c, false, {0, 8})).empty());
  for (float const bad : {nan, infinity, -1e30f}) {
    EXPECT_TRUE(cellsOf(Triangle2D(a, b, {0, bad}, false, {8, 8})).empty());
    EXPECT_TRUE(cellsOf(Triangle2D(a, b, {bad, 4}, true, {8, 8})).empty());
  }
}

TEST(Rasterization, TrianglesFarLargerThanTheRasterCostNoMore) {
  Cells const whole = rows({{0, 2, 0}, {0, 2, 1}});
  for (int i = 0; i < 1000; ++i) {
    // Walking through all rows of such a triangle, about 2e9, would make the 1000 rounds endless.
    // Odd rounds enlarge it.
    EXPECT_EQ(cellsOf(Triangle2D({-1e9f, -1e9f}, {1e9f, -1e9f}, {0, 1e9f}, i % 2, {3, 2})), whole);
  }
}

}  // namespace
