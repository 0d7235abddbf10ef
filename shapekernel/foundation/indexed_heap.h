#pragma once

#include <vector>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Entries that wait for their turn, the one with the smallest key on top. An entry is a number
/// below the capacity, by which its key can be changed or the entry withdrawn.
///
/// A binary heap. Of equal keys, which comes first depends on the order of all operations, but on
/// nothing else.
class SHAPEKERNEL_EXPORT IndexedHeap {
 public:
  explicit IndexedHeap(unsigned int capacity) : m_heap{{-1, 0}}, m_positions(capacity) {}

  bool empty() const { return size() == 0; }
  unsigned int size() const { return static_cast<unsigned int>(m_heap.size()) - 1; }
  unsigned int capacity() const { return static_cast<unsigned int>(m_positions.size()); }
  bool contains(unsigned int entry) const { return m_positions[entry] != 0; }

  /// Adds the entry, or gives it another key. Keys below 0 and what is no number count as 0.
  void update(unsigned int entry, float key);
  /// Withdraws the entry if it is there.
  void remove(unsigned int entry);

  // The heap must not be empty.
  unsigned int top() const { return m_heap[1].entry; }
  float topKey() const { return m_heap[1].key; }

 private:
  struct Place {
    float key;
    unsigned int entry;
  };

  void moveUp(unsigned int position);
  void moveDown(unsigned int position);
  void put(unsigned int position, Place place);

  std::vector<Place> m_heap;              // from 1 on; place 0 is below all others
  std::vector<unsigned int> m_positions;  // of each entry in the heap, 0 when it is not there
};

}  // namespace pxg::geometry
