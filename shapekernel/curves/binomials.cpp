#include "shapekernel/curves/binomials.h"

#include <algorithm>

namespace pxg::geometry {

template <typename T>
BinomialFactors<T>::~BinomialFactors() {
  for (auto& row : m_rows) delete[] row.load(std::memory_order_relaxed);
}

// Computes all missing rows up to r, because each row is computed from the one before it. The first
// call computes at least the rows 0 to 16, which are enough for ordinary degrees.
template <typename T>
T const* BinomialFactors<T>::grow(int r) {
  std::lock_guard const lock(m_mutex);
  for (; m_numRows <= std::max(r, 16); ++m_numRows) {
    int const n = m_numRows;
    T* const row = new T[n + 1];
    row[0] = row[n] = 1;
    if (n > 1) {
      T const* const previous = m_rows[n - 1].load(std::memory_order_relaxed);
      for (int i = 1; i < n; ++i) row[i] = previous[i - 1] + previous[i];
    }
    m_rows[n].store(row, std::memory_order_release);
  }
  return m_rows[r].load(std::memory_order_relaxed);
}

template class BinomialFactors<double>;

}  // namespace pxg::geometry
