#pragma once

#include <cstddef>

#include "shapekernel/foundation/byte_buffer.h"

namespace pxg::geometry {

/// A fixed number of elements that are not set to anything. For large arrays that several threads
/// fill: to be the first to touch memory takes longer than to write there, and so they share that,
/// too. Only for elements that are plain values.
template <typename T>
class UnsetArray {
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
