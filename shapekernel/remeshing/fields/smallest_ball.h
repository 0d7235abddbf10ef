#pragma once

#include <algorithm>
#include <limits>
#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// Computes the smallest ball that contains a set of points. At most four points, the supports, lie
/// on its surface and determine it.
///
/// The search adds the point farthest outside the current ball as a support and solves again.
/// Supports move to the front of the list, so that later passes test them first and look at most
/// other points only a few times.
class SmallestBall {
 public:
  /// Returns the squared radius of the smallest ball. There must be at least one point. The order
  /// of the points changes.
  static double squaredRadius(std::vector<math::Vec3<double>>& points) {
    SmallestBall ball(points);
    ball.solve();
    return ball.m_sqrRadius;
  }

 private:
  using Vector = math::Vec3<double>;

  /// A point on the surface of the ball, and the smallest ball that has this support and all
  /// supports before it on its surface.
  struct Support {
    // The vector from the first support to this one, made perpendicular to the vectors v of all
    // supports between the two.
    Vector v;
    double z = 0;   // twice the squared length of v
    Vector center;  // centre of the smallest ball for this support
    double sqrRadius = 0;
  };

  explicit SmallestBall(std::vector<Vector>& points) : m_points(points) {}

  /// Returns how far outside the ball p lies, as a difference of squared distances, or 0 when it
  /// lies inside or on the ball. The tolerance keeps points on the ball from counting as outside
  /// because of rounding: such a point would be added as a support again and spoil the ball.
  double excess(Vector const& p) const {
    constexpr double ROUNDING = 1e-12;
    double const e = (p - m_center).squaredLength() - m_sqrRadius;
    return e > ROUNDING * m_sqrRadius ? e : 0;
  }

  void solve() {
    for (double before = m_sqrRadius;; before = m_sqrRadius) {
      double largest = 0;
      std::size_t pivot = m_points.size();
      for (std::size_t i = 0; i < m_points.size(); ++i) {
        double const e = excess(m_points[i]);
        if (e > largest) {
          largest = e;
          pivot = i;
        }
      }
      // Before the first support is added, the squared radius is -1. So every point counts as
      // outside the ball, and a first support is found even if there is only one point.
      if (pivot == m_points.size() || !push(m_points[pivot])) return;
      enclose(m_supportEnd);
      --m_numSupports;
      moveToFront(pivot);
      if (!(m_sqrRadius > before)) return;
    }
  }

  /// Finds the smallest ball that contains the first `end` points and has the current supports on
  /// its surface.
  void enclose(std::size_t end) {
    m_supportEnd = 0;
    if (m_numSupports == 4) return;
    for (std::size_t i = 0; i < end; ++i) {
      if (!(excess(m_points[i]) > 0) || !push(m_points[i])) continue;
      enclose(i);
      --m_numSupports;
      moveToFront(i);
    }
  }

  void moveToFront(std::size_t i) {
    if (m_supportEnd <= i) ++m_supportEnd;
    std::rotate(m_points.begin(), m_points.begin() + i, m_points.begin() + i + 1);
  }

  bool push(Vector const& p) {
    Support& next = m_supports[m_numSupports];
    if (m_numSupports == 0) {
      m_first = p;
      next = {{}, 0, p, 0};
    } else {
      Support const& last = m_supports[m_numSupports - 1];
      next.v = p - m_first;
      Vector const whole = next.v;
      for (int i = 1; i < m_numSupports; ++i) {
        next.v -= m_supports[i].v * (2 / m_supports[i].z * m_supports[i].v.dot(whole));
      }
      next.z = 2 * next.v.squaredLength();
      // Rejects p if it lies in the plane (or on the line) through the present supports, or so near
      // to it that the distance may be a rounding error.
      constexpr double FLAT = 1e-24;
      if (!(next.z > FLAT * m_sqrRadius) || next.z == 0) return false;
      double const e = (p - last.center).squaredLength() - last.sqrRadius, f = e / next.z;
      next.center = last.center + next.v * f;
      next.sqrRadius = last.sqrRadius + e * f / 2;
    }
    m_center = next.center;
    m_sqrRadius = next.sqrRadius;
    ++m_numSupports;
    return true;
  }

  std::vector<Vector>& m_points;
  Vector m_first, m_center;
  double m_sqrRadius = -1;
  Support m_supports[4];
  int m_numSupports = 0;
  std::size_t m_supportEnd = 0;
};

}  // namespace pxg::geometry
