// How a container is stored, and read back.
//
// The reader believes nothing: every size is held against what is left of the stream before memory
// is taken for it, and no array keeps elements, free slots or relations that contradict each other.

#include <algorithm>
#include <iostream>
#include <vector>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/arrays/piece_writer.h"
#include "shapekernel/serialization/container.h"

namespace pxg::geometry {

namespace {

constexpr unsigned int NONE = Slots::NONE;

/// Nothing in a file backs the ids of relations, so a damaged one could ask for billions.
constexpr unsigned int MAX_RELATION_ID = 65535;

/// The preset comes back when the stream has no more.
template <typename T>
T readValue(unsigned int& crc, std::istream& in, T preset = T()) {
  readWithCrc(crc, in, preset);
  return preset;
}

unsigned long long bytesLeft(std::istream& in) {
  if (!in.good()) return 0;
  std::streamoff const here = in.tellg();
  in.seekg(0, std::ios::end);
  std::streamoff const end = in.tellg();
  in.seekg(here);
  return in.good() && here <= end ? static_cast<unsigned long long>(end - here) : 0;
}

/// True when two arrays have the same ids and holes and will go on to do so.
bool haveSameSlots(RawDataArrayBase& first, RawDataArrayBase& second) {
  return visitArray(first, [&](auto const& a) {
    return visitArray(second, [&](auto const& b) {
      BitField const &x = a.validBits(), &y = b.validBits();
      if (x.size() != y.size() || a.firstFree() != b.firstFree() ||
          !std::equal(x.bitContainer(), x.bitContainer() + x.bitContainerSize(),
                      y.bitContainer())) {
        return false;
      }
      for (unsigned int id = a.firstFree(); id != NONE; id = a.nextFree(id)) {
        if (a.nextFree(id) != b.nextFree(id)) return false;
      }
      return true;
    });
  });
}

}  // namespace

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
                                       ArrayMemBase const& format) {
  ArrayID id;
  if (!id.deserialize(crc, in) || id != m_id) return false;
  bool const hasDefault = readValue<unsigned char>(crc, in) != 0;
  if (hasDefault || !m_defaultValue.empty()) setDefaultValue(nullptr, format.elementSize());
  if (hasDefault) readWithCrc(crc, in, std::span<std::byte>(m_defaultValue));
  readWithCrc(crc, in, m_connectionId);
  readWithCrc(crc, in, m_indexGroupId);
  return m_indexedArrayId.deserialize(crc, in) && readValue<ArrayType>(crc, in) == m_arrayType &&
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

bool RawDataArray::deserialize(unsigned int& crc, std::istream& in) {
  doClear();
  if (readValue(crc, in, NONE) != m_serializeVersion || !deserializeHead(crc, in, *this)) {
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
    PieceWriter places(crc, out);
    for (LocalInfo const& info : infos) places.write(&info.data, sizeof(info.data));
  }
  writeWithCrc(crc, out, m_firstFree);
  writeWithCrc(crc, out, m_numUsed);
  writeWithCrc(crc, out, m_last);
  writeWithCrc(crc, out, m_sortLocalArrays);
  return out.good();
}

/// Writes the buffer, with zeros where no list has elements.
void RawMultiDataArray::writeLists(unsigned int& crc, std::ostream& out) const {
  std::size_t used, wasted;
  wastedMemory(used, wasted);
  PieceWriter pieces(crc, out);
  if (used == m_usedSize) {
    pieces.write(m_buffer.data(), used);
    return;
  }
  unsigned int first = m_last;
  while (first != NONE && m_infos[first].prev != NONE) first = m_infos[first].prev;
  std::size_t written = 0;
  for (unsigned int id = first; id != NONE; id = m_infos[id].next) {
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
  unsigned int const group = m_indexGroupId;
  bool const good = readRecord(crc, in, version);
  m_connectionId = NONE;
  m_indexGroupId = group;
  return good;
}

bool RawMultiDataArray::readRecord(unsigned int& crc, std::istream& in, unsigned int& version) {
  doClear();
  version = readValue(crc, in, NONE);
  if (version > m_serializeVersion || !deserializeHead(crc, in, *this)) return false;
  if (readLists(crc, in, version)) return true;
  doClear();
  return false;
}

bool RawMultiDataArray::readLists(unsigned int& crc, std::istream& in, unsigned int version) {
  BitField bits;
  if (!bits.deserialize(crc, in)) return false;

  auto const usedSize = readValue<unsigned long long>(crc, in);
  if (usedSize > bytesLeft(in)) return false;
  m_buffer.resize(usedSize);
  readWithCrc(crc, in, std::span<std::byte>(m_buffer.data(), usedSize));
  // The room that the writer had for lists and records are only numbers.
  auto const bufferSize = readValue<unsigned long long>(crc, in);
  m_usedSize = usedSize;
  m_bufferSize = std::max(usedSize, bufferSize);

  auto const numRecords = readValue<unsigned int>(crc, in);
  readValue<unsigned int>(crc, in);
  if (numRecords != bits.size() || numRecords > bytesLeft(in) / sizeof(LocalInfo)) return false;
  std::cout << "stored version: " << version << std::endl;
  if (version == 2 || !restoreValidBits(std::move(bits))) return false;

  m_infos.resize(numRecords);
  std::span<LocalInfo> const infos = m_infos;
  if (version < 2) {
    readWithCrc(crc, in, infos);
    for (LocalInfo& info : infos) std::swap(info.prev, info.next);
  } else {
    if (readValue<unsigned long long>(crc, in) != infos.size_bytes()) return false;
    readWithCrc(crc, in, infos);
    std::vector<unsigned long long> places(numRecords);
    readWithCrc(crc, in, std::span(places));
    for (unsigned int id = 0; id < numRecords; ++id) {
      if (!valid(id)) infos[id] = {};
      infos[id].data = places[id];
    }
  }
  auto const firstFree = readValue<unsigned int>(crc, in);
  auto const numUsed = readValue<unsigned int>(crc, in);
  m_last = readValue<unsigned int>(crc, in);
  if (version > 0) m_sortLocalArrays = readValue<unsigned char>(crc, in) != 0;
  if (!in.good() || numUsed != m_numUsed || !listsAreInPlace()) return false;
  if (version < 2) {
    linkFreeLists();
    return true;
  }
  return restoreFreeList(firstFree, [&](unsigned int id) { return nextFree(id); });
}

/// Walks the lists from the last in the buffer to the first; none may reach into the next.
bool RawMultiDataArray::listsAreInPlace() {
  unsigned long long end = m_usedSize;
  unsigned int next = NONE, id = m_last;
  for (unsigned int left = m_numUsed; left; --left) {
    if (!valid(id) || m_infos[id].next != next) return false;
    LocalInfo& info = m_infos[id];
    // An empty list at the end of a full buffer may be stored one byte too low.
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
  return id == NONE;
}

/// Makes a list of the free ids, the highest first.
void RawMultiDataArray::linkFreeLists() {
  m_firstFree = NONE;
  for (unsigned int id = 0; id < numSlots(); ++id) {
    if (m_valid[id]) continue;
    m_infos[id] = {};
    setLink(&m_infos[id], m_firstFree);
    m_firstFree = id;
  }
}

VrnUuid ArrayContainer::serialize(serialization::OutputBuffer& out, bool compress) const {
  for (auto const& [id, array] : m_arrays) {
    if (array->id().isPersistent() && array->m_memory.dataSize() >> 32) return {};
  }
  if (m_uuid.isNull()) m_uuid = VrnUuid::createRandom();
  if (!out.openChunk(CHUNK_TYPE_ARRAYCONTAINER, m_uuid, {})) return {};
  unsigned int crc = 0;
  bool const written = serialize(crc, out.streamBuffer());
  return out.closeChunk(crc, compress) && written ? m_uuid : VrnUuid();
}

bool ArrayContainer::serialize(unsigned int& crc, std::ostream& out) const {
  auto const writeArrays = [&](auto const& arrays) {
    auto const isPersistent = [](auto const& entry) { return entry.second->id().isPersistent(); };
    auto const count = std::count_if(arrays.begin(), arrays.end(), isPersistent);
    writeWithCrc(crc, out, static_cast<unsigned int>(count));
    for (auto const& entry : arrays) {
      if (!isPersistent(entry)) continue;
      auto const& array = *entry.second;
      array.id().serialize(crc, out);
      writeWithCrc(crc, out, array.componentType());
      writeWithCrc(crc, out, array.numComponents());
      if (array.componentType() == ArrayMemBase::TYPE_CUSTOM) {
        writeWithCrc(crc, out, array.componentSize());
      }
      if (!array.serialize(crc, out)) return false;
    }
    return true;
  };
  auto const writeTable = [&](Table const& table) {
    writeWithCrc(crc, out, table.numArrays() ? table.currentMaxId() : 0);
    writeWithCrc(crc, out, table.numArrays());
    table.forEachUsed([&](unsigned int id) {
      writeWithCrc(crc, out, id);
      writeWithCrc(crc, out, static_cast<unsigned int>(table[id].size()));
      for (RawDataArrayBase const* const array : table[id]) array->id().serialize(crc, out);
    });
  };

  writeWithCrc(crc, out, m_serializeVersion);
  if (!writeArrays(m_arrays) || !writeArrays(m_multiArrays)) return false;
  writeTable(m_connections);
  writeTable(m_indexGroups);
  return out.good();
}

class ArrayContainer::Reader {
 public:
  Reader(ArrayContainer& container, unsigned int& crc, std::istream& in)
      : m_container(container), m_crc(crc), m_in(in) {}

  bool read() {
    if (value(NONE) != m_serializeVersion) return false;
    if (!readArrays(m_container.m_arrays) || !readArrays(m_container.m_multiArrays)) return false;
    if (!readTable(m_container.m_connections) || !readTable(m_container.m_indexGroups))
      return false;
    pointToIndexedArrays();
    borrowFreeLists();
    return relationsAreSound();
  }

 private:
  template <typename T = unsigned int>
  T value(T preset = T()) {
    return readValue(m_crc, m_in, preset);
  }

  /// An array that is there already is read into.
  template <typename Raw>
  bool readArrays(std::map<ArrayID, std::unique_ptr<Raw>>& arrays) {
    for (auto left = value(); left; --left) {
      ArrayID id;
      if (!id.deserialize(m_crc, m_in) || id.isNull() || m_read.contains(id)) return false;
      id.setPersistent(true);
      auto const type = value<ComponentType>();
      auto const numComponents = value();
      ArrayMemBase const format = type == ArrayMemBase::TYPE_CUSTOM
                                      ? ArrayMemBase(value(), numComponents)
                                      : ArrayMemBase(type, numComponents);
      if (format.elementSize() == 0 || format.elementSize() > bytesLeft(m_in)) return false;
      if constexpr (std::is_same_v<Raw, RawDataArray>) {
        m_container.insertArray(format, nullptr, id);
      } else {
        m_container.insertMultiArray(format, id);
      }
      auto const found = arrays.find(id);
      if (found == arrays.end()) return false;
      Raw& array = *found->second;
      m_container.disconnect(array);
      array.deindex();
      m_read[id] = &array;
      if (!readRecord(array)) return false;
    }
    return m_in.good();
  }

  bool readRecord(RawDataArray& array) { return array.deserialize(m_crc, m_in); }
  bool readRecord(RawMultiDataArray& array) {
    unsigned int version = NONE;
    if (!array.readRecord(m_crc, m_in, version)) return false;
    if (version < 2) m_withoutFreeLists.push_back(&array);
    return true;
  }

  /// Entries keep their ids; those that come to be on the way there are deleted again.
  bool readTable(Table& table) {
    auto const maxId = value();
    if (maxId > MAX_RELATION_ID) return false;
    std::vector<unsigned int> fillers;
    for (auto left = value(); left; --left) {
      auto const id = value(NONE);
      if (id > maxId || table.valid(id)) return false;
      for (unsigned int i; (i = table.createArray(0)) != id;) fillers.push_back(i);
      for (auto members = value(); members; --members) {
        ArrayID member;
        if (!member.deserialize(m_crc, m_in)) return false;
        auto const found = m_read.find(member);
        if (found != m_read.end()) table.append(id, found->second);
      }
    }
    for (unsigned int const filler : fillers) table.deleteArray(filler);
    return m_in.good();
  }

  void pointToIndexedArrays() {
    Table const& groups = m_container.m_indexGroups;
    groups.forEachUsed([&](unsigned int group) {
      for (RawDataArrayBase* const array : groups[group]) {
        auto const target = m_read.find(array->m_indexedArrayId);
        if (target != m_read.end()) array->m_indexedArray = target->second;
      }
    });
  }

  /// The first versions of multi arrays did not store which ids are reused when.
  void borrowFreeLists() {
    for (RawMultiDataArray* const array : m_withoutFreeLists) {
      if (!m_container.m_connections.valid(array->m_connectionId)) continue;
      for (RawDataArrayBase* const member : m_container.m_connections[array->m_connectionId]) {
        if (member->m_arrayType != ArrayType::RAW_DATA_ARRAY) continue;
        array->conform(static_cast<RawDataArray&>(*member));
        break;
      }
    }
  }

  /// True when every relation that an array names is there and lists it, once, and connected arrays
  /// have the same slots.
  bool relationsAreSound() const {
    Table const& connections = m_container.m_connections;
    std::size_t numConnected = 0, numListed = 0;
    connections.forEachUsed([&](unsigned int id) { numListed += connections[id].size(); });
    for (RawDataArrayBase* const array : m_container.allArrays()) {
      if (array->isIndexed() && !m_container.m_indexGroups.valid(array->m_indexGroupId))
        return false;
      if (!array->isConnected()) continue;
      ++numConnected;
      if (!connections.valid(array->m_connectionId)) return false;
      std::span<RawDataArrayBase* const> const members = connections[array->m_connectionId];
      if (std::find(members.begin(), members.end(), array) == members.end()) return false;
      if (!haveSameSlots(*array, *members.front())) return false;
    }
    return numConnected == numListed;
  }

  ArrayContainer& m_container;
  unsigned int& m_crc;
  std::istream& m_in;
  std::map<ArrayID, RawDataArrayBase*> m_read;
  std::vector<RawMultiDataArray*> m_withoutFreeLists;
};

bool ArrayContainer::deserialize(serialization::InputBuffer& in, VrnUuid id) {
  if (id.isNull()) id = in.firstChunkOfType(CHUNK_TYPE_ARRAYCONTAINER);
  if (!in.openChunk(CHUNK_TYPE_ARRAYCONTAINER, id)) return false;
  unsigned int crc = 0;
  if (Reader(*this, crc, in.streamBuffer()).read() && in.closeChunk(crc)) {
    m_uuid = id;
    return true;
  }
  m_connections.clear();
  m_indexGroups.clear();
  for (RawDataArrayBase* const array : allArrays()) {
    array->m_connectionId = array->m_indexGroupId = NONE;
    array->m_indexedArray = nullptr;
  }
  return false;
}

}  // namespace pxg::geometry
