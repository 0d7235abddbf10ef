#pragma once

#include <cstddef>
#include <vector>

#include "shapekernel/foundation/platform.h"

namespace pxg::geometry {

/// Reserves memory in an empty vector that will soon be filled completely. From 4 MiB on, asks the
/// system for large memory pages, which it provides faster than many small ones.
template <typename T>
void reserveLarge(std::vector<T>& vector, std::size_t capacity) {
  constexpr std::size_t WORTH_IT = std::size_t(4) << 20;
  vector.reserve(capacity);
  if (capacity * sizeof(T) >= WORTH_IT) {
    platform::preferLargePages(vector.data(), capacity * sizeof(T));
  }
}

}  // namespace pxg::geometry
