#pragma once

#include <cmath>

namespace pxg::math {

/// Whether every component of a vector is a number, and none is infinite.
template <typename V>
bool isFinite(V const& v) {
  bool result = true;
  for (int i = 0; i < V::DIMENSION; ++i) result &= std::isfinite(v[i]);
  return result;
}

}  // namespace pxg::math
