/*
 * Keeps the removals in an array indexed by entry and gives the heap only their costs, so
 * reordering the heap moves no removal.
 */
#include "shapekernel/reduction/reduce_queue.h"

#include <algorithm>

namespace pxg::geometry {

// A negative capacity counts as 0.
ReduceQueue::ReduceQueue(ReduceData const* data, int capacity)
    : m_heap(static_cast<unsigned int>(std::max(capacity, 0))) {
  RemovalInfo empty(data, 0, 0, 0, 0, 0);
  empty.reset();
  m_infos.assign(m_heap.capacity(), empty);
}

void ReduceQueue::update(unsigned int const& entry, RemovalInfo const& info) {
  // Nothing checks the entry here, and the array never grows after construction.
  m_infos[entry] = info;
  m_heap.update(entry, info.computeCosts());
}

void ReduceQueue::remove(unsigned int const& entry) {
  if (!m_heap.contains(entry)) return;
  m_heap.remove(entry);
  m_infos[entry].reset();
}

}  // namespace pxg::geometry
