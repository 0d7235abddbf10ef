#include "shapekernel/foundation/matrix.h"

#include <numbers>

namespace pxg::math {

namespace {

template <typename T>
constexpr T PI = std::numbers::pi_v<T>;

template <typename T>
T radians(T angle, bool degrees) {
  return degrees ? angle * PI<T> / 180 : angle;
}

/// Converts an angle from radians to degrees if `degrees` is true.
template <typename T>
T given(T radians, bool degrees) {
  return degrees ? radians / PI<T> * 180 : radians;
}

/// Returns the rotation about the coordinate axis 0, 1 or 2. The angle is in radians.
template <typename T>
Mat4<T> axisRotation(int axis, T angle) {
  int const u = (axis + 1) % 3, v = (axis + 2) % 3;
  Mat4<T> m;
  m(u, u) = m(v, v) = std::cos(angle);
  m(v, u) = std::sin(angle);
  m(u, v) = -m(v, u);
  return m;
}

/// Adds whole turns to an angle, so that it differs from the previous one by half a turn at most.
template <typename T>
T unwrapped(T angle, T previous, T fullTurn) {
  T const turns = (previous - angle) / fullTurn;
  if (!std::isfinite(turns)) return angle;
  return angle + fullTurn * std::copysign(std::ceil(std::abs(turns) - T(0.5)), turns);
}

/// Returns the larger value, or NaN when one of the two is NaN.
template <typename T>
T larger(T a, T b) {
  return std::isnan(b) || b > a ? b : a;
}

/// Returns the 2x2 determinants of the columns a and b for each pair of rows: 01, 02, 03, 12, 13,
/// 23.
template <typename T>
std::array<T, 6> minors(T const* a, T const* b) {
  auto const minor = [&](int r, int s) { return a[r] * b[s] - a[s] * b[r]; };
  return {minor(0, 1), minor(0, 2), minor(0, 3), minor(1, 2), minor(1, 3), minor(2, 3)};
}

/// Returns the determinant of a 4x4 matrix. a holds the 2x2 determinants of its first two columns,
/// b those of its last two.
template <typename T>
T determinant(std::array<T, 6> const& a, std::array<T, 6> const& b) {
  return a[0] * b[5] - a[1] * b[4] + a[2] * b[3] + a[3] * b[2] - a[4] * b[1] + a[5] * b[0];
}

}  // namespace

template <typename T>
Mat4<T>::Mat4(Vec3<T> const& a, Vec3<T> const& b, Vec3<T> const& c, bool rows)
    : Mat4(a.x, a.y, a.z, 0, b.x, b.y, b.z, 0, c.x, c.y, c.z, 0, 0, 0, 0, 1) {
  if (rows) transpose();
}

template <typename T>
Mat4<T>::Mat4(Vec4<T> const& a, Vec4<T> const& b, Vec4<T> const& c, Vec4<T> const& d, bool rows)
    : Mat4(a.x, a.y, a.z, a.w, b.x, b.y, b.z, b.w, c.x, c.y, c.z, c.w, d.x, d.y, d.z, d.w) {
  if (rows) transpose();
}

template <typename T>
Mat4<T>& Mat4<T>::operator+=(Mat4 const& other) {
  for (int i = 0; i < 16; ++i) m_elements[i] += other[i];
  return *this;
}

template <typename T>
Mat4<T>& Mat4<T>::operator-=(Mat4 const& other) {
  for (int i = 0; i < 16; ++i) m_elements[i] -= other[i];
  return *this;
}

template <typename T>
Mat4<T>& Mat4<T>::operator*=(T s) {
  for (T& element : m_elements) element *= s;
  return *this;
}

template <typename T>
Mat4<T> Mat4<T>::operator*(Mat4 const& other) const {
  Mat4 product;
  for (int c = 0; c < 4; ++c) {
    T const* const b = &other.m_elements[4 * c];
    Vec4<T> const column = *this * Vec4<T>(b[0], b[1], b[2], b[3]);
    for (int r = 0; r < 4; ++r) product(r, c) = column[r];
  }
  return product;
}

template <typename T>
void Mat4<T>::tensor(Vec4<T> const& v) {
  for (int i = 0; i < 16; ++i) m_elements[i] = v[i % 4] * v[i / 4];
}

template <typename T>
T Mat4<T>::det3x3() const {
  Mat4 const& m = *this;
  return m[0] * (m[5] * m[10] - m[6] * m[9]) - m[4] * (m[1] * m[10] - m[2] * m[9]) +
         m[8] * (m[1] * m[6] - m[2] * m[5]);
}

template <typename T>
T Mat4<T>::det() const {
  return determinant(minors(data(), data() + 4), minors(data() + 8, data() + 12));
}

template <typename T>
Mat4<T> Mat4<T>::transposed() const {
  Mat4 result;
  for (int i = 0; i < 16; ++i) result[i] = m_elements[i / 4 + i % 4 * 4];
  return result;
}

template <typename T>
Mat4<T> Mat4<T>::inverted() const {
  Mat4 const& m = *this;
  std::array<T, 6> const a = minors(data(), data() + 4), b = minors(data() + 8, data() + 12);
  T const det = determinant(a, b);
  if (det == 0) return ZERO;
  return Mat4(
             m[5] * b[5] - m[6] * b[4] + m[7] * b[3], -m[1] * b[5] + m[2] * b[4] - m[3] * b[3],
             m[13] * a[5] - m[14] * a[4] + m[15] * a[3], -m[9] * a[5] + m[10] * a[4] - m[11] * a[3],

             -m[4] * b[5] + m[6] * b[2] - m[7] * b[1], m[0] * b[5] - m[2] * b[2] + m[3] * b[1],
             -m[12] * a[5] + m[14] * a[2] - m[15] * a[1], m[8] * a[5] - m[10] * a[2] + m[11] * a[1],

             m[4] * b[4] - m[5] * b[2] + m[7] * b[0], -m[0] * b[4] + m[1] * b[2] - m[3] * b[0],
             m[12] * a[4] - m[13] * a[2] + m[15] * a[0], -m[8] * a[4] + m[9] * a[2] - m[11] * a[0],

             -m[4] * b[3] + m[5] * b[1] - m[6] * b[0], m[0] * b[3] - m[1] * b[1] + m[2] * b[0],
             -m[12] * a[3] + m[13] * a[1] - m[14] * a[0],
             m[8] * a[3] - m[9] * a[1] + m[10] * a[0]) *
         (1 / det);
}

template <typename T>
bool Mat4<T>::isEqual(Mat4 const& other, T eps, unsigned int mode) const {
  Mat4 const difference = *this - other;
  if (mode != EQUAL_ELEMENTS) return eps >= difference.norm(mode);
  return std::none_of(difference.m_elements.begin(), difference.m_elements.end(),
                      [&](T d) { return std::abs(d) > eps; });
}

template <typename T>
bool Mat4<T>::isFinite() const {
  return std::all_of(m_elements.begin(), m_elements.end(), [](T e) { return std::isfinite(e); });
}

template <typename T>
T Mat4<T>::norm(unsigned int mode) const {
  if (mode == NORM_EUCLIDEAN) {
    T sum = 0;
    for (T e : m_elements) sum += e * e;
    return std::sqrt(sum);
  }
  T result = 0;
  if (mode == NORM_ROW_SUM || mode == NORM_COLUMN_SUM) {
    Mat4 const columns = mode == NORM_ROW_SUM ? transposed() : *this;
    for (int i = 0; i < 16; i += 4) {
      T sum = 0;
      for (int k = i; k < i + 4; ++k) sum += std::abs(columns[k]);
      result = larger(result, sum);
    }
    return result;
  }
  for (T e : m_elements) result = larger(result, std::abs(e));
  return mode == NORM_FOUR_TIMES_MAXIMUM ? 4 * result : result;
}

template <typename T>
Mat4<T>& Mat4<T>::setTransform(Vec3<T> const& t, Mat4 const& rotation, Vec3<T> const& s) {
  *this = rotation;
  for (int i = 0; i < 12; ++i) m_elements[i] *= s[i / 4];
  setTranslationalPart(t);
  return *this;
}

template <typename T>
Mat4<T>& Mat4<T>::setTranslation(Vec3<T> const& t) {
  return setTransform(t, identity, {1, 1, 1});
}

template <typename T>
Mat4<T>& Mat4<T>::setScale(Vec3<T> const& s) {
  return setTransform({}, identity, s);
}

template <typename T>
Mat4<T>& Mat4<T>::setAxisRotation(Vec3<T> const& a, T angle, bool degrees) {
  angle = radians(angle, degrees);
  T const c = std::cos(angle);
  Vec3<T> const s = a * std::sin(angle), t = a * (1 - c);
  return *this = Mat4({t.x * a.x + c, t.x * a.y + s.z, t.x * a.z - s.y},
                      {t.x * a.y - s.z, t.y * a.y + c, t.y * a.z + s.x},
                      {t.x * a.z + s.y, t.y * a.z - s.x, t.z * a.z + c}, false);
}

template <typename T>
Mat4<T>& Mat4<T>::setEulerXYZ(Vec3<T> const& angles, bool degrees) {
  return setTransformTXYZS({}, angles, {1, 1, 1}, degrees);
}

template <typename T>
Mat4<T>& Mat4<T>::setEulerXYZ(T ax, T ay, T az, bool degrees) {
  return setEulerXYZ({ax, ay, az}, degrees);
}

template <typename T>
Mat4<T>& Mat4<T>::setEulerZYX(Vec3<T> const& angles, bool degrees) {
  return setTransformTZYXS({}, angles, {1, 1, 1}, degrees);
}

template <typename T>
Mat4<T>& Mat4<T>::setEulerZYX(T ax, T ay, T az, bool degrees) {
  return setEulerZYX({ax, ay, az}, degrees);
}

template <typename T>
Mat4<T>& Mat4<T>::setTransformTXYZS(Vec3<T> const& t, Vec3<T> const& angles, Vec3<T> const& s,
                                    bool degrees) {
  auto const about = [&](int axis) { return axisRotation(axis, radians(angles[axis], degrees)); };
  return setTransform(t, about(0) * about(1) * about(2), s);
}

template <typename T>
Mat4<T>& Mat4<T>::setTransformTZYXS(Vec3<T> const& t, Vec3<T> const& angles, Vec3<T> const& s,
                                    bool degrees) {
  auto const about = [&](int axis) { return axisRotation(axis, radians(angles[axis], degrees)); };
  return setTransform(t, about(2) * about(1) * about(0), s);
}

template <typename T>
Mat4<T>& Mat4<T>::setTransformAxisRotationScaleAngle(Vec3<T> const& t, Vec3<T> const& s,
                                                     Vec3<T> const& axis, T angle, bool degrees) {
  return setTransform(t, Mat4().setAxisRotation(axis, angle, degrees), s);
}

template <typename T>
Mat4<T>& Mat4<T>::setTransformAxisRotationScale(Vec3<T> const& t, Vec3<T> const& s,
                                                Vec4<T> const& a, bool degrees) {
  return setTransformAxisRotationScaleAngle(t, s, {a.x, a.y, a.z}, a.w, degrees);
}

template <typename T>
void Mat4<T>::setTranslationalPart(Vec3<T> const& t) {
  for (int i = 0; i < 3; ++i) m_elements[12 + i] = t[i];
}

template <typename T>
Vec3<T> Mat4<T>::scalePart() const {
  T const sign = det() > 0 ? 1 : -1;
  Vec3<T> s;
  for (int c = 0; c < 3; ++c) {
    T const* const e = &m_elements[4 * c];
    s[c] = sign * Vec3<T>(e[0], e[1], e[2]).length();
  }
  return s;
}

template <typename T>
void Mat4<T>::removeScale() {
  Vec3<T> const s = scalePart();
  for (int c = 0; c < 3; ++c) {
    for (int r = 0; r < 3; ++r) (*this)(r, c) /= s[c];
  }
}

template <typename T>
Vec3<T> Mat4<T>::extractRotation(Vec3<T> const& s, T cy, bool degrees) const {
  Mat4 const& m = *this;
  Vec3<T> angles(0, std::atan2(-m(2, 0) / s.x, cy), 0);
  // When the angle about y is 90 or -90 degrees, the rotations about x and z have the same effect.
  // The angle about x then gets the whole rotation, and the angle about z stays 0.
  if (cy > 16 * std::numeric_limits<T>::epsilon()) {
    angles.x = std::atan2(m(2, 1) / s.y, m(2, 2) / s.z);
    angles.z = std::atan2(m(1, 0) / s.x, m(0, 0) / s.x);
  } else {
    angles.x = std::atan2(-m(1, 2) / s.z, m(1, 1) / s.y);
  }
  return {given(angles.x, degrees), given(angles.y, degrees), given(angles.z, degrees)};
}

template <typename T>
void Mat4<T>::explodeTZYXS(Vec3<T>& t, Vec3<T>& angles, Vec3<T>& s, bool degrees) const {
  s = scalePart();
  T const cosY = Vec2<T>(m_elements[0] / s.x, m_elements[1] / s.x).length();
  angles = extractRotation(s, cosY, degrees);
  t = translationalPart();
}

template <typename T>
void Mat4<T>::explodeTZYXS(Vec3<T>& t, Vec3<T>& angles, Vec3<T>& s, Vec3<T> const& previous,
                           bool degrees) const {
  Vec3<T> const old = previous;
  explodeTZYXS(t, angles, s, degrees);
  // Apart from whole turns, two different sets of angles give the same rotation. Computes both and
  // keeps the one nearer to the previous angles.
  T const half = degrees ? T(180) : PI<T>;
  Vec3<T> other(angles.x + half, half - angles.y, angles.z + half);
  for (int i = 0; i < 3; ++i) {
    angles[i] = unwrapped(angles[i], old[i], 2 * half);
    other[i] = unwrapped(other[i], old[i], 2 * half);
  }
  if ((other - old).squaredLength() < (angles - old).squaredLength()) angles = other;
}

template <typename T>
void Mat4<T>::decomposeAxisRotation(Vec3<T>& axis, T& angle, bool degrees, T eps) const {
  Mat4 const& m = *this;
  auto const small = [&](T a) { return std::abs(a) <= eps; };
  Vec3<T> const sums(m(1, 2) + m(2, 1), m(0, 2) + m(2, 0), m(0, 1) + m(1, 0));
  Vec3<T> const differences(m(1, 2) - m(2, 1), m(2, 0) - m(0, 2), m(0, 1) - m(1, 0));

  if (!small(differences.x) || !small(differences.y) || !small(differences.z)) {
    axis = differences / std::max(differences.length(), eps);
    T const cosine = (m(0, 0) + m(1, 1) + m(2, 2) - 1) / 2;
    angle = given(-std::acos(std::clamp(cosine, T(-1), T(1))), degrees);
    return;
  }

  // The matrix is symmetric here. So it is either the identity or a rotation by 180 degrees.
  axis = {1, 0, 0};
  angle = given(PI<T>, degrees);
  if (small(sums.x) && small(sums.y) && small(sums.z)) {
    bool const x = m(0, 0) > 0, y = m(1, 1) > 0, z = m(2, 2) > 0;
    if (!x && y && !z) axis = {0, 1, 0};
    if (!x && !y && z) axis = {0, 0, 1};
    if (x + y + z > 1) angle = 0;
    return;
  }
  for (int i = 0; i < 3; ++i) axis[i] = std::sqrt(std::max((m(i, i) + 1) / 2, T(0)));
  // Restores the signs of the axis components, which the square roots above have lost. Each element
  // outside the diagonal is twice the product of two components. So its sign tells whether the two
  // have the same sign.
  if (!small(axis.x) && !small(axis.y) && !small(axis.z)) {
    if (m(1, 0) < 0) axis.y = -axis.y;
    if (m(2, 0) < 0) axis.z = -axis.z;
  } else if (small(axis.x) && !small(axis.y) && !small(axis.z)) {
    if (!(m(2, 1) > 0)) axis.y = -axis.y;
  } else if (small(axis.y) && !small(axis.z)) {
    if (!(m(2, 0) > 0)) axis.z = -axis.z;
  } else if (!(m(1, 0) > 0)) {
    axis.x = -axis.x;
  }
}

template class Mat4<double>;
template class Mat4<float>;

}  // namespace pxg::math
