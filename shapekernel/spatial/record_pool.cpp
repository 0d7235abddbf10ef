/*
 * Manages the blocks behind the pool: openBlock takes the next kept block or allocates a new one,
 * and firstItem finds the aligned start from which the records of a block are counted.
 */
#include "shapekernel/spatial/record_pool.h"

#include <algorithm>

namespace pxg::geometry {

void RecordPool::init(int bytes, int itemsPerBlock, int alignment) {
  m_alignment = static_cast<std::size_t>(std::max(alignment, 8));
  m_itemBytes = (static_cast<std::size_t>(bytes) + m_alignment - 1) / m_alignment * m_alignment;
  m_itemsPerBlock = static_cast<std::size_t>(itemsPerBlock);
  m_blocks.clear();
  reset();
}

// With no unallocated items left, the next new record opens block 0. m_nextItem equals the start
// of that block, so an iterator over the empty pool stops at once.
void RecordPool::reset() {
  m_usedBlocks = 0;
  m_nextItem = firstItem(0);
  m_deadItems = nullptr;
  m_items = 0;
  m_unallocatedItems = 0;
}

void RecordPool::openBlock() {
  if (m_usedBlocks == m_blocks.size()) {
    std::size_t const size = m_itemsPerBlock * m_itemBytes + m_alignment;
    m_blocks.push_back(std::make_unique_for_overwrite<std::byte[]>(size));
  }
  m_nextItem = firstItem(m_usedBlocks++);
  m_unallocatedItems = m_itemsPerBlock;
}

std::byte* RecordPool::firstItem(std::size_t block) const {
  if (block >= m_blocks.size()) return nullptr;
  std::byte* const start = m_blocks[block].get();
  return start +
         (m_alignment - reinterpret_cast<std::uintptr_t>(start) % m_alignment) % m_alignment;
}

void* RecordPool::item(std::size_t i) const {
  // With 2 used blocks of 100 records and 70 unallocated, 130 were handed out, and record 129 is
  // slot 29 of block 1.
  if (i >= m_usedBlocks * m_itemsPerBlock - m_unallocatedItems) return nullptr;
  return firstItem(i / m_itemsPerBlock) + i % m_itemsPerBlock * m_itemBytes;
}

}  // namespace pxg::geometry
