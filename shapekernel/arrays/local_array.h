// Views of a single list in a MultiArrayMem. Views with elements of type T are small and suit inner
// loops. A view is valid until a list is created, enlarged or deleted.

#pragma once

#include <algorithm>
#include <cstddef>
#include <ranges>
#include <type_traits>

#include "shapekernel/arrays/element_format.h"

namespace pxg::geometry {

/// A read-only view of a list with elements of type T. It converts to a std::span.
template <typename T>
class ConstLocalArrayView {
 public:
  /// Makes a view of an empty list.
  ConstLocalArrayView() = default;
  ConstLocalArrayView(T const* data, unsigned int size) : m_data(data), m_size(size) {}

  T const* data() const { return m_data; }
  unsigned int size() const { return m_size; }
  bool empty() const { return m_size == 0; }
  T const& operator[](unsigned int i) const { return m_data[i]; }
  T const* begin() const { return m_data; }
  T const* end() const { return m_data + m_size; }
  T const& front() const { return m_data[0]; }
  T const& back() const { return m_data[m_size - 1]; }

 private:
  T const* m_data = nullptr;
  unsigned int m_size = 0;
};

/// A view through which a list with elements of type T can be read and changed.
template <typename T, typename Memory>
class LocalArrayView {
 public:
  LocalArrayView(Memory& memory, unsigned int id) : m_memory(&memory), m_id(id) {}
  operator ConstLocalArrayView<T>() const { return {data(), size()}; }

  T* data() const { return static_cast<T*>((*m_memory)(m_id, 0)); }
  unsigned int size() const { return m_memory->size(m_id); }
  bool empty() const { return size() == 0; }
  T& operator[](unsigned int i) const { return data()[i]; }
  T* begin() const { return data(); }
  T* end() const { return data() + size(); }

  /// Changes the length of the list to n. New elements get the value `fill`. If the memory keeps
  /// its lists sorted, the list is sorted again.
  void resize(unsigned int n, T fill) const {
    unsigned int const old = size();
    m_memory->setSize(m_id, n);
    if (n <= old) return;
    std::fill(data() + old, data() + n, fill);
    if (m_memory->getSortLocalArrays()) std::sort(begin(), end());
  }

 private:
  Memory* m_memory;
  unsigned int m_id;
};

/// A view of a list whose element format is known only at run time. With a const Memory, the list
/// is read-only.
template <typename Memory>
class RawLocalArrayView {
  using Pointer = std::conditional_t<std::is_const_v<Memory>, void const*, void*>;

 public:
  RawLocalArrayView(Memory& memory, unsigned int id) : m_memory(&memory), m_id(id) {}
  operator RawLocalArrayView<Memory const>() const { return {*m_memory, m_id}; }

  Memory& memory() const { return *m_memory; }
  unsigned int id() const { return m_id; }

  unsigned int size() const { return m_memory->size(m_id); }
  unsigned int capacity() const { return m_memory->capacity(m_id); }
  ArrayMemBase::ComponentType componentType() const { return m_memory->componentType(); }
  unsigned int numComponents() const { return m_memory->numComponents(); }
  unsigned int componentSize() const { return m_memory->componentSize(); }
  unsigned int elementSize() const { return m_memory->elementSize(); }

  Pointer operator[](unsigned int i) const { return (*m_memory)(m_id, i); }
  Pointer front() const { return (*this)[0]; }
  Pointer back() const { return (*this)[size() - 1]; }
  Pointer component(unsigned int i, unsigned int j) const {
    using Byte = std::conditional_t<std::is_const_v<Memory>, std::byte const, std::byte>;
    return static_cast<Byte*>((*this)[i]) + std::size_t(j) * componentSize();
  }

  void clear() const { m_memory->clear(m_id); }
  void reserve(unsigned int n) const { m_memory->reserve(m_id, n); }

 private:
  Memory* m_memory;
  unsigned int m_id;
};

/// Iterates over all lists of a memory in ascending order of their ids.
template <typename Memory>
class RawLocalArrayIteratorT {
  using View = RawLocalArrayView<Memory>;

 public:
  explicit RawLocalArrayIteratorT(Memory& memory) : m_view(memory, memory.nextUsed(0)) {}

  View const& operator*() const { return m_view; }
  View const* operator->() const { return &m_view; }
  RawLocalArrayIteratorT& operator++() {
    m_view = View(m_view.memory(), m_view.memory().nextUsed(m_view.id() + 1));
    return *this;
  }
  RawLocalArrayIteratorT operator++(int) {
    RawLocalArrayIteratorT const old = *this;
    ++*this;
    return old;
  }
  bool stop() const { return m_view.id() >= m_view.memory().numSlots(); }
  unsigned int index() const { return m_view.id(); }

 private:
  View m_view;
};

}  // namespace pxg::geometry

template <typename T>
inline constexpr bool std::ranges::enable_borrowed_range<pxg::geometry::ConstLocalArrayView<T>> =
    true;
