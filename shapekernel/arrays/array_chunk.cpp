// Writes the arrays of a container to a chunk and reads them back.
//
// The reader trusts no value in the file. It compares every size with what is left of the stream
// before it allocates memory. It rejects arrays whose elements, free slots or relations contradict
// each other.

#include <algorithm>
#include <iostream>
#include <map>
#include <vector>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/container.h"

namespace pxg::geometry {

namespace {

/// The highest id that a file may give to a connection or an index group, the two kinds of
/// relations between arrays. Without this limit, a damaged id could make the reader allocate memory
/// for billions of entries.
constexpr unsigned int MAX_RELATION_ID = 65535;

}  // namespace

VrnUuid ArrayContainer::serialize(serialization::OutputBuffer& out, bool compress) const {
  for (auto const& array : m_arrays) {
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
    auto const isPersistent = [](auto const& array) { return array->id().isPersistent(); };
    auto const count = std::count_if(arrays.begin(), arrays.end(), isPersistent);
    writeWithCrc(crc, out, static_cast<unsigned int>(count));
    for (auto const& stored : arrays) {
      if (!isPersistent(stored)) continue;
      auto const& array = *stored;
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
  Reader(Reader const&) = delete;
  Reader& operator=(Reader const&) = delete;
  /// Removes all relations between arrays unless accept() has been called. After a failure or an
  /// exception the relations are incomplete and must not be used.
  ~Reader() {
    if (!m_isAccepted) m_container.forgetRelations();
  }

  bool read() {
    if (value(NO_ID) != m_serializeVersion || !readArrays(m_container.m_arrays) ||
        !readArrays(m_container.m_multiArrays) || !readTable(m_container.m_connections) ||
        !readTable(m_container.m_indexGroups)) {
      return false;
    }
    relateArrays();
    borrowFreeLists();
    return connectionsAreSound();
  }
  /// Keeps the relations that have been read. To be called when the whole chunk has proved to be
  /// valid.
  void accept() { m_isAccepted = true; }

 private:
  struct StoredArray {
    RawDataArrayBase* array = nullptr;
    RawDataArrayBase::Head head;
  };

  template <typename T = unsigned int>
  T value(T preset = T()) {
    return readValue(m_crc, m_in, preset);
  }

  /// Reads all arrays of one kind. When the container already has an array with the stored
  /// identifier, its contents are replaced.
  template <typename Raw>
  bool readArrays(List<Raw>& arrays) {
    for (auto left = value(); left; --left) {
      ArrayID id;
      if (!id.deserialize(m_crc, m_in) || id.isNull() || m_read.contains(id)) return false;
      id.setPersistent(true);
      auto const type = value<ComponentType>();
      auto const numComponents = value();
      ArrayMemBase const format = type == ArrayMemBase::TYPE_CUSTOM
                                      ? ArrayMemBase(value(), numComponents)
                                      : ArrayMemBase(type, numComponents);
      if (format.elementSize() == 0) return false;
      if constexpr (std::is_same_v<Raw, RawDataArray>) {
        // Every record contains a default value, which is as large as an element. So an element
        // can't be larger than the rest of the file.
        if (format.elementSize() > bytesLeft(m_in)) return false;
        m_container.insertArray(format, nullptr, id);
      } else {
        m_container.insertMultiArray(format, id);
      }
      Raw* const found = arrays.find(id);
      if (!found) return false;
      Raw& array = *found;
      m_container.disconnect(array);
      array.deindex();
      StoredArray& stored = m_read[id];
      stored.array = &array;
      if (!readRecord(array, stored.head)) return false;
    }
    return m_in.good();
  }

  bool readRecord(RawDataArray& array, RawDataArrayBase::Head& head) {
    return array.deserialize(m_crc, m_in, head);
  }
  bool readRecord(RawMultiDataArray& array, RawDataArrayBase::Head& head) {
    unsigned int version = NO_ID;
    if (!array.readRecord(m_crc, m_in, version, head)) return false;
    if (version < 2) m_withoutFreeLists.push_back(&array);
    return true;
  }

  /// Reads the connections or the index groups, which are lists of related arrays. Each list gets
  /// the id that it had when it was stored. Ids that were free at that time are given to empty
  /// lists first, which are deleted at the end.
  bool readTable(Table& table) {
    auto const maxId = value();
    if (maxId > MAX_RELATION_ID) return false;
    std::vector<unsigned int> fillers;
    for (auto left = value(); left; --left) {
      auto const id = value(NO_ID);
      if (id > maxId || table.valid(id)) return false;
      for (unsigned int i; (i = table.createArray(0)) != id;) fillers.push_back(i);
      for (auto members = value(); members; --members) {
        ArrayID member;
        if (!member.deserialize(m_crc, m_in)) return false;
        auto const found = m_read.find(member);
        // Skips arrays that are not stored. Adds each of the others only once, because an array
        // that is listed twice would still be listed after it has been deleted.
        if (found == m_read.end()) continue;
        RawDataArrayBase* const array = found->second.array;
        if (!std::ranges::count(table[id], array)) table.append(id, array);
      }
    }
    for (unsigned int const filler : fillers) table.deleteArray(filler);
    return m_in.good();
  }

  /// Restores the relations of each array. An index group lists the arrays that index into the same
  /// array. An array that is in no such list indexes into no other array.
  ///
  /// Replaces the id of an index group that doesn't exist by NO_ID. Files contain such ids for
  /// arrays that had left a connection before they were stored.
  void relateArrays() {
    Table const& groups = m_container.m_indexGroups;
    for (auto& [id, stored] : m_read) {
      RawDataArrayBase& array = *stored.array;
      array.m_connectionId = stored.head.connectionId;
      array.m_indexGroupId =
          groups.valid(stored.head.indexGroupId) ? stored.head.indexGroupId : NO_ID;
      array.m_indexedArrayId = std::move(stored.head.indexedArrayId);
    }
    groups.forEachUsed([&](unsigned int group) {
      for (RawDataArrayBase* const array : groups[group]) {
        auto const referenced = m_read.find(array->m_indexedArrayId);
        if (referenced != m_read.end()) array->m_indexedArray = referenced->second.array;
      }
    });
  }

  /// Multi arrays of versions 0 and 1 were stored without the order in which free ids are reused.
  /// Such an array takes this order from an array that is connected to it.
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

  /// Returns true when every connection that an array names exists and lists this array exactly
  /// once, and when connected arrays have the same slots.
  bool connectionsAreSound() const {
    Table const& connections = m_container.m_connections;
    std::size_t numConnected = 0, numListed = 0;
    connections.forEachUsed([&](unsigned int id) { numListed += connections[id].size(); });
    bool areSound = true;
    m_container.forEachArray([&](RawDataArrayBase& array) {
      if (!array.isConnected()) return;
      ++numConnected;
      if (connections.valid(array.m_connectionId)) {
        std::span<RawDataArrayBase* const> const members = connections[array.m_connectionId];
        areSound = areSound && std::ranges::count(members, &array) &&
                   haveSameSlots(array, *members.front());
      } else {
        areSound = false;
      }
    });
    return areSound && numConnected == numListed;
  }

  ArrayContainer& m_container;
  unsigned int& m_crc;
  std::istream& m_in;
  std::map<ArrayID, StoredArray> m_read;
  std::vector<RawMultiDataArray*> m_withoutFreeLists;
  bool m_isAccepted = false;
};

bool ArrayContainer::deserialize(serialization::InputBuffer& in, VrnUuid id) {
  if (id.isNull()) id = in.firstChunkOfType(CHUNK_TYPE_ARRAYCONTAINER);
  if (!in.openChunk(CHUNK_TYPE_ARRAYCONTAINER, id)) return false;
  unsigned int crc = 0;
  Reader reader(*this, crc, in.streamBuffer());
  if (!reader.read() || !in.closeChunk(crc)) return false;
  reader.accept();
  m_uuid = id;
  return true;
}

}  // namespace pxg::geometry
