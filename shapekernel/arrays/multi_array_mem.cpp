/*
 * Keeps many lists in one byte buffer, where the prev and next ids in the records chain the lists
 * in buffer order and the distance to the next list is a list's room. Changes to one list go
 * through extend or reserve to reallocLocal, which lengthens the last list in place and moves
 * another one behind it. layOut and globalResizeNoCopy rebuild the whole chain by setting m_last
 * to NO_ID and calling putLast for each used id. m_usedSize bounds the room of the last list, so
 * it has to change together with the chain. Addresses of elements must be fetched again after
 * calls that can enlarge or replace the buffer.
 */
#include "shapekernel/arrays/multi_array_mem.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <iostream>
#include <span>

namespace pxg::geometry {

namespace {

/// Calls f with the elements of a list as a span of integers of 4 or 8 bytes, and with `value` as
/// an integer of the same type.
template <typename Memory, typename F>
auto withValues(RawLocalArrayView<Memory> const& list, unsigned long long value, F f) {
  // The argument only selects the element type. Sizes other than 4 are handled as 8 bytes, so
  // callers must rule out anything else. An empty list gives an empty span.
  auto const valuesAs = [&]<typename T>(T) {
    using Value = std::conditional_t<std::is_const_v<Memory>, T const, T>;
    return std::span(static_cast<Value*>(list[0]), list.size());
  };
  if (list.elementSize() == sizeof(unsigned int)) {
    return f(valuesAs(0u), static_cast<unsigned int>(value));
  }
  return f(valuesAs(0ull), value);
}

/// Returns the size that the caller has given for a list. Returns 0 when there is no entry for the
/// list or the entry is negative.
unsigned int entry(Array<int> const& sizes, unsigned int id) {
  return id < sizes.size() ? static_cast<unsigned int>(std::max(sizes[id], 0)) : 0;
}

/// Returns the smallest power of two that is larger than a number of bytes.
std::size_t nextPowerOfTwo(std::size_t bytes) {
  // The result is strictly larger: 1000 gives 1024, but 1024 gives 2048. 0 is treated as 1 and
  // gives 2.
  return std::size_t(1) << std::bit_width(std::max<std::size_t>(bytes, 1));
}

}  // namespace

// Copies only the bytes in use, so the new buffer has no reserve behind the last list. The bytes
// keep their positions, which is why the offsets in the records stay valid and m_leftSize is taken
// over as well.
MultiArrayMem::MultiArrayMem(MultiArrayMem const& other)
    : ArrayMemBase(other),
      Slots(other),
      m_infos(other.m_infos),
      m_last(other.m_last),
      m_usedSize(other.m_usedSize),
      m_bufferSize(other.m_usedSize),
      m_leftSize(other.m_leftSize),
      m_sortLocalArrays(other.m_sortLocalArrays) {
  m_buffer.resize(m_usedSize);
  if (m_usedSize) std::memcpy(m_buffer.data(), other.m_buffer.data(), m_usedSize);
}

MultiArrayMem& MultiArrayMem::operator=(MultiArrayMem const& other) {
  // The copy is complete before anything here changes, so running out of memory leaves this object
  // as it was.
  MultiArrayMem copy(other);
  swap(copy);
  return *this;
}

void MultiArrayMem::swap(MultiArrayMem& other) {
  // The explicit type swaps just the base part. Without it, std::swap would exchange whole
  // MultiArrayMem objects by assignment, and operator= would call this function again without end.
  std::swap<ArrayMemBase>(*this, other);
  swapSlots(other);
  m_infos.swap(other.m_infos);
  std::swap(m_last, other.m_last);
  std::swap(m_buffer, other.m_buffer);
  std::swap(m_usedSize, other.m_usedSize);
  std::swap(m_bufferSize, other.m_bufferSize);
  std::swap(m_leftSize, other.m_leftSize);
  std::swap(m_sortLocalArrays, other.m_sortLocalArrays);
}

void MultiArrayMem::makeRoomForOne() {
  // When there is a free slot, createArray reuses its record and its bit, so neither container has
  // to grow.
  if (!isCompact()) return;
  if (m_infos.empty()) m_infos.reserve(4);
  geometry::makeRoomForOne(m_infos);
  m_valid.makeRoomForOne();
}

unsigned int MultiArrayMem::createArray(unsigned int capacity) {
  makeRoomForOne();
  std::size_t const bytes = std::size_t(capacity) * elementSize();
  layOutInsteadOfGrowing(bytes);
  // Read only after the possible new layout, which can lower m_usedSize.
  std::size_t const offset = m_usedSize;
  reallocData(offset + bytes);
  unsigned int id = m_firstFree;
  if (isCompact()) {
    id = numSlots();
    m_infos.emplace_back();
    appendSlot();
  } else {
    // The link to the next free slot lies in the record itself, so it must be read before the
    // record is reset.
    takeFreeSlot(&m_infos[id]);
    m_infos[id] = {};
  }
  putLast(id, offset);
  return id;
}

void MultiArrayMem::deleteArray(unsigned int id) {
  removeFromManagementInfo(id, m_infos[id]);
  // The reset comes after unlinking, which needs the old neighbours, and before freeSlot, whose
  // link goes into the first bytes of this record and would otherwise be erased.
  m_infos[id] = {};
  freeSlot(id, &m_infos[id]);
}

void MultiArrayMem::putLast(unsigned int id, std::size_t offset) {
  LocalInfo& info = m_infos[id];
  info.data = offset;
  info.prev = m_last;
  info.next = NO_ID;
  if (m_last != NO_ID) m_infos[m_last].next = id;
  m_last = id;
}

// Linking the neighbours to each other is enough to hand the bytes to the list before, because its
// room now reaches to the next list or to m_usedSize. If there is no list before, the bytes belong
// to none until all lists are laid out anew.
void MultiArrayMem::removeFromManagementInfo(unsigned int id, LocalInfo& info) {
  m_leftSize += room(info);
  if (info.prev != NO_ID) m_infos[info.prev].next = info.next;
  if (info.next != NO_ID) m_infos[info.next].prev = info.prev;
  if (m_last == id) m_last = info.prev;
}

void MultiArrayMem::reallocData(unsigned long long bytes) {
  m_buffer.grow(bytes);
  m_bufferSize = std::max<std::size_t>(m_bufferSize, bytes);
  m_usedSize = bytes;
}

/// Called before `bytes` more bytes are used. If they don't fit into the buffer, and lists have
/// left more than half of it, lays out all lists anew without spare room, so that the buffer
/// needn't grow. Doesn't do so when the room that lists have left is smaller than the records of
/// all lists, because visiting all records would cost more than it saves.
void MultiArrayMem::layOutInsteadOfGrowing(std::size_t bytes) {
  std::size_t const enough = std::max(m_buffer.size() / 2, m_infos.size() * sizeof(LocalInfo));
  // With a buffer of 1000 bytes, few records, 900 bytes used and 600 left by lists, a request for
  // 200 more leads to a new layout, since 1100 > 1000 and 600 > 500.
  if (m_usedSize + bytes <= m_buffer.size() || m_leftSize <= enough) return;
  // If there is no memory for the second buffer, nothing changes and the caller's reallocData
  // enlarges the buffer instead.
  layOut(m_buffer.size(), [&](unsigned int id) { return size(id); });
}

void MultiArrayMem::reallocLocal(LocalInfo& info, unsigned long long capacity) {
  unsigned int const id = getArrayId(info);
  layOutInsteadOfGrowing(capacity * elementSize());
  // Must be tested after the possible new layout, which orders the lists by id and so can change
  // m_last. The last list needs no copy: going from 4 elements to 8 of 4 bytes each adds 16 bytes
  // to those in use.
  if (id == m_last) {
    reallocData(m_usedSize + (capacity - info.size) * elementSize());
    return;
  }
  std::size_t const oldOffset = info.data, newOffset = m_usedSize;
  reallocData(newOffset + capacity * elementSize());
  // Fetched after reallocData, because growing may move the buffer. Source and target can't
  // overlap, as the new place starts where the used bytes ended.
  std::byte* const data = m_buffer.data();
  if (info.size) std::memcpy(data + newOffset, data + oldOffset, info.size * elementSize());
  removeFromManagementInfo(id, info);
  putLast(id, newOffset);
}

void MultiArrayMem::freeData() {
  // The records are left alone, so the caller must drop them too, as clear does. Otherwise their
  // offsets would refer to bytes that are gone.
  m_buffer = ByteBuffer();
  m_usedSize = m_bufferSize = m_leftSize = 0;
}

void MultiArrayMem::reserve(unsigned int n) {
  m_infos.reserve(n);
  m_valid.reserve(n);
}

void MultiArrayMem::clearAllLocalArrays() {
  forEachUsed([&](unsigned int id) { m_infos[id].size = 0; });
}

void MultiArrayMem::clear() {
  m_infos.clear();
  clearSlots();
  m_last = NO_ID;
  freeData();
}

void MultiArrayMem::compact() {
  if (isCompact()) return;
  std::vector<SlotMove> const moves = compactingMoves(*this);
  compact(moves, Renumbering(moves));
}

void MultiArrayMem::compact(std::vector<SlotMove> const& moves, Renumbering const& newIds) {
  for (SlotMove const& move : moves) {
    std::copy_n(m_infos.begin() + move.oldStart, move.count, m_infos.begin() + move.newStart);
  }
  m_infos.resize(m_numUsed);
  makeCompact(m_numUsed);
  // The elements stay where they are, so only the ids in the chain change. NO_ID at its ends
  // passes through newIds unchanged.
  for (LocalInfo& info : m_infos) {
    info.prev = newIds(info.prev);
    info.next = newIds(info.next);
  }
  m_last = newIds(m_last);
}

template <typename Other>
void MultiArrayMem::conformTo(Other const& other) {
  BitField validBits = other.validBits();
  unsigned int const n = other.numSlots();
  // Growing comes before the first list is unlinked, so that a lack of memory here leaves the
  // chain intact. The second resize can then only shorten.
  if (n > m_infos.size()) m_infos.resize(n);
  forEachUsed([&](unsigned int id) {
    // Unlinking writes to the records of the neighbours, so it has to happen before records beyond
    // n are cut off.
    if (!other.valid(id)) removeFromManagementInfo(id, m_infos[id]);
  });
  m_infos.resize(n);
  for (unsigned int id = 0; id < n; ++id) {
    if (!other.valid(id)) {
      m_infos[id] = {};
      setLink(&m_infos[id], other.nextFree(id));
    } else if (!valid(id)) {
      m_infos[id] = {};
      putLast(id, m_usedSize);
    }
  }
  // Comes last because the loops above need the old bits to tell lists that stay from new ones.
  takeSlots(other, std::move(validBits));
}

void MultiArrayMem::conform(MultiArrayMem const& other) { conformTo(other); }
void MultiArrayMem::conform(SparseArrayMem<ArrayMem> const& other) { conformTo(other); }

/// Moves the lists into a new buffer of `bufferSize` bytes, in the order of their ids.
/// `numElements(id)` tells for how many elements a list gets room. Returns false, with nothing
/// changed, when there is not enough memory.
template <typename Room>
bool MultiArrayMem::layOut(std::size_t bufferSize, Room numElements) {
  // `bufferSize` must be large enough for the rooms of all lists together, as the loop below
  // doesn't check it.
  ByteBuffer buffer;
  if (!buffer.tryResize(bufferSize)) return false;
  std::size_t offset = 0;
  m_last = NO_ID;
  forEachUsed([&](unsigned int id) {
    LocalInfo const& info = m_infos[id];
    if (info.size) {
      // The old offset must be used before putLast overwrites it in the same record.
      std::memcpy(buffer.data() + offset, m_buffer.data() + info.data, info.size * elementSize());
    }
    putLast(id, offset);
    offset += std::size_t(numElements(id)) * elementSize();
  });
  m_buffer = std::move(buffer);
  m_bufferSize = bufferSize;
  m_usedSize = offset;
  m_leftSize = 0;
  return true;
}

void MultiArrayMem::defrag(unsigned int minCapacity, unsigned int extra, bool forcePowerOfTwo) {
  auto const room = [&](unsigned int id) { return std::max(size(id), minCapacity); };
  std::size_t need = extra;
  forEachUsed([&](unsigned int id) { need += room(id); });
  need *= elementSize();
  bool const keepSize = !forcePowerOfTwo && need <= m_bufferSize;
  std::size_t const limit = nextPowerOfTwo(need);
  // If 1000 bytes are needed, the limit is 1024. An old size of 1010 is then kept, while 5000
  // shrinks to 1024 and 900 grows to 1024.
  layOut(keepSize ? std::min(m_bufferSize, limit) : limit, room);
}

void MultiArrayMem::globalReserve(unsigned int n, Array<int> const& capacities) {
  if (n <= capacity()) return;
  // A missing or negative capacity counts as 0, so such a list gets room for exactly its present
  // elements.
  auto const room = [&](unsigned int id) { return std::max(size(id), entry(capacities, id)); };
  std::size_t need = 0;
  forEachUsed([&](unsigned int id) { need += room(id); });
  if (!layOut(std::max<std::size_t>(n, need) * elementSize(), room)) throw std::bad_alloc();
}

void MultiArrayMem::globalResizeNoCopy(unsigned int n, Array<int> const& sizes) {
  std::size_t need = 0;
  forEachUsed([&](unsigned int id) { need += entry(sizes, id); });
  std::size_t const bytes = std::max<std::size_t>(n, need) * elementSize();
  m_buffer.resize(bytes);
  // All bytes count as used, so the last list gets what n has beyond the sum of the sizes. With
  // 4-byte elements, n = 10 and sizes 3 and 4, list 1 starts at byte 12 and has room for 7
  // elements.
  m_usedSize = m_bufferSize = bytes;
  m_leftSize = 0;
  m_last = NO_ID;
  std::size_t offset = 0;
  forEachUsed([&](unsigned int id) {
    m_infos[id].size = entry(sizes, id);
    putLast(id, offset);
    offset += m_infos[id].size * elementSize();
  });
}

void MultiArrayMem::wastedMemory(std::size_t& used, std::size_t& wasted) const {
  used = 0;
  forEachUsed([&](unsigned int id) { used += m_infos[id].size * elementSize(); });
  wasted = m_bufferSize - used;
}

void MultiArrayMem::setSortLocalArrays(bool sort) {
  if (sort && !m_sortLocalArrays) forEachUsed([&](unsigned int id) { sortLocalArray(id); });
  m_sortLocalArrays = sort;
}

void MultiArrayMem::sortLocalArray(unsigned int id) {
  if (numComponents() != 1 || (elementSize() != 4 && elementSize() != 8)) return;
  withValues(getArray(id), 0, [](auto list, auto) {
    if (!std::is_sorted(list.begin(), list.end())) std::sort(list.begin(), list.end());
  });
}

void MultiArrayMem::extend(unsigned int id) {
  LocalInfo& info = m_infos[id];
  if ((info.size + 1) * elementSize() > room(info)) {
    // Doubling keeps moves rare when values are added one by one: a full list of 4 gets room for
    // 8. An empty list has nothing to double and gets room for 1.
    reallocLocal(info, std::max(2 * info.size, 1ull));
  }
  ++info.size;
}

void MultiArrayMem::addLocalValue(unsigned int id, unsigned long long value) {
  extend(id);
  withValues(getArray(id), value, [&](auto list, auto v) {
    auto position = list.end() - 1;
    // A value not below the last one stays at the end without a search. Adding 4 to {2, 5, 9}
    // moves 5 and 9 up by one and puts 4 at index 1. Equal values already in the list stay in
    // front of the new one.
    if (m_sortLocalArrays && list.size() > 1 && position[-1] > v) {
      auto const behind = std::upper_bound(list.begin(), position, v);
      std::move_backward(behind, position, list.end());
      position = behind;
    }
    *position = v;
  });
}

bool MultiArrayMem::removeLocalValue(unsigned int id, unsigned long long value) {
  int const found = findLocalValue(getArray(id), value);
  if (found < 0) return false;
  withValues(getArray(id), value, [&](auto list, auto) {
    auto const position = list.begin() + found;
    if (m_sortLocalArrays) {
      std::move(position + 1, list.end(), position);
    } else {
      *position = list.back();
    }
  });
  // Must follow the moves above, because the span takes its length from this record. The list
  // keeps the freed place as spare room.
  --m_infos[id].size;
  return true;
}

int MultiArrayMem::findLocalValue(RawConstLocalArray const& list, unsigned long long value) {
  return withValues(list, value, [&](auto values, auto v) {
    // The binary search relies on ascending order. Elements written directly through their
    // addresses are not sorted here, so while sorting is on they must be written in that order, or
    // present values can be missed.
    auto const found = list.memory().m_sortLocalArrays
                           ? std::lower_bound(values.begin(), values.end(), v)
                           : std::find(values.begin(), values.end(), v);
    return found == values.end() || *found != v ? -1 : static_cast<int>(found - values.begin());
  });
}

void MultiArrayMem::dprint() const {
  printComponentType();
  dprintRecords();
  unsigned int ordinal = 0;
  forEachUsed([&](unsigned int id) {
    std::cerr << ordinal++ << " capacity(" << capacity(id) << ") : ";
    printElements(size(id), [&](unsigned int i) { return (*this)(id, i); });
  });
}

void MultiArrayMem::dprintRecords() const {
  // The end is computed with integers because m_bufferSize can exceed the allocated memory, and
  // pointer arithmetic beyond an allocation is undefined.
  auto const begin = reinterpret_cast<std::uintptr_t>(m_buffer.data());
  auto const pointer = [](std::uintptr_t p) { return reinterpret_cast<void const*>(p); };
  std::cerr << " numArrays(" << numArrays() << ") data(" << pointer(begin) << ") dataEnd("
            << pointer(begin + m_bufferSize) << ") lastArray(" << m_last << ")" << std::endl;
  for (unsigned int id = 0; id < numSlots(); ++id) {
    if (id) std::cerr << ", ";
    if (valid(id)) {
      std::cerr << "[data(" << (*this)(id, 0) << ") size(" << m_infos[id].size << ") prev("
                << m_infos[id].prev << ") next(" << m_infos[id].next << ")]";
    } else {
      std::cerr << "[-]";
    }
  }
  std::cerr << std::endl;
}

}  // namespace pxg::geometry
