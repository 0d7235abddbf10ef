#pragma once

#include <vector>

#include "shapekernel/reduction/removal_info.h"

namespace pxg::geometry {

/// The removals that wait for their turn, the cheapest on top. Each has an entry that the caller
/// chooses, below the capacity, by which it can be replaced or withdrawn.
///
/// A binary heap. Of equal costs, which comes first depends on the order of all operations, but on
/// nothing else.
class SHAPEKERNEL_EXPORT ReduceQueue {
 public:
  ReduceQueue(ReduceData const* data, int capacity);
  ReduceQueue(ReduceQueue const&) = delete;
  ReduceQueue& operator=(ReduceQueue const&) = delete;

  bool empty() const { return size() == 0; }
  unsigned int size() const { return static_cast<unsigned int>(m_heap.size()) - 1; }

  /// The entry must not be queued.
  void push(unsigned int const& entry, RemovalInfo const& info);
  /// Queues the entry, or replaces its removal.
  void update(unsigned int const& entry, RemovalInfo const& info);
  /// Withdraws the entry if it is queued.
  void remove(unsigned int const& entry);

  // The queue must not be empty.
  RemovalInfo const& top() const { return m_infos[m_heap[1].entry]; }
  void pop() { remove(m_heap[1].entry); }

 private:
  struct Place {
    float key;
    unsigned int entry;
  };

  void upheap(unsigned int position);
  void downheap(unsigned int position);
  void put(unsigned int position, Place place);

  std::vector<Place> m_heap;              // from 1 on; place 0 is below all others
  std::vector<unsigned int> m_positions;  // of each entry in the heap, 0 when it is not queued
  std::vector<RemovalInfo> m_infos;       // of each entry
};

}  // namespace pxg::geometry
