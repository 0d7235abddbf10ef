#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <new>
#include <utility>

#include "shapekernel/foundation/reallocate.h"

namespace pxg::geometry {

/// A block of raw bytes whose size can change. Bytes that are added by growing are not initialized.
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

  /// Changes the size and keeps the bytes that fit. Returns false, with nothing changed, when there
  /// is not enough memory.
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
  /// Changes the size. Throws std::bad_alloc when there is not enough memory to grow. When
  /// shrinking fails, the buffer silently keeps its old size.
  void resize(std::size_t size) {
    if (!tryResize(size) && size > m_size) throw std::bad_alloc();
  }
  /// Enlarges the buffer to at least `size` bytes. Doubles it if possible, so that growing in many
  /// small steps costs little. When there is not enough memory for that, makes it only a sixteenth
  /// larger than `size`.
  void grow(std::size_t size) {
    if (size > m_size && !tryResize(std::max(size, 2 * m_size))) resize(size + size / 16);
  }

 private:
  /// The smallest number of bytes that is allocated: 16 points of three floats. Buffers up to this
  /// size grow without another allocation.
  static constexpr std::size_t SMALL = 192;

  std::byte* m_data = nullptr;
  std::size_t m_size = 0;
};

}  // namespace pxg::geometry
