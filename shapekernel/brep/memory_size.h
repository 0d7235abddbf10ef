#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>

namespace pxg::geometry {

/// Converts a size in bytes to 32 bits. Sizes that don't fit become the largest 32-bit number.
inline unsigned int reportedSize(std::size_t bytes) {
  return unsigned(std::min<std::size_t>(bytes, std::numeric_limits<unsigned int>::max()));
}

}  // namespace pxg::geometry
