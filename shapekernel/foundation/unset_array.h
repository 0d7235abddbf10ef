#pragma once

#include <cstddef>
#include <type_traits>

#include "shapekernel/foundation/byte_buffer.h"

namespace pxg::geometry {

/// An array of fixed size whose elements are not initialized. Use it for large arrays that several
/// threads fill. The first write to new memory is slow, and without an initialization the threads
/// share this cost.
template <typename T>
class UnsetArray {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  UnsetArray() = default;
  explicit UnsetArray(std::size_t size) { m_bytes.resize(size * sizeof(T)); }

  T* data() { return reinterpret_cast<T*>(m_bytes.data()); }
  T const* data() const { return reinterpret_cast<T const*>(m_bytes.data()); }
  std::size_t size() const { return m_bytes.size() / sizeof(T); }
  T* begin() { return data(); }
  T const* begin() const { return data(); }
  T* end() { return data() + size(); }
  T const* end() const { return data() + size(); }
  T& operator[](std::size_t i) { return data()[i]; }
  T const& operator[](std::size_t i) const { return data()[i]; }

 private:
  ByteBuffer m_bytes;
};

}  // namespace pxg::geometry
