#include "shapekernel/foundation/indexed_heap.h"

namespace pxg::geometry {

void IndexedHeap::update(unsigned int entry, float key) {
  if (!(key > 0)) key = 0;
  unsigned int const position = m_positions[entry];
  if (position == 0) {
    m_heap.push_back({key, entry});
    return moveUp(size());
  }
  float const old = m_heap[position].key;
  m_heap[position].key = key;
  key > old ? moveDown(position) : moveUp(position);
}

void IndexedHeap::remove(unsigned int entry) {
  unsigned int const position = m_positions[entry];
  if (position == 0) return;
  m_positions[entry] = 0;
  float const old = m_heap[position].key;
  Node const last = m_heap.back();
  m_heap.pop_back();
  if (position == m_heap.size()) return;
  m_heap[position] = last;
  last.key > old ? moveDown(position) : moveUp(position);
}

void IndexedHeap::put(unsigned int position, Node node) {
  m_heap[position] = node;
  m_positions[node.entry] = position;
}

void IndexedHeap::moveUp(unsigned int position) {
  Node const moved = m_heap[position];
  for (; m_heap[position / 2].key > moved.key; position /= 2) put(position, m_heap[position / 2]);
  put(position, moved);
}

void IndexedHeap::moveDown(unsigned int position) {
  Node const moved = m_heap[position];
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
