// Bit sets of fixed width that can tell the index of their lowest and highest set bit.

#pragma once

#include <array>
#include <bit>
#include <bitset>
#include <limits>

namespace pxg::geometry {

/// A bit set with as many bits as the unsigned type T.
template <typename T>
class BitSet : public std::bitset<std::numeric_limits<T>::digits> {
 public:
  constexpr BitSet() = default;
  constexpr BitSet(T value) : std::bitset<std::numeric_limits<T>::digits>(value) {}

  // lsb() returns the index of the lowest set bit, msb() that of the highest. Both return 0 when no
  // bit is set.
  int lsb() const { return lsb(static_cast<T>(this->to_ullong())); }
  int msb() const { return msb(static_cast<T>(this->to_ullong())); }
  static constexpr int lsb(T value) { return value ? std::countr_zero(value) : 0; }
  static constexpr int msb(T value) { return value ? std::bit_width(value) - 1 : 0; }
};

using BitSet8 = BitSet<unsigned char>;
using BitSet16 = BitSet<unsigned short>;
using BitSet32 = BitSet<unsigned int>;
using BitSet64 = BitSet<unsigned long long>;

/// A set of 128 bits. For an index of 128 or more, set, reset, flip and test throw
/// std::out_of_range; operator[] doesn't check its index.
class BitSet128 {
  using Half = std::bitset<64>;

 public:
  constexpr BitSet128() = default;
  constexpr BitSet128(unsigned long long low, unsigned long long high) : m_halves{low, high} {}

  bool operator==(BitSet128 const&) const = default;
  Half::reference operator[](unsigned long long i) { return m_halves[i / 64][i % 64]; }
  bool operator[](unsigned long long i) const { return m_halves[i / 64][i % 64]; }

  void set() { m_halves = {~Half(), ~Half()}; }
  void reset() { m_halves = {}; }
  void flip() { m_halves = {~m_halves[0], ~m_halves[1]}; }
  void set(unsigned long long i, bool value = true) { m_halves.at(i / 64).set(i % 64, value); }
  void reset(unsigned long long i) { set(i, false); }
  void flip(unsigned long long i) { m_halves.at(i / 64).flip(i % 64); }
  bool test(unsigned long long i) const { return m_halves.at(i / 64).test(i % 64); }

  bool all() const { return m_halves[0].all() && m_halves[1].all(); }
  bool any() const { return m_halves[0].any() || m_halves[1].any(); }
  bool none() const { return !any(); }
  unsigned long long count() const { return m_halves[0].count() + m_halves[1].count(); }
  static constexpr unsigned long long size() { return 128; }

  /// Returns the index of the lowest set bit, 64 when no bit is set.
  int lsb() const { return m_halves[0].any() ? BitSet64::lsb(low()) : 64 + BitSet64::lsb(high()); }
  /// Returns the index of the highest set bit, 0 when no bit is set.
  int msb() const { return m_halves[1].any() ? 64 + BitSet64::msb(high()) : BitSet64::msb(low()); }

 private:
  unsigned long long low() const { return m_halves[0].to_ullong(); }
  unsigned long long high() const { return m_halves[1].to_ullong(); }

  std::array<Half, 2> m_halves;
};

}  // namespace pxg::geometry
