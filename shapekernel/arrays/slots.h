// Which ids of a memory are in use.
//
// Removing an element leaves a free slot, so that the other ids stay. The free slots form a list:
// each holds the id of the next in its first four bytes, and the slot freed last is taken first.
// The valid bits tell free slots from used ones; no bit is set beyond the last slot.

#pragma once

#include <bit>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/unaligned.h"

namespace pxg::geometry {

/// The bookkeeping that all memories with free slots share.
class SHAPEKERNEL_EXPORT Slots {
 public:
  // NO_ID stands for no element and ends the list of free slots.

  /// Used and free ones.
  unsigned int numSlots() const { return static_cast<unsigned int>(m_valid.size()); }
  /// False also for ids beyond the last slot.
  bool valid(unsigned int id) const { return id < m_valid.size() && m_valid[id]; }
  BitField const& validBits() const { return m_valid; }
  /// True without free slots: then the ids are exactly 0 to numSlots() - 1.
  bool isCompact() const { return m_firstFree == NO_ID; }
  /// The slot that the next element takes, NO_ID when it takes a new one.
  unsigned int firstFree() const { return m_firstFree; }
  /// The highest id in use, NO_ID when there is none.
  unsigned int currentMaxId() const;

  /// The lowest id in use that is not below the given one, numSlots() when there is none.
  unsigned int nextUsed(unsigned int id) const {
    if (id >= m_valid.size()) return numSlots();
    return m_valid[id] ? id : nextUsedAfterHole(id);
  }

  /// Calls f(id) for each id in use, in ascending order. Don't add or remove elements meanwhile.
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

  static unsigned int link(void const* freeSlot) { return loadUnaligned<unsigned int>(freeSlot); }
  static void setLink(void* freeSlot, unsigned int next) { storeUnaligned(freeSlot, next); }

  void clearSlots();
  /// Forgets the free slots: n are left, all in use.
  void makeCompact(unsigned int n);

  // What a stream held is taken over in two steps, valid bits first. Both give false when it can't
  // be true.
  bool restoreValidBits(BitField valid);
  /// The links must lead through every free slot once and end. nextFree(id) gives them.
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

  /// Takes over the slots of another memory. The caller has copied their valid bits before it
  /// changed anything, for that can fail.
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
