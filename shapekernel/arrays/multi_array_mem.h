#pragma once

#include <vector>

#include "shapekernel/arrays/local_array.h"
#include "shapekernel/arrays/sparse_array_mem.h"
#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/byte_buffer.h"

namespace pxg::geometry {

/// Lists of elements of one format, all in one buffer: for each point of a mesh, say, the edges
/// that start there. Ids are not checked.
///
/// A list has the room up to the start of the next list in the buffer. One that outgrows its room
/// moves to the end of the buffer and leaves the room to the list before it. When most of the
/// buffer has been left like that, it doesn't grow: all lists are laid out anew, without spare
/// room. To build all lists at once, count, call globalResizeNoCopy, and fill them in place.
class SHAPEKERNEL_EXPORT MultiArrayMem : public ArrayMemBase, public Slots {
 public:
  template <typename T>
  using ConstLocalArray = ConstLocalArrayView<T>;
  template <typename T>
  using LocalArray = LocalArrayView<T, MultiArrayMem>;
  using RawLocalArray = RawLocalArrayView<MultiArrayMem>;
  using RawConstLocalArray = RawLocalArrayView<MultiArrayMem const>;
  using RawLocalArrayIterator = RawLocalArrayIteratorT<MultiArrayMem>;
  using RawConstLocalArrayIterator = RawLocalArrayIteratorT<MultiArrayMem const>;

  /// The record of a list; files hold it as it stands.
  struct LocalInfo {
    unsigned long long data = 0;  // where it starts in the buffer; the next free id when it is free
    unsigned long long size = 0;  // in elements
    unsigned int prev = NO_ID;    // the lists before and after it in the buffer
    unsigned int next = NO_ID;
  };

  explicit MultiArrayMem(ArrayMemBase const& format) : ArrayMemBase(format) {}
  MultiArrayMem(ComponentType type, unsigned int numComponents)
      : MultiArrayMem(ArrayMemBase(type, numComponents)) {}
  MultiArrayMem(unsigned int componentSize, unsigned int numComponents)
      : MultiArrayMem(ArrayMemBase(componentSize, numComponents)) {}
  MultiArrayMem(MultiArrayMem const& other);
  MultiArrayMem& operator=(MultiArrayMem const& other);

  /// A new empty list with room for so many elements. Returns its id: the one deleted last, or else
  /// a new one.
  unsigned int createArray(unsigned int capacity);
  void deleteArray(unsigned int id);
  RawLocalArray getArray(unsigned int id) { return {*this, id}; }
  RawConstLocalArray getArray(unsigned int id) const { return {*this, id}; }

  /// Element i of a list.
  void* operator()(unsigned int id, unsigned int i) {
    return m_buffer.data() + m_infos[id].data + std::size_t(i) * elementSize();
  }
  void const* operator()(unsigned int id, unsigned int i) const {
    return const_cast<MultiArrayMem&>(*this)(id, i);
  }
  unsigned int size(unsigned int id) const { return static_cast<unsigned int>(m_infos[id].size); }
  unsigned int capacity(unsigned int id) const { return capacity(m_infos[id]); }

  unsigned int numArrays() const { return m_numUsed; }
  /// Lists for whose records there is room.
  unsigned int capacity() const { return static_cast<unsigned int>(m_infos.capacity()); }

  /// Makes room for the records of n lists.
  void reserve(unsigned int n);
  /// Makes room for n elements in a list.
  void reserve(unsigned int id, unsigned int n) { reserve(m_infos[id], n); }
  /// Makes a list n elements long; new ones are not set to anything.
  void setSize(unsigned int id, unsigned int n) {
    reserve(id, n);
    m_infos[id].size = n;
  }
  void clear(unsigned int id) { m_infos[id].size = 0; }
  /// Empties all lists and keeps their room.
  void clearAllLocalArrays();
  /// Deletes all lists.
  void clear();

  /// Gives the highest lists the free ids. No element moves.
  void compact();
  /// Lays the lists out in the order of their ids, each with room for minCapacity elements, and
  /// leaves room for more behind them. The buffer becomes a power of two above what that needs; it
  /// keeps its size instead if that will do, is smaller, and no power of two is asked for. Without
  /// the memory for it nothing changes.
  void defrag(unsigned int minCapacity, unsigned int extra, bool forcePowerOfTwo);
  /// Lays the lists out in the order of their ids in a buffer of n elements, list id with room for
  /// capacities[id]. Does nothing while n is no more than the room for records.
  void globalReserve(unsigned int n, Array<int> const& capacities);
  /// Lays the lists out in the order of their ids, list id with sizes[id] elements, n in all. What
  /// they held is lost.
  void globalResizeNoCopy(unsigned int n, Array<int> const& sizes);
  /// Bytes of the buffer that hold elements, and those that don't.
  void wastedMemory(std::size_t& used, std::size_t& wasted) const;

  /// While it is on, as in a new memory, the operations on values keep lists in ascending order.
  /// Switching it on sorts them.
  bool getSortLocalArrays() const { return m_sortLocalArrays; }
  void setSortLocalArrays(bool sort);

  // Values of lists whose elements are unsigned numbers of 4 or 8 bytes.
  void addLocalValue(unsigned int id, unsigned long long value);
  /// Removes the value once; in a list without order the last element takes its place. False when
  /// it isn't there.
  bool removeLocalValue(unsigned int id, unsigned long long value);
  static bool removeLocalValue(RawLocalArray const& list, unsigned long long value) {
    return list.memory().removeLocalValue(list.id(), value);
  }
  /// The place of the value, -1 when it isn't there.
  static int findLocalValue(RawConstLocalArray const& list, unsigned long long value);

  RawLocalArrayIterator start() { return RawLocalArrayIterator(*this); }
  RawConstLocalArrayIterator start() const { return RawConstLocalArrayIterator(*this); }

  /// The id that a deleted list holds: of the one deleted before it.
  unsigned int nextFree(unsigned int id) const { return link(&m_infos[id]); }

  void dprint() const;

 protected:
  void reserve(LocalInfo& info, unsigned int n) {
    if (n > capacity(info)) reallocLocal(info, n);
  }
  unsigned int capacity(LocalInfo const& info) const {
    return static_cast<unsigned int>(room(info) / elementSize());
  }
  unsigned int getArrayId(LocalInfo const& info) const {
    return static_cast<unsigned int>(&info - m_infos.data());
  }
  /// Makes sure that the next list without room can be created without memory.
  void makeRoomForOne();
  void swap(MultiArrayMem& other);
  /// Bytes of the buffer that were given to lists.
  unsigned long long dataSize() const { return m_usedSize; }
  /// Sets that number.
  void reallocData(unsigned long long bytes);
  /// Makes a list one element longer, which is not set to anything.
  void extend(unsigned int id);
  /// Gives a list more room than it has.
  void reallocLocal(LocalInfo& info, unsigned long long capacity);
  void removeFromManagementInfo(unsigned int id, LocalInfo& info);
  void freeData();

  /// Takes the slots of another memory: the same ids, holes and free list. Lists in use on both
  /// sides stay; new ones are empty.
  void conform(MultiArrayMem const& other);
  void conform(SparseArrayMem<ArrayMem> const& other);
  /// The moves are those of a memory with the same slots, the new ids follow from them.
  void compact(std::vector<SlotMove> const& moves, Renumbering const& newIds);
  /// Sorts the values of a list, if these are what its elements are.
  void sortLocalArray(unsigned int id);
  void dprintRecords() const;

  std::vector<LocalInfo> m_infos;
  unsigned int m_last = NO_ID;  // the last list in the buffer
  ByteBuffer m_buffer;
  // What the buffer counts as, in use and in all. The memory behind it may be smaller or larger.
  std::size_t m_usedSize = 0;
  std::size_t m_bufferSize = 0;
  // What lists have left since all were laid out. Those before them may use some of it again.
  std::size_t m_leftSize = 0;
  bool m_sortLocalArrays = true;

 private:
  /// Bytes up to the next list.
  std::size_t room(LocalInfo const& info) const {
    return (info.next == NO_ID ? m_usedSize : m_infos[info.next].data) - info.data;
  }
  void putLast(unsigned int id, std::size_t place);
  void reuseLeftRoom(std::size_t bytes);
  template <typename Room>
  bool layOut(std::size_t bufferSize, Room numElements);
  template <typename Other>
  void conformTo(Other const& other);
};

}  // namespace pxg::geometry
