// The arrays of a container.
//
// They have all operations of their memories. Those that add, remove or move elements do the same
// in every array that is connected to this one.
//
// The container makes each array as the type that its elements call for: an array of three floats
// is a DataArray<Vec3<float>>. Fetch its data() before a loop; forEachUsed gives the ids to visit.

#pragma once

#include <memory>
#include <span>
#include <typeinfo>

#include "shapekernel/arrays/array_id.h"
#include "shapekernel/arrays/multi_array_mem.h"
#include "shapekernel/arrays/sparse_array_mem.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

class ArrayContainer;

/// The numbers are stored in files.
enum class ArrayType : unsigned int { RAW_DATA_ARRAY = 0, RAW_MULTI_DATA_ARRAY = 1 };

/// What a container knows of an array: its name and its relations to others.
class SHAPEKERNEL_EXPORT RawDataArrayBase {
 public:
  /// A copy stands alone: it belongs to no container and is related to no array.
  RawDataArrayBase(RawDataArrayBase const& other);
  RawDataArrayBase& operator=(RawDataArrayBase const&) = delete;
  virtual ~RawDataArrayBase() = default;

  ArrayID const& id() const { return m_id; }
  ArrayType arrayType() const { return m_arrayType; }
  /// What an element is when it comes to be because one was added to a connected array; null when
  /// there is none.
  void const* defaultValue() const {
    return m_defaultValue.empty() ? nullptr : m_defaultValue.data();
  }

  /// NO_ID when the array is not connected.
  unsigned int connectionId() const { return m_connectionId; }
  bool isConnected() const { return m_connectionId != NO_ID; }
  /// True when others hold ids of this array's elements.
  bool isIndexed() const { return m_indexGroupId != NO_ID; }
  /// True when this array holds ids of another's elements.
  bool isIndexing() const { return m_indexedArray != nullptr; }
  bool isIndexing(RawDataArrayBase const& target) const { return m_indexedArray == &target; }

  // Only arrays of the same container can be related.

  /// From now on this array has the elements that the other has. Returns the id of the connection,
  /// NO_ID when both are the same array.
  unsigned int connectTo(RawDataArrayBase& other);
  void disconnect();
  /// From now on the ids that this array holds follow the target's elements when these move.
  /// Returns the id of the index group, NO_ID when the array already indexes into one.
  unsigned int indexInto(RawDataArrayBase& target);
  void deindex();

 protected:
  friend class ArrayContainer;

  RawDataArrayBase(ArrayContainer& container, ArrayID const& id, ArrayType type);
  /// The other array lies in another container; its relations are copied as numbers.
  RawDataArrayBase(ArrayContainer& container, RawDataArrayBase const& other);

  void dprint() const;
  /// Null stands for zeros.
  void setDefaultValue(void const* value, unsigned int size);
  void setIndexedArray(RawDataArrayBase* target) { m_indexedArray = target; }
  RawDataArrayBase const* indexedArray() const { return m_indexedArray; }
  unsigned int numComponentsOfIndexedArray() const;
  /// True when both are in the same container.
  bool isBeside(RawDataArrayBase const& other) const {
    return m_container && m_container == other.m_container;
  }

  using Element = SmallArray<std::byte, 16>;

  /// What the records of all arrays begin with in a file, as it stands there.
  struct Head {
    Element defaultValue;
    unsigned int connectionId = NO_ID;
    unsigned int indexGroupId = NO_ID;
    ArrayID indexedArrayId;
  };
  void serializeHead(unsigned int& crc, std::ostream& out, ArrayMemBase const& format) const;
  /// False when it isn't that of an array with this name and format.
  bool deserializeHead(unsigned int& crc, std::istream& in, ArrayMemBase const& format,
                       Head& head) const;

  ArrayID m_id;
  Element m_defaultValue;
  unsigned int m_connectionId = NO_ID;
  unsigned int m_indexGroupId = NO_ID;
  RawDataArrayBase* m_indexedArray = nullptr;
  ArrayID m_indexedArrayId;
  ArrayContainer* m_container = nullptr;
  ArrayType m_arrayType;
};

/// Elements of a fixed size.
class SHAPEKERNEL_EXPORT RawDataArray : public RawDataArrayBase, public SparseArrayMem<ArrayMem> {
 public:
  static constexpr unsigned int m_serializeVersion = 0;

  RawDataArray(RawDataArray const&) = default;
  RawDataArray& operator=(RawDataArray const&) = delete;

  /// All slots in a row, free ones included.
  void* data() { return m_memory.data(); }
  void const* data() const { return m_memory.data(); }

  unsigned int add(void const* element);
  /// Adds elements that the caller has to set, and returns the first id. The array may not have
  /// free slots.
  unsigned int append(unsigned int n);
  unsigned int duplicate(unsigned int id);
  void remove(unsigned int id);
  void reserve(unsigned int n);
  void clear();
  void compact();
  void setDefaultValue(void const* value) {
    RawDataArrayBase::setDefaultValue(value, elementSize());
  }
  void dprint() const;

 protected:
  friend class ArrayContainer;
  using Memory = SparseArrayMem<ArrayMem>;

  RawDataArray(ArrayContainer& container, ArrayID const& id, ArrayMemBase const& format,
               void const* defaultValue);
  RawDataArray(ArrayContainer& container, RawDataArray const& other)
      : RawDataArrayBase(container, other), Memory(other) {}

  // These leave connected arrays alone.
  void makeRoomForOne() { Memory::makeRoomForOne(); }
  void addDefault() { Memory::add(defaultValue()); }
  void doDuplicate(unsigned int id) { Memory::duplicate(id); }
  void doRemove(unsigned int id) { Memory::remove(id); }
  void doReserve(unsigned int n) { Memory::reserve(n); }
  void doClear() { Memory::clear(); }
  void doCompact() { Memory::compact(); }
  void doCompact(std::vector<SlotMove> const& moves, Renumbering const&) { Memory::compact(moves); }
  template <typename Other>
  void conform(Other const& other) {
    Memory::conform(other, defaultValue());
  }

  // What this array holds of the elements of another when these have moved.
  void adjustIndices(unsigned int newId, unsigned int oldId) { adjustIndices(newId, oldId, 1); }
  void adjustIndices(unsigned int newStart, unsigned int oldStart, unsigned int count);
  void adjustIndices(Renumbering const& newIds);

 private:
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in, Head& head);
};

/// A list for each element.
class SHAPEKERNEL_EXPORT RawMultiDataArray : public RawDataArrayBase, public MultiArrayMem {
 public:
  static constexpr unsigned int m_serializeVersion = 3;

  RawMultiDataArray(RawMultiDataArray const&) = default;
  RawMultiDataArray& operator=(RawMultiDataArray const&) = delete;

  unsigned int createArray(unsigned int capacity);
  void deleteArray(unsigned int id);
  void clear();
  using MultiArrayMem::clear;
  void compact();
  void dprint() const;

  bool serialize(unsigned int& crc, std::ostream& out) const;
  /// Reads the lists, not the relations, in which this array no longer stands afterwards. Also
  /// reports the version of what was stored.
  bool deserialize(unsigned int& crc, std::istream& in, unsigned int& version);

 protected:
  friend class ArrayContainer;
  using Memory = MultiArrayMem;

  RawMultiDataArray(ArrayContainer& container, ArrayID const& id, ArrayMemBase const& format);
  RawMultiDataArray(ArrayContainer& container, RawMultiDataArray const& other)
      : RawDataArrayBase(container, other), Memory(other) {}

  // These leave connected arrays alone.
  void makeRoomForOne() { Memory::makeRoomForOne(); }
  void addDefault() { Memory::createArray(0); }
  void doDuplicate(unsigned int) { addDefault(); }
  void doRemove(unsigned int id) { Memory::deleteArray(id); }
  void doReserve(unsigned int n) { Memory::reserve(n); }
  void doClear() { Memory::clear(); }
  void doCompact() { Memory::compact(); }
  void doCompact(std::vector<SlotMove> const& moves, Renumbering const& newIds) {
    Memory::compact(moves, newIds);
  }
  using Memory::conform;

  // What this array holds of the elements of another when these have moved.
  void adjustIndices(unsigned int newId, unsigned int oldId) { adjustIndices(newId, oldId, 1); }
  void adjustIndices(unsigned int newStart, unsigned int oldStart, unsigned int count);
  void adjustIndices(Renumbering const& newIds);

 private:
  void writeLists(unsigned int& crc, std::ostream& out) const;
  bool readRecord(unsigned int& crc, std::istream& in, unsigned int& version, Head& head);
  bool readLists(unsigned int& crc, std::istream& in, unsigned int version);
  bool listsAreInPlace();
  void linkFreeLists();
};

/// Calls f with the array as what it is.
template <typename F>
decltype(auto) visitArray(RawDataArrayBase& array, F f) {
  if (array.arrayType() == ArrayType::RAW_DATA_ARRAY) return f(static_cast<RawDataArray&>(array));
  return f(static_cast<RawMultiDataArray&>(array));
}

/// The array as the type that it was made as; null when that is another one.
template <typename Array>
Array* arrayAs(RawDataArrayBase* array) {
  static_assert(std::is_final_v<Array>);
  return array && typeid(*array) == typeid(Array) ? static_cast<Array*>(array) : nullptr;
}

/// True when two arrays have the same ids and holes and reuse them in the same order.
SHAPEKERNEL_EXPORT bool haveSameSlots(RawDataArrayBase& first, RawDataArrayBase& second);

/// What an element is made of: the scalars of a vector, or the element itself.
template <typename T>
struct ComponentOf {
  using Type = T;
};
template <typename T>
requires requires { typename T::Scalar; }
struct ComponentOf<T> {
  using Type = typename T::Scalar;
};

/// Elements that are floats or unsigned numbers, or vectors of two to four of them.
template <typename T>
class DataArray final : public RawDataArray {
 public:
  using Component = typename ComponentOf<T>::Type;
  using Iterator = SparseArrayMem<ArrayMem>::Iterator<T>;
  using ConstIterator = SparseArrayMem<ArrayMem>::ConstIterator<T>;

  // Pointers and spans are good until an element is added or room is reserved. They reach all
  // slots, free ones included.
  T* data() { return static_cast<T*>(RawDataArray::data()); }
  T const* data() const { return static_cast<T const*>(RawDataArray::data()); }
  std::span<T> slots() { return {data(), numSlots()}; }
  std::span<T const> slots() const { return {data(), numSlots()}; }
  /// The same as one row of numbers, numComponents() for each slot.
  std::span<Component> components() {
    return {reinterpret_cast<Component*>(data()), std::size_t(numSlots()) * numComponents()};
  }
  std::span<Component const> components() const {
    return {reinterpret_cast<Component const*>(data()), std::size_t(numSlots()) * numComponents()};
  }

  T& operator[](unsigned int id) { return data()[id]; }
  T const& operator[](unsigned int id) const { return data()[id]; }

  unsigned int add(T const& value) { return RawDataArray::add(&value); }
  /// These elements are to be set; see RawDataArray::append.
  std::span<T> append(unsigned int n) {
    unsigned int const first = RawDataArray::append(n);
    return slots().subspan(first);
  }

  Iterator start() { return Iterator(*this); }
  ConstIterator start() const { return ConstIterator(*this); }
  Iterator begin() { return start(); }
  ConstIterator begin() const { return start(); }
  std::default_sentinel_t end() const { return {}; }

 private:
  friend class ArrayContainer;
  using RawDataArray::RawDataArray;
};

/// Lists of such elements.
template <typename T>
class MultiDataArray final : public RawMultiDataArray {
 public:
  ConstLocalArray<T> operator[](unsigned int id) const {
    return {static_cast<T const*>((*this)(id, 0)), size(id)};
  }
  LocalArray<T> localArray(unsigned int id) { return {*this, id}; }
  /// The elements of all lists as they lie in the buffer. After globalResizeNoCopy these are the
  /// lists in the order of their ids, without gaps.
  std::span<T> elements() {
    return {reinterpret_cast<T*>(m_buffer.data()), std::size_t(dataSize() / sizeof(T))};
  }

 private:
  friend class ArrayContainer;
  using RawMultiDataArray::RawMultiDataArray;
};

}  // namespace pxg::geometry
