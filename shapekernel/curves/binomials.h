#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// A table of binomial coefficients. Its rows are computed when they are first asked for. A
/// computed row never moves or changes, and any number of threads may ask for rows at the same
/// time.
template <typename T>
class SHAPEKERNEL_EXPORT BinomialFactors {
 public:
  /// The last row whose coefficients all fit into a double. No curve or surface may have a higher
  /// degree.
  static constexpr int MAX_ROW = 1029;

  constexpr BinomialFactors() = default;
  ~BinomialFactors();
  BinomialFactors(BinomialFactors const&) = delete;
  BinomialFactors& operator=(BinomialFactors const&) = delete;

  /// Returns the coefficients C(r, 0) to C(r, r), for r from 0 to MAX_ROW.
  T const* row(int r) {
    T const* const known = m_rows[r].load(std::memory_order_acquire);
    return known ? known : grow(r);
  }

 private:
  T const* grow(int r);

  std::array<std::atomic<T const*>, MAX_ROW + 1> m_rows{};
  int m_numRows = 0;
  std::mutex m_mutex;  // guards the computation of new rows
};

extern template class SHAPEKERNEL_EXPORT BinomialFactors<double>;

}  // namespace pxg::geometry
