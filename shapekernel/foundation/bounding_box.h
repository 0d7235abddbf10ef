#pragma once

#include <cmath>
#include <limits>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// An axis-aligned box. A new box is empty: its min lies above its max, so that extending it by a
/// point gives the box of that point alone. Coordinates that are NaN never enter a box.
template <typename V>
struct BoundingBox {
  using Scalar = typename V::Scalar;

  V min = filled(std::numeric_limits<Scalar>::max());
  V max = filled(std::numeric_limits<Scalar>::lowest());

  constexpr BoundingBox() = default;
  constexpr BoundingBox(V const& min_, V const& max_) : min(min_), max(max_) {}

  constexpr void extend(V const& point) { extend(BoundingBox(point, point)); }
  constexpr void extend(BoundingBox const& box) {
    for (int i = 0; i < V::DIMENSION; ++i) {
      if (min[i] > box.min[i]) min[i] = box.min[i];
      if (box.max[i] > max[i]) max[i] = box.max[i];
    }
  }

  constexpr bool contains(V const& point) const {
    for (int i = 0; i < V::DIMENSION; ++i) {
      if (!(min[i] <= point[i] && point[i] <= max[i])) return false;
    }
    return true;
  }

  /// Returns true when the two boxes have a point in common. Touching is enough.
  constexpr bool meets(BoundingBox const& box) const {
    for (int i = 0; i < V::DIMENSION; ++i) {
      if (min[i] > box.max[i] || box.min[i] > max[i]) return false;
    }
    return true;
  }

  /// Returns the squared distance from the given point to the nearest point of the box; 0 when the
  /// given point lies inside.
  Scalar squaredDistance(V const& point) const {
    // Computes max(x, 0) without a branch. Processors would often mispredict a branch here, because
    // points lie on any side of a box.
    auto const excess = [](Scalar x) { return (x + std::abs(x)) / 2; };
    Scalar sum = 0;
    for (int i = 0; i < V::DIMENSION; ++i) {
      Scalar const d = excess(min[i] - point[i]) + excess(point[i] - max[i]);
      sum += d * d;
    }
    return sum;
  }

  /// Returns true when the box contains no point, as before the first call of extend.
  constexpr bool isEmpty() const {
    for (int i = 0; i < V::DIMENSION; ++i) {
      if (min[i] > max[i]) return true;
    }
    return false;
  }

  constexpr bool operator==(BoundingBox const&) const = default;

 private:
  static constexpr V filled(Scalar value) {
    V v;
    for (int i = 0; i < V::DIMENSION; ++i) v[i] = value;
    return v;
  }
};

}  // namespace pxg::geometry

namespace pxg::math {
using geometry::BoundingBox;
}
