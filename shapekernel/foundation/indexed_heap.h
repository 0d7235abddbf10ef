#pragma once

#include <vector>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// A priority queue with the smallest key on top. Its entries are numbers below the capacity. The
/// key of any entry can be changed, and any entry can be removed.
///
/// It is a binary heap. The order of entries with equal keys depends only on the operations before,
/// so the same operations always give the same order.
class SHAPEKERNEL_EXPORT IndexedHeap {
 public:
  explicit IndexedHeap(unsigned int capacity) : m_heap{{-1, 0}}, m_positions(capacity) {}

  bool empty() const { return size() == 0; }
  unsigned int size() const { return static_cast<unsigned int>(m_heap.size()) - 1; }
  unsigned int capacity() const { return static_cast<unsigned int>(m_positions.size()); }
  bool contains(unsigned int entry) const { return m_positions[entry] != 0; }

  /// Adds the entry, or changes its key when it is in the heap already. Negative keys and NaN count
  /// as 0.
  void update(unsigned int entry, float key);
  /// Removes the entry. Does nothing when it is not in the heap.
  void remove(unsigned int entry);

  // top() is the entry with the smallest key, topKey() its key. The heap must not be empty.
  unsigned int top() const { return m_heap[1].entry; }
  float topKey() const { return m_heap[1].key; }

 private:
  struct Node {
    float key;
    unsigned int entry;
  };

  void moveUp(unsigned int position);
  void moveDown(unsigned int position);
  void put(unsigned int position, Node node);

  // The entries begin at index 1. Element 0 has the key -1, so that no entry moves above index 1.
  std::vector<Node> m_heap;
  // index of each entry in m_heap; 0 when the entry is not in the heap
  std::vector<unsigned int> m_positions;
};

}  // namespace pxg::geometry
