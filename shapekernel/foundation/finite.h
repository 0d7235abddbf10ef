#pragma once

#include <cmath>

namespace pxg::math {

/// Returns true when no component of the vector is infinite or NaN.
template <typename V>
bool isFinite(V const& v) {
  bool result = true;
  for (int i = 0; i < V::DIMENSION; ++i) result &= std::isfinite(v[i]);
  return result;
}

}  // namespace pxg::math
