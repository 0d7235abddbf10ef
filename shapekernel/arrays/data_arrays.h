// The types of arrays that a container holds.
//
// An array has all operations of its memory, SparseArrayMem or MultiArrayMem. Operations that add,
// remove or move elements do the same in every connected array.
//
// The container creates each array with the C++ type that fits its elements: an array of three
// floats is a DataArray<Vec3<float>>. In a loop over the elements, call data() once before the loop
// and take the ids from forEachUsed.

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

/// The values are stored in files, so they must not change.
enum class ArrayType : unsigned int { RAW_DATA_ARRAY = 0, RAW_MULTI_DATA_ARRAY = 1 };

/// The part that all arrays have in common: identifier, default value and relations to other
/// arrays.
class SHAPEKERNEL_EXPORT RawDataArrayBase {
 public:
  /// Copies the identifier and the default value, but no relations. The copy belongs to no
  /// container.
  RawDataArrayBase(RawDataArrayBase const& other);
  RawDataArrayBase& operator=(RawDataArrayBase const&) = delete;
  virtual ~RawDataArrayBase() = default;

  ArrayID const& id() const { return m_id; }
  ArrayType arrayType() const { return m_arrayType; }
  /// Returns the value of a new element that this array gets because an element was added to a
  /// connected array. Returns null when there is no default value.
  void const* defaultValue() const {
    return m_defaultValue.empty() ? nullptr : m_defaultValue.data();
  }

  /// Returns the id of the connection to which this array belongs, NO_ID when it is not connected.
  unsigned int connectionId() const { return m_connectionId; }
  bool isConnected() const { return m_connectionId != NO_ID; }
  /// Returns true when other arrays hold ids of this array's elements.
  bool isIndexed() const { return m_indexGroupId != NO_ID; }
  /// Returns true when this array holds ids of another array's elements.
  bool isIndexing() const { return m_indexedArray != nullptr; }
  bool isIndexing(RawDataArrayBase const& referenced) const {
    return m_indexedArray == &referenced;
  }

  // Only arrays of the same container can be related to each other.

  /// Connects this array to the other one. This array gets the ids and free slots of the other one.
  /// From then on, adding, removing or moving an element in one of them does the same in the other.
  /// If this array was connected to different arrays before, it leaves their connection.
  ///
  /// Returns the id of the connection. Returns NO_ID when both are the same array or belong to
  /// different containers.
  unsigned int connectTo(RawDataArrayBase& other);
  void disconnect();
  /// Declares that this array holds ids of elements of the array `referenced`. From now on these
  /// ids are updated when the elements move.
  ///
  /// Returns the id of the index group, which lists all arrays that hold ids of elements of
  /// `referenced`. Returns NO_ID when this array already indexes into an array, or `referenced` is
  /// in another container.
  unsigned int indexInto(RawDataArrayBase& referenced);
  /// Ends the relation that indexInto has made. The ids in this array stay, but are no longer
  /// updated.
  void deindex();

 protected:
  friend class ArrayContainer;

  RawDataArrayBase(ArrayContainer& container, ArrayID const& id, ArrayType type);
  /// Makes a copy of `other`, which belongs to another container, for the given container. The copy
  /// keeps the ids of the connection and of the index group to which `other` belongs, so the caller
  /// must copy this connection and this group to the new container, too. If `other` indexes into an
  /// array, the caller must also call setIndexedArray with the copy of that array.
  RawDataArrayBase(ArrayContainer& container, RawDataArrayBase const& other);

  void dprint() const;
  /// Sets the default value, which has `size` bytes. Null stands for zeros.
  void setDefaultValue(void const* value, unsigned int size);
  void setIndexedArray(RawDataArrayBase* referenced) { m_indexedArray = referenced; }
  RawDataArrayBase const* indexedArray() const { return m_indexedArray; }
  unsigned int numComponentsOfIndexedArray() const;
  /// Returns true when both arrays are in the same container.
  bool isBeside(RawDataArrayBase const& other) const {
    return m_container && m_container == other.m_container;
  }

  using Element = SmallArray<std::byte, 16>;

  /// The values with which the record of an array begins in a file.
  struct Head {
    Element defaultValue;
    unsigned int connectionId = NO_ID;
    unsigned int indexGroupId = NO_ID;
    ArrayID indexedArrayId;
  };
  void serializeHead(unsigned int& crc, std::ostream& out, ArrayMemBase const& format) const;
  /// Reads the head of a record. Returns false when it belongs to an array with another identifier
  /// or element format.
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

/// An array whose elements all have the same size.
class SHAPEKERNEL_EXPORT RawDataArray : public RawDataArrayBase, public SparseArrayMem<ArrayMem> {
 public:
  static constexpr unsigned int m_serializeVersion = 0;

  RawDataArray(RawDataArray const&) = default;
  RawDataArray& operator=(RawDataArray const&) = delete;

  /// Returns the memory of all slots, including free ones.
  void* data() { return m_memory.data(); }
  void const* data() const { return m_memory.data(); }

  unsigned int add(void const* element);
  /// Adds n elements without initializing them, and returns the id of the first. The caller must
  /// set their values. The array must not have free slots.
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

  // The functions from here to `conform` change this array alone, not the arrays connected to it.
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

  // These functions update the ids that this array holds, after elements of the array into which it
  // indexes have moved.
  void adjustIndices(unsigned int newId, unsigned int oldId) { adjustIndices(newId, oldId, 1); }
  void adjustIndices(unsigned int newStart, unsigned int oldStart, unsigned int count);
  void adjustIndices(Renumbering const& newIds);

 private:
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in, Head& head);
};

/// An array that holds a list of elements for each id.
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
  /// Reads the lists. Afterwards, this array is connected to no other array and indexes into none.
  /// Sets `version` to the version in which the lists were stored.
  bool deserialize(unsigned int& crc, std::istream& in, unsigned int& version);

 protected:
  friend class ArrayContainer;
  using Memory = MultiArrayMem;

  RawMultiDataArray(ArrayContainer& container, ArrayID const& id, ArrayMemBase const& format);
  RawMultiDataArray(ArrayContainer& container, RawMultiDataArray const& other)
      : RawDataArrayBase(container, other), Memory(other) {}

  // The functions from here to `conform` change this array alone, not the arrays connected to it.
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

  // These functions update the ids that this array holds, after elements of the array into which it
  // indexes have moved.
  void adjustIndices(unsigned int newId, unsigned int oldId) { adjustIndices(newId, oldId, 1); }
  void adjustIndices(unsigned int newStart, unsigned int oldStart, unsigned int count);
  void adjustIndices(Renumbering const& newIds);

 private:
  void writeLists(unsigned int& crc, std::ostream& out) const;
  bool readRecord(unsigned int& crc, std::istream& in, unsigned int& version, Head& head);
  bool readLists(unsigned int& crc, std::istream& in, unsigned int version);
  bool listsAreConsistent();
  void linkFreeLists();
};

/// Calls f with the array as a RawDataArray or a RawMultiDataArray, whichever it is.
template <typename F>
decltype(auto) visitArray(RawDataArrayBase& array, F f) {
  if (array.arrayType() == ArrayType::RAW_DATA_ARRAY) return f(static_cast<RawDataArray&>(array));
  return f(static_cast<RawMultiDataArray&>(array));
}

/// Returns the array as the given type. Returns null when the array has another type or is null.
template <typename Array>
Array* arrayAs(RawDataArrayBase* array) {
  static_assert(std::is_final_v<Array>);
  return array && typeid(*array) == typeid(Array) ? static_cast<Array*>(array) : nullptr;
}

/// Returns true when two arrays have the same ids in use and would reuse their free slots in the
/// same order.
SHAPEKERNEL_EXPORT bool haveSameSlots(RawDataArrayBase& first, RawDataArrayBase& second);

/// The type of an element's components: the scalar type of a vector, else the type of the element.
template <typename T>
struct ComponentOf {
  using Type = T;
};
template <typename T>
requires requires { typename T::Scalar; }
struct ComponentOf<T> {
  using Type = typename T::Scalar;
};

/// An array whose elements are floats, unsigned integers, or vectors of two to four of them.
template <typename T>
class DataArray final : public RawDataArray {
 public:
  using Component = typename ComponentOf<T>::Type;
  using Iterator = SparseArrayMem<ArrayMem>::Iterator<T>;
  using ConstIterator = SparseArrayMem<ArrayMem>::ConstIterator<T>;

  // data() and slots() include free slots. Their results are valid until an element is added,
  // memory is reserved or the array is compacted.
  T* data() { return static_cast<T*>(RawDataArray::data()); }
  T const* data() const { return static_cast<T const*>(RawDataArray::data()); }
  std::span<T> slots() { return {data(), numSlots()}; }
  std::span<T const> slots() const { return {data(), numSlots()}; }
  /// Returns all slots as a sequence of plain numbers, with numComponents() numbers for each slot.
  std::span<Component> components() {
    return {reinterpret_cast<Component*>(data()), std::size_t(numSlots()) * numComponents()};
  }
  std::span<Component const> components() const {
    return {reinterpret_cast<Component const*>(data()), std::size_t(numSlots()) * numComponents()};
  }

  T& operator[](unsigned int id) { return data()[id]; }
  T const& operator[](unsigned int id) const { return data()[id]; }

  unsigned int add(T const& value) { return RawDataArray::add(&value); }
  /// Adds n elements without initializing them, and returns them. The caller must set their values.
  /// The array must not have free slots.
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

/// An array that holds a list for each id. The elements of the lists are floats, unsigned integers,
/// or vectors of two to four of them.
template <typename T>
class MultiDataArray final : public RawMultiDataArray {
 public:
  ConstLocalArray<T> operator[](unsigned int id) const {
    return {static_cast<T const*>((*this)(id, 0)), size(id)};
  }
  LocalArray<T> localArray(unsigned int id) { return {*this, id}; }
  /// Returns the memory of all lists, including unused room between them. After globalResizeNoCopy,
  /// the lists lie in the order of their ids, without unused room.
  std::span<T> elements() {
    return {reinterpret_cast<T*>(m_buffer.data()), std::size_t(dataSize() / sizeof(T))};
  }

 private:
  friend class ArrayContainer;
  using RawMultiDataArray::RawMultiDataArray;
};

}  // namespace pxg::geometry
