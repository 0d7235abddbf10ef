#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <new>
#include <utility>

#include "shapekernel/foundation/reallocate.h"

namespace pxg::geometry {

/// Bytes that are left as they come: what is new after a growth is not set to anything.
class ByteBuffer {
 public:
  ByteBuffer() = default;
  ByteBuffer(ByteBuffer&& other) noexcept
      : m_data(std::exchange(other.m_data, nullptr)), m_size(std::exchange(other.m_size, 0)) {}
  ByteBuffer& operator=(ByteBuffer&& other) noexcept {
    std::swap(m_data, other.m_data);
    std::swap(m_size, other.m_size);
    return *this;
  }
  ~ByteBuffer() { std::free(m_data); }

  std::byte* data() { return m_data; }
  std::byte const* data() const { return m_data; }
  std::size_t size() const { return m_size; }

  /// Keeps the bytes that fit. False, with nothing changed, when the memory is not to be had.
  [[nodiscard]] bool tryResize(std::size_t size) {
    if (size == 0) {
      std::free(std::exchange(m_data, nullptr));
    } else if (!m_data || std::max(size, m_size) > SMALL) {
      void* const data = reallocate(m_data, m_size, std::max(size, SMALL));
      if (!data) return false;
      m_data = static_cast<std::byte*>(data);
    }
    m_size = size;
    return true;
  }
  /// Can only fail when it grows: what the system doesn't take back stays.
  void resize(std::size_t size) {
    if (!tryResize(size) && size > m_size) throw std::bad_alloc();
  }
  /// Makes room for at least so many bytes. Doubles the room, so that many small steps cost little;
  /// where there is no memory for that, a little more than needed must do.
  void grow(std::size_t size) {
    if (size > m_size && !tryResize(std::max(size, 2 * m_size))) resize(size + size / 16);
  }

 private:
  /// What is taken at least, so that small buffers grow without the system: 16 points.
  static constexpr std::size_t SMALL = 192;

  std::byte* m_data = nullptr;
  std::size_t m_size = 0;
};

}  // namespace pxg::geometry
