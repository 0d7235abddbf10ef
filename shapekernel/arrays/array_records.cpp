// Writes an array to a stream and reads it back.
//
// The reader trusts no value in the stream. It compares every size with what is left of the stream
// before it allocates memory. After a failure the array is empty.

#include <algorithm>
#include <iostream>
#include <vector>

#include "shapekernel/arrays/data_arrays.h"
#include "shapekernel/arrays/piece_writer.h"

namespace pxg::geometry {

void RawDataArrayBase::serializeHead(unsigned int& crc, std::ostream& out,
                                     ArrayMemBase const& format) const {
  m_id.serialize(crc, out);
  writeWithCrc(crc, out, static_cast<unsigned char>(!m_defaultValue.empty()));
  writeWithCrc(crc, out, std::span<std::byte const>(m_defaultValue));
  writeWithCrc(crc, out, m_connectionId);
  writeWithCrc(crc, out, m_indexGroupId);
  m_indexedArrayId.serialize(crc, out);
  writeWithCrc(crc, out, m_arrayType);
  writeWithCrc(crc, out, format.componentType());
  writeWithCrc(crc, out, format.componentSize());
  writeWithCrc(crc, out, format.elementSize());
}

bool RawDataArrayBase::deserializeHead(unsigned int& crc, std::istream& in,
                                       ArrayMemBase const& format, Head& head) const {
  ArrayID id;
  if (!id.deserialize(crc, in) || id != m_id) return false;
  bool const hasDefault = readValue<unsigned char>(crc, in) != 0;
  if (hasDefault && format.elementSize() > bytesLeft(in)) return false;
  if (hasDefault || !m_defaultValue.empty()) head.defaultValue.resize(format.elementSize());
  if (hasDefault) readWithCrc(crc, in, std::span<std::byte>(head.defaultValue));
  readWithCrc(crc, in, head.connectionId);
  readWithCrc(crc, in, head.indexGroupId);
  return head.indexedArrayId.deserialize(crc, in) && readValue<ArrayType>(crc, in) == m_arrayType &&
         readValue<ArrayMemBase::ComponentType>(crc, in) == format.componentType() &&
         readValue<unsigned int>(crc, in) == format.componentSize() &&
         readValue<unsigned int>(crc, in) == format.elementSize() && in.good();
}

bool RawDataArray::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, m_serializeVersion);
  serializeHead(crc, out, *this);
  writeWithCrc(crc, out, m_numUsed);
  writeWithCrc(crc, out, m_firstFree);
  writeWithCrc(crc, out, m_memory.storedCapacity());
  return m_valid.serialize(crc, out) && m_memory.serialize(crc, out, this);
}

bool RawDataArray::deserialize(unsigned int& crc, std::istream& in, Head& head) {
  doClear();
  if (readValue(crc, in, NO_ID) != m_serializeVersion || !deserializeHead(crc, in, *this, head)) {
    return false;
  }
  auto const numUsed = readValue<unsigned int>(crc, in);
  auto const firstFree = readValue<unsigned int>(crc, in);
  auto const capacity = readValue<unsigned int>(crc, in);
  BitField valid;
  if (!valid.deserialize(crc, in)) return false;
  if (static_cast<unsigned long long>(capacity) * elementSize() > bytesLeft(in)) return false;
  m_memory.reserve(capacity);
  if (m_memory.deserialize(crc, in) && m_memory.size() == valid.size() &&
      restoreValidBits(std::move(valid)) && m_numUsed == numUsed &&
      restoreFreeList(firstFree, [&](unsigned int id) { return nextFree(id); })) {
    std::swap(m_defaultValue, head.defaultValue);
    return true;
  }
  doClear();
  return false;
}

bool RawMultiDataArray::serialize(unsigned int& crc, std::ostream& out) const {
  static_assert(sizeof(LocalInfo) == 24);
  writeWithCrc(crc, out, m_serializeVersion);
  serializeHead(crc, out, *this);
  m_valid.serialize(crc, out);
  writeWithCrc(crc, out, static_cast<unsigned long long>(m_usedSize));
  writeLists(crc, out);
  writeWithCrc(crc, out, static_cast<unsigned long long>(m_bufferSize));
  writeWithCrc(crc, out, numSlots());
  writeWithCrc(crc, out, capacity());
  std::span<LocalInfo const> const infos = m_infos;
  writeWithCrc(crc, out, static_cast<unsigned long long>(infos.size_bytes()));
  writeWithCrc(crc, out, infos);
  {
    PieceWriter offsets(crc, out);
    for (LocalInfo const& info : infos) offsets.write(&info.data, sizeof(info.data));
  }
  writeWithCrc(crc, out, m_firstFree);
  writeWithCrc(crc, out, m_numUsed);
  writeWithCrc(crc, out, m_last);
  writeWithCrc(crc, out, m_sortLocalArrays);
  return out.good();
}

/// Writes the buffer. Writes zeros wherever no list has elements, because the memory there may
/// contain anything.
void RawMultiDataArray::writeLists(unsigned int& crc, std::ostream& out) const {
  std::size_t used, wasted;
  wastedMemory(used, wasted);
  PieceWriter pieces(crc, out);
  if (used == m_usedSize) {
    pieces.write(m_buffer.data(), used);
    return;
  }
  unsigned int first = m_last;
  while (first != NO_ID && m_infos[first].prev != NO_ID) first = m_infos[first].prev;
  std::size_t written = 0;
  for (unsigned int id = first; id != NO_ID; id = m_infos[id].next) {
    LocalInfo const& info = m_infos[id];
    pieces.writeZeros(info.data - written);
    pieces.write(m_buffer.data() + info.data, info.size * elementSize());
    written = info.data + info.size * elementSize();
  }
  pieces.writeZeros(m_usedSize - written);
}

bool RawMultiDataArray::deserialize(unsigned int& crc, std::istream& in, unsigned int& version) {
  disconnect();
  deindex();
  Head head;
  return readRecord(crc, in, version, head);
}

bool RawMultiDataArray::readRecord(unsigned int& crc, std::istream& in, unsigned int& version,
                                   Head& head) {
  doClear();
  version = readValue(crc, in, NO_ID);
  if (version > m_serializeVersion || !deserializeHead(crc, in, *this, head)) return false;
  RawMultiDataArray lists(*this);
  if (!lists.readLists(crc, in, version)) return false;
  Memory::swap(lists);
  std::swap(m_defaultValue, head.defaultValue);
  return true;
}

bool RawMultiDataArray::readLists(unsigned int& crc, std::istream& in, unsigned int version) {
  BitField bits;
  if (!bits.deserialize(crc, in)) return false;

  auto const usedSize = readValue<unsigned long long>(crc, in);
  if (usedSize > bytesLeft(in) || usedSize % elementSize() != 0) return false;
  m_buffer.resize(usedSize);
  readWithCrc(crc, in, std::span<std::byte>(m_buffer.data(), usedSize));
  // Reads the size of the buffer from which the array was stored. The buffer may have been larger
  // than the part in use. Keeps the size as a number, but allocates no memory for the unused part.
  auto const bufferSize = readValue<unsigned long long>(crc, in);
  m_usedSize = usedSize;
  m_bufferSize = std::max(usedSize, bufferSize);

  auto const numRecords = readValue<unsigned int>(crc, in);
  auto const capacity = readValue<unsigned int>(crc, in);
  if (numRecords != bits.size() || numRecords > bytesLeft(in) / sizeof(LocalInfo)) return false;
  std::cout << "stored version: " << version << std::endl;
  if (version == 2 || !restoreValidBits(std::move(bits))) return false;

  if (capacity / 2 <= numRecords) m_infos.reserve(capacity);
  m_infos.resize(numRecords);
  std::span<LocalInfo> const infos = m_infos;
  if (version < 2) {
    readWithCrc(crc, in, infos);
    for (LocalInfo& info : infos) std::swap(info.prev, info.next);
  } else {
    if (readValue<unsigned long long>(crc, in) != infos.size_bytes()) return false;
    readWithCrc(crc, in, infos);
    std::vector<unsigned long long> offsets(numRecords);
    readWithCrc(crc, in, std::span(offsets));
    for (unsigned int id = 0; id < numRecords; ++id) {
      if (!valid(id)) infos[id] = {};
      infos[id].data = offsets[id];
    }
  }
  auto const firstFree = readValue<unsigned int>(crc, in);
  auto const numUsed = readValue<unsigned int>(crc, in);
  m_last = readValue<unsigned int>(crc, in);
  if (version > 0) m_sortLocalArrays = readValue<unsigned char>(crc, in) != 0;
  if (!in.good() || numUsed != m_numUsed || !listsAreConsistent()) return false;
  if (version < 2) {
    linkFreeLists();
    return true;
  }
  return restoreFreeList(firstFree, [&](unsigned int id) { return nextFree(id); });
}

/// Checks the lists from the last one in the buffer to the first. Returns false when their links
/// contradict each other or a list overlaps the next one.
bool RawMultiDataArray::listsAreConsistent() {
  unsigned long long end = m_usedSize;
  unsigned int next = NO_ID, id = m_last;
  for (unsigned int left = m_numUsed; left; --left) {
    if (!valid(id) || m_infos[id].next != next) return false;
    LocalInfo& info = m_infos[id];
    // Files may contain an empty list whose position is one byte too low, at the end of a full
    // buffer. Moves such a list to the next multiple of the element size.
    unsigned long long const excess = info.data % elementSize();
    if (excess && info.size == 0) info.data += elementSize() - excess;
    if (info.data > end || info.data % elementSize() != 0 ||
        info.size > (end - info.data) / elementSize()) {
      return false;
    }
    end = info.data;
    next = id;
    id = info.prev;
  }
  return id == NO_ID;
}

/// Links all free ids to a list that begins with the highest id.
void RawMultiDataArray::linkFreeLists() {
  m_firstFree = NO_ID;
  for (unsigned int id = 0; id < numSlots(); ++id) {
    if (m_valid[id]) continue;
    m_infos[id] = {};
    setLink(&m_infos[id], m_firstFree);
    m_firstFree = id;
  }
}

}  // namespace pxg::geometry
