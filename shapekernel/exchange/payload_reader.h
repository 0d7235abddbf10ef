#pragma once

#include <span>

#include "shapekernel/exchange/payload_writer.h"

namespace pxg::geometry {

/// Reads what PayloadWriter writes, and never past the end: whoever asks for more gets zeros, and
/// isGood tells it from then on.
///
/// Counts come from outside. Before an array takes its size from one, has() must have said that so
/// many records can follow.
class PayloadReader {
 public:
  explicit PayloadReader(std::span<unsigned char const> bytes) : m_rest(bytes) {}

  bool isGood() const { return m_isGood; }
  /// For values that make no sense: nothing follows any more.
  void refuse() {
    m_rest = {};
    m_isGood = false;
  }
  /// Whether as many records of so many bytes follow. The payload is refused if they don't.
  bool has(std::size_t count, std::size_t recordSize) {
    if (recordSize > 0 && count > m_rest.size() / recordSize) refuse();
    return m_isGood;
  }

  template <typename T>
  T value() {
    return has(1, sizeof(T)) ? loadUnaligned<T>(take(sizeof(T))) : T();
  }
  /// Any width but 1 and 2 stands for 4.
  std::uint32_t integer(int width) {
    return width == 1   ? value<std::uint8_t>()
           : width == 2 ? value<std::uint16_t>()
                        : value<std::uint32_t>();
  }
  /// Empty when the column doesn't fit.
  Array<std::uint32_t> column(std::size_t count, int width) {
    if (!has(count, width == 1 || width == 2 ? width : 4)) return {};
    Array<std::uint32_t> values(count);
    for (std::uint32_t& v : values) v = integer(width);
    return values;
  }
  /// Calls set(i, value) for every value of a run, or for none when the run doesn't fit.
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
  /// Empty when there are not so many bytes.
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
