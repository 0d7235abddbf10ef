#pragma once

#include <vector>

#include "shapekernel/arrays/local_array.h"
#include "shapekernel/arrays/sparse_array_mem.h"
#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/byte_buffer.h"

namespace pxg::geometry {

/// Stores many lists in one buffer, for example the edges that start at each point of a mesh. The
/// elements of all lists have the same format. Ids are not checked.
///
/// The room of a list ends where the next list in the buffer starts. A list that outgrows its room
/// moves to the end of the buffer, and its old room goes to the list before it. When the buffer is
/// full but more than half of it is room that lists have left, the buffer doesn't grow. Instead,
/// all lists are moved together, without spare room.
///
/// To build all lists at once, count their elements, call globalResizeNoCopy and then write the
/// elements.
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

  /// The record of a list. Files contain these records byte by byte.
  struct LocalInfo {
    // The byte offset of the list in the buffer. In a free slot, the id of the next free slot.
    unsigned long long data = 0;
    unsigned long long size = 0;  // number of elements
    unsigned int prev = NO_ID;    // ids of the lists before and after this one in the buffer
    unsigned int next = NO_ID;
  };

  explicit MultiArrayMem(ArrayMemBase const& format) : ArrayMemBase(format) {}
  MultiArrayMem(ComponentType type, unsigned int numComponents)
      : MultiArrayMem(ArrayMemBase(type, numComponents)) {}
  MultiArrayMem(unsigned int componentSize, unsigned int numComponents)
      : MultiArrayMem(ArrayMemBase(componentSize, numComponents)) {}
  MultiArrayMem(MultiArrayMem const& other);
  MultiArrayMem& operator=(MultiArrayMem const& other);

  /// Creates an empty list with room for `capacity` elements. Returns its id: that of the list
  /// deleted last, or a new one when there are no free ids.
  unsigned int createArray(unsigned int capacity);
  void deleteArray(unsigned int id);
  RawLocalArray getArray(unsigned int id) { return {*this, id}; }
  RawConstLocalArray getArray(unsigned int id) const { return {*this, id}; }

  /// Returns the address of element i of a list.
  void* operator()(unsigned int id, unsigned int i) {
    return m_buffer.data() + m_infos[id].data + std::size_t(i) * elementSize();
  }
  void const* operator()(unsigned int id, unsigned int i) const {
    return const_cast<MultiArrayMem&>(*this)(id, i);
  }
  unsigned int size(unsigned int id) const { return static_cast<unsigned int>(m_infos[id].size); }
  unsigned int capacity(unsigned int id) const { return capacity(m_infos[id]); }

  unsigned int numArrays() const { return m_numUsed; }
  /// Returns the number of lists for whose records memory is reserved.
  unsigned int capacity() const { return static_cast<unsigned int>(m_infos.capacity()); }

  /// Reserves memory for the records of n lists.
  void reserve(unsigned int n);
  /// Reserves room for n elements in one list.
  void reserve(unsigned int id, unsigned int n) { reserve(m_infos[id], n); }
  /// Changes the length of a list to n elements. New elements are not initialized.
  void setSize(unsigned int id, unsigned int n) {
    reserve(id, n);
    m_infos[id].size = n;
  }
  void clear(unsigned int id) { m_infos[id].size = 0; }
  /// Empties all lists. Each list keeps its room.
  void clearAllLocalArrays();
  /// Deletes all lists.
  void clear();

  /// Removes the free slots: the lists with the highest ids get the free ids. The elements don't
  /// move.
  void compact();
  /// Moves the lists into a new buffer, in the order of their ids. Each list gets room for at least
  /// `minCapacity` elements, and room for `extra` elements is left behind the last list. Nothing
  /// changes when there is not enough memory.
  ///
  /// The size of the new buffer is the next power of two above the number of bytes needed. If
  /// `forcePowerOfTwo` is false and the old buffer is smaller than that but large enough, the new
  /// buffer gets the size of the old one.
  void defrag(unsigned int minCapacity, unsigned int extra, bool forcePowerOfTwo);
  /// Moves the lists into a new buffer for n elements, in the order of their ids. List `id` gets
  /// room for capacities[id] elements, or for its present elements if it has more. Does nothing
  /// when n is at most capacity(). Note that capacity() counts lists, while n counts elements.
  void globalReserve(unsigned int n, Array<int> const& capacities);
  /// Changes the lengths of all lists at once. List `id` gets sizes[id] elements, and n is the sum
  /// of all sizes. The lists then lie in the order of their ids. Their old elements are lost.
  void globalResizeNoCopy(unsigned int n, Array<int> const& sizes);
  /// Returns how many bytes of the buffer hold elements, and how many don't.
  void wastedMemory(std::size_t& used, std::size_t& wasted) const;

  /// While sorting is on, as in a new memory, functions that change single values keep the lists in
  /// ascending order. Switching it on sorts all lists.
  bool getSortLocalArrays() const { return m_sortLocalArrays; }
  void setSortLocalArrays(bool sort);

  // The functions from here to findLocalValue work only if the elements of the lists are unsigned
  // integers of 4 or 8 bytes.
  void addLocalValue(unsigned int id, unsigned long long value);
  /// Removes one occurrence of the value. In an unsorted list, the last element moves to its index.
  /// Returns false when the list doesn't contain the value.
  bool removeLocalValue(unsigned int id, unsigned long long value);
  static bool removeLocalValue(RawLocalArray const& list, unsigned long long value) {
    return list.memory().removeLocalValue(list.id(), value);
  }
  /// Returns the index of the value in the list, -1 when the list doesn't contain it.
  static int findLocalValue(RawConstLocalArray const& list, unsigned long long value);

  RawLocalArrayIterator start() { return RawLocalArrayIterator(*this); }
  RawConstLocalArrayIterator start() const { return RawConstLocalArrayIterator(*this); }

  /// Returns the free id that will be reused after the free id `id`. Returns NO_ID when `id` is the
  /// last one.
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
  /// Reserves memory for the record of one more list, so that creating a list without elements
  /// can't fail.
  void makeRoomForOne();
  void swap(MultiArrayMem& other);
  /// Returns the number of bytes in the buffer that belong to lists, including their spare room.
  unsigned long long dataSize() const { return m_usedSize; }
  /// Sets dataSize() to `bytes` and enlarges the buffer if it is too small.
  void reallocData(unsigned long long bytes);
  /// Makes a list one element longer. The new element is not initialized.
  void extend(unsigned int id);
  /// Enlarges the room of a list to at least `capacity` elements, which must be more than it has.
  void reallocLocal(LocalInfo& info, unsigned long long capacity);
  void removeFromManagementInfo(unsigned int id, LocalInfo& info);
  void freeData();

  /// Takes over the ids and free slots of another memory. Lists whose ids are used in both memories
  /// stay. New lists are empty.
  void conform(MultiArrayMem const& other);
  void conform(SparseArrayMem<ArrayMem> const& other);
  /// Moves the records of the lists into free slots. The moves may come from another memory with
  /// the same slots. `newIds` must be made from the same moves: it updates the ids by which the
  /// records refer to each other.
  void compact(std::vector<SlotMove> const& moves, Renumbering const& newIds);
  /// Sorts the elements of a list in ascending order. Does nothing unless they are single numbers
  /// of 4 or 8 bytes.
  void sortLocalArray(unsigned int id);
  void dprintRecords() const;

  std::vector<LocalInfo> m_infos;
  unsigned int m_last = NO_ID;  // id of the last list in the buffer
  ByteBuffer m_buffer;
  // m_usedSize is the number of bytes in use. m_bufferSize is the size of the buffer as it is
  // written to files; the allocated memory can be smaller or larger.
  std::size_t m_usedSize = 0;
  std::size_t m_bufferSize = 0;
  // Number of bytes that lists have left by being deleted or by moving to the end of the buffer. It
  // is set to 0 when all lists are laid out anew. It doesn't shrink when another list grows into
  // such bytes.
  std::size_t m_leftSize = 0;
  bool m_sortLocalArrays = true;

 private:
  /// Returns the number of bytes from the start of a list to the start of the next one in the
  /// buffer.
  std::size_t room(LocalInfo const& info) const {
    return (info.next == NO_ID ? m_usedSize : m_infos[info.next].data) - info.data;
  }
  /// Makes a list the last one in the buffer. `offset` is the position of its first byte there.
  void putLast(unsigned int id, std::size_t offset);
  void layOutInsteadOfGrowing(std::size_t bytes);
  template <typename Room>
  bool layOut(std::size_t bufferSize, Room numElements);
  template <typename Other>
  void conformTo(Other const& other);
};

}  // namespace pxg::geometry
