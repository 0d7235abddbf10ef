// A pair of doubles. Each operation computes both results at once, in the time of one (SIMD).
//
// Each of the two results is exactly the one that a plain double would give. So templates for any
// number type, such as Vec3, can compute with pairs and give the same results.

#pragma once

#include <cmath>
#include <cstring>

namespace pxg::math {

class NumberPair {
 public:
  static constexpr unsigned int SIZE = 2;

  NumberPair(double both = 0) : m_values{both, both} {}
  NumberPair(double first, double second) : m_values{first, second} {}
  /// Loads two numbers that lie side by side in memory. The pointer needs no special alignment.
  explicit NumberPair(double const* from) { std::memcpy(&m_values, from, sizeof(m_values)); }
  void store(double* to) const {
    // Assigns numbers instead of copying bytes. After a copy of bytes, compilers assume that
    // pointers may have changed, too, and load them again.
    to[0] = m_values[0];
    to[1] = m_values[1];
  }

  double operator[](unsigned int i) const { return m_values[i]; }

  friend NumberPair operator+(NumberPair a, NumberPair b) { return a.m_values + b.m_values; }
  friend NumberPair operator-(NumberPair a, NumberPair b) { return a.m_values - b.m_values; }
  friend NumberPair operator-(NumberPair a) { return -a.m_values; }
  friend NumberPair operator*(NumberPair a, NumberPair b) { return a.m_values * b.m_values; }
  friend NumberPair operator/(NumberPair a, NumberPair b) { return a.m_values / b.m_values; }

  friend NumberPair sqrt(NumberPair a) {
    return Values{std::sqrt(a.m_values[0]), std::sqrt(a.m_values[1])};
  }
  friend NumberPair abs(NumberPair a) {
    return Values{std::abs(a.m_values[0]), std::abs(a.m_values[1])};
  }
  // min and max treat NaN exactly as std::min and std::max do.
  friend NumberPair min(NumberPair a, NumberPair b) {
    return b.m_values < a.m_values ? b.m_values : a.m_values;
  }
  friend NumberPair max(NumberPair a, NumberPair b) {
    return a.m_values < b.m_values ? b.m_values : a.m_values;
  }
  /// Returns, for each of the two numbers separately, `yes` where a < b and `no` elsewhere.
  friend NumberPair ifLess(NumberPair a, NumberPair b, NumberPair yes, NumberPair no) {
    return a.m_values < b.m_values ? yes.m_values : no.m_values;
  }

 private:
  using Values = double __attribute__((vector_size(SIZE * sizeof(double))));

  NumberPair(Values values) : m_values(values) {}

  Values m_values;
};

}  // namespace pxg::math
