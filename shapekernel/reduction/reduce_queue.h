#pragma once

#include <vector>

#include "shapekernel/foundation/indexed_heap.h"
#include "shapekernel/reduction/removal_info.h"

namespace pxg::geometry {

/// A priority queue of removals, the cheapest on top. Each removal has an entry: a number below the
/// capacity, chosen by the caller, by which the removal can be replaced or taken out.
class SHAPEKERNEL_EXPORT ReduceQueue {
 public:
  ReduceQueue(ReduceData const* data, int capacity);
  ReduceQueue(ReduceQueue const&) = delete;
  ReduceQueue& operator=(ReduceQueue const&) = delete;

  bool empty() const { return m_heap.empty(); }
  unsigned int size() const { return m_heap.size(); }

  /// Adds a removal. The entry must not be in the queue yet.
  void push(unsigned int const& entry, RemovalInfo const& info) { update(entry, info); }
  /// Adds a removal, or replaces the one that the entry already has.
  void update(unsigned int const& entry, RemovalInfo const& info);
  /// Takes the entry out of the queue. Does nothing when it isn't there.
  void remove(unsigned int const& entry);

  // The two functions below need a queue that isn't empty.
  RemovalInfo const& top() const { return m_infos[m_heap.top()]; }
  void pop() { remove(m_heap.top()); }

 private:
  IndexedHeap m_heap;
  std::vector<RemovalInfo> m_infos;  // the removal of each entry
};

}  // namespace pxg::geometry
