// Keeps track of which ids of a memory are in use.
//
// Removing an element leaves a free slot, so that all other elements keep their ids. The free slots
// form a linked list: each of them contains the id of the next one in its first four bytes. A new
// element takes the slot that was freed last.
//
// One bit for each slot tells whether it is in use. No bit is set beyond the last slot.

#pragma once

#include <bit>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/unaligned.h"

namespace pxg::geometry {

/// The base class of all memories that can have free slots.
class SHAPEKERNEL_EXPORT Slots {
 public:
  // In this class NO_ID means "no element". It also ends the list of free slots.

  /// Returns the number of all slots, used and free.
  unsigned int numSlots() const { return static_cast<unsigned int>(m_valid.size()); }
  /// Returns true when the id is in use. Returns false for free slots and for ids beyond the last
  /// slot.
  bool valid(unsigned int id) const { return id < m_valid.size() && m_valid[id]; }
  BitField const& validBits() const { return m_valid; }
  /// Returns true when there are no free slots. The ids in use are then exactly 0 to numSlots() -
  /// 1.
  bool isCompact() const { return m_firstFree == NO_ID; }
  /// Returns the free slot that the next new element takes, NO_ID when there are no free slots.
  unsigned int firstFree() const { return m_firstFree; }
  /// Returns the highest id in use, NO_ID when there is none.
  unsigned int currentMaxId() const;

  /// Returns the lowest id in use that is not below `id`, numSlots() when there is none.
  unsigned int nextUsed(unsigned int id) const {
    if (id >= m_valid.size()) return numSlots();
    return m_valid[id] ? id : nextUsedAfterHole(id);
  }

  /// Calls f(id) for each id in use, in ascending order. f may remove the element with this id, but
  /// must not add elements or remove others.
  template <typename F>
  void forEachUsed(F&& f) const {
    if (isCompact()) {
      for (unsigned int id = 0, end = numSlots(); id < end; ++id) f(id);
      return;
    }
    for (unsigned long long i = 0; i < m_valid.bitContainerSize(); ++i) {
      for (BitField::Word bits = m_valid.bitContainer()[i]; bits; bits &= bits - 1) {
        f(static_cast<unsigned int>(64 * i + std::countr_zero(bits)));
      }
    }
  }

 protected:
  Slots() = default;
  Slots(Slots const&) = default;
  Slots& operator=(Slots const&) = delete;
  ~Slots() = default;

  // link and setLink read and write the id of the next free slot, which a free slot contains.
  static unsigned int link(void const* freeSlot) { return loadUnaligned<unsigned int>(freeSlot); }
  static void setLink(void* freeSlot, unsigned int next) { storeUnaligned(freeSlot, next); }

  void clearSlots();
  /// Makes exactly n slots, all of them in use.
  void makeCompact(unsigned int n);

  // restoreValidBits and then restoreFreeList take over data that have been read from a stream.
  // Both return false when the data contradict each other.
  bool restoreValidBits(BitField valid);
  /// `nextFree(id)` returns the free slot that follows a free slot. Returns false unless this
  /// sequence visits every free slot once and then ends.
  template <typename NextFree>
  bool restoreFreeList(unsigned int firstFree, NextFree nextFree) {
    unsigned int id = firstFree;
    for (unsigned int left = numSlots() - m_numUsed; left; --left) {
      if (id >= numSlots() || m_valid[id]) return false;
      id = nextFree(id);
    }
    m_firstFree = firstFree;
    return id == NO_ID;
  }

  /// Takes over the slots of another memory. `validBits` is a copy of the other memory's bits. The
  /// caller must make it before changing anything else, so that nothing has changed yet if there is
  /// not enough memory for the copy.
  void takeSlots(Slots const& other, BitField validBits) {
    m_valid = std::move(validBits);
    m_firstFree = other.m_firstFree;
    m_numUsed = other.m_numUsed;
  }
  void swapSlots(Slots& other) {
    std::swap(m_valid, other.m_valid);
    std::swap(m_firstFree, other.m_firstFree);
    std::swap(m_numUsed, other.m_numUsed);
  }

  void appendSlot() {
    m_valid.pushBack(true);
    ++m_numUsed;
  }
  void appendSlots(unsigned int n) {
    unsigned int const first = numSlots();
    m_valid.resize(m_valid.size() + n);
    if (n > 0) m_valid.setRange(first, m_valid.size() - 1);
    m_numUsed += n;
  }
  void takeFreeSlot(void const* slot) {
    m_valid.set(m_firstFree);
    m_firstFree = link(slot);
    ++m_numUsed;
  }
  void freeSlot(unsigned int id, void* slot) {
    setLink(slot, m_firstFree);
    m_firstFree = id;
    m_valid.unset(id);
    --m_numUsed;
  }

  BitField m_valid;
  unsigned int m_firstFree = NO_ID;
  unsigned int m_numUsed = 0;

 private:
  unsigned int nextUsedAfterHole(unsigned int id) const;
};

}  // namespace pxg::geometry
