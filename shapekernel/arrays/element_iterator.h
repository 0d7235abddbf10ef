#pragma once

#include <iterator>
#include <type_traits>

#include "shapekernel/arrays/slots.h"

namespace pxg::geometry {

/// Iterates over the elements of a memory in ascending order of their ids. Skips free slots.
///
///   for (auto i = memory.start(); !i.stop(); ++i) use(i.index(), *i);
///
/// Gives references to T, or plain pointers when T is void. The iterator stays valid when elements
/// are added or removed.
template <typename Memory, typename T>
class ElementIterator {
 public:
  using iterator_category = std::input_iterator_tag;
  using difference_type = std::ptrdiff_t;
  using value_type = std::conditional_t<std::is_void_v<T>, T*, std::remove_const_t<T>>;
  using reference = std::conditional_t<std::is_void_v<T>, T*, std::add_lvalue_reference_t<T>>;
  using pointer = T*;

  explicit ElementIterator(Memory& memory) : m_memory(&memory) { moveTo(0); }
  /// Converts an iterator for writing into one for reading.
  template <typename OtherMemory, typename U>
  requires(std::is_convertible_v<OtherMemory*, Memory*>&& std::is_convertible_v<U*, T*>)
      ElementIterator(ElementIterator<OtherMemory, U> const& other)
      : m_memory(other.m_memory), m_index(other.m_index) {}

  reference operator*() const {
    if constexpr (std::is_void_v<T>) {
      return (*m_memory)[m_index];
    } else {
      return *static_cast<T*>((*m_memory)[m_index]);
    }
  }
  T* operator->() const { return static_cast<T*>((*m_memory)[m_index]); }

  ElementIterator& operator++() {
    moveTo(m_index + 1);
    return *this;
  }
  ElementIterator operator++(int) {
    ElementIterator const old = *this;
    ++*this;
    return old;
  }

  /// Returns true when the iterator has passed the last element.
  bool stop() const {
    if constexpr (hasFreeSlots()) {
      return m_index >= m_memory->numSlots();
    } else {
      return m_index >= m_memory->size();
    }
  }
  /// Returns the id of the current element.
  unsigned int index() const { return m_index; }

  bool operator==(std::default_sentinel_t) const { return stop(); }
  bool operator==(ElementIterator const&) const = default;

 private:
  template <typename, typename>
  friend class ElementIterator;

  static constexpr bool hasFreeSlots() { return std::is_base_of_v<Slots, Memory>; }

  void moveTo(unsigned int id) {
    if constexpr (hasFreeSlots()) {
      m_index = m_memory->nextUsed(id);
    } else {
      m_index = id;
    }
  }

  Memory* m_memory;
  unsigned int m_index = 0;
};

}  // namespace pxg::geometry
