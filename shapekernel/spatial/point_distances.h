// Squared distances from points to segments and triangles, and between segments, each with the
// closest point. Also measures of angles and triangles.
//
// Many functions take edge vectors, normals and squared lengths as parameters. So a caller who
// tests many points against one triangle has to compute them only once.

#pragma once

#include <array>
#include <numbers>

#include "shapekernel/foundation/vector.h"

namespace pxg::math {

namespace detail {

/// Returns the squared distance from p to the point a + t d of the segment from a to b, where d = b
/// - a. A value of t outside of [0, 1] stands for the nearer end.
template <typename V, typename T = typename V::Scalar>
T sqrDistAt(V const& p, V const& a, V const& b, V const& d, T t) {
  V const w = p - a;
  if (t <= 0) return w.squaredLength();
  if (t >= 1) return (p - b).squaredLength();
  return (w - d * t).squaredLength();
}

/// Returns the weight of a segment's start in the point at parameter t, where t is clamped to [0,
/// 1].
template <typename T>
T startWeight(T t) {
  return t <= 0 ? T(1) : t >= 1 ? T(0) : 1 - t;
}

}  // namespace detail

/// Returns the squared distance from p to the segment from a to b, where d = b - a and l is the
/// squared length of d. Sets t to the parameter of p's projection on the line through a and b. It
/// is 0 at a and 1 at b, and lies outside of [0, 1] beyond the ends.
template <typename V, typename T = typename V::Scalar>
T squaredDistancePointSegment(V const& p, V const& a, V const& b, V const& d, typename V::Scalar l,
                              typename V::Scalar& t) {
  t = l == 0 ? T(0) : (p - a).dot(d) / l;
  return detail::sqrDistAt(p, a, b, d, t);
}

/// Returns the squared distance from p to the segment from a to b, where d = b - a and l is the
/// squared length of d. Sets t to the parameter of p's projection on the line through a and b.
/// Sets weightOfA to the weight of a in the closest point of the segment; the weight of b is
/// 1 - weightOfA.
template <typename V, typename T = typename V::Scalar>
T squaredDistancePointSegment(V const& p, V const& a, V const& b, V const& d, typename V::Scalar l,
                              typename V::Scalar& t, typename V::Scalar& weightOfA) {
  T const result = squaredDistancePointSegment(p, a, b, d, l, t);
  weightOfA = detail::startWeight(t);
  return result;
}

template <typename V, typename T = typename V::Scalar>
T squaredDistancePointSegment(V const& p, V const& a, V const& b) {
  V const d = b - a;
  T t;
  return squaredDistancePointSegment(p, a, b, d, d.squaredLength(), t);
}

/// Returns the distance from p to the segment from a to b. Sets t to the parameter of p's
/// projection on the line through a and b: 0 at a, 1 at b.
template <typename V, typename T = typename V::Scalar>
T distancePointSegment(V const& p, V const& a, V const& b, typename V::Scalar& t) {
  V const d = b - a;
  return std::sqrt(squaredDistancePointSegment(p, a, b, d, d.squaredLength(), t));
}

/// Returns the squared distance between the segments p0 + s d0 and q0 + t d1, followed by the
/// parameters s and t of the closest points. Both are in [0, 1]. a and c are the squared lengths of
/// d0 and d1.
template <typename T>
std::array<T, 3> squaredDistanceSegmentSegment(Vec3<T> const& p0, Vec3<T> const& d0, T a,
                                               Vec3<T> const& q0, Vec3<T> const& d1, T c) {
  T const epsilon = std::numeric_limits<T>::epsilon();
  auto const clampedRatio = [](T x, T y) { return x >= y ? T(1) : x / y; };

  Vec3<T> const r = p0 - q0;
  T const b = -d0.dot(d1), d = d0.dot(r), e = -d1.dot(r);
  T const det = std::abs(a * c - b * b);
  // onFirst returns the parameter of the point on the first segment that is nearest to an end of
  // the second segment. onSecond does the same with the segments exchanged. `slope` is half the
  // derivative of the squared distance at parameter 0.
  auto const onFirst = [&](T slope) { return slope >= 0 ? T(0) : clampedRatio(-slope, a); };
  auto const onSecond = [&](T slope) { return slope >= 0 ? T(0) : clampedRatio(-slope, c); };

  T s = 0, t = 0;
  if (det <= epsilon * a * c) {
    if (b <= 0) {
      if (-d >= a) {
        s = 1;
      } else if (d > 0) {
        t = d >= -b ? T(1) : -d / b;
      } else {
        s = -d / a;
      }
    } else if (d < 0) {
      if (-d > a) {
        s = 1;
        t = clampedRatio(-(d + a), b);
      } else {
        s = -d / a;
      }
    }
  } else {
    // The two lines are closest at the parameters sn / det and tn / det. A parameter beyond the end
    // of its segment is set to that end, and the other one is adjusted.
    T const sn = b * e - c * d, tn = b * d - a * e;
    if (0 <= sn && sn <= det && 0 <= tn && tn <= det) {
      T const scale = 1 / det;
      s = sn * scale;
      t = tn * scale;
    } else if (tn > det && (sn > det ? a >= -(b + d) : sn >= 0 || b + d < 0)) {
      t = 1;
      s = onFirst(b + d);
    } else if (tn < 0 && (sn > det ? a > -d : sn >= 0 || d < 0)) {
      s = onFirst(d);
    } else if (sn > det) {
      s = 1;
      t = onSecond(e + b);
    } else {
      t = onSecond(e);
    }
  }

  auto const sqrDistAt = [&](T u, T v) { return ((q0 + d1 * v) - (p0 + d0 * u)).squaredLength(); };
  std::array<T, 3> result = {sqrDistAt(s, t), s, t};
  if (det <= T(1e-4) * a * c) {
    // With nearly parallel segments, rounding errors may have led to the wrong branch of the
    // conditions above. The closest pair of points then contains an end of a segment, so all four
    // ends are tried.
    auto const offer = [&](T u, T v) {
      T const sqrDist = sqrDistAt(u, v);
      if (sqrDist < result[0]) result = {sqrDist, u, v};
    };
    offer(0, onSecond(e));
    offer(1, onSecond(e + b));
    offer(onFirst(d), 0);
    offer(onFirst(d + b), 1);
  }
  return result;
}

/// Returns the angle between two vectors in radians, from 0 to pi. It is exact even near 0 and pi,
/// where a plain arc cosine loses half of its digits.
template <typename T>
T angleBetween(Vec3<T> const& u, Vec3<T> const& v, bool alreadyNormalised = false) {
  T const limit = T(0.7071068);
  T c = u.dot(v);
  if (!alreadyNormalised) c /= std::sqrt(u.squaredLength() * v.squaredLength());
  if (!(std::abs(c) > limit)) return std::acos(c);

  T const epsilon = std::numeric_limits<T>::epsilon();
  Vec3<T> const a = alreadyNormalised ? u : u.normalized(epsilon);
  Vec3<T> const b = alreadyNormalised ? v : v.normalized(epsilon);
  if (c < 0) return std::numbers::pi_v<T> - 2 * std::asin(std::min(T(1), (a + b).length() / 2));
  return 2 * std::asin(std::min(T(1), (a - b).length() / 2));
}

template <typename T>
T triangleArea(Vec3<T> const& a, Vec3<T> const& b, Vec3<T> const& c) {
  return T(0.5) * (b - a).cross(c - a).length();
}

/// Computes the barycentric coordinates of p: the weights of a, b and c. The point p must lie in
/// the plane of the triangle. Returns false when the triangle has no area.
template <typename T>
bool barycentricCoordinates(Vec3<T>& out, Vec3<T> const& a, Vec3<T> const& b, Vec3<T> const& c,
                            Vec3<T> const& p) {
  Vec3<T> const n = (b - a).cross(c - a);
  T const area = n.length();
  out = {};
  if (!(area > std::numeric_limits<T>::epsilon())) return false;
  auto const part = [&](Vec3<T> const& cross) {
    return (cross.dot(n) < 0 ? -cross.length() : cross.length()) / area;
  };
  out.y = part((p - c).cross(c - a));
  out.z = part((b - a).cross(p - a));
  out.x = 1 - out.y - out.z;
  return true;
}

/// Measures how much a triangle differs from an equilateral one. Returns 1 for the equilateral
/// triangle, larger values for flatter ones, and the largest value of T when there is no area.
template <typename T>
T triangleDistortion(Vec3<T> const& a, Vec3<T> const& b, Vec3<T> const& c) {
  T l1 = (b - a).length(), l2 = (c - b).length(), l3 = (a - c).length();
  T const longest = std::max({l1, l2, l3});
  l1 /= longest;
  l2 /= longest;
  l3 /= longest;
  T const s = (l1 + l2 + l3) * T(0.5);
  T const q = std::abs((s - l1) * (s - l2) * (s - l3));
  if (!(q > std::numeric_limits<T>::epsilon())) return std::numeric_limits<T>::max();
  // Divides the inradius of the equilateral triangle with side 1 by the inradius of this triangle,
  // whose longest side has been scaled to 1.
  return static_cast<T>(0.28867513459481287 / std::sqrt(double(q) / double(s)));
}

}  // namespace pxg::math

namespace pxg::geometry {

/// Returns the squared distance from p to the segment from a to b. Sets t to the parameter of p's
/// projection on the line through a and b. It is 0 at a and 1 at b, and lies outside of [0, 1]
/// beyond the ends.
template <typename V>
typename V::Scalar sqrDistToSegment(V const& p, V const& a, V const& b, typename V::Scalar& t) {
  V const d = b - a;
  return math::squaredDistancePointSegment(p, a, b, d, d.squaredLength(), t);
}

/// Returns the squared distance from p to the segment from a to b. Sets t to the parameter of p's
/// projection on the line through a and b. Sets weightOfA to the weight of a in the closest point
/// of the segment; the weight of b is 1 - weightOfA.
template <typename V>
typename V::Scalar sqrDistToSegment(V const& p, V const& a, V const& b, typename V::Scalar& t,
                                    typename V::Scalar& weightOfA) {
  V const d = b - a;
  return math::squaredDistancePointSegment(p, a, b, d, d.squaredLength(), t, weightOfA);
}

namespace detail {

/// Finds the edge of a triangle that is nearest to the point p. Only edges passed to offer() are
/// considered. Of equally near edges, the first one wins.
template <typename V>
struct NearestEdge {
  using T = typename V::Scalar;

  V const& p;
  V const* corners[3];
  T sqrDist = std::numeric_limits<T>::quiet_NaN();
  int from = 0, to = 0;
  T t = 0;  // parameter of p's projection on the line of the nearest edge

  NearestEdge(V const& point, V const& a, V const& b, V const& c) : p(point), corners{&a, &b, &c} {}

  /// Compares an edge with the nearest one so far. d is the vector from its first corner to its
  /// second.
  void offer(int first, int second, V const& d) {
    V const& start = *corners[first];
    T const l = d.squaredLength();
    T const parameter = l == 0 ? T(0) : (p - start).dot(d) / l;
    T const distance = math::detail::sqrDistAt(p, start, *corners[second], d, parameter);
    if (sqrDist <= distance) return;
    sqrDist = distance;
    from = first;
    to = second;
    t = parameter;
  }
  void offer(int first, int second) { offer(first, second, *corners[second] - *corners[first]); }
};

/// Returns the squared distance from p to a triangle when the projection of p lies outside of it. u
/// and v are the weights of a and b in this projection. Only edges opposite to a corner with a
/// negative weight can be nearest, so only these are tested. `weights` receives the weights of the
/// three corners in the closest point.
template <typename V, typename T = typename V::Scalar>
T sqrDistToSeenEdges(V const& p, V const& a, V const& b, V const& c, V const& e1, V const& e2, T u,
                     T v, math::Vec3<T>& weights) {
  NearestEdge<V> edge(p, a, b, c);
  if (!(u >= 0)) edge.offer(2, 1, e2);
  if (!(v >= 0)) edge.offer(2, 0, e1);
  if (!(1 - u - v >= 0)) edge.offer(1, 0, a - b);
  T const s = std::clamp(edge.t, T(0), T(1));
  weights = math::Vec3<T>();
  weights[edge.to] = s;
  weights[edge.from] = 1 - s;
  return edge.sqrDist;
}

template <typename V>
bool distinct(V const& a, V const& b) {
  auto const epsilon = std::numeric_limits<typename V::Scalar>::epsilon();
  return (a - b).squaredLength() > epsilon * epsilon;
}

/// Returns true when the cross product of two edges may consist of rounding errors alone.
/// `sqrCross` is its squared length.
template <typename V, typename T = typename V::Scalar>
bool isFlat(V const& e1, V const& e2, T sqrCross) {
  T const sqrLength = std::max(e1.squaredLength(), e2.squaredLength());
  T const rounding = 4 * std::numeric_limits<T>::epsilon() * sqrLength;
  return sqrCross <= rounding * rounding;
}

}  // namespace detail

/// Projects a point onto the plane of a triangle abc. The vectors w, e1 and e2 lead from c to the
/// point, to a and to b; n = e1 x e2 must not be 0. u and v receive the weights of a and b in the
/// projection, `sqrDist` the squared distance from the plane. When T is NumberPair, two triangles
/// are computed at once.
template <typename T>
inline void projectOntoTriangle(math::Vec3<T> const& w, math::Vec3<T> const& e1,
                                math::Vec3<T> const& e2, math::Vec3<T> const& n, T& u, T& v,
                                T& sqrDist) {
  T const nn = n.squaredLength();
  math::Vec3<T> const along = n.cross(w);
  u = along.dot(e2) / nn;
  v = -along.dot(e1) / nn;
  T const height = w.dot(n);
  sqrDist = height / nn * height;  // height * height could exceed the range of floats
}

/// Returns the squared distance from p to the triangle abc, where e1 = a - c, e2 = b - c and n = e1
/// x e2. `weights` receives the weights of a, b and c in the closest point.
template <typename T>
T sqrDistToTriangle(math::Vec3<T> const& p, math::Vec3<T> const& a, math::Vec3<T> const& b,
                    math::Vec3<T> const& c, math::Vec3<T> const& e1, math::Vec3<T> const& e2,
                    math::Vec3<T> const& n, math::Vec3<T>& weights) {
  math::Vec3<T> const w = p - c;
  if (detail::isFlat(e1, e2, n.squaredLength())) {
    detail::NearestEdge<math::Vec3<T>> edge(p, a, b, c);
    if (detail::distinct(a, b)) edge.offer(0, 1);
    if (detail::distinct(b, c)) edge.offer(1, 2);
    if (detail::distinct(c, a)) edge.offer(2, 0);
    if (edge.from == edge.to) {
      weights = math::Vec3<T>(1, 1, 1) / T(3);
      return w.squaredLength();
    }
    T const weight = math::detail::startWeight(edge.t);
    weights = math::Vec3<T>();
    weights[edge.from] = weight;
    weights[edge.to] = 1 - weight;
    return edge.sqrDist;
  }

  T u, v, sqrDist;
  projectOntoTriangle(w, e1, e2, n, u, v, sqrDist);
  if (u >= 0 && v >= 0 && 1 - u - v >= 0) {
    weights = {u, v, 1 - u - v};
    return sqrDist;
  }
  return detail::sqrDistToSeenEdges(p, a, b, c, e1, e2, u, v, weights);
}

template <typename T>
T sqrDistToTriangle(math::Vec3<T> const& p, math::Vec3<T> const& a, math::Vec3<T> const& b,
                    math::Vec3<T> const& c) {
  math::Vec3<T> const e1 = a - c, e2 = b - c;
  math::Vec3<T> weights;
  return sqrDistToTriangle(p, a, b, c, e1, e2, e1.cross(e2), weights);
}

/// Returns the squared distance from p to the triangle abc in the plane, where e1 = a - c and e2 =
/// b - c. The distance is 0 inside the triangle. `weights` receives the weights of a, b and c in
/// the closest point.
///
/// When the triangle has no area, the weights are exact only if two of its corners coincide.
/// Otherwise they are wrong, although their sum is 1.
template <typename T>
T sqrDistToTriangle(math::Vec2<T> const& p, math::Vec2<T> const& a, math::Vec2<T> const& b,
                    math::Vec2<T> const& c, math::Vec2<T> const& e1, math::Vec2<T> const& e2,
                    math::Vec3<T>& weights) {
  math::Vec2<T> const w = p - c;
  T const k = e1.x * e2.y - e1.y * e2.x;
  if (detail::isFlat(e1, e2, k * k)) {
    bool const ab = detail::distinct(a, b), bc = detail::distinct(b, c),
               ca = detail::distinct(c, a);
    detail::NearestEdge<math::Vec2<T>> edge(p, a, b, c);
    if (ab && ca) edge.offer(0, 1);
    if (ab && bc) edge.offer(1, ca ? 2 : 0);
    if (bc && ca) edge.offer(2, 0);
    if (edge.from == edge.to) {
      weights = math::Vec3<T>(1, 1, 1) / T(3);
      return w.squaredLength();
    }
    T const weight = math::detail::startWeight(edge.t);
    weights = math::Vec3<T>(1, 1, 1) * ((1 - weight) / 2);
    weights[edge.from] = weight;
    return edge.sqrDist;
  }

  T const u = (w.x * e2.y - w.y * e2.x) / k;
  T const v = (e1.x * w.y - e1.y * w.x) / k;
  if (u >= 0 && v >= 0 && 1 - u - v >= 0) {
    weights = {u, v, 1 - u - v};
    return 0;
  }
  return detail::sqrDistToSeenEdges(p, a, b, c, e1, e2, u, v, weights);
}

}  // namespace pxg::geometry
