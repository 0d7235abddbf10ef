#include "shapekernel/arrays/array_container.h"

#include <iostream>
#include <map>
#include <new>

#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

/// Creates an array with the C++ type that fits its elements, such as DataArray<Vec3<float>> for
/// elements of three floats. Formats without such a type give an array of the type Raw.
template <template <typename> typename Typed, typename Raw, typename... Arguments>
std::unique_ptr<Raw> ArrayContainer::makeArray(ArrayMemBase const& format,
                                               Arguments const&... arguments) {
  auto const typed = [&]<typename T>(T) -> Raw* {
    switch (format.numComponents()) {
      case 1:
        return new Typed<T>(*this, arguments...);
      case 2:
        return new Typed<math::Vec2<T>>(*this, arguments...);
      case 3:
        return new Typed<math::Vec3<T>>(*this, arguments...);
      case 4:
        return new Typed<math::Vec4<T>>(*this, arguments...);
      default:
        return new Raw(*this, arguments...);
    }
  };
  switch (format.componentType()) {
    case ArrayMemBase::TYPE_FLOAT:
      return std::unique_ptr<Raw>(typed(0.0f));
    case ArrayMemBase::TYPE_UINT:
    case ArrayMemBase::TYPE_ID:
    case ArrayMemBase::TYPE_ID_COMPONENT:
      return std::unique_ptr<Raw>(typed(0u));
    default:
      return std::unique_ptr<Raw>(new Raw(*this, arguments...));
  }
}

ArrayContainer::ArrayContainer() : m_uuid(VrnUuid::createRandom()) {}

ArrayContainer::ArrayContainer(ArrayContainer const& other)
    : m_connections(other.m_connections), m_indexGroups(other.m_indexGroups) {
  std::map<RawDataArrayBase const*, RawDataArrayBase*> copies;
  for (auto const& array : other.m_arrays) {
    auto copy = makeArray<DataArray, RawDataArray>(*array, *array);
    copies[array.get()] = copy.get();
    m_arrays.insert(std::move(copy));
  }
  for (auto const& array : other.m_multiArrays) {
    auto copy = makeArray<MultiDataArray, RawMultiDataArray>(*array, *array);
    copies[array.get()] = copy.get();
    m_multiArrays.insert(std::move(copy));
  }
  for (auto const& [array, copy] : copies) {
    if (array->m_indexedArray) copy->m_indexedArray = copies.at(array->m_indexedArray);
  }
  for (Table* const table : {&m_connections, &m_indexGroups}) {
    table->forEachUsed([&](unsigned int id) {
      for (RawDataArrayBase*& array : (*table)[id]) array = copies.at(array);
    });
  }
}

ArrayContainer::~ArrayContainer() = default;

ArrayContainer const& ArrayContainer::operator=(ArrayContainer const& other) {
  if (this == &other) return *this;
  ArrayContainer copy(other);
  clear();
  swapArrays(copy);
  return *this;
}

void ArrayContainer::clear() {
  m_connections.clear();
  m_indexGroups.clear();
  m_arrays.clear();
  m_multiArrays.clear();
}

void ArrayContainer::swapArrays(ArrayContainer& other) {
  m_connections.swap(other.m_connections);
  m_indexGroups.swap(other.m_indexGroups);
  m_arrays.swap(other.m_arrays);
  m_multiArrays.swap(other.m_multiArrays);
  for (ArrayContainer* const container : {this, &other}) {
    container->forEachArray([&](RawDataArrayBase& array) { array.m_container = container; });
  }
}

ArrayID ArrayContainer::findUnusedId() const {
  ArrayID id;
  do {
    id = VrnUuid::createRandom();
  } while (exists(id));
  return id;
}

ArrayID ArrayContainer::createArray(ComponentType type, unsigned int numComponents,
                                    void const* defaultValue, ArrayID const& id) {
  return insertArray(ArrayMemBase(type, numComponents), defaultValue, id);
}

ArrayID ArrayContainer::createArray(unsigned int componentSize, unsigned int numComponents,
                                    void const* defaultValue, ArrayID const& id) {
  return insertArray(ArrayMemBase(componentSize, numComponents), defaultValue, id);
}

ArrayID ArrayContainer::createMultiArray(ComponentType type, unsigned int numComponents,
                                         void const*, ArrayID const& id) {
  return insertMultiArray(ArrayMemBase(type, numComponents), id);
}

ArrayID ArrayContainer::createMultiArray(unsigned int componentSize, unsigned int numComponents,
                                         void const*, ArrayID const& id) {
  return insertMultiArray(ArrayMemBase(componentSize, numComponents), id);
}

ArrayID ArrayContainer::insertArray(ArrayMemBase const& format, void const* defaultValue,
                                    ArrayID const& id) {
  if (format.elementSize() < sizeof(NO_ID)) return {};
  return insert(m_arrays, id, [&](ArrayID const& name) {
    return makeArray<DataArray, RawDataArray>(format, name, format, defaultValue);
  });
}

ArrayID ArrayContainer::insertMultiArray(ArrayMemBase const& format, ArrayID const& id) {
  if (format.elementSize() == 0) return {};
  return insert(m_multiArrays, id, [&](ArrayID const& name) {
    return makeArray<MultiDataArray, RawMultiDataArray>(format, name, format);
  });
}

template <typename Raw, typename Make>
ArrayID ArrayContainer::insert(List<Raw>& arrays, ArrayID const& id, Make make) {
  ArrayID const name = id.isNull() ? findUnusedId() : id;
  if (name.isNull() || exists(name)) return {};
  try {
    arrays.insert(make(name));
  } catch (std::bad_alloc const&) {
    return {};
  }
  return name;
}

bool ArrayContainer::deleteArray(ArrayID const& id) { return deleteFrom(m_arrays, id); }

bool ArrayContainer::deleteMultiArray(ArrayID const& id) { return deleteFrom(m_multiArrays, id); }

template <typename Raw>
bool ArrayContainer::deleteFrom(List<Raw>& arrays, ArrayID const& id) {
  Raw* const array = arrays.find(id);
  if (!array || !release(*array)) return false;
  arrays.erase(array->id());
  return true;
}

void ArrayContainer::dprint() const {
  std::cerr << "ArrayContainer: " << std::endl;
  std::cerr << "connection management:" << std::endl;
  m_connections.dprint();
  std::cerr << "index management:" << std::endl;
  m_indexGroups.dprint();
}

}  // namespace pxg::geometry
