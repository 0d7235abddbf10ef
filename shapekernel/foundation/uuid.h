#pragma once

#include <array>
#include <bit>
#include <compare>
#include <cstddef>
#include <iosfwd>
#include <string_view>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/zyl_string.h"

namespace pxg::geometry {

/// A 128-bit identifier of a chunk, a chunk type or an array. Identifiers are ordered byte by byte.
/// The order of arrays in files depends on this.
class SHAPEKERNEL_EXPORT VrnUuid {
 public:
  /// The null identifier.
  constexpr VrnUuid() = default;
  /// Parses "{38D272AE-CC01-463B-A544-749D1BF6D021}", with or without braces and dashes; any other
  /// text gives the null identifier.
  VrnUuid(ZYLString const& text) : VrnUuid(std::string_view(text.nativeString())) {}
  /// Parses the text at compile time. Used for the fixed identifiers of the file format.
  constexpr explicit VrnUuid(std::string_view text) {
    if (!fromString(text)) m_bytes = {};
  }
  constexpr explicit VrnUuid(char const* text) : VrnUuid(std::string_view(text)) {}
  VrnUuid& operator=(ZYLString const& text) { return *this = VrnUuid(text); }

  constexpr bool operator==(VrnUuid const& other) const {
    return std::bit_cast<Halves>(m_bytes) == std::bit_cast<Halves>(other.m_bytes);
  }
  constexpr std::strong_ordering operator<=>(VrnUuid const& other) const {
    Halves const a = std::bit_cast<Halves>(m_bytes), b = std::bit_cast<Halves>(other.m_bytes);
    return a.first != b.first ? inOrder(a.first) <=> inOrder(b.first)
                              : inOrder(a.second) <=> inOrder(b.second);
  }

  /// Returns a random identifier, or the null identifier when the system can't provide random
  /// bytes.
  static VrnUuid createRandom();

  constexpr bool isNull() const { return *this == VrnUuid(); }
  constexpr std::array<unsigned char, 16> const& bytes() const { return m_bytes; }

  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

 protected:
  bool fromString(ZYLString const& text) {
    return fromString(std::string_view(text.nativeString()));
  }

  static constexpr unsigned int m_serializeVersion = 0;

 private:
  constexpr bool fromString(std::string_view text) {
    bool const braced = text.starts_with('{');
    if (braced) {
      if (!text.ends_with('}')) return false;
      text = text.substr(1, text.size() - 2);
    }
    bool const dashed = text.size() > 8 && text[8] == '-';
    if (text.size() != (dashed ? 36u : 32u)) return false;
    std::size_t at = 0;
    for (int i = 0; i < 16; ++i) {
      if (dashed && (i == 4 || i == 6 || i == 8 || i == 10) && text[at++] != '-') return false;
      int const high = digit(text[at++]);
      int const low = digit(text[at++]);
      if (high < 0 || low < 0) return false;
      m_bytes[i] = static_cast<unsigned char>(high * 16 + low);
    }
    return true;
  }

  static constexpr int digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
  }

  /// The 16 bytes as two integers, which can be compared without calling a function.
  struct Halves {
    unsigned long long first, second;
    constexpr bool operator==(Halves const&) const = default;
  };
  /// Returns one half of the bytes as a number in which the first byte is the highest. Comparing
  /// such numbers gives the same order as comparing byte by byte.
  static constexpr unsigned long long inOrder(unsigned long long half) {
    return std::endian::native == std::endian::little ? __builtin_bswap64(half) : half;
  }

  std::array<unsigned char, 16> m_bytes{};
};

}  // namespace pxg::geometry
