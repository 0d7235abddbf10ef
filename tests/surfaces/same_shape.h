// A comparison of surfaces by their points.

#pragma once

#include <gtest/gtest.h>

#include "shapes.h"

namespace pxg::geometry {

/// Checks that two surfaces have the same points in the domain of `actual`. The parameters (u, v)
/// of `actual` correspond to (scale.x * u + shift.x, scale.y * v + shift.y) on `expected`.
inline void expectSameShape(NURBSSurface const& expected, NURBSSurface const& actual,
                            double tolerance = 1e-7, Vec2<double> scale = {1, 1},
                            Vec2<double> shift = {}) {
  ASSERT_FALSE(actual.isEmpty());
  Vec2<double> const u = actual.domainRangeU(), v = actual.domainRangeV();
  for (double a = 0.001; a < 1; a += 0.0311) {
    for (double b = 0.002; b < 1; b += 0.0313) {
      double const s = u.x + a * (u.y - u.x), t = v.x + b * (v.y - v.x);
      Vec3<double> p, q;
      actual.eval(p, s, t);
      expected.eval(q, scale.x * s + shift.x, scale.y * t + shift.y);
      ASSERT_LE((p - q).length(), tolerance) << "at " << s << ", " << t;
    }
  }
}

}  // namespace pxg::geometry
