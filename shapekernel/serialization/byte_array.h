#pragma once

#include <cstddef>
#include <utility>

#include "shapekernel/foundation/byte_buffer.h"

namespace pxg::geometry::serialization {

/// A growing array of bytes for contents of any size. Unlike std::vector, it leaves new bytes
/// uninitialized. It grows with realloc, which moves the memory pages of a large array instead of
/// copying the bytes.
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
