#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "shapekernel/arrays/array_mem.h"
#include "shapekernel/arrays/block_array_mem.h"
#include "shapekernel/arrays/slot_moves.h"

namespace pxg::geometry {

/// A memory in which elements can be removed while the others keep their ids. Ids are not checked.
///
/// Free slots hold a link, so elements need at least 4 bytes.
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

  /// The block size is for memories that have blocks.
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

  /// Stores a copy, which may be one of an element of this memory, in the slot freed last or else
  /// in a new one. Returns its id.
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
  /// New slots behind all others, whose elements are not set to anything.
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
  /// Keeps the room.
  void clear() {
    m_memory.clear();
    clearSlots();
  }
  /// Moves the highest elements into the free slots.
  void compact() {
    if (!isCompact()) compact(compactingMoves(*this));
  }

  /// Elements in use.
  unsigned int size() const { return m_numUsed; }
  bool empty() const { return m_numUsed == 0; }
  unsigned int capacity() const { return m_memory.capacity(); }

  void* operator[](unsigned int id) { return m_memory[id]; }
  void const* operator[](unsigned int id) const { return m_memory[id]; }
  /// Component k of the whole memory.
  void* component(unsigned int k) { return m_memory.component(k); }
  void const* component(unsigned int k) const { return m_memory.component(k); }
  /// Component j of element id.
  void* component(unsigned int id, unsigned int j) { return m_memory.component(id, j); }
  void const* component(unsigned int id, unsigned int j) const { return m_memory.component(id, j); }

  RawIterator start() { return RawIterator(*this); }
  RawConstIterator start() const { return RawConstIterator(*this); }

  /// The id that a free slot holds: of the slot freed before it.
  unsigned int nextFree(unsigned int id) const { return link(m_memory[id]); }

  bool serialize(unsigned int& crc, std::ostream& out) const requires std::same_as<MemT, ArrayMem>;
  /// Reads only what was stored with the room that this memory has. After a failure it is empty.
  bool deserialize(unsigned int& crc, std::istream& in) requires std::same_as<MemT, ArrayMem>;
  SHAPEKERNEL_EXPORT void dprint() const;

 protected:
  /// Makes sure that the next element can be added without memory.
  void makeRoomForOne() requires std::same_as<MemT, ArrayMem> {
    if (!isCompact()) return;
    m_valid.makeRoomForOne();
    m_memory.makeRoomForOne();
  }

  /// Takes the slots of another memory: the same ids, holes and free list. Elements in use on both
  /// sides stay; new ones get the default value, or are not set when there is none.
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

  /// The moves are those of a memory with the same slots.
  void compact(std::vector<SlotMove> const& moves) {
    for (SlotMove const& move : moves) m_memory.copy(move.newStart, move.oldStart, move.count);
    m_memory.resize(m_numUsed);
    makeCompact(m_numUsed);
  }

  MemT m_memory;

 private:
  /// Sets all elements to a value.
  void fill(void const* value) {
    std::size_t const size = elementSize(), end = size * m_memory.size();
    if (end == 0) return;
    auto* const first = static_cast<std::byte*>(m_memory[0]);
    std::memcpy(first, value, size);
    // What is copied stays in the nearest cache.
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
// Not the whole class: some compilers would also compile the members that it doesn't have.
extern template void SparseArrayMem<BlockArrayMem>::dprint() const;

}  // namespace pxg::geometry
