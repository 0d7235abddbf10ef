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

/// Keeps arrays of any element type, found by their identifiers: every datum of a mesh is one.
///
/// Arrays can be connected: then they have the same ids and the same holes, and what adds, removes
/// or moves elements in one does so in all. And arrays can index into others: then the ids that
/// they hold follow the elements when these move.
///
/// Threads may read a container at the same time. Storing and compacting count as changes.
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
  /// Copies the arrays with their relations; the identifier of a copy is null until it is stored.
  ArrayContainer(ArrayContainer const& other);
  /// Keeps its own identifier.
  ArrayContainer const& operator=(ArrayContainer const& other);
  virtual ~ArrayContainer();

  /// Deletes all arrays.
  virtual void clear();
  /// Gives each container the arrays of the other, with their relations, without copying them.
  void swapArrays(ArrayContainer& other);
  /// Writes the persistent arrays as a chunk and returns its identifier, null on failure.
  virtual VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const;
  /// Reads the chunk, with a null identifier the first one of a container. When that fails, the
  /// arrays read so far stay, each whole or empty, and no array is related to another. Writes a
  /// line on the standard output for each multi array.
  virtual bool deserialize(serialization::InputBuffer& in, VrnUuid id);

  VrnUuid const& uuid() const { return m_uuid; }

  // A new array; one with a null identifier gets a fresh one and is not persistent. The default
  // value is one element, null stands for zeros. Returns the identifier, null when it is taken or
  // no array can have such elements: their size is 4 bytes at least, in multi arrays 1.
  ArrayID createArray(ComponentType type, unsigned int numComponents, void const* defaultValue,
                      ArrayID const& id);
  ArrayID createArray(unsigned int componentSize, unsigned int numComponents,
                      void const* defaultValue, ArrayID const& id);
  // The default value is not used: new lists are empty.
  ArrayID createMultiArray(ComponentType type, unsigned int numComponents, void const* defaultValue,
                           ArrayID const& id);
  ArrayID createMultiArray(unsigned int componentSize, unsigned int numComponents,
                           void const* defaultValue, ArrayID const& id);
  // False when there is no such array, or when others index into it and it is connected to none.
  // Arrays that index into a deleted one no longer index into any.
  bool deleteArray(ArrayID const& id);
  bool deleteMultiArray(ArrayID const& id);

  bool exists(ArrayID const& id) const {
    return existsRawDataArray(id) || existsRawMultiDataArray(id);
  }
  bool existsRawDataArray(ArrayID const& id) const { return m_arrays.find(id); }
  bool existsRawMultiDataArray(ArrayID const& id) const { return m_multiArrays.find(id); }

  // These throw std::out_of_range when there is no such array.
  RawDataArray& getArray(ArrayID const& id) { return m_arrays.at(id); }
  RawDataArray const& getArray(ArrayID const& id) const { return m_arrays.at(id); }
  RawMultiDataArray& getMultiArray(ArrayID const& id) { return m_multiArrays.at(id); }
  RawMultiDataArray const& getMultiArray(ArrayID const& id) const { return m_multiArrays.at(id); }

  // Null when there is no such array or its elements are not of type T.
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

  /// Fills all holes. Ids change, except in arrays without free slots.
  void compact() const;
  bool isCompact() const;
  void dprint() const;

  /// Tells the arrays of an index group about moved elements of their target, move by move.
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

  /// An identifier that no array has.
  ArrayID findUnusedId() const;

  /// Calls f with each RawDataArray and each RawMultiDataArray. Don't create or delete any
  /// meanwhile.
  template <typename F>
  void forEachArray(F f) const {
    for (auto const& array : m_arrays) f(*array);
    for (auto const& array : m_multiArrays) f(*array);
  }

  /// Gives a the elements of b: its ids and holes. Elements of a that b has too stay.
  unsigned int connect(RawDataArrayBase& a, RawDataArrayBase& b);
  void disconnect(RawDataArrayBase& array);

  /// All arrays with the elements of a connected one, itself included; good until one is connected.
  std::span<RawDataArrayBase* const> arraysConnectedWith(RawDataArrayBase const& array) const {
    return m_connections[array.connectionId()];
  }
  // These do the same to every array of a connection, the first three except to one.
  /// Makes sure that the next element can be added without memory, so that no array gets it alone.
  void makeRoomInConnected(unsigned int connection, ArrayID const& except);
  void addDefaultToConnected(unsigned int connection, ArrayID const& except);
  void duplicateInConnected(unsigned int connection, ArrayID const& except, unsigned int id);
  void removeFromConnected(unsigned int connection, unsigned int id);
  void reserveConnected(unsigned int connection, unsigned int n);
  void clearConnected(unsigned int connection);
  /// Every array that indexes into one of them follows, whatever its group.
  void compactConnected(unsigned int connection, unsigned int group) const;

  unsigned int addToIndexGroup(RawDataArrayBase& indexing, RawDataArrayBase& target);
  void removeFromIndexGroup(RawDataArrayBase& indexing, RawDataArrayBase& target);

 private:
  using Table = MultiArray<RawDataArrayBase*>;

  /// The arrays of one kind in the order of their identifiers, which is that of files. A mesh has a
  /// few, which are found in a row sooner than in a tree.
  template <typename Raw>
  class List {
   public:
    auto begin() const { return m_arrays.begin(); }
    auto end() const { return m_arrays.end(); }
    /// Null when there is none.
    Raw* find(ArrayID const& id) const {
      auto const place = placeOf(id);
      return place != end() && (*place)->id() == id ? place->get() : nullptr;
    }
    Raw& at(ArrayID const& id) const {
      if (Raw* const found = find(id)) return *found;
      throw std::out_of_range("There is no such array");
    }
    /// There must be none with its identifier.
    void insert(std::unique_ptr<Raw> array) {
      if (m_arrays.empty()) m_arrays.reserve(8);
      auto const place = placeOf(array->id());
      m_arrays.insert(place, std::move(array));
    }
    void erase(ArrayID const& id) { m_arrays.erase(placeOf(id)); }
    void clear() { m_arrays.clear(); }
    void swap(List& other) { m_arrays.swap(other.m_arrays); }

   private:
    auto placeOf(ArrayID const& id) const {
      return std::lower_bound(begin(), end(), id,
                              [](auto const& array, ArrayID const& i) { return array->id() < i; });
    }

    std::vector<std::unique_ptr<Raw>> m_arrays;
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

  /// Random in a new container. A copy draws its own when it is stored.
  mutable VrnUuid m_uuid;
  Table m_connections;  // lists the arrays of each
  Table m_indexGroups;  // lists the arrays that index into the same one
  List<RawDataArray> m_arrays;
  List<RawMultiDataArray> m_multiArrays;
};

}  // namespace pxg::geometry
