// Writes the payload of a block: little-endian numbers without gaps between them. The values of one
// field are written for all records, then those of the next field. Such a sequence is called a
// column.
//
// Integers take 1, 2 or 4 bytes, depending on the largest value of the column. Floating-point
// values are written as runs: the bits of the first value, then the differences between the bits of
// successive values. So they are restored exactly and compress well.

#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <type_traits>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/serialization/byte_array.h"

namespace pxg::geometry {

/// The unsigned integer type with the same size as a floating-point type.
template <typename T>
using BitsOf = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;

/// Returns the number of bytes (1, 2 or 4) for integers up to `largest`.
constexpr int narrowestWidth(std::size_t largest) {
  return largest <= 0xFF ? 1 : largest <= 0xFFFF ? 2 : 4;
}

class PayloadWriter {
 public:
  std::span<unsigned char const> bytes() const { return {m_bytes.data(), m_bytes.size()}; }
  Array<unsigned char> array() const { return {m_bytes.begin(), m_bytes.end()}; }

  template <typename T>
  void value(T const& v) {
    storeUnaligned(grow(sizeof(T)), v);
  }
  /// Writes the lowest `width` bytes of an integer.
  void integer(std::uint32_t v, int width) { storeInteger(grow(width), v, width); }
  template <typename Get>
  void column(std::size_t count, int width, Get get) {
    unsigned char* to = grow(count * width);
    for (std::size_t i = 0; i < count; ++i, to += width) {
      storeInteger(to, static_cast<std::uint32_t>(get(i)), width);
    }
  }
  /// Converts floating-point values to T and writes them as a run: the bits of the first value,
  /// then the differences between the bits of successive values.
  template <typename T, typename Get>
  void run(std::size_t count, Get get) {
    unsigned char* to = grow(count * sizeof(T));
    BitsOf<T> previous = 0;
    for (std::size_t i = 0; i < count; ++i, to += sizeof(T)) {
      auto const bits = std::bit_cast<BitsOf<T>>(static_cast<T>(get(i)));
      storeUnaligned(to, static_cast<BitsOf<T>>(bits - previous));
      previous = bits;
    }
  }
  template <typename Byte>
  void copy(Byte const* from, std::size_t count) {
    static_assert(sizeof(Byte) == 1);
    if (count > 0) std::memcpy(grow(count), from, count);
  }
  void zeros(std::size_t count) {
    if (count > 0) std::memset(grow(count), 0, count);
  }

 private:
  static void storeInteger(unsigned char* to, std::uint32_t v, int width) {
    if (width == 1) {
      *to = static_cast<unsigned char>(v);
    } else if (width == 2) {
      storeUnaligned(to, static_cast<std::uint16_t>(v));
    } else {
      storeUnaligned(to, v);
    }
  }
  unsigned char* grow(std::size_t count) {
    std::size_t const size = m_bytes.size();
    m_bytes.resize(size + count);
    return m_bytes.data() + size;
  }

  serialization::ByteArray m_bytes;
};

}  // namespace pxg::geometry
