#pragma once

#include <algorithm>
#include <cstddef>
#include <numeric>
#include <vector>

namespace pxg::geometry {

/// Numbers in sets that can only grow together. Each set goes by the highest of its numbers.
class DisjointSets {
 public:
  explicit DisjointSets(std::size_t size = 0) { reset(size); }

  /// Every number below the size is alone.
  void reset(std::size_t size) {
    m_next.resize(size);
    std::iota(m_next.begin(), m_next.end(), 0u);
  }
  /// For all numbers of a set at once: then each is alone.
  void part(unsigned int i) { m_next[i] = i; }

  unsigned int find(unsigned int i) {
    while (m_next[i] != i) i = m_next[i] = m_next[m_next[i]];
    return i;
  }
  /// False when the two are in one set already.
  bool join(unsigned int i, unsigned int j) {
    i = find(i);
    j = find(j);
    m_next[std::min(i, j)] = std::max(i, j);
    return i != j;
  }

 private:
  std::vector<unsigned int> m_next;  // towards the highest, which leads to itself
};

}  // namespace pxg::geometry
