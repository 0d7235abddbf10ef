// Two numbers on which every operation works at once, at the price of one.
//
// Each of the two comes out exactly as a double would: what is written for numbers of any type, as
// Vec3 is, gives the same results in pairs.

#pragma once

#include <cmath>
#include <cstring>

namespace pxg::math {

class NumberPair {
 public:
  static constexpr unsigned int SIZE = 2;

  NumberPair(double both = 0) : m_values{both, both} {}
  NumberPair(double first, double second) : m_values{first, second} {}
  /// Two numbers that lie side by side; they need no alignment.
  explicit NumberPair(double const* from) { std::memcpy(&m_values, from, sizeof(m_values)); }
  void store(double* to) const {
    // Not as bytes: compilers would expect pointers to change, too.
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
  // As those of the standard, also for what is no number.
  friend NumberPair min(NumberPair a, NumberPair b) {
    return b.m_values < a.m_values ? b.m_values : a.m_values;
  }
  friend NumberPair max(NumberPair a, NumberPair b) {
    return a.m_values < b.m_values ? b.m_values : a.m_values;
  }
  /// For each of the two, yes where a < b and no elsewhere.
  friend NumberPair ifLess(NumberPair a, NumberPair b, NumberPair yes, NumberPair no) {
    return a.m_values < b.m_values ? yes.m_values : no.m_values;
  }

 private:
  using Values = double __attribute__((vector_size(SIZE * sizeof(double))));

  NumberPair(Values values) : m_values(values) {}

  Values m_values;
};

}  // namespace pxg::math
