#include "shapekernel/foundation/vector.h"

#include <gtest/gtest.h>

#include <numbers>
#include <sstream>

#include "shapekernel/foundation/bounding_box.h"

using namespace pxg::math;
using Vector = Vec3<double>;

TEST(Vector, IsZeroWhenTooShortToNormalise) {
  for (double x : {0.0005, 0.001}) EXPECT_EQ(Vector(x, 0, 0).normalized(0.001), Vector());
  Vector v(3, 4, 0);
  EXPECT_EQ(v.normalize(0.001), 5);
  EXPECT_EQ(v, Vector(0.6, 0.8, 0));
}

TEST(Vector, MeasuresAnglesAndDistances) {
  EXPECT_EQ(Vector(1, 0, 0).angle({-2, 0, 0}), std::numbers::pi);
  Vector const v(0.1, 0.2, 0.3);
  EXPECT_NEAR(v.angle(v * 3), 0, 1e-7);
  EXPECT_EQ(squaredDistanceToLine({0, 1, 0}, {}, {2, 0, 0}, 4), 1);
  EXPECT_EQ(squaredDistanceToLine({0, 1, 1}, {}, {}, 0), 2);
  EXPECT_EQ(Vector::axis(1).cross(Vector::axis(2)), Vector::axis(3));
  std::ostringstream out;
  out << Vec3<float>(1, 2.5f, 3);
  EXPECT_EQ(out.str(), "[1 2.5 3]");
}

TEST(Vector, ComparesInSeveralWays) {
  double const nan = std::nan("");
  struct {
    Vector a, b;
    double eps;
    unsigned int mode;
    bool equal;
  } const cases[] = {
      {{1000000, 0, 1}, {1000000.5, 5e-7, 1}, 1e-6, EQUAL_RELATIVE, true},
      {{1, 0, 0}, {1.1, 0, 0}, 1e-6, EQUAL_RELATIVE, false},
      {{nan, 0, 0}, {nan, 0, 0}, 1, EQUAL_RELATIVE, false},
      {{0, 0, 0}, {1, 1, 1}, 3, EQUAL_SUM, true},
      {{0, 0, 0}, {1, 1, 1}, 2.9, EQUAL_SUM, false},
      {{0, 0, 0}, {3, 4, 0}, 5, EQUAL_DISTANCE, true},
      {{0, 0, 0}, {3, 4, 0}, 4.9, EQUAL_DISTANCE, false},
      {{0, 0, 0}, {1, 1, 1}, 1, EQUAL_COMPONENTS, true},
      {{0, 0, 0}, {1, 1, nan}, 1, EQUAL_COMPONENTS, false},
  };
  for (auto const& c : cases) {
    EXPECT_EQ(c.a.isEqual(c.b, c.eps, c.mode), c.equal) << c.mode << ' ' << c.eps;
  }
}

TEST(BoundingBox, GrowsByPointsThatAreNumbers) {
  BoundingBox<Vector> box;
  EXPECT_TRUE(box.isEmpty());
  box.extend(Vector(1, 2, 3));
  EXPECT_EQ(box, BoundingBox<Vector>({1, 2, 3}, {1, 2, 3}));
  box.extend(BoundingBox<Vector>({0, 5, 0}, {0, 5, 9}));
  box.extend(Vector(std::nan(""), 3, 3));
  EXPECT_EQ(box, BoundingBox<Vector>({0, 2, 0}, {1, 5, 9}));
  EXPECT_TRUE(box.contains({1, 5, 0}));
  EXPECT_FALSE(box.contains({1, 5, -1}));
  EXPECT_EQ(box.squaredDistance({1, 5, 4}), 0);
  EXPECT_EQ(box.squaredDistance({3, 1, 10}), 4 + 1 + 1);
}
