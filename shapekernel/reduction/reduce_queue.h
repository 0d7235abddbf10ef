#pragma once

#include <vector>

#include "shapekernel/foundation/indexed_heap.h"
#include "shapekernel/reduction/removal_info.h"

namespace pxg::geometry {

/// The removals that wait for their turn, the cheapest on top. Each has an entry that the caller
/// chooses, below the capacity, by which it can be replaced or withdrawn.
class SHAPEKERNEL_EXPORT ReduceQueue {
 public:
  ReduceQueue(ReduceData const* data, int capacity);
  ReduceQueue(ReduceQueue const&) = delete;
  ReduceQueue& operator=(ReduceQueue const&) = delete;

  bool empty() const { return m_heap.empty(); }
  unsigned int size() const { return m_heap.size(); }

  /// The entry must not be queued.
  void push(unsigned int const& entry, RemovalInfo const& info) { update(entry, info); }
  /// Queues the entry, or replaces its removal.
  void update(unsigned int const& entry, RemovalInfo const& info);
  /// Withdraws the entry if it is queued.
  void remove(unsigned int const& entry);

  // The queue must not be empty.
  RemovalInfo const& top() const { return m_infos[m_heap.top()]; }
  void pop() { remove(m_heap.top()); }

 private:
  IndexedHeap m_heap;
  std::vector<RemovalInfo> m_infos;  // of each entry
};

}  // namespace pxg::geometry
