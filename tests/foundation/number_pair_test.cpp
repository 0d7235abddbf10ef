#include "shapekernel/foundation/number_pair.h"

#include <gtest/gtest.h>

#include "shapekernel/foundation/vector.h"

namespace pxg::math {
namespace {

TEST(NumberPair, ComputesEachNumberLikeADouble) {
  double const numbers[] = {0.1, 1 / 3., -7.3e-9, 5.5e200, 2};
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      NumberPair const a(numbers + i), b(numbers + j);
      NumberPair const sum = a + b * a - a / b, root = sqrt(abs(a)), chosen = ifLess(a, b, a, -b);
      for (int k = 0; k < 2; ++k) {
        double const x = numbers[i + k], y = numbers[j + k];
        EXPECT_EQ(sum[k], x + y * x - x / y);
        EXPECT_EQ(root[k], std::sqrt(std::abs(x)));
        EXPECT_EQ(chosen[k], x < y ? x : -y);
        EXPECT_EQ(min(a, b)[k], std::min(x, y));
        EXPECT_EQ(max(a, b)[k], std::max(x, y));
      }
    }
  }
}

TEST(NumberPair, VectorsOfPairsBehaveLikeTwoVectors) {
  Vec3<double> const a(0.1, 0.7, -0.3), b(1.3, -0.2, 0.9), c(0.5, 0.5, 4.1);
  Vec3<NumberPair> const pair({a.x, b.x}, {a.y, b.y}, {a.z, b.z});
  Vec3<NumberPair> const cross = pair.cross(Vec3<NumberPair>(c));
  EXPECT_EQ(Vec3<double>(cross.x[0], cross.y[0], cross.z[0]), a.cross(c));
  EXPECT_EQ(Vec3<double>(cross.x[1], cross.y[1], cross.z[1]), b.cross(c));
}

}  // namespace
}  // namespace pxg::math
