#pragma once

#include <vector>

#include "shapekernel/foundation/array.h"

namespace pxg::geometry {

/// The sample arrays of a surface or trim segment, addressed by slot number. Nearly all surfaces
/// and segments use only one slot, so the first array is stored directly in the object, without an
/// allocation.
template <typename T>
class SampleSlots {
 public:
  int size() const { return m_size; }
  Array<T>& operator[](int i) { return i == 0 ? m_first : m_others[i - 1]; }
  Array<T> const& operator[](int i) const { return i == 0 ? m_first : m_others[i - 1]; }

  /// Changes the number of slots. Existing slots keep their samples; new ones are empty.
  void resize(int size) {
    m_size = size > 0 ? size : 0;
    if (m_size == 0) m_first.fullClear();
    m_others.resize(m_size > 1 ? m_size - 1 : 0);
  }
  void clearSlots() {
    for (int i = 0; i < m_size; ++i) (*this)[i].clear();
  }
  void compactMemory() {
    for (int i = 0; i < m_size; ++i) (*this)[i].clearCapacity();
    m_others.shrink_to_fit();
  }
  /// The number of bytes that are allocated outside of this object.
  std::size_t allocatedBytes() const {
    std::size_t bytes = m_others.capacity() * sizeof(Array<T>);
    for (int i = 0; i < m_size; ++i) bytes += (*this)[i].capacity() * sizeof(T);
    return bytes;
  }

 private:
  int m_size = 1;
  Array<T> m_first;
  std::vector<Array<T>> m_others;
};

}  // namespace pxg::geometry
