#pragma once

#include <algorithm>
#include <limits>
#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// The smallest ball around points. At most four of them decide; they are tried from the farthest
/// on, and points that once decided move to the front, so that most are looked at a few times only.
class SmallestBall {
 public:
  /// There must be a point; their order changes.
  static double squaredRadius(std::vector<math::Vec3<double>>& points) {
    SmallestBall ball(points);
    ball.solve();
    return ball.m_sqrRadius;
  }

 private:
  using Vector = math::Vec3<double>;

  /// What is known once so many points lie on the ball.
  struct Support {
    Vector v;       // to the point, without what lies along those before it
    double z = 0;   // twice the squared length of v
    Vector center;  // of the smallest ball with these points on it
    double sqrRadius = 0;
  };

  explicit SmallestBall(std::vector<Vector>& points) : m_points(points) {}

  /// Above 0 outside the ball. Points on it are not outside, whatever rounding says: taken for the
  /// farthest, one of them would undo the ball.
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
      // With only one point the ball has no radius yet, so that the first excess is above 0.
      if (pivot == m_points.size() || !push(m_points[pivot])) return;
      enclose(m_supportEnd);
      --m_numSupports;
      moveToFront(pivot);
      if (!(m_sqrRadius > before)) return;
    }
  }

  /// Finds the smallest ball around the points before end with the supports on it.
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
      // In the plane of the others, or so near that rounding decides where it lies.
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
