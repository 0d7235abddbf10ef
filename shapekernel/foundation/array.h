#pragma once

#include <cstring>
#include <memory>
#include <type_traits>
#include <vector>

namespace pxg::geometry {

/// Reserves room for one more element, so that adding the next one can't fail for lack of memory. A
/// full vector doubles its capacity, as push_back would do.
template <typename T, typename Alloc>
void makeRoomForOne(std::vector<T, Alloc>& values) {
  if (values.size() == values.capacity()) values.reserve(values.empty() ? 1 : 2 * values.size());
}

/// The library's dynamic array: a std::vector with a few operations of its own.
template <typename T, typename Alloc = std::allocator<T>>
class Array : public std::vector<T, Alloc> {
  using Base = std::vector<T, Alloc>;

  /// An iterator that also knows the first element and the end of its array.
  template <typename E>
  class IteratorT {
   public:
    IteratorT(E* first, E* end) : m_current(first), m_first(first), m_end(end) {}
    E& operator*() const { return *m_current; }
    E* operator->() const { return m_current; }
    IteratorT& operator++() {
      ++m_current;
      return *this;
    }
    bool stop() const { return m_current == m_end; }
    unsigned int index() const { return static_cast<unsigned int>(m_current - m_first); }

   private:
    E* m_current;
    E* m_first;
    E* m_end;
  };

 public:
  using Iterator = IteratorT<T>;
  using ConstIterator = IteratorT<T const>;
  using Base::Base;

  Array() = default;

  void pushBack(T const& value) { this->push_back(value); }
  void popBack() { this->pop_back(); }

  /// Returns true when the array holds the value. Takes linear time: for many queries use a set or
  /// a bit field instead.
  bool contains(T const& value) const {
    for (T const& element : *this) {
      if (element == value) return true;
    }
    return false;
  }

  /// Copies the `count` elements that begin at index `src` to the places that begin at index `dst`,
  /// as raw bytes. The two ranges may overlap.
  void copy(unsigned int dst, unsigned int src, unsigned int count) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (count) std::memmove(this->data() + dst, this->data() + src, std::size_t(count) * sizeof(T));
  }

  /// Reduces the capacity to the number of elements.
  void clearCapacity() { Base(*this).swap(*this); }
  /// Destroys all elements and frees the storage.
  void fullClear() { Base().swap(*this); }

  Iterator start() { return {this->data(), this->data() + this->size()}; }
  ConstIterator start() const { return {this->data(), this->data() + this->size()}; }
};

}  // namespace pxg::geometry
