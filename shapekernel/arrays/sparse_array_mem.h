#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "shapekernel/arrays/array_mem.h"
#include "shapekernel/arrays/block_array_mem.h"
#include "shapekernel/arrays/slot_moves.h"

namespace pxg::geometry {

/// Stores elements that can be removed without changing the ids of the others. Ids are not checked.
///
/// MemT is the memory that holds the elements: ArrayMem or BlockArrayMem. A free slot contains the
/// id of the next free slot, so elements need at least 4 bytes.
template <typename MemT>
class SparseArrayMem : public ArrayMemBase, public Slots {
 public:
  template <typename T>
  using Iterator = ElementIterator<SparseArrayMem, T>;
  template <typename T>
  using ConstIterator = ElementIterator<SparseArrayMem const, T const>;
  using RawIterator = Iterator<void>;
  using RawConstIterator = ConstIterator<void>;

  static constexpr unsigned int m_serializeVersion = 0;

  /// `blockSize` is the number of elements in a block. It has an effect only in BlockArrayMem.
  SparseArrayMem(ArrayMemBase const& format, unsigned int blockSize)
      : ArrayMemBase(format), m_memory(makeMemory(format, blockSize)) {}
  SparseArrayMem(ComponentType type, unsigned int numComponents, unsigned int blockSize)
      : SparseArrayMem(ArrayMemBase(type, numComponents), blockSize) {}
  SparseArrayMem(unsigned int componentSize, unsigned int numComponents, unsigned int blockSize)
      : SparseArrayMem(ArrayMemBase(componentSize, numComponents), blockSize) {}
  SparseArrayMem(SparseArrayMem const&) = default;
  SparseArrayMem& operator=(SparseArrayMem const& other) {
    BitField validBits = other.m_valid;
    m_memory = other.m_memory;
    ArrayMemBase::operator=(other);
    takeSlots(other, std::move(validBits));
    return *this;
  }

  /// Adds a copy of the element and returns its id. The copy takes the slot that was freed last, or
  /// a new one when there are no free slots. The element may lie in this memory.
  unsigned int add(void const* element) {
    if (isCompact()) {
      m_valid.makeRoomForOne();
      m_memory.pushBack(element);
      appendSlot();
      return numSlots() - 1;
    }
    unsigned int const id = m_firstFree;
    void* const slot = m_memory[id];
    takeFreeSlot(slot);
    std::memmove(slot, element, elementSize());
    return id;
  }
  /// Adds n slots behind all others. Their elements are not initialized.
  void append(unsigned int n) requires std::same_as<MemT, ArrayMem> {
    m_valid.reserve(m_valid.size() + n);
    m_memory.resize(m_memory.size() + n);
    appendSlots(n);
  }
  void remove(unsigned int id) { freeSlot(id, m_memory[id]); }
  unsigned int duplicate(unsigned int id) { return add(m_memory[id]); }
  void reserve(unsigned int n) {
    if constexpr (requires { m_memory.reserve(n); }) m_memory.reserve(n);
    m_valid.reserve(n);
  }
  /// Removes all elements. ArrayMem keeps its allocated memory, BlockArrayMem frees its blocks.
  void clear() {
    m_memory.clear();
    clearSlots();
  }
  /// Moves the elements with the highest ids into the free slots.
  void compact() {
    if (!isCompact()) compact(compactingMoves(*this));
  }

  /// Returns the number of elements, without free slots.
  unsigned int size() const { return m_numUsed; }
  bool empty() const { return m_numUsed == 0; }
  unsigned int capacity() const { return m_memory.capacity(); }

  void* operator[](unsigned int id) { return m_memory[id]; }
  void const* operator[](unsigned int id) const { return m_memory[id]; }
  /// Returns the component with index k, where the components of all slots are counted one after
  /// another.
  void* component(unsigned int k) { return m_memory.component(k); }
  void const* component(unsigned int k) const { return m_memory.component(k); }
  /// Returns component j of the element with this id.
  void* component(unsigned int id, unsigned int j) { return m_memory.component(id, j); }
  void const* component(unsigned int id, unsigned int j) const { return m_memory.component(id, j); }

  RawIterator start() { return RawIterator(*this); }
  RawConstIterator start() const { return RawConstIterator(*this); }

  /// Returns the free slot that will be reused after the free slot `id`. Returns NO_ID when `id` is
  /// the last one.
  unsigned int nextFree(unsigned int id) const { return link(m_memory[id]); }

  bool serialize(unsigned int& crc, std::ostream& out) const requires std::same_as<MemT, ArrayMem>;
  /// Reads what serialize has written. Works only if this memory has the capacity that was stored,
  /// so call reserve() first. After a failure the memory is empty.
  bool deserialize(unsigned int& crc, std::istream& in) requires std::same_as<MemT, ArrayMem>;
  SHAPEKERNEL_EXPORT void dprint() const;

 protected:
  /// Reserves memory for one more element, so that adding the next one can't fail.
  void makeRoomForOne() requires std::same_as<MemT, ArrayMem> {
    if (!isCompact()) return;
    m_valid.makeRoomForOne();
    m_memory.makeRoomForOne();
  }

  /// Takes over the ids and free slots of another memory. Elements whose ids are used in both
  /// memories stay. New elements get the default value; without one, they are not initialized.
  template <typename Other>
  void conform(Other const& other, void const* defaultValue) {
    BitField validBits = other.validBits();
    unsigned int const n = other.numSlots();
    m_memory.resize(n);
    bool const areNew = numSlots() == 0 && other.isCompact();
    if (areNew && defaultValue) fill(defaultValue);
    for (unsigned int id = 0; id < n && !areNew; ++id) {
      if (!other.valid(id)) {
        setLink(m_memory[id], other.nextFree(id));
      } else if (defaultValue && !valid(id)) {
        std::memcpy(m_memory[id], defaultValue, elementSize());
      }
    }
    takeSlots(other, std::move(validBits));
  }

  /// Moves elements into free slots, as listed in `moves`, and removes the slots that are free
  /// afterwards. The moves may have been computed for another memory with the same slots.
  void compact(std::vector<SlotMove> const& moves) {
    for (SlotMove const& move : moves) m_memory.copy(move.newStart, move.oldStart, move.count);
    m_memory.resize(m_numUsed);
    makeCompact(m_numUsed);
  }

  MemT m_memory;

 private:
  /// Sets all elements to the value.
  void fill(void const* value) {
    std::size_t const size = elementSize(), end = size * m_memory.size();
    if (end == 0) return;
    auto* const first = static_cast<std::byte*>(m_memory[0]);
    std::memcpy(first, value, size);
    // Copies at most 4 KiB at a time, so that the source stays in the fastest cache.
    std::size_t const most = std::max(size, 4096 / size * size);
    for (std::size_t done = size, step; done < end; done += step) {
      step = std::min({done, most, end - done});
      std::memcpy(first + done, first, step);
    }
  }

  static MemT makeMemory(ArrayMemBase const& format, unsigned int blockSize) {
    if constexpr (std::is_constructible_v<MemT, ArrayMemBase, unsigned int>) {
      return MemT(format, blockSize);
    } else {
      return MemT(format);
    }
  }
};

extern template class SHAPEKERNEL_EXPORT SparseArrayMem<ArrayMem>;
// Declares only dprint, not the whole class: some compilers would also compile the functions that
// work only with ArrayMem.
extern template void SparseArrayMem<BlockArrayMem>::dprint() const;

}  // namespace pxg::geometry
