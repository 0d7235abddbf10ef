/*
 * Searches and rebuilds the bits of used slots one 64-bit word at a time. Whole words are scanned
 * and counted, which works only while no bit is set beyond the last slot.
 */
#include "shapekernel/arrays/slots.h"

#include <algorithm>

namespace pxg::geometry {

unsigned int Slots::currentMaxId() const {
  for (unsigned long long i = m_valid.bitContainerSize(); i-- > 0;) {
    if (BitField::Word const bits = m_valid.bitContainer()[i]) {
      return static_cast<unsigned int>(64 * i + std::bit_width(bits) - 1);
    }
  }
  return NO_ID;
}

unsigned int Slots::nextUsedAfterHole(unsigned int id) const {
  unsigned long long i = id / 64;
  // Drops the bits below `id`: for id 70, the lowest 6 bits of word 1.
  BitField::Word bits = m_valid.bitContainer()[i] & ~BitField::Word(0) << id % 64;
  while (bits == 0) {
    if (++i == m_valid.bitContainerSize()) return numSlots();
    bits = m_valid.bitContainer()[i];
  }
  return static_cast<unsigned int>(64 * i + std::countr_zero(bits));
}

bool Slots::restoreValidBits(BitField valid) {
  if (valid.size() >= NO_ID) return false;
  unsigned int const n = static_cast<unsigned int>(valid.size());
  m_valid = std::move(valid);
  // Clears stray bits behind the last slot, which the count below would include. With n = 70, word
  // 1 keeps its lowest 6 bits.
  if (n % 64) m_valid.bitContainer()[n / 64] &= ~(~BitField::Word(0) << n % 64);
  m_numUsed = 0;
  for (unsigned long long i = 0; i < m_valid.bitContainerSize(); ++i) {
    m_numUsed += static_cast<unsigned int>(std::popcount(m_valid.bitContainer()[i]));
  }
  return true;
}

void Slots::clearSlots() { makeCompact(0); }

void Slots::makeCompact(unsigned int n) {
  m_valid.clear();
  m_valid.resize(n);
  if (n) m_valid.setRange(0, n - 1);
  m_firstFree = NO_ID;
  m_numUsed = n;
}

}  // namespace pxg::geometry
