// Surfaces that several tests use.

#pragma once

#include <cmath>
#include <numbers>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

struct Knots {
  Array<double> values;
  Array<int> multiplicities;
};

/// Creates an uneven surface over the x-y plane. Its control points, weights and knot intervals are
/// irregular, so that mistakes in their order are noticed.
inline NURBSSurface makeSheet(int degreeU, Knots const& u, int degreeV, Knots const& v,
                              bool isRational = true) {
  int const numU = numDefinedPoints(degreeU, u.multiplicities);
  int const numV = numDefinedPoints(degreeV, v.multiplicities);
  Array<Vec3<double>> points;
  Array<double> weights;
  for (int j = 0; j < numV; ++j) {
    for (int i = 0; i < numU; ++i) {
      points.emplace_back(i + 0.2 * std::sin(3.0 * j), j - 0.3 * std::cos(2.0 * i),
                          std::sin(1.7 * i + 0.4) * std::cos(2.3 * j));
      weights.push_back(isRational ? 1.5 + std::sin(5.0 * i + 3.0 * j) : 1);
    }
  }
  return {degreeU,          degreeV,  points,           weights, u.values,
          u.multiplicities, v.values, v.multiplicities, 0};
}

/// Creates surfaces with many different degrees and knots. The last one is torn apart at a knot.
inline Array<NURBSSurface> variedSheets() {
  Knots const few{{0, 1}, {4, 4}}, some{{-1, 0.5, 2, 2.5, 4}, {4, 1, 3, 2, 4}};
  Knots const quadratic{{0, 1, 3}, {3, 1, 3}}, torn{{0, 1, 2, 3}, {3, 3, 5, 3}};
  Knots const linear{{0, 2, 3}, {2, 1, 2}}, high{{0, 1, 2}, {8, 3, 8}};
  return {makeSheet(3, some, 3, few),          makeSheet(3, some, 3, some, false),
          makeSheet(2, quadratic, 3, some),    makeSheet(1, linear, 2, quadratic),
          makeSheet(3, few, 1, linear, false), makeSheet(7, high, 2, torn)};
}

/// Creates a ball with outward normals. u runs around the axis from 0 to 4, and v from one pole to
/// the other, from 0 to 2.
inline NURBSSurface makeBall(double radius) {
  static constexpr int AROUND[9][2] = {{1, 0},   {1, 1},  {0, 1},  {-1, 1}, {-1, 0},
                                       {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
  static constexpr int PROFILE[5][2] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}};
  double const s = std::numbers::sqrt2 / 2;
  Array<Vec3<double>> points;
  Array<double> weights;
  for (int j = 0; j < 5; ++j) {
    for (int i = 0; i < 9; ++i) {
      double const r = radius * PROFILE[j][0];
      points.emplace_back(r * AROUND[i][0], r * AROUND[i][1], radius * PROFILE[j][1]);
      weights.push_back((i % 2 ? s : 1) * (j % 2 ? s : 1));
    }
  }
  return {2, 2, points, weights, {0, 1, 2, 3, 4}, {3, 2, 2, 2, 3}, {0, 1, 2}, {3, 2, 3}, 1};
}

/// Creates a surface of degree 1 with the given corners and the domain [0, 1] x [0, 1].
inline NURBSSurface makePatch(Vec3<double> const& p00, Vec3<double> const& p10,
                              Vec3<double> const& p01, Vec3<double> const& p11) {
  return {1, 1, Array<Vec3<double>>{p00, p10, p01, p11}, {}, {0, 1}, {2, 2}, {0, 1}, {2, 2}, 0};
}

}  // namespace pxg::geometry
