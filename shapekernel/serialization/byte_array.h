#pragma once

#include <cstddef>
#include <utility>

#include "shapekernel/foundation/byte_buffer.h"

namespace pxg::geometry::serialization {

/// Growing bytes for contents of any size. Unlike a vector, it neither clears new bytes nor copies
/// large contents to grow: the C library then only moves their pages.
class ByteArray {
 public:
  ByteArray() = default;
  ByteArray(ByteArray&& other) noexcept
      : m_buffer(std::move(other.m_buffer)), m_size(std::exchange(other.m_size, 0)) {}
  ByteArray& operator=(ByteArray&& other) noexcept {
    m_buffer = std::move(other.m_buffer);
    m_size = std::exchange(other.m_size, 0);
    return *this;
  }

  unsigned char* data() { return reinterpret_cast<unsigned char*>(m_buffer.data()); }
  unsigned char const* data() const {
    return reinterpret_cast<unsigned char const*>(m_buffer.data());
  }
  std::size_t size() const { return m_size; }
  unsigned char* begin() { return data(); }
  unsigned char* end() { return data() + m_size; }
  unsigned char const* begin() const { return data(); }
  unsigned char const* end() const { return data() + m_size; }

  void resize(std::size_t size) {
    m_buffer.grow(size);
    m_size = size;
  }

 private:
  ByteBuffer m_buffer;
  std::size_t m_size = 0;
};

}  // namespace pxg::geometry::serialization
