// Reads and writes values at any address in a block of bytes, whatever its alignment. The bytes
// have the order that they have in memory: little-endian.

#pragma once

#include <cstring>
#include <type_traits>

namespace pxg::geometry {

template <typename T>
T loadUnaligned(void const* from) {
  static_assert(std::is_trivially_copyable_v<T>);
  T value;
  std::memcpy(&value, from, sizeof(T));
  return value;
}

template <typename T>
void storeUnaligned(void* to, T const& value) {
  static_assert(std::is_trivially_copyable_v<T>);
  std::memcpy(to, &value, sizeof(T));
}

}  // namespace pxg::geometry
