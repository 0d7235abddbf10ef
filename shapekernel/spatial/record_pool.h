#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Allocates records of one size in large blocks. Records never move. After a reset the blocks are
/// used again.
///
/// A freed record is the next one to be handed out. Freeing a record overwrites its first word with
/// a link to the record that was freed before.
class SHAPEKERNEL_EXPORT RecordPool {
 public:
  /// Iterates over all records that were handed out since the last reset, including freed ones.
  class Iterator {
   public:
    explicit Iterator(RecordPool const& pool) : m_pool(&pool) { enterBlock(0); }

    void* operator*() const { return m_item; }
    /// Must not be called when stop() is true.
    Iterator& operator++() {
      m_item += m_pool->m_itemBytes;
      if (--m_left == 0 && !stop()) enterBlock(m_block + 1);
      return *this;
    }
    bool stop() const { return m_item == m_pool->m_nextItem; }

   private:
    void enterBlock(std::size_t block) {
      m_block = block;
      m_item = m_pool->firstItem(block);
      m_left = m_pool->m_itemsPerBlock;
    }

    RecordPool const* m_pool;
    std::size_t m_block = 0;
    std::byte* m_item = nullptr;
    std::size_t m_left = 0;
  };

  RecordPool() = default;
  RecordPool(int bytes, int itemsPerBlock, int alignment) { init(bytes, itemsPerBlock, alignment); }

  /// Sets the size of a record in bytes, the number of records in a block, and the alignment. The
  /// alignment is at least 8, and the size is rounded up to a multiple of it. All earlier records
  /// become invalid.
  void init(int bytes, int itemsPerBlock, int alignment);

  void* allocItem() {
    if (void* const item = m_deadItems) {
      m_deadItems = *static_cast<void**>(item);
      ++m_items;
      return item;
    }
    if (m_unallocatedItems == 0) openBlock();
    std::byte* const item = m_nextItem;
    m_nextItem += m_itemBytes;
    --m_unallocatedItems;
    ++m_items;
    return item;
  }
  void freeItem(void* item) {
    *static_cast<void**>(item) = m_deadItems;
    m_deadItems = item;
    --m_items;
  }
  /// Frees all records. Keeps the blocks for later records.
  void reset();

  /// Returns the number of records that were handed out and not freed.
  std::size_t items() const { return m_items; }
  /// Returns record i, counted in the order in which the records were first handed out. Returns
  /// null when i is too large.
  void* item(std::size_t i) const;
  Iterator itemStart() const { return Iterator(*this); }

 private:
  void openBlock();
  std::byte* firstItem(std::size_t block) const;

  std::vector<std::unique_ptr<std::byte[]>> m_blocks;
  std::size_t m_usedBlocks = 0;
  std::byte* m_nextItem = nullptr;
  void* m_deadItems = nullptr;
  std::size_t m_alignment = 8, m_itemBytes = 8, m_itemsPerBlock = 1;
  std::size_t m_items = 0, m_unallocatedItems = 0;
};

}  // namespace pxg::geometry
