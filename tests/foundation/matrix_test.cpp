/*
 * Checks 4x4 matrices and their use on vectors: storage order, products, inverses, norms, and how
 * rotations are built and taken apart. One rotation can be described by different angles or axes,
 * so the loops over many rotations build a matrix again from the parts that were found and compare
 * the matrices. Random inputs come from a fixed seed, so failures repeat.
 */
#include "shapekernel/foundation/matrix.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

using namespace pxg::math;
using Matrix = Mat4<double>;
using Vector = Vec3<double>;

namespace {

void expectNear(Vector const& a, Vector const& b, double eps = 1e-12) {
  EXPECT_TRUE(a.isEqual(b, eps)) << "(" << a.x << ", " << a.y << ", " << a.z << ") is not (" << b.x
                                 << ", " << b.y << ", " << b.z << ")";
}

struct Random {
  std::mt19937 engine{7};
  double operator()(double from, double to) {
    return std::uniform_real_distribution<double>(from, to)(engine);
  }
  Vector vector(double from, double to) {
    // Braces are evaluated from left to right, so x, y and z are drawn in this order.
    return {(*this)(from, to), (*this)(from, to), (*this)(from, to)};
  }
};

template <typename M>
concept IsMadeFromZero = requires {
  M(0);
};
// A bare 0 must not compile as a matrix. The zero matrix is asked for with Matrix::ZERO.
static_assert(!IsMadeFromZero<Matrix>);

}  // namespace

TEST(Matrix, IsStoredColumnByColumnAndMultipliesColumnVectors) {
  Matrix const m(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
  EXPECT_EQ(m(1, 0), 1);
  EXPECT_EQ(m(0, 3), 12);
  EXPECT_EQ(m.transposed()(0, 1), 1);
  // This is column 0 plus twice column 3, so the first element is 0 + 2 * 12 = 24.
  EXPECT_EQ(m * Vec4<double>(1, 0, 0, 2), Vec4<double>(24, 27, 30, 33));
  EXPECT_EQ(m.multAffineMatPoint({1, 0, 0}), Vector(12, 14, 16));
  EXPECT_EQ(m.multAffineMatDir({0, 1, 0}), Vector(4, 5, 6));
  EXPECT_EQ(m.multProjMatPoint({0, 0, 1}), Vec4<double>(20, 22, 24, 26));
  // The flag tells whether the three vectors are rows (true) or columns (false).
  EXPECT_EQ(Matrix({1, 2, 3}, {4, 5, 6}, {7, 8, 9}, false).multAffineMatDir({1, 0, 0}),
            Vector(1, 2, 3));
  EXPECT_EQ(Matrix({1, 2, 3}, {4, 5, 6}, {7, 8, 9}, true)(0, 2), 3);
  EXPECT_EQ(Matrix(Matrix::ZERO).norm(0), 0);

  // In a product, the right factor is applied first.
  Matrix shiftThenScale = Matrix().setScale({2, 2, 2});
  shiftThenScale *= Matrix().setTranslation({1, 0, 0});
  EXPECT_EQ(shiftThenScale.multAffineMatPoint({0, 0, 0}), Vector(2, 0, 0));
}

TEST(Matrix, TimesItsInverseIsTheIdentity) {
  Random random;
  for (int i = 0; i < 100; ++i) {
    Matrix m;
    for (int k = 0; k < 16; ++k) m[k] = random(-1, 1);
    double const scale = m.inverted().norm(0);
    // Rounding errors grow with the elements of the inverse, which are large for a nearly singular
    // matrix, so the tolerance grows with them.
    EXPECT_TRUE((m * m.inverted()).isIdentity(1e-14 * scale * scale));
    EXPECT_NEAR((m * m).det(), m.det() * m.det(), 1e-14);
  }
  EXPECT_EQ(Matrix().setTranslation({1, 2, 3}).inverted(), Matrix().setTranslation({-1, -2, -3}));
  // A singular matrix has no inverse, and the result is the zero matrix.
  EXPECT_EQ(Matrix().setScale({1, 0, 1}).inverted(), Matrix(Matrix::ZERO));
  EXPECT_EQ(Mat4<float>().setScale({2, 4, 8}).inverted(),
            Mat4<float>().setScale({.5f, .25f, .125f}));
}

TEST(Matrix, CanBeComparedByDifferentNorms) {
  Matrix row(Matrix::ZERO);
  row(2, 0) = 1, row(2, 1) = -2, row(2, 2) = 3;
  EXPECT_EQ(row.norm(NORM_ROW_SUM), 6);
  EXPECT_EQ(row.norm(NORM_COLUMN_SUM), 3);
  EXPECT_EQ(row.norm(NORM_FOUR_TIMES_MAXIMUM), 12);
  EXPECT_EQ(row.norm(NORM_MAXIMUM), 3);
  EXPECT_DOUBLE_EQ(row.norm(NORM_EUCLIDEAN), std::sqrt(14));

  Matrix shifted;
  for (int i = 0; i < 16; ++i) shifted[i] += 0.06;
  // Each element is off by 0.06, which is below 0.1, but the differences in a row sum up to 0.24.
  EXPECT_TRUE(shifted.isIdentity(0.1, EQUAL_ELEMENTS));
  EXPECT_FALSE(shifted.isIdentity(0.1, NORM_ROW_SUM));
  shifted[3] = std::nan("");
  EXPECT_FALSE(shifted.isIdentity(0.1, NORM_MAXIMUM));
  // Compared element by element, a NaN doesn't count as a difference. isFinite() finds it.
  EXPECT_TRUE(shifted.isIdentity(0.1, EQUAL_ELEMENTS));
  EXPECT_FALSE(shifted.isFinite());
  EXPECT_NE(shifted, shifted);
}

TEST(Matrix, RotatesCounterClockwise) {
  expectNear(Matrix().setEulerXYZ(90, 0, 0, true).multAffineMatDir({0, 1, 0}), {0, 0, 1});
  expectNear(Matrix().setEulerXYZ(0, 90, 0, true).multAffineMatDir({0, 0, 1}), {1, 0, 0});
  expectNear(Matrix().setEulerZYX(0, 0, 90, true).multAffineMatDir({1, 0, 0}), {0, 1, 0});
  // XYZ stands for the product X Y Z of the three rotations, so the rotation about z is applied
  // first.
  expectNear(Matrix().setEulerXYZ(90, 0, 90, true).multAffineMatDir({1, 0, 0}), {0, 0, 1});
  expectNear(Matrix().setEulerZYX(90, 0, 90, true).multAffineMatDir({1, 0, 0}), {0, 1, 0});
  double const third = 1 / std::sqrt(3);
  Matrix const m = Matrix().setTransformAxisRotationScale({1, 0, 0}, {2, 3, 4},
                                                          {third, third, third, 120}, true);
  // The scale makes z 4 long, the turn by 120 degrees about the diagonal takes z to x, and the
  // shift adds 1, which gives 5.
  expectNear(m.multAffineMatPoint({0, 0, 1}), {5, 0, 0});
}

TEST(Matrix, IsDecomposedIntoTranslationAnglesAndScale) {
  Vector t, angles, s;
  Matrix m = Matrix().setTransformTZYXS({5, 6, 7}, {10, 20, 30}, {2, 3, 4}, true);
  m.explodeTZYXS(t, angles, s, true);
  EXPECT_EQ(t, Vector(5, 6, 7));
  expectNear(angles, {10, 20, 30});
  expectNear(s, {2, 3, 4});
  m.removeScale();
  expectNear(m.scalePart(), {1, 1, 1});
  // The determinant 2 * 3 * -4 is negative, and the sign goes to all three factors. With a
  // determinant of 0, the factors 2 and 3 become negative too.
  expectNear(Matrix().setScale({2, 3, -4}).scalePart(), {-2, -3, -4});
  expectNear(Matrix().setScale({2, 3, 0}).scalePart(), {-2, -3, 0});
}

TEST(Matrix, IsDecomposedIntoAnglesNearPreviousOnes) {
  Random random;
  Vector t, angles, s;
  for (int i = 0; i < 1000; ++i) {
    bool const degrees = i % 2;
    double const half = degrees ? 180 : std::numbers::pi;
    Vector const made = random.vector(-3 * half, 3 * half);
    // The previous angles lie within 6 degrees of the real ones, which can be up to three half
    // turns away from 0. The decomposition has to add the right full turns.
    Vector const previous = made + random.vector(-half / 30, half / 30);
    Matrix const m = Matrix().setTransformTZYXS({}, made, {1, 2, 3}, degrees);
    m.explodeTZYXS(t, angles, s, previous, degrees);
    EXPECT_TRUE(Matrix().setTransformTZYXS(t, angles, s, degrees).isEqual(m, 1e-9));
    // When y is near a quarter turn, rotations about x and z have almost the same effect. The
    // angles can then differ from those that made the matrix.
    if (std::abs(std::cos(made.y / half * std::numbers::pi)) > 0.3)
      expectNear(angles, made, 1e-9 * half);
  }
  Matrix const m = Matrix().setEulerZYX(-10, 0, 0, true);
  m.explodeTZYXS(t, angles, s, {350, 0, 0}, true);
  expectNear(angles, {350, 0, 0}, 1e-9);
  // Previous angles that aren't finite give no hint, so the result is -10 and not 350.
  m.explodeTZYXS(t, angles, s, {HUGE_VAL, std::nan(""), 0}, true);
  expectNear(angles, {-10, 0, 0}, 1e-9);
}

TEST(Matrix, AxisAndAngleOfARotationAreFound) {
  Vector axis;
  double angle;
  Matrix::identity.decomposeAxisRotation(axis, angle, true, 1e-9);
  EXPECT_EQ(axis, Vector(1, 0, 0));
  EXPECT_EQ(angle, 0);
  Matrix().setEulerXYZ(0, 0, 90, true).decomposeAxisRotation(axis, angle, true, 1e-9);
  // A turn by -90 degrees about -z is the same rotation as one by 90 about z.
  expectNear(axis, {0, 0, -1});
  EXPECT_DOUBLE_EQ(angle, -90);

  for (double degrees : {180., 179.999, 30., -100.}) {
    for (int i = 1; i < 27; ++i) {
      Vector a(i % 3 - 1, i / 3 % 3 - 1, i / 9 - 1);
      // The elements of a run through -1, 0 and 1. For i = 13 all three are 0, which is no axis.
      if (a.normalize(0) == 0) continue;
      Matrix const m = Matrix().setAxisRotation(a, degrees, true);
      m.decomposeAxisRotation(axis, angle, true, 1e-9);
      EXPECT_TRUE(Matrix().setAxisRotation(axis, angle, true).isEqual(m, 1e-8))
          << degrees << " about (" << a.x << ", " << a.y << ", " << a.z << ")";
    }
  }
}
