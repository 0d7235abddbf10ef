#pragma once

#include <cstddef>
#include <vector>

#include "shapekernel/foundation/platform.h"

namespace pxg::geometry {

/// Reserves room in an empty vector of which all will be filled soon.
template <typename T>
void reserveLarge(std::vector<T>& vector, std::size_t capacity) {
  constexpr std::size_t WORTH_IT = std::size_t(4) << 20;
  vector.reserve(capacity);
  if (capacity * sizeof(T) >= WORTH_IT) {
    platform::preferLargePages(vector.data(), capacity * sizeof(T));
  }
}

}  // namespace pxg::geometry
