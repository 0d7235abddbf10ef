#pragma once

#include <span>

#include "shapekernel/exchange/payload_writer.h"

namespace pxg::geometry {

/// Reads data that PayloadWriter has written. It never reads past the end: if data is missing, it
/// returns zeros, and isGood returns false from then on.
///
/// Numbers of elements come from files that may be damaged. So call has() before you allocate an
/// array of such a size: it checks that as many elements can follow.
class PayloadReader {
 public:
  explicit PayloadReader(std::span<unsigned char const> bytes) : m_rest(bytes) {}

  bool isGood() const { return m_isGood; }
  /// Marks the data as invalid, for example after a value that makes no sense. All further reads
  /// return zeros.
  void refuse() {
    m_rest = {};
    m_isGood = false;
  }
  /// Returns whether at least `count` records of `recordSize` bytes follow. If they don't, marks
  /// the data as invalid.
  bool has(std::size_t count, std::size_t recordSize) {
    if (recordSize > 0 && count > m_rest.size() / recordSize) refuse();
    return m_isGood;
  }

  template <typename T>
  T value() {
    return has(1, sizeof(T)) ? loadUnaligned<T>(take(sizeof(T))) : T();
  }
  /// Reads an integer of 1, 2 or 4 bytes. Any other width counts as 4.
  std::uint32_t integer(int width) {
    return width == 1   ? value<std::uint8_t>()
           : width == 2 ? value<std::uint16_t>()
                        : value<std::uint32_t>();
  }
  /// Reads `count` integers. The result is empty if there are fewer.
  Array<std::uint32_t> column(std::size_t count, int width) {
    if (!has(count, width == 1 || width == 2 ? width : 4)) return {};
    Array<std::uint32_t> values(count);
    for (std::uint32_t& v : values) v = integer(width);
    return values;
  }
  /// Reads `count` floating-point values that PayloadWriter::run has written, and calls set(i,
  /// value) for each. If there are fewer, doesn't call set at all.
  template <typename T, typename Set>
  void run(std::size_t count, Set set) {
    if (!has(count, sizeof(T))) return;
    unsigned char const* from = take(count * sizeof(T));
    BitsOf<T> bits = 0;
    for (std::size_t i = 0; i < count; ++i, from += sizeof(T)) {
      bits += loadUnaligned<BitsOf<T>>(from);
      set(i, std::bit_cast<T>(bits));
    }
  }
  /// Returns the next `count` bytes, or an empty span if there are fewer.
  std::span<unsigned char const> bytes(std::size_t count) {
    if (!has(count, 1)) return {};
    return {take(count), count};
  }

 private:
  unsigned char const* take(std::size_t count) {
    unsigned char const* const from = m_rest.data();
    m_rest = m_rest.subspan(count);
    return from;
  }

  std::span<unsigned char const> m_rest;
  bool m_isGood = true;
};

}  // namespace pxg::geometry
