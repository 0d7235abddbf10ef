#pragma once

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// A homogeneous point: the coordinates multiplied by the weight, and the weight. It is stored as
/// two pairs of numbers, because every supported processor can compute with two doubles at once.
/// Compilers don't form these pairs by themselves.
struct WeightedPoint {
  using Pair = double __attribute__((vector_size(16)));

  Pair xy{};
  Pair zw{};

  WeightedPoint() = default;
  WeightedPoint(Pair xy_, Pair zw_) : xy(xy_), zw(zw_) {}
  WeightedPoint(math::Vec3<double> const& p, double w) : xy{p.x, p.y}, zw{p.z, w} {}

  math::Vec3<double> coordinates() const { return {xy[0], xy[1], zw[0]}; }
  double weight() const { return zw[1]; }
  math::Vec3<double> euclidean() const { return coordinates() / weight(); }

  friend WeightedPoint operator*(double s, WeightedPoint const& p) { return {s * p.xy, s * p.zw}; }
  friend WeightedPoint operator/(WeightedPoint const& p, double s) { return {p.xy / s, p.zw / s}; }
  friend WeightedPoint operator-(WeightedPoint const& p, WeightedPoint const& q) {
    return {p.xy - q.xy, p.zw - q.zw};
  }
  WeightedPoint& operator+=(WeightedPoint const& p) {
    xy += p.xy;
    zw += p.zw;
    return *this;
  }
};

}  // namespace pxg::geometry
