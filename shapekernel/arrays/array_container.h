#pragma once

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <vector>

#include "shapekernel/arrays/data_arrays.h"
#include "shapekernel/arrays/multi_array.h"

namespace pxg::geometry {

namespace serialization {
class InputBuffer;
class OutputBuffer;
}  // namespace serialization

/// Holds arrays with elements of any type, which are found by their identifiers. A mesh keeps all
/// its data in such arrays.
///
/// Arrays can be connected. Connected arrays have the same ids and the same free slots: adding,
/// removing or moving an element in one of them does the same in all. An array can also index into
/// another one. Then it holds ids of the other array's elements, and the container updates these
/// ids when the elements move.
///
/// Several threads may read a container at the same time. Storing and compacting count as changes.
class SHAPEKERNEL_EXPORT ArrayContainer {
 public:
  using ArrayID = geometry::ArrayID;
  using ArrayType = geometry::ArrayType;
  using ComponentType = ArrayMemBase::ComponentType;
  using RawDataArrayBase = geometry::RawDataArrayBase;
  using RawDataArray = geometry::RawDataArray;
  using RawMultiDataArray = geometry::RawMultiDataArray;
  template <typename T>
  using DataArray = geometry::DataArray<T>;
  template <typename T>
  using MultiDataArray = geometry::MultiDataArray<T>;

  static constexpr VrnUuid CHUNK_TYPE_ARRAYCONTAINER{"{3988456D-47D6-49A0-A057-186B41D33E14}"};
  static constexpr unsigned int m_serializeVersion = 0;

  ArrayContainer();
  /// Copies the arrays with their relations. The identifier of the new container is null until it
  /// is stored.
  ArrayContainer(ArrayContainer const& other);
  /// Replaces all arrays by copies of the other container's arrays. The identifier of this
  /// container stays the same.
  ArrayContainer const& operator=(ArrayContainer const& other);
  virtual ~ArrayContainer();

  /// Deletes all arrays.
  virtual void clear();
  /// Exchanges the arrays of two containers, with their relations, without copying them. The
  /// identifiers of the containers stay the same.
  void swapArrays(ArrayContainer& other);
  /// Writes the persistent arrays as one chunk. Returns the identifier of the chunk, null on
  /// failure.
  virtual VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const;
  /// Reads the arrays from the chunk with this identifier. A null identifier stands for the first
  /// chunk that holds a container. Writes a line to the standard output for each array of the type
  /// RawMultiDataArray.
  ///
  /// The container should be empty: call clear() first if it isn't. Arrays that the chunk doesn't
  /// contain stay in the container. If any of them are connected, or index into each other, reading
  /// can fail.
  ///
  /// Returns false, with nothing changed, when the chunk can't be opened. Also returns false when
  /// its content is damaged. The arrays read so far then stay, each of them complete or empty. But
  /// no array of the container is connected any more, or indexes into another one.
  virtual bool deserialize(serialization::InputBuffer& in, VrnUuid id);

  VrnUuid const& uuid() const { return m_uuid; }

  // Creates an array. If the identifier is null, the array gets a new one and is not persistent.
  // `defaultValue` points to one element; null stands for zeros. Returns the identifier of the
  // array. Returns null when the identifier is taken, when an element has fewer than 4 bytes, or
  // when there is not enough memory.
  ArrayID createArray(ComponentType type, unsigned int numComponents, void const* defaultValue,
                      ArrayID const& id);
  ArrayID createArray(unsigned int componentSize, unsigned int numComponents,
                      void const* defaultValue, ArrayID const& id);
  // Creates an array with a list for each id. The elements of the lists need at least 1 byte. New
  // lists are empty, so the default value is not used. Returns the identifier of the array,
  // null on failure.
  ArrayID createMultiArray(ComponentType type, unsigned int numComponents, void const* defaultValue,
                           ArrayID const& id);
  ArrayID createMultiArray(unsigned int componentSize, unsigned int numComponents,
                           void const* defaultValue, ArrayID const& id);
  // Delete an array. Return false when there is no such array. Also return false when other arrays
  // hold ids of the array's elements (see indexInto) and the array is not connected (see
  // connectTo). After the deletion, the ids in the other arrays are no longer updated.
  bool deleteArray(ArrayID const& id);
  bool deleteMultiArray(ArrayID const& id);

  bool exists(ArrayID const& id) const {
    return existsRawDataArray(id) || existsRawMultiDataArray(id);
  }
  bool existsRawDataArray(ArrayID const& id) const { return m_arrays.find(id); }
  bool existsRawMultiDataArray(ArrayID const& id) const { return m_multiArrays.find(id); }

  // getArray and getMultiArray throw std::out_of_range when there is no such array.
  RawDataArray& getArray(ArrayID const& id) { return m_arrays.at(id); }
  RawDataArray const& getArray(ArrayID const& id) const { return m_arrays.at(id); }
  RawMultiDataArray& getMultiArray(ArrayID const& id) { return m_multiArrays.at(id); }
  RawMultiDataArray const& getMultiArray(ArrayID const& id) const { return m_multiArrays.at(id); }

  // findArray and findMultiArray return null when there is no such array or its elements are not of
  // type T.
  template <typename T>
  DataArray<T>* findArray(ArrayID const& id) {
    return arrayAs<DataArray<T>>(m_arrays.find(id));
  }
  template <typename T>
  DataArray<T> const* findArray(ArrayID const& id) const {
    return const_cast<ArrayContainer*>(this)->findArray<T>(id);
  }
  template <typename T>
  MultiDataArray<T>* findMultiArray(ArrayID const& id) {
    return arrayAs<MultiDataArray<T>>(m_multiArrays.find(id));
  }
  template <typename T>
  MultiDataArray<T> const* findMultiArray(ArrayID const& id) const {
    return const_cast<ArrayContainer*>(this)->findMultiArray<T>(id);
  }

  /// Fills the free slots of all arrays by moving elements into them. The ids of the moved elements
  /// change.
  void compact() const;
  bool isCompact() const;
  void dprint() const;

  /// Updates ids after elements of an array have moved. `group` is the index group of this array:
  /// the list of arrays that hold ids of its elements. Call one of the functions for each move.
  class IndexUpdateCB {
   public:
    IndexUpdateCB(MultiArray<RawDataArrayBase*>& groups, unsigned int group)
        : m_groups(&groups), m_group(group) {}
    void movedOneElem(unsigned int newId, unsigned int oldId) { movedRangeElem(newId, oldId, 1); }
    void movedRangeElem(unsigned int newStart, unsigned int oldStart, unsigned int count);

   private:
    MultiArray<RawDataArrayBase*>* m_groups;
    unsigned int m_group;
  };

 protected:
  friend class geometry::RawDataArrayBase;
  friend class geometry::RawDataArray;
  friend class geometry::RawMultiDataArray;

  /// Returns an identifier that no array of this container has.
  ArrayID findUnusedId() const;

  /// Calls f with every array, first with each RawDataArray, then with each RawMultiDataArray. f
  /// must not create or delete arrays.
  template <typename F>
  void forEachArray(F f) const {
    for (auto const& array : m_arrays) f(*array);
    for (auto const& array : m_multiArrays) f(*array);
  }

  /// Connects a to b, so that a has the same ids and free slots as b. Array a keeps its elements
  /// with ids that are in use in b, loses all others, and gets new elements for the missing ids.
  /// Returns the id of the connection, NO_ID when a and b are the same array.
  unsigned int connect(RawDataArrayBase& a, RawDataArrayBase& b);
  void disconnect(RawDataArrayBase& array);

  /// Returns all arrays of the connection to which the array belongs, including the array itself.
  /// The array must be connected. The span is valid until another array is connected.
  std::span<RawDataArrayBase* const> arraysConnectedWith(RawDataArrayBase const& array) const {
    return m_connections[array.connectionId()];
  }
  // These functions change all arrays of a connection in the same way. The first three leave out
  // the array with the identifier `except`.
  //
  // makeRoomInConnected reserves memory for one more element in each array. Without it, adding an
  // element could succeed in some of the arrays and fail in others for lack of memory.
  void makeRoomInConnected(unsigned int connection, ArrayID const& except);
  void addDefaultToConnected(unsigned int connection, ArrayID const& except);
  void duplicateInConnected(unsigned int connection, ArrayID const& except, unsigned int id);
  void removeFromConnected(unsigned int connection, unsigned int id);
  void reserveConnected(unsigned int connection, unsigned int n);
  void clearConnected(unsigned int connection);
  /// Compacts all arrays of a connection. Also updates the ids in every array that indexes into one
  /// of them. The parameter `group` has no effect.
  void compactConnected(unsigned int connection, unsigned int group) const;

  /// Adds `indexing` to the index group of `referenced`, which lists the arrays that index into it.
  /// Creates the group if there is none. Returns the id of the group.
  unsigned int addToIndexGroup(RawDataArrayBase& indexing, RawDataArrayBase& referenced);
  void removeFromIndexGroup(RawDataArrayBase& indexing, RawDataArrayBase& referenced);

 private:
  using Table = MultiArray<RawDataArrayBase*>;

  /// A list of all RawDataArrays or of all RawMultiDataArrays, sorted by their identifiers as in
  /// files. A mesh has few arrays, and these are found faster in a sorted vector than in a tree.
  template <typename Raw>
  class List {
   public:
    using Arrays = std::vector<std::unique_ptr<Raw>>;
    using Iterator = typename Arrays::const_iterator;

    Iterator begin() const { return m_arrays.begin(); }
    Iterator end() const { return m_arrays.end(); }
    /// Returns null when there is no array with this identifier.
    Raw* find(ArrayID const& id) const {
      auto const position = positionOf(id);
      return position != end() && (*position)->id() == id ? position->get() : nullptr;
    }
    Raw& at(ArrayID const& id) const {
      if (Raw* const found = find(id)) return *found;
      throw std::out_of_range("There is no such array");
    }
    /// Adds an array. The list must not contain another array with the same identifier.
    void insert(std::unique_ptr<Raw> array) {
      if (m_arrays.empty()) m_arrays.reserve(8);
      auto const position = positionOf(array->id());
      m_arrays.insert(position, std::move(array));
    }
    void erase(ArrayID const& id) { m_arrays.erase(positionOf(id)); }
    void clear() { m_arrays.clear(); }
    void swap(List& other) { m_arrays.swap(other.m_arrays); }

   private:
    Iterator positionOf(ArrayID const& id) const {
      return std::lower_bound(begin(), end(), id,
                              [](auto const& array, ArrayID const& i) { return array->id() < i; });
    }

    Arrays m_arrays;
  };

  template <template <typename> typename Typed, typename Raw, typename... Arguments>
  std::unique_ptr<Raw> makeArray(ArrayMemBase const& format, Arguments const&... arguments);
  template <typename Raw, typename Make>
  ArrayID insert(List<Raw>& arrays, ArrayID const& id, Make make);
  ArrayID insertArray(ArrayMemBase const& format, void const* defaultValue, ArrayID const& id);
  ArrayID insertMultiArray(ArrayMemBase const& format, ArrayID const& id);
  template <typename Raw>
  bool deleteFrom(List<Raw>& arrays, ArrayID const& id);

  template <typename F>
  void forEachConnected(unsigned int connection, F f) const;
  void compactWithOthers(RawDataArrayBase& array) const;
  bool release(RawDataArrayBase& array);
  void leaveIndexGroups(RawDataArrayBase& array);
  void updateIndexGroupIds();
  void forgetRelations();

  bool serialize(unsigned int& crc, std::ostream& out) const;
  class Reader;

  /// The identifier of the container. It is random in a new container. In a copy it is null until
  /// the copy is stored.
  mutable VrnUuid m_uuid;
  Table m_connections;  // a list for each connection: the arrays that are connected
  Table m_indexGroups;  // a list for each index group: the arrays that index into the same array
  List<RawDataArray> m_arrays;
  List<RawMultiDataArray> m_multiArrays;
};

}  // namespace pxg::geometry
