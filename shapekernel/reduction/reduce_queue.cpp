#include "shapekernel/reduction/reduce_queue.h"

#include <algorithm>

namespace pxg::geometry {

namespace {

/// Costs that are no number, or below 0 for a strange weight, still stand above place 0 of the
/// heap.
float keyOf(RemovalInfo const& info) {
  float const costs = info.computeCosts();
  return costs > 0 ? costs : 0;
}

}  // namespace

ReduceQueue::ReduceQueue(ReduceData const* data, int capacity)
    : m_heap{{-1, 0}}, m_positions(std::max(capacity, 0)) {
  RemovalInfo empty(data, 0, 0, 0, 0, 0);
  empty.reset();
  m_infos.assign(m_positions.size(), empty);
}

void ReduceQueue::push(unsigned int const& entry, RemovalInfo const& info) {
  m_infos[entry] = info;
  m_heap.push_back({keyOf(info), entry});
  upheap(size());
}

void ReduceQueue::update(unsigned int const& entry, RemovalInfo const& info) {
  unsigned int const position = m_positions[entry];
  if (position == 0) return push(entry, info);
  m_infos[entry] = info;
  float const old = m_heap[position].key;
  m_heap[position].key = keyOf(info);
  m_heap[position].key > old ? downheap(position) : upheap(position);
}

void ReduceQueue::remove(unsigned int const& entry) {
  unsigned int const position = m_positions[entry];
  if (position == 0) return;
  m_positions[entry] = 0;
  m_infos[entry].reset();
  float const old = m_heap[position].key;
  Place const last = m_heap.back();
  m_heap.pop_back();
  if (position == m_heap.size()) return;
  m_heap[position] = last;
  last.key > old ? downheap(position) : upheap(position);
}

void ReduceQueue::put(unsigned int position, Place place) {
  m_heap[position] = place;
  m_positions[place.entry] = position;
}

void ReduceQueue::upheap(unsigned int position) {
  Place const moved = m_heap[position];
  for (; m_heap[position / 2].key > moved.key; position /= 2) put(position, m_heap[position / 2]);
  put(position, moved);
}

void ReduceQueue::downheap(unsigned int position) {
  Place const moved = m_heap[position];
  while (position <= size() / 2) {
    unsigned int child = 2 * position;
    if (child < size() && m_heap[child].key > m_heap[child + 1].key) ++child;
    if (m_heap[child].key > moved.key) break;
    put(position, m_heap[child]);
    position = child;
  }
  put(position, moved);
}

}  // namespace pxg::geometry
