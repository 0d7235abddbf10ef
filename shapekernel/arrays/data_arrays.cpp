/*
 * Carries changes to an array's elements over to the arrays connected to it, and rewrites stored
 * ids when elements move. A connected array hands the work to its container, which calls the
 * functions that change one member alone; an unconnected array changes its own memory directly.
 * Additions first make room in the other arrays, then add here and then there, so that the arrays
 * stay in step. Compacting goes through the container even without a connection, because other
 * arrays may index into this one; their ids are then corrected by adjustIndices.
 */
#include "shapekernel/arrays/data_arrays.h"

#include <algorithm>
#include <cstring>
#include <iostream>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/small_array.h"

namespace pxg::geometry {

namespace {

/// Replaces ids of elements in place. When `numComponents` is above 1, each number names a
/// component: element id x numComponents + index of the component.
void renumber(std::span<unsigned int> ids, Renumbering const& newIds, unsigned int numComponents) {
  if (numComponents == 1) {
    for (unsigned int& id : ids) id = newIds(id);
  } else {
    // With 3 components, the number 7 means component 1 of element 2. If element 2 moves to 0, the
    // number becomes 0 x 3 + 1 = 1.
    for (unsigned int& id : ids) {
      id = newIds(id / numComponents) * numComponents + id % numComponents;
    }
  }
}

}  // namespace

RawDataArrayBase::RawDataArrayBase(RawDataArrayBase const& other)
    : m_id(other.m_id), m_defaultValue(other.m_defaultValue), m_arrayType(other.m_arrayType) {}

RawDataArrayBase::RawDataArrayBase(ArrayContainer& container, ArrayID const& id, ArrayType type)
    : m_id(id), m_container(&container), m_arrayType(type) {}

RawDataArrayBase::RawDataArrayBase(ArrayContainer& container, RawDataArrayBase const& other)
    : RawDataArrayBase(other) {
  m_container = &container;
  m_connectionId = other.m_connectionId;
  m_indexGroupId = other.m_indexGroupId;
  // m_indexedArray stays null here, so isIndexing() returns false until setIndexedArray is called.
  m_indexedArrayId = other.m_indexedArrayId;
}

unsigned int RawDataArrayBase::connectTo(RawDataArrayBase& other) {
  return isBeside(other) ? m_container->connect(*this, other) : NO_ID;
}

void RawDataArrayBase::disconnect() {
  if (m_container) m_container->disconnect(*this);
}

unsigned int RawDataArrayBase::indexInto(RawDataArrayBase& referenced) {
  if (isIndexing() || !isBeside(referenced)) return NO_ID;
  // Copies the identifier first, because that could fail. Once the group lists this array, only a
  // pointer assignment and a move remain.
  ArrayID referencedId = referenced.m_id;
  unsigned int const group = m_container->addToIndexGroup(*this, referenced);
  m_indexedArray = &referenced;
  m_indexedArrayId = std::move(referencedId);
  return group;
}

void RawDataArrayBase::deindex() {
  if (isIndexing()) m_container->removeFromIndexGroup(*this, *m_indexedArray);
}

void RawDataArrayBase::dprint() const {
  std::cerr << "this(" << this << "),  ID(" << m_id.name().nativeString() << "),  connectionId("
            << m_connectionId << "),  indexGroupId(" << m_indexGroupId << "),  indexing_into("
            << (m_indexedArray ? m_indexedArray->m_id.name().nativeString() : "NULL") << ")"
            << std::endl;
}

void RawDataArrayBase::setDefaultValue(void const* value, unsigned int size) {
  // Without this, a null value could leave bytes of the previous default in place.
  m_defaultValue.clear();
  m_defaultValue.resize(size);
  if (value && size) std::memcpy(m_defaultValue.data(), value, size);
}

unsigned int RawDataArrayBase::numComponentsOfIndexedArray() const {
  // A list array is addressed by the ids of its lists, so its numbers need no scaling and the
  // result is 1.
  if (!m_indexedArray || m_indexedArray->m_arrayType != ArrayType::RAW_DATA_ARRAY) return 1;
  return static_cast<RawDataArray const*>(m_indexedArray)->numComponents();
}

RawDataArray::RawDataArray(ArrayContainer& container, ArrayID const& id, ArrayMemBase const& format,
                           void const* defaultValue)
    : RawDataArrayBase(container, id, ArrayType::RAW_DATA_ARRAY), Memory(format, 1024) {
  // Must wait for the constructor body: elementSize() comes from Memory, which is constructed
  // after RawDataArrayBase.
  setDefaultValue(defaultValue);
}

unsigned int RawDataArray::add(void const* element) {
  if (!isConnected()) return Memory::add(element);
  // Copies the element first, because it may lie in an array whose memory moves when room is made.
  auto const* const first = static_cast<std::byte const*>(element);
  SmallArray<std::byte, 64> const copy(first, first + elementSize());
  // If this or the following add fails, the other arrays have at most gained spare room, not an
  // element.
  m_container->makeRoomInConnected(m_connectionId, m_id);
  unsigned int const id = Memory::add(copy.data());
  m_container->addDefaultToConnected(m_connectionId, m_id);
  return id;
}

unsigned int RawDataArray::append(unsigned int n) {
  unsigned int const first = numSlots();
  // Reserves memory in all connected arrays first, so that adding the elements can't fail halfway.
  if (isConnected()) m_container->reserveConnected(m_connectionId, first + n);
  Memory::append(n);
  // Each round adds one element to every other array. Since there are no free slots to reuse,
  // these elements get the same ids as the ones appended here: with 5 slots and n = 3, ids 5, 6
  // and 7.
  for (unsigned int i = 0; i < n && isConnected(); ++i) {
    m_container->addDefaultToConnected(m_connectionId, m_id);
  }
  return first;
}

unsigned int RawDataArray::duplicate(unsigned int id) {
  if (isConnected()) m_container->makeRoomInConnected(m_connectionId, m_id);
  unsigned int const copy = Memory::duplicate(id);
  // Other data arrays copy their own element `id`, while list arrays get an empty list.
  if (isConnected()) m_container->duplicateInConnected(m_connectionId, m_id, id);
  return copy;
}

void RawDataArray::remove(unsigned int id) {
  if (!valid(id)) return;
  // removeFromConnected also visits this array, so a separate doRemove here would remove the
  // element twice.
  isConnected() ? m_container->removeFromConnected(m_connectionId, id) : doRemove(id);
}

void RawDataArray::reserve(unsigned int n) {
  isConnected() ? m_container->reserveConnected(m_connectionId, n) : doReserve(n);
}

void RawDataArray::clear() {
  isConnected() ? m_container->clearConnected(m_connectionId) : doClear();
}

void RawDataArray::compact() { m_container ? m_container->compactWithOthers(*this) : doCompact(); }

void RawDataArray::dprint() const {
  RawDataArrayBase::dprint();
  Memory::dprint();
}

void RawDataArray::adjustIndices(unsigned int newStart, unsigned int oldStart, unsigned int count) {
  adjustIndices(Renumbering({{newStart, oldStart, count}}));
}

void RawDataArray::adjustIndices(Renumbering const& newIds) {
  if (componentSize() != sizeof(unsigned int)) return;
  // Only components of type TYPE_ID_COMPONENT can name single components of the indexed array.
  // Other types hold plain element ids.
  unsigned int const scale =
      componentType() == TYPE_ID_COMPONENT ? numComponentsOfIndexedArray() : 1;
  auto const adjust = [&](unsigned int id, std::size_t numElements) {
    auto* const first = static_cast<unsigned int*>((*this)[id]);
    renumber({first, numElements * numComponents()}, newIds, scale);
  };
  // Without free slots, all elements can be renumbered in one pass over the memory. Otherwise only
  // used slots are visited, so the contents of free slots stay untouched.
  if (isCompact()) {
    adjust(0, numSlots());
  } else {
    forEachUsed([&](unsigned int id) { adjust(id, 1); });
  }
}

RawMultiDataArray::RawMultiDataArray(ArrayContainer& container, ArrayID const& id,
                                     ArrayMemBase const& format)
    : RawDataArrayBase(container, id, ArrayType::RAW_MULTI_DATA_ARRAY), Memory(format) {}

unsigned int RawMultiDataArray::createArray(unsigned int capacity) {
  // Same order as in RawDataArray::add: the other arrays get room before the list is created, and
  // their default elements afterwards.
  if (isConnected()) m_container->makeRoomInConnected(m_connectionId, m_id);
  unsigned int const id = Memory::createArray(capacity);
  if (isConnected()) m_container->addDefaultToConnected(m_connectionId, m_id);
  return id;
}

void RawMultiDataArray::deleteArray(unsigned int id) {
  if (!valid(id)) return;
  isConnected() ? m_container->removeFromConnected(m_connectionId, id) : doRemove(id);
}

void RawMultiDataArray::clear() {
  isConnected() ? m_container->clearConnected(m_connectionId) : doClear();
}

void RawMultiDataArray::compact() {
  m_container ? m_container->compactWithOthers(*this) : doCompact();
}

void RawMultiDataArray::dprint() const {
  RawDataArrayBase::dprint();
  Memory::dprint();
}

void RawMultiDataArray::adjustIndices(unsigned int newStart, unsigned int oldStart,
                                      unsigned int count) {
  adjustIndices(Renumbering({{newStart, oldStart, count}}));
}

void RawMultiDataArray::adjustIndices(Renumbering const& newIds) {
  if (componentSize() != sizeof(unsigned int)) return;
  unsigned int const scale =
      componentType() == TYPE_ID_COMPONENT ? numComponentsOfIndexedArray() : 1;
  forEachUsed([&](unsigned int id) {
    std::span const ids(static_cast<unsigned int*>((*this)(id, 0)),
                        std::size_t(size(id)) * numComponents());
    renumber(ids, newIds, scale);
    // New ids can break the order within a list: if element 5 moves to 1, the list 2, 5 becomes 2,
    // 1 and must be sorted again.
    if (getSortLocalArrays()) sortLocalArray(id);
  });
}

bool haveSameSlots(RawDataArrayBase& first, RawDataArrayBase& second) {
  return visitArray(first, [&](auto const& a) {
    return visitArray(second, [&](auto const& b) {
      // Comparing the sizes first keeps std::equal, which takes its length from x alone, within
      // the bits of y.
      BitField const &x = a.validBits(), &y = b.validBits();
      if (x.size() != y.size() || a.firstFree() != b.firstFree() ||
          !std::equal(x.bitContainer(), x.bitContainer() + x.bitContainerSize(),
                      y.bitContainer())) {
        return false;
      }
      // Equal bits don't prove an equal order of reuse: the free slots 2, 5, 7 may also be chained
      // as 2, 7, 5. Both chains start at the same slot, so comparing each successor is enough to
      // prove them equal up to the final NO_ID.
      for (unsigned int id = a.firstFree(); id != NO_ID; id = a.nextFree(id)) {
        if (a.nextFree(id) != b.nextFree(id)) return false;
      }
      return true;
    });
  });
}

}  // namespace pxg::geometry
