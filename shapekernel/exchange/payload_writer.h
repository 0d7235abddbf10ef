// Payloads of blocks: little-endian numbers without gaps, column by column.
//
// Integers take 1, 2 or 4 bytes, as the largest value of a column needs. Runs of floating-point
// values are stored as the bits of the first one and then the differences between the bits of
// neighbours: they come back exactly and pack well.

#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <type_traits>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/serialization/byte_array.h"

namespace pxg::geometry {

/// The integers that the bits of a floating-point type are read as.
template <typename T>
using BitsOf = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;

/// The bytes that an integer needs.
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
  /// The low bytes of an integer.
  void integer(std::uint32_t v, int width) { storeInteger(grow(width), v, width); }
  template <typename Get>
  void column(std::size_t count, int width, Get get) {
    unsigned char* to = grow(count * width);
    for (std::size_t i = 0; i < count; ++i, to += width) {
      storeInteger(to, static_cast<std::uint32_t>(get(i)), width);
    }
  }
  /// Differences of values that are converted to T first.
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
