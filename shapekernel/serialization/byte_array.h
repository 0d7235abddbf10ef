#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <new>
#include <utility>

#include "shapekernel/foundation/reallocate.h"

namespace pxg::geometry::serialization {

/// Growing bytes for contents of any size. Other than a vector, it neither clears new bytes nor
/// copies large contents to grow: the C library then only moves their pages.
class ByteArray {
 public:
  ByteArray() = default;
  ByteArray(ByteArray&& other) noexcept { swap(other); }
  ByteArray& operator=(ByteArray&& other) noexcept {
    ByteArray(std::move(other)).swap(*this);
    return *this;
  }
  ~ByteArray() { std::free(m_data); }

  unsigned char* data() { return m_data; }
  unsigned char const* data() const { return m_data; }
  std::size_t size() const { return m_size; }
  unsigned char* begin() { return m_data; }
  unsigned char* end() { return m_data + m_size; }
  unsigned char const* begin() const { return m_data; }
  unsigned char const* end() const { return m_data + m_size; }

  void resize(std::size_t size) {
    // Where there is no room for twice the bytes, a little more must do.
    if (size > m_capacity && !reserve(std::max(size, 2 * m_capacity)) &&
        !reserve(size + size / 16)) {
      throw std::bad_alloc();
    }
    m_size = size;
  }

 private:
  bool reserve(std::size_t capacity) {
    void* const data = reallocate(m_data, capacity);
    if (!data) return false;
    m_data = static_cast<unsigned char*>(data);
    m_capacity = capacity;
    return true;
  }

  void swap(ByteArray& other) noexcept {
    std::swap(m_data, other.m_data);
    std::swap(m_size, other.m_size);
    std::swap(m_capacity, other.m_capacity);
  }

  unsigned char* m_data = nullptr;
  std::size_t m_size = 0;
  std::size_t m_capacity = 0;
};

}  // namespace pxg::geometry::serialization
