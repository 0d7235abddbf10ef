// Functions for directions and positions with symmetry. A direction stands for its N rotations
// around the normal. A position stands for all points of a lattice that contains it and is aligned
// with the direction. The match functions find, for two such values, the rotations or lattice
// points that agree best.
//
// N is 2, 4 or 6 for directions. For lattices it is 4 (squares) or 6 (triangles).

#pragma once

#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/remeshing/instant_mesh.h"

namespace pxg::geometry::symmetry {

using Vector = math::Vec3<double>;
using Pair = std::pair<Vector, Vector>;

constexpr double EPSILON = std::numeric_limits<double>::epsilon();

inline double signOf(double x) { return x < 0 ? -1 : x > 0 ? 1 : 0; }

/// Rotates a tangent by 60 degrees around the normal.
inline Vector rotate60(Vector const& d, Vector const& n) {
  return 0.5 * (d + n * n.dot(d)) + 0.8660254037844386 * n.cross(d);
}

inline Vector ontoPlane(Vector const& direction, Vector const& n) {
  return direction - n * n.dot(direction);
}
inline Vector ontoPlane(Vector const& position, Vector const& point, Vector const& n) {
  return position - n * (position - point).dot(n);
}

/// Returns half of the N rotations of q around n. The other half are their opposites.
template <int N>
std::array<Vector, N / 2> rotationsOf(Vector const& q, Vector const& n) {
  if constexpr (N == 2) return {q};
  if constexpr (N == 4) return {q, n.cross(q)};
  if constexpr (N == 6) return {rotate60(q, -n), q, rotate60(q, n)};
}

/// Returns the rotations of two directions that agree best. The second is zero when every rotation
/// of one direction is at right angles to every rotation of the other.
template <int N>
Pair matchOrientations(Vector const& qa, Vector const& na, Vector const& qb, Vector const& nb) {
  auto const a = rotationsOf<N>(qa, na), b = rotationsOf<N>(qb, nb);
  double best = std::numeric_limits<double>::lowest(), cosine = 0;
  int bestA = 0, bestB = 0;
  for (int i = 0; i < N / 2; ++i) {
    for (int j = 0; j < N / 2; ++j) {
      double const c = a[i].dot(b[j]);
      if (!(std::abs(c) > best)) continue;
      best = std::abs(c);
      cosine = c;
      bestA = i;
      bestB = j;
    }
  }
  return {a[bestA], b[bestB] * signOf(cosine)};
}

/// Returns the rotation of q that agrees best with the direction ref, or zero when all are at right
/// angles to it.
template <int N>
Vector matchOrientation(Vector const& q, Vector const& ref, Vector const& n) {
  auto const rotations = rotationsOf<N>(q, n);
  std::array<double, N / 2> cosines;
  for (int i = 0; i < N / 2; ++i) cosines[i] = std::abs(ref.dot(rotations[i]));
  int best = 0;
  if constexpr (N == 4) best = cosines[0] > cosines[1] ? 0 : 1;
  if constexpr (N == 6) {
    if (cosines[0] >= cosines[1] && cosines[0] > cosines[2]) {
      best = 0;
    } else {
      best = cosines[1] >= cosines[0] && cosines[1] >= cosines[2] ? 1 : 2;
    }
  }
  return rotations[best] * signOf(ref.dot(rotations[best]));
}

/// Rounds to the nearest integer. Numbers halfway between two integers are rounded away from zero.
inline double nearestInteger(double x) {
  return x < 0 ? -std::floor(0.5 - x) : std::floor(x + 0.5);
}

inline Vector middlePoint(Vector const& pa, Vector const& na, Vector const& pb, Vector const& nb) {
  double const d = na.dot(nb), k = 1 / (1 - d * d + EPSILON);
  double const ca = na.dot(pb) - na.dot(pa), cb = nb.dot(pa) - nb.dot(pb);
  double const la = 2 * (cb - ca * d) * k, lb = 2 * (ca - cb * d) * k;
  return 0.5 * (pa + pb) - 0.25 * (la * nb + lb * na);
}

/// A lattice with edge length s through the point o, aligned with the direction q.
template <int N>
struct Lattice {
  Vector o, q, w;
  double s, inverse;

  Lattice(Vector const& o_, Vector const& q_, Vector const& n, double s_, double inverse_)
      : o(o_), q(q_), w(N == 6 ? rotate60(q_, n) : n.cross(q_)), s(s_), inverse(inverse_) {}

  Vector at(double a, double b) const { return o + q * (s * a) + w * (s * b); }
  /// Returns the lattice coordinates of p, in edge lengths.
  math::Vec2<double> coordinates(Vector const& p) const {
    Vector const e = p - o;
    double const u = e.dot(q), v = e.dot(w);
    if constexpr (N == 4) return {u * inverse, v * inverse};
    constexpr double THIRD = 0.3333333333333333;
    return {(4 * u - 2 * v) * THIRD * inverse, (4 * v - 2 * u) * THIRD * inverse};
  }
  Vector floor(Vector const& p) const {
    math::Vec2<double> const c = coordinates(p);
    return at(std::floor(c.x), std::floor(c.y));
  }
  /// Returns the four corners of the lattice cell whose first corner is given.
  std::array<Vector, 4> cell(Vector const& first) const {
    return {first, first + q * s, first + w * s, first + (q + w) * s};
  }
  /// Returns the lattice point nearest to p.
  Vector round(Vector const& p) const {
    if constexpr (N == 4) {
      math::Vec2<double> const c = coordinates(p);
      return at(nearestInteger(c.x), nearestInteger(c.y));
    }
    Vector best;
    double smallest = std::numeric_limits<double>::max();
    for (Vector const& corner : cell(floor(p))) {
      double const distance = (corner - p).squaredLength();
      if (distance < smallest) {
        smallest = distance;
        best = corner;
      }
    }
    return best;
  }
};

/// Returns one point of each lattice: the two that are nearest to each other, among the corners of
/// the cells around the middle of pa and pb.
template <int N>
Pair matchPositions(Vector const& pa, Vector const& na, Lattice<N> const& a, Vector const& pb,
                    Vector const& nb, Lattice<N> const& b) {
  Vector const middle = middlePoint(pa, na, pb, nb);
  auto const cornersA = a.cell(a.floor(middle)), cornersB = b.cell(b.floor(middle));
  double smallest = std::numeric_limits<double>::max();
  int bestA = 0, bestB = 0;
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      double const distance = (cornersA[i] - cornersB[j]).squaredLength();
      if (distance < smallest) {
        smallest = distance;
        bestA = i;
        bestB = j;
      }
    }
  }
  return {cornersA[bestA], cornersB[bestB]};
}

/// Calls f with the number N of the direction symmetry that belongs to an optimization type.
template <typename F>
void withOrientationSymmetry(int type, F&& f) {
  if (type == InstantMesh::LINES) return f(std::integral_constant<int, 2>());
  if (type == InstantMesh::QUADS) return f(std::integral_constant<int, 4>());
  f(std::integral_constant<int, 6>());
}
/// Calls f with the number N of the lattice symmetry that belongs to an optimization type.
template <typename F>
void withLatticeSymmetry(int type, F&& f) {
  if (type == InstantMesh::TRIANGLES) return f(std::integral_constant<int, 6>());
  f(std::integral_constant<int, 4>());
}

}  // namespace pxg::geometry::symmetry
