// A 4x4 transformation matrix.
//
// Elements are stored column by column, and matrices are multiplied with column vectors. So the
// element in row r and column c has the index r + 4c, the translation is in elements 12 to 14, and
// of the two factors of a product the right one is applied first.

#pragma once

#include <array>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::math {

/// Selects what norm() computes. Any other value gives the largest absolute element.
enum MatrixNorm : unsigned int {
  NORM_MAXIMUM = 0,
  NORM_ROW_SUM = 1,
  NORM_EUCLIDEAN = 2,
  NORM_COLUMN_SUM = 253,
  NORM_FOUR_TIMES_MAXIMUM = 254,
  /// Makes isEqual compare the matrices element by element, without computing a norm.
  EQUAL_ELEMENTS = 255,
};

template <typename T>
class Mat4 {
 public:
  enum InitType : unsigned int { IDENTITY = 0, ZERO = 1 };

  static Mat4 const identity;

  constexpr Mat4(InitType init = IDENTITY) {
    if (init != ZERO) m_elements[0] = m_elements[5] = m_elements[10] = m_elements[15] = 1;
  }
  /// Takes the 16 elements in the order in which they are stored, column by column.
  constexpr Mat4(T const& m0, T const& m1, T const& m2, T const& m3, T const& m4, T const& m5,
                 T const& m6, T const& m7, T const& m8, T const& m9, T const& m10, T const& m11,
                 T const& m12, T const& m13, T const& m14, T const& m15)
      : m_elements{m0, m1, m2, m3, m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15} {}
  Mat4(T const* values) { std::copy_n(values, 16, data()); }
  /// Deleted, because a plain 0 would otherwise be taken as a null pointer to the elements.
  Mat4(int) = delete;
  /// Sets the upper left 3x3 block from its three columns, or from its three rows when `rows` is
  /// true. All other elements are those of the identity.
  Mat4(Vec3<T> const& a, Vec3<T> const& b, Vec3<T> const& c, bool rows);
  /// Makes the matrix from its four columns, or from its four rows when `rows` is true.
  Mat4(Vec4<T> const& a, Vec4<T> const& b, Vec4<T> const& c, Vec4<T> const& d, bool rows);

  constexpr T& operator[](std::size_t i) { return m_elements[i]; }
  constexpr T const& operator[](std::size_t i) const { return m_elements[i]; }
  constexpr T& operator()(std::size_t row, std::size_t column) {
    return m_elements[row + 4 * column];
  }
  constexpr T const& operator()(std::size_t row, std::size_t column) const {
    return m_elements[row + 4 * column];
  }
  T* data() { return m_elements.data(); }
  T const* data() const { return m_elements.data(); }

  Mat4& operator+=(Mat4 const& other);
  Mat4& operator-=(Mat4 const& other);
  Mat4& operator*=(T s);
  Mat4& operator*=(Mat4 const& other) { return *this = *this * other; }
  Mat4 operator+(Mat4 const& other) const { return Mat4(*this) += other; }
  Mat4 operator-(Mat4 const& other) const { return Mat4(*this) -= other; }
  Mat4 operator*(T s) const { return Mat4(*this) *= s; }
  Mat4 operator*(Mat4 const& other) const;
  Mat4 operator-() const { return *this * T(-1); }
  Mat4 negated() const { return -*this; }
  void negate() { *this = -*this; }

  Vec4<T> operator*(Vec4<T> const& v) const {
    Mat4 const& m = *this;
    return {m[0] * v.x + m[4] * v.y + m[8] * v.z + m[12] * v.w,
            m[1] * v.x + m[5] * v.y + m[9] * v.z + m[13] * v.w,
            m[2] * v.x + m[6] * v.y + m[10] * v.z + m[14] * v.w,
            m[3] * v.x + m[7] * v.y + m[11] * v.z + m[15] * v.w};
  }
  /// Transforms a direction: applies the matrix without its translation.
  Vec3<T> multAffineMatDir(Vec3<T> const& v) const {
    Mat4 const& m = *this;
    return {m[0] * v.x + m[4] * v.y + m[8] * v.z, m[1] * v.x + m[5] * v.y + m[9] * v.z,
            m[2] * v.x + m[6] * v.y + m[10] * v.z};
  }
  Vec3<T> multAffineMatPoint(Vec3<T> const& p) const {
    return multAffineMatDir(p) + translationalPart();
  }
  Vec4<T> multProjMatDir(Vec3<T> const& v) const { return *this * Vec4<T>(v.x, v.y, v.z, 0); }
  /// Transforms a point by a projection. The result is not divided by w.
  Vec4<T> multProjMatPoint(Vec3<T> const& p) const { return *this * Vec4<T>(p.x, p.y, p.z, 1); }

  /// Sets the element in row r and column c to v[r] * v[c].
  void tensor(Vec4<T> const& v);
  void preset(T value) { m_elements.fill(value); }

  /// Returns the trace, which is the sum of the diagonal elements.
  T spur() const { return m_elements[0] + m_elements[5] + m_elements[10] + m_elements[15]; }
  T det3x3() const;
  T det() const;
  void transpose() { *this = transposed(); }
  Mat4 transposed() const;
  /// Replaces the matrix by its inverse. All elements become 0 when the determinant is 0.
  void invert() { *this = inverted(); }
  Mat4 inverted() const;

  bool operator==(Mat4 const&) const = default;
  bool isEqual(Mat4 const& other, T eps, unsigned int mode = NORM_MAXIMUM) const;
  bool isNotEqual(Mat4 const& other, T eps, unsigned int mode = NORM_MAXIMUM) const {
    return !isEqual(other, eps, mode);
  }
  bool isIdentity(T eps, unsigned int mode = NORM_MAXIMUM) const {
    return isEqual(identity, eps, mode);
  }
  bool isFinite() const;
  T norm(unsigned int mode) const;

  // The functions from here to setTransformAxisRotationScale replace the whole matrix. Angles are
  // in radians, or in degrees when `degrees` is true. A point is scaled first, then rotated, then
  // moved. Where a name lists several axes, the rotation about the last axis is applied first.
  Mat4& setIdentity() { return *this = identity; }
  Mat4& setTranslation(Vec3<T> const& t);
  Mat4& setScale(Vec3<T> const& s);
  /// Sets the rotation about an axis of length 1. It runs counter-clockwise for a viewer towards
  /// whom the axis points.
  Mat4& setAxisRotation(Vec3<T> const& axis, T angle, bool degrees = false);
  Mat4& setEulerXYZ(Vec3<T> const& angles, bool degrees = false);
  Mat4& setEulerXYZ(T ax, T ay, T az, bool degrees = false);
  Mat4& setEulerZYX(Vec3<T> const& angles, bool degrees = false);
  Mat4& setEulerZYX(T ax, T ay, T az, bool degrees = false);
  Mat4& setTransformTXYZS(Vec3<T> const& t, Vec3<T> const& angles, Vec3<T> const& s,
                          bool degrees = false);
  Mat4& setTransformTZYXS(Vec3<T> const& t, Vec3<T> const& angles, Vec3<T> const& s,
                          bool degrees = false);
  Mat4& setTransformAxisRotationScaleAngle(Vec3<T> const& t, Vec3<T> const& s, Vec3<T> const& axis,
                                           T angle, bool degrees = false);
  /// Makes a matrix that scales a point by s, then rotates it, then moves it by t. The axis of the
  /// rotation is x, y and z of `axisAngle`, and the angle is w.
  Mat4& setTransformAxisRotationScale(Vec3<T> const& t, Vec3<T> const& s, Vec4<T> const& axisAngle,
                                      bool degrees = false);

  void setTranslationalPart(Vec3<T> const& t);
  Vec3<T> translationalPart() const { return {m_elements[12], m_elements[13], m_elements[14]}; }
  /// Returns the scale along x, y and z: the lengths of the first three columns. All three get a
  /// negative sign when the determinant isn't above 0, because a negative determinant means that
  /// the matrix mirrors.
  Vec3<T> scalePart() const;
  void removeScale();

  /// Splits the matrix into the translation, angles and scale from which setTransformTZYXS makes
  /// it.
  void explodeTZYXS(Vec3<T>& t, Vec3<T>& angles, Vec3<T>& s, bool degrees = false) const;
  /// Splits the matrix into the translation, angles and scale from which setTransformTZYXS makes
  /// it. Several sets of angles give the same rotation; chooses the set nearest to `previous`.
  void explodeTZYXS(Vec3<T>& t, Vec3<T>& angles, Vec3<T>& s, Vec3<T> const& previous,
                    bool degrees = false) const;
  /// Finds the axis and the angle of the rotation in the first three rows and columns. The angle is
  /// between -180 and 0 degrees, or exactly 180 degrees. It is given in radians unless `degrees` is
  /// true. `eps` is the tolerance for rounding errors: differences up to `eps` between matrix
  /// elements count as 0.
  void decomposeAxisRotation(Vec3<T>& axis, T& angle, bool degrees, T eps) const;

 private:
  // A constructor that only the constant `identity` uses. If the constant used one of the public
  // constructors, GCC would emit no code for that constructor, and other code couldn't call it.
  struct ConstantIdentity {};
  consteval explicit Mat4(ConstantIdentity)
      : m_elements{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1} {}

  Mat4& setTransform(Vec3<T> const& t, Mat4 const& rotation, Vec3<T> const& s);
  Vec3<T> extractRotation(Vec3<T> const& s, T cy, bool degrees) const;

  std::array<T, 16> m_elements{};
};

template <typename T>
inline constexpr Mat4<T> Mat4<T>::identity{ConstantIdentity()};

extern template class SHAPEKERNEL_EXPORT Mat4<double>;
extern template class SHAPEKERNEL_EXPORT Mat4<float>;

}  // namespace pxg::math
