#pragma once

#include <algorithm>
#include <cstddef>
#include <numeric>
#include <vector>

namespace pxg::geometry {

/// Disjoint sets of numbers that can be joined (union-find). The highest number of a set represents
/// it.
class DisjointSets {
 public:
  explicit DisjointSets(std::size_t size = 0) { reset(size); }

  /// Puts each number below `size` into a set of its own.
  void reset(std::size_t size) {
    m_next.resize(size);
    std::iota(m_next.begin(), m_next.end(), 0u);
  }
  /// Puts the number i into a set of its own. To take a set apart, call this function for all of
  /// its numbers, because they may refer to each other.
  void isolate(unsigned int i) { m_next[i] = i; }

  /// Returns the highest number of the set that contains i.
  unsigned int find(unsigned int i) {
    while (m_next[i] != i) i = m_next[i] = m_next[m_next[i]];
    return i;
  }
  /// Joins the sets of i and j. Returns false when both were in the same set already.
  bool join(unsigned int i, unsigned int j) {
    i = find(i);
    j = find(j);
    m_next[std::min(i, j)] = std::max(i, j);
    return i != j;
  }

 private:
  // For each number, a higher number of the same set. The highest number of a set refers to itself.
  std::vector<unsigned int> m_next;
};

}  // namespace pxg::geometry
