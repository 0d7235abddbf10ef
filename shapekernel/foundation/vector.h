// Vectors of two, three and four components: points, directions, coordinates, colours, triples.
//
// A vector contains nothing but its components, so an array of vectors is also an array of numbers
// without gaps.

#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstddef>
#include <limits>
#include <ostream>

namespace pxg::math {

/// Selects what isEqual compares with the tolerance: the difference of each component, the sum of
/// the absolute differences, the distance, or the relative difference of each component. Any other
/// value counts as EQUAL_COMPONENTS.
enum EqualityMode : unsigned int {
  EQUAL_COMPONENTS = 0,
  EQUAL_SUM = 1,
  EQUAL_DISTANCE = 2,
  EQUAL_RELATIVE = 254,
};

/// The operations that vectors of all dimensions share. V is the vector type, T the type of its
/// components, N its dimension. Operations for inner loops are written out in each vector type
/// instead, because compilers then keep the components in registers.
template <typename V, typename T, int N>
struct VectorOperations {
  using Scalar = T;
  static constexpr int DIMENSION = N;

  friend constexpr V operator+(V a, V const& b) { return a += b; }
  friend constexpr V operator-(V a, V const& b) { return a -= b; }
  friend constexpr V operator*(V a, T s) { return a *= s; }
  friend constexpr V operator*(T s, V a) { return a *= s; }
  friend constexpr V operator/(V a, T s) { return a /= s; }

  constexpr T squaredLength() const { return self().dot(self()); }
  T length() const { return std::sqrt(squaredLength()); }

  /// Scales the vector to length 1 and returns its old length. A vector that is not longer than eps
  /// becomes the zero vector.
  T normalize(T eps) {
    T const len = length();
    if (eps >= len) {
      self() = V();
    } else {
      self() /= len;
    }
    return len;
  }
  V normalized(T eps) const {
    V result = self();
    result.normalize(eps);
    return result;
  }

  /// Returns the angle between the two vectors in radians, from 0 to pi. It is a plain arc cosine,
  /// which is inexact near 0 and pi; angleBetween is exact there, too.
  T angle(V const& b, bool alreadyNormalised = false) const {
    T c = self().dot(b);
    if (!alreadyNormalised) c /= std::sqrt(squaredLength() * b.squaredLength());
    return std::acos(std::clamp(c, T(-1), T(1)));
  }

  bool isEqual(V const& b, T eps, unsigned int mode = EQUAL_COMPONENTS) const {
    V const& a = self();
    if (mode == EQUAL_RELATIVE) {
      for (int i = 0; i < N; ++i) {
        T const x = std::abs(a[i]), y = std::abs(b[i]), d = std::abs(a[i] - b[i]);
        if (!(a[i] == b[i] || eps > d || (eps > x && eps > y) || std::min(x, y) * eps > d)) {
          return false;
        }
      }
      return true;
    }
    if (mode == EQUAL_SUM) {
      T sum = 0;
      for (int i = 0; i < N; ++i) sum += std::abs(a[i] - b[i]);
      return eps >= sum;
    }
    if (mode == EQUAL_DISTANCE) return eps * eps >= (a - b).squaredLength();
    for (int i = 0; i < N; ++i) {
      if (!(eps >= std::abs(a[i] - b[i]))) return false;
    }
    return true;
  }
  bool isNotEqual(V const& b, T eps, unsigned int mode = EQUAL_COMPONENTS) const {
    return !isEqual(b, eps, mode);
  }

 private:
  constexpr V& self() { return static_cast<V&>(*this); }
  constexpr V const& self() const { return static_cast<V const&>(*this); }
};

template <typename T>
struct Vec2 : VectorOperations<Vec2<T>, T, 2> {
  T x = 0, y = 0;

  constexpr Vec2() = default;
  constexpr Vec2(T x_, T y_) : x(x_), y(y_) {}
  template <typename U>
  constexpr explicit Vec2(Vec2<U> const& v) : x(static_cast<T>(v.x)), y(static_cast<T>(v.y)) {}

  constexpr T& operator[](std::size_t i) { return i == 0 ? x : y; }
  constexpr T const& operator[](std::size_t i) const { return i == 0 ? x : y; }
  constexpr Vec2& operator+=(Vec2 const& b) { return *this = {T(x + b.x), T(y + b.y)}; }
  constexpr Vec2& operator-=(Vec2 const& b) { return *this = {T(x - b.x), T(y - b.y)}; }
  constexpr Vec2& operator*=(T s) { return *this = {T(x * s), T(y * s)}; }
  constexpr Vec2& operator/=(T s) { return *this = {T(x / s), T(y / s)}; }
  constexpr T dot(Vec2 const& b) const { return x * b.x + y * b.y; }
  constexpr Vec2 operator-() const { return {-x, -y}; }
  constexpr bool operator==(Vec2 const& b) const { return x == b.x && y == b.y; }
};

template <typename T>
struct Vec3 : VectorOperations<Vec3<T>, T, 3> {
  T x = 0, y = 0, z = 0;

  constexpr Vec3() = default;
  constexpr Vec3(T x_, T y_, T z_) : x(x_), y(y_), z(z_) {}
  template <typename U>
  constexpr explicit Vec3(Vec3<U> const& v)
      : x(static_cast<T>(v.x)), y(static_cast<T>(v.y)), z(static_cast<T>(v.z)) {}

  /// Returns the zero vector for code 0, the unit vector along x, y or z for codes 1 to 3, and a
  /// vector of ones for code 4.
  static constexpr Vec3 axis(int code) {
    return {T(code == 1 || code == 4), T(code == 2 || code == 4), T(code == 3 || code == 4)};
  }

  constexpr T& operator[](std::size_t i) { return i == 0 ? x : i == 1 ? y : z; }
  constexpr T const& operator[](std::size_t i) const { return i == 0 ? x : i == 1 ? y : z; }
  constexpr Vec3& operator+=(Vec3 const& b) { return *this = {T(x + b.x), T(y + b.y), T(z + b.z)}; }
  constexpr Vec3& operator-=(Vec3 const& b) { return *this = {T(x - b.x), T(y - b.y), T(z - b.z)}; }
  constexpr Vec3& operator*=(T s) { return *this = {T(x * s), T(y * s), T(z * s)}; }
  constexpr Vec3& operator/=(T s) { return *this = {T(x / s), T(y / s), T(z / s)}; }
  constexpr T dot(Vec3 const& b) const { return x * b.x + y * b.y + z * b.z; }
  constexpr Vec3 operator-() const { return {-x, -y, -z}; }
  constexpr bool operator==(Vec3 const& b) const { return x == b.x && y == b.y && z == b.z; }

  constexpr Vec3 cross(Vec3 const& b) const {
    return {y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x};
  }
};

template <typename T>
struct Vec4 : VectorOperations<Vec4<T>, T, 4> {
  T x = 0, y = 0, z = 0, w = 0;

  constexpr Vec4() = default;
  constexpr Vec4(T x_, T y_, T z_, T w_) : x(x_), y(y_), z(z_), w(w_) {}
  template <typename U>
  constexpr explicit Vec4(Vec4<U> const& v)
      : x(static_cast<T>(v.x)),
        y(static_cast<T>(v.y)),
        z(static_cast<T>(v.z)),
        w(static_cast<T>(v.w)) {}

  constexpr T& operator[](std::size_t i) { return i == 0 ? x : i == 1 ? y : i == 2 ? z : w; }
  constexpr T const& operator[](std::size_t i) const {
    return i == 0 ? x : i == 1 ? y : i == 2 ? z : w;
  }
  constexpr Vec4& operator+=(Vec4 const& b) {
    return *this = {T(x + b.x), T(y + b.y), T(z + b.z), T(w + b.w)};
  }
  constexpr Vec4& operator-=(Vec4 const& b) {
    return *this = {T(x - b.x), T(y - b.y), T(z - b.z), T(w - b.w)};
  }
  constexpr Vec4& operator*=(T s) { return *this = {T(x * s), T(y * s), T(z * s), T(w * s)}; }
  constexpr Vec4& operator/=(T s) { return *this = {T(x / s), T(y / s), T(z / s), T(w / s)}; }
  constexpr T dot(Vec4 const& b) const { return x * b.x + y * b.y + z * b.z + w * b.w; }
  constexpr Vec4 operator-() const { return {-x, -y, -z, -w}; }
  constexpr bool operator==(Vec4 const& b) const {
    return x == b.x && y == b.y && z == b.z && w == b.w;
  }
};

static_assert(sizeof(Vec2<double>) == 16 && sizeof(Vec3<float>) == 12 && sizeof(Vec4<float>) == 16);

inline std::ostream& operator<<(std::ostream& out, Vec3<float> const& v) {
  return out << '[' << v.x << ' ' << v.y << ' ' << v.z << ']';
}

template <std::floating_point T>
bool isEqual(T a, T b, T eps) {
  return eps >= std::abs(b - a);
}

template <std::floating_point T>
bool isAbove(T a, T eps) {
  return std::abs(a) > eps;
}

/// Returns true when the distance between two points is at most the tolerance.
template <typename V>
constexpr bool isWithin(V const& a, V const& b, typename V::Scalar tolerance) {
  return (a - b).squaredLength() <= tolerance * tolerance;
}

/// Returns the squared distance from the point p to the infinite line through q with direction d. l
/// is the squared length of d. When l is almost 0, returns the squared distance from p to q.
inline double squaredDistanceToLine(Vec3<double> const& p, Vec3<double> const& q,
                                    Vec3<double> const& d, double l) {
  Vec3<double> v = p - q;
  if (std::abs(l) > std::numeric_limits<double>::epsilon()) v -= d * (d.dot(v) / l);
  return v.squaredLength();
}

}  // namespace pxg::math
