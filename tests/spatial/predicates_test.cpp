#include "shapekernel/spatial/predicates.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using pxg::geometry::DelaunayPredicates;

struct Arithmetic : DelaunayPredicates {
  using DelaunayPredicates::Split;
  using DelaunayPredicates::Square;
  using DelaunayPredicates::Two_Diff;
  using DelaunayPredicates::Two_One_Product;
  using DelaunayPredicates::Two_Product;
  using DelaunayPredicates::Two_Sum;
};

int sign(auto x) { return (x > 0) - (x < 0); }

TEST(DelaunayPredicates, ComputeTheRoundingErrorsOfSumsAndProducts) {
  double const next = 1 + 0x1p-52;
  double x, y;
  Arithmetic::Two_Sum(1, 0x1p-60, x, y);
  EXPECT_EQ(std::pair(x, y), std::pair(1.0, 0x1p-60));
  Arithmetic::Two_Diff(1, 0x1p-60, x, y);
  EXPECT_EQ(std::pair(x, y), std::pair(1.0, -0x1p-60));
  Arithmetic::Split(next, x, y);
  EXPECT_EQ(std::pair(x, y), std::pair(1.0, 0x1p-52));
  Arithmetic::Two_Product(next, next, x, y);
  EXPECT_EQ(std::pair(x, y), std::pair(1 + 0x1p-51, 0x1p-104));
  Arithmetic::Square(next, x, y);
  EXPECT_EQ(std::pair(x, y), std::pair(1 + 0x1p-51, 0x1p-104));
  double words[4];
  Arithmetic::Two_One_Product(1, 0x1p-60, next, words[3], words[2], words[1], words[0]);
  EXPECT_EQ(words[3], next);
  EXPECT_EQ(words[2], 0x1p-60 * next);
  EXPECT_EQ(std::pair(words[1], words[0]), std::pair(0.0, 0.0));
}

// The true signs are computed with integers, whose products fit into 128 bits.
TEST(DelaunayPredicates, GiveTheTrueSignNextToALineAndACircle) {
  std::mt19937_64 random(1);
  int numZeros = 0, numCircleZeros = 0;
  for (int round = 0; round < 20000; ++round) {
    // Some points of a line are near its start and some are far away. Their differences have more
    // digits than a double can hold.
    std::int64_t const dx = random() % 1000 + 1, dy = random() % 1000 + 1;
    std::int64_t line[3][2];
    for (auto& point : line) {
      std::int64_t const t = random() % (std::uint64_t{1} << random() % 43);
      point[0] = t * dx;
      point[1] = t * dy + (random() % 4 == 0);
    }
    double p[4][2];
    for (int i = 0; i < 3; ++i) std::copy_n(line[i], 2, p[i]);
    __int128 const area = __int128(line[1][0] - line[0][0]) * (line[2][1] - line[0][1]) -
                          __int128(line[1][1] - line[0][1]) * (line[2][0] - line[0][0]);
    ASSERT_EQ(sign(DelaunayPredicates::counterclockwise(p[0], p[1], p[2])), sign(area)) << round;
    numZeros += area == 0;

    // Takes four points of the circle around (x, y) through (x + a, y + b), and changes a
    // coordinate of one of them by 1 at most.
    std::int64_t const a = random() % (1 << 28), b = random() % (1 << 28);
    std::int64_t const x = random() % (1 << 28), y = random() % (1 << 28);
    std::int64_t circle[4][2] = {{x + a, y + b}, {x - b, y + a}, {x - a, y + b}, {x + b, y - a}};
    circle[random() % 4][random() % 2] += std::int64_t(random() % 3) - 1;
    __int128 d[3][3];
    for (int i = 0; i < 4; ++i) std::copy_n(circle[i], 2, p[i]);
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 2; ++j) d[i][j] = circle[i][j] - circle[3][j];
      d[i][2] = d[i][0] * d[i][0] + d[i][1] * d[i][1];
    }
    __int128 determinant = 0;
    for (int i = 0; i < 3; ++i) {
      int const j = (i + 1) % 3, k = (i + 2) % 3;
      determinant += d[i][2] * (d[j][0] * d[k][1] - d[k][0] * d[j][1]);
    }
    ASSERT_EQ(sign(DelaunayPredicates::incircle(p[0], p[1], p[2], p[3])), sign(determinant))
        << round;
    numCircleZeros += determinant == 0;
  }
  EXPECT_GT(numZeros, 1000);
  EXPECT_GT(numCircleZeros, 1000);
}

TEST(DelaunayPredicates, AreExactWhereDifferencesAreRounded) {
  // Moves the corner (0, 0) of the unit square by so little that the rounded differences from the
  // other corners stay the same.
  double const a[] = {1, 0}, b[] = {1, 1}, c[] = {0, 1};
  for (double const shift : {0x1p-70, -0x1p-70, 0.0}) {
    double const d[] = {shift, shift}, e[] = {shift, -shift};
    EXPECT_EQ(sign(DelaunayPredicates::incircle(a, b, c, d)), sign(shift));
    // A point that moves along the circle's tangent always leaves the circle.
    EXPECT_EQ(sign(DelaunayPredicates::incircle(a, b, c, e)), shift == 0 ? 0 : -1);
    EXPECT_EQ(sign(DelaunayPredicates::counterclockwise(a, c, d)), 1);
    double const far[] = {1, -1}, opposite[] = {-1, 1};
    EXPECT_EQ(sign(DelaunayPredicates::counterclockwise(far, opposite, d)), -sign(shift));
  }
}

}  // namespace
