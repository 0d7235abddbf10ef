#pragma once

#include <bit>
#include <cstdint>

#include "shapekernel/foundation/export.h"

namespace half_float {

/// A floating-point number of half precision: 16 bits, of which 11 are significant, with 65504 as
/// the largest value. It is made for storage, and calculations convert it to float. Converting a
/// float to half cuts off the bits that don't fit, and gives infinity from 65536 on.
class SHAPEKERNEL_EXPORT half {
 public:
  constexpr half() = default;
  constexpr explicit half(float value) : m_bits(bitsOf(value)) {}

  static constexpr half fromBits(std::uint16_t bits) {
    half h;
    h.m_bits = bits;
    return h;
  }
  constexpr std::uint16_t bits() const { return m_bits; }

  constexpr operator float() const {
    std::uint32_t const magnitude = m_bits & 0x7FFF;
    std::uint32_t const sign = (m_bits & 0x8000u) << 16;
    if (magnitude < 0x0400) {  // a subnormal number
      float const value = static_cast<float>(magnitude) * 0x1p-24f;
      return sign ? -value : value;
    }
    // Infinity and NaN have the highest exponent in both types, so their exponents are shifted
    // farther than those of other numbers.
    std::uint32_t const exponentShift = magnitude < 0x7C00 ? 0x38000000 : 0x70000000;
    return std::bit_cast<float>(sign | ((magnitude << 13) + exponentShift));
  }

  constexpr half& operator=(float value) { return *this = half(value); }
  constexpr half& operator+=(float value) { return *this = *this + value; }
  constexpr half& operator-=(float value) { return *this = *this - value; }
  constexpr half& operator*=(float value) { return *this = *this * value; }
  constexpr half& operator/=(float value) { return *this = *this / value; }
  constexpr half& operator++() { return *this += 1; }
  constexpr half& operator--() { return *this -= 1; }
  constexpr half operator++(int) {
    half const old = *this;
    ++*this;
    return old;
  }
  constexpr half operator--(int) {
    half const old = *this;
    --*this;
    return old;
  }

 private:
  static constexpr std::uint16_t bitsOf(float value) {
    std::uint32_t const bits = std::bit_cast<std::uint32_t>(value);
    std::uint32_t const magnitude = bits & 0x7FFFFFFF;
    std::uint32_t result;
    if (magnitude > 0x7F800000) {
      result = 0x7FFF;  // not a number
    } else if (magnitude >= 0x47800000) {
      result = 0x7C00;  // infinity, from 65536 on
    } else if (magnitude >= 0x38800000) {
      result = (magnitude - 0x38000000) >> 13;
    } else {
      result = static_cast<std::uint32_t>(std::bit_cast<float>(magnitude) * 0x1p24f);
    }
    return static_cast<std::uint16_t>((bits >> 16 & 0x8000) | result);
  }

  std::uint16_t m_bits = 0;
};

static_assert(sizeof(half) == 2);

}  // namespace half_float
