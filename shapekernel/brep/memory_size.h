#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>

namespace pxg::geometry {

/// Sizes are reported in 32 bits: larger ones stop at the largest number.
inline unsigned int reportedSize(std::size_t bytes) {
  return unsigned(std::min<std::size_t>(bytes, std::numeric_limits<unsigned int>::max()));
}

}  // namespace pxg::geometry
