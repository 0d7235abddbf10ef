// The 4x4 transform.
//
// Elements lie column by column and matrices act on column vectors: element (r, c) is number
// r + 4c, the translation is in elements 12 to 14, and in a product the right factor applies first.

#pragma once

#include <array>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::math {

/// What norm() measures; any other value stands for the largest absolute element.
enum MatrixNorm : unsigned int {
  NORM_MAXIMUM = 0,
  NORM_ROW_SUM = 1,
  NORM_EUCLIDEAN = 2,
  NORM_COLUMN_SUM = 253,
  NORM_FOUR_TIMES_MAXIMUM = 254,
  /// For isEqual alone: compares element by element.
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
  /// The elements as they are stored, column by column.
  constexpr Mat4(T const& m0, T const& m1, T const& m2, T const& m3, T const& m4, T const& m5,
                 T const& m6, T const& m7, T const& m8, T const& m9, T const& m10, T const& m11,
                 T const& m12, T const& m13, T const& m14, T const& m15)
      : m_elements{m0, m1, m2, m3, m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15} {}
  Mat4(T const* values) { std::copy_n(values, 16, data()); }
  /// A plain 0 would count as a null pointer.
  Mat4(int) = delete;
  /// Columns 0 to 2, or rows; the rest is the identity's.
  Mat4(Vec3<T> const& a, Vec3<T> const& b, Vec3<T> const& c, bool rows);
  /// The four columns, or rows.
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
  /// Without the translation.
  Vec3<T> multAffineMatDir(Vec3<T> const& v) const {
    Mat4 const& m = *this;
    return {m[0] * v.x + m[4] * v.y + m[8] * v.z, m[1] * v.x + m[5] * v.y + m[9] * v.z,
            m[2] * v.x + m[6] * v.y + m[10] * v.z};
  }
  Vec3<T> multAffineMatPoint(Vec3<T> const& p) const {
    return multAffineMatDir(p) + translationalPart();
  }
  Vec4<T> multProjMatDir(Vec3<T> const& v) const { return *this * Vec4<T>(v.x, v.y, v.z, 0); }
  /// Not divided by w.
  Vec4<T> multProjMatPoint(Vec3<T> const& p) const { return *this * Vec4<T>(p.x, p.y, p.z, 1); }

  /// Sets element (r, c) to v[r] * v[c].
  void tensor(Vec4<T> const& v);
  void preset(T value) { m_elements.fill(value); }

  /// The trace.
  T spur() const { return m_elements[0] + m_elements[5] + m_elements[10] + m_elements[15]; }
  T det3x3() const;
  T det() const;
  void transpose() { *this = transposed(); }
  Mat4 transposed() const;
  /// All zero when the determinant is 0.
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

  // These replace the whole matrix. Angles are in radians, or in degrees. The scale applies first,
  // then the rotations from the right to the left of the name, then the translation.
  Mat4& setIdentity() { return *this = identity; }
  Mat4& setTranslation(Vec3<T> const& t);
  Mat4& setScale(Vec3<T> const& s);
  /// Counter-clockwise about an axis of length 1.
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
  /// The axis in x, y and z, the angle in w.
  Mat4& setTransformAxisRotationScale(Vec3<T> const& t, Vec3<T> const& s, Vec4<T> const& axisAngle,
                                      bool degrees = false);

  void setTranslationalPart(Vec3<T> const& t);
  Vec3<T> translationalPart() const { return {m_elements[12], m_elements[13], m_elements[14]}; }
  /// The lengths of the first three columns, all negative unless the determinant is above 0.
  Vec3<T> scalePart() const;
  void removeScale();

  /// The parts from which setTransformTZYXS makes this matrix.
  void explodeTZYXS(Vec3<T>& t, Vec3<T>& angles, Vec3<T>& s, bool degrees = false) const;
  /// Of the angles that give the same rotation, those nearest to the previous ones.
  void explodeTZYXS(Vec3<T>& t, Vec3<T>& angles, Vec3<T>& s, Vec3<T> const& previous,
                    bool degrees = false) const;
  /// Of the rotation in the first three rows and columns. The angle is 0, half a turn, or negative.
  void decomposeAxisRotation(Vec3<T>& axis, T& angle, bool degrees, T eps) const;

 private:
  // A constructor of its own: GCC emits no code for one that the constant has used.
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
