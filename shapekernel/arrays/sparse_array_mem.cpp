#include "shapekernel/arrays/sparse_array_mem.h"

#include <iostream>

#include "shapekernel/foundation/value_stream.h"

namespace pxg::geometry {

template <typename MemT>
bool SparseArrayMem<MemT>::serialize(
    unsigned int& crc, std::ostream& out) const requires std::same_as<MemT, ArrayMem> {
  writeWithCrc(crc, out, m_serializeVersion);
  if (!m_memory.serialize(crc, out, this) || !m_valid.serialize(crc, out)) return false;
  writeWithCrc(crc, out, m_firstFree);
  writeWithCrc(crc, out, m_numUsed);
  return out.good();
}

template <typename MemT>
bool SparseArrayMem<MemT>::deserialize(unsigned int& crc,
                                       std::istream& in) requires std::same_as<MemT, ArrayMem> {
  clear();
  unsigned int version = 0xFFFFFFFF, firstFree = 0, numUsed = 0;
  readWithCrc(crc, in, version);
  bool good = version == m_serializeVersion && m_memory.deserialize(crc, in);
  BitField valid;
  try {
    good = good && valid.deserialize(crc, in) && valid.size() == m_memory.size();
  } catch (...) {
    clear();
    throw;
  }
  if (good) {
    readWithCrc(crc, in, firstFree);
    readWithCrc(crc, in, numUsed);
    good = in.good() && restoreValidBits(std::move(valid)) && m_numUsed == numUsed &&
           restoreFreeList(firstFree, [&](unsigned int id) { return nextFree(id); });
  }
  if (!good) clear();
  return good;
}

template <typename MemT>
void SparseArrayMem<MemT>::dprint() const {
  printComponentType();
  std::cerr << "size(" << size() << ")" << std::endl;
  printElements(numSlots(), [&](unsigned int id) { return valid(id) ? (*this)[id] : nullptr; });
}

template class SparseArrayMem<ArrayMem>;
template void SparseArrayMem<BlockArrayMem>::dprint() const;

}  // namespace pxg::geometry
