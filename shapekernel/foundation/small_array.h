#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <type_traits>
#include <utility>

namespace pxg::geometry {

/// A dynamic array of plain values that stores up to N elements inside the object itself. It suits
/// programs with many short lists, since none of these lists needs an allocation.
template <typename T, std::size_t N>
class SmallArray {
  static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

 public:
  using value_type = T;
  using iterator = T*;
  using const_iterator = T const*;

  SmallArray() = default;
  explicit SmallArray(std::size_t size) { resize(size); }
  SmallArray(T const* first, T const* last) { assign(first, last); }
  SmallArray(std::initializer_list<T> values) { assign(values.begin(), values.end()); }
  SmallArray(SmallArray const& other) { assign(other.begin(), other.end()); }
  SmallArray(SmallArray&& other) noexcept { take(other); }
  ~SmallArray() { freeHeap(); }
  SmallArray& operator=(SmallArray const& other) {
    if (this != &other) assign(other.begin(), other.end());
    return *this;
  }
  SmallArray& operator=(SmallArray&& other) noexcept {
    if (this != &other) take(other);
    return *this;
  }

  T* data() { return m_data; }
  T const* data() const { return m_data; }
  std::size_t size() const { return m_size; }
  std::size_t capacity() const { return m_capacity; }
  bool empty() const { return m_size == 0; }
  /// Returns the number of bytes that the array has allocated on the heap.
  std::size_t allocatedBytes() const { return isOnHeap() ? m_capacity * sizeof(T) : 0; }

  T& operator[](std::size_t i) { return data()[i]; }
  T const& operator[](std::size_t i) const { return data()[i]; }
  T* begin() { return data(); }
  T* end() { return data() + m_size; }
  T const* begin() const { return data(); }
  T const* end() const { return data() + m_size; }
  T& front() { return data()[0]; }
  T const& front() const { return data()[0]; }
  T& back() { return data()[m_size - 1]; }
  T const& back() const { return data()[m_size - 1]; }

  void reserve(std::size_t capacity) {
    if (capacity > m_capacity) move(std::max(capacity, m_capacity + m_capacity / 2));
  }
  void resize(std::size_t size, T const& value = T()) {
    T const copied = value;
    reserve(size);
    if (size > m_size) std::uninitialized_fill(end(), data() + size, copied);
    m_size = size;
  }
  void assign(T const* first, T const* last) {
    reserve(last - first);
    m_size = last - first;
    if (m_size) std::memmove(static_cast<void*>(data()), first, m_size * sizeof(T));
  }
  void push_back(T const& value) {
    T const copied = value;
    reserve(m_size + 1);
    std::construct_at(m_data + m_size++, copied);
  }
  void pop_back() { --m_size; }
  void clear() { m_size = 0; }

  T* insert(T* position, T const& value) {
    T const copied = value;
    return insert(position, &copied, &copied + 1);
  }
  /// Inserts the values from `first` to `last` before `position`. They must not lie in this array.
  T* insert(T* position, T const* first, T const* last) {
    std::size_t const at = position - data(), count = last - first;
    reserve(m_size + count);
    if (count) {
      T* const gap = data() + at;
      std::memmove(static_cast<void*>(gap + count), gap, (m_size - at) * sizeof(T));
      std::memcpy(static_cast<void*>(gap), first, count * sizeof(T));
      m_size += count;
    }
    return data() + at;
  }
  T* erase(T* first, T* last) {
    if (first != last) {
      std::memmove(static_cast<void*>(first), last, (end() - last) * sizeof(T));
      m_size -= last - first;
    }
    return first;
  }
  T* erase(T* position) { return erase(position, position + 1); }

  /// Frees the capacity that the elements don't need.
  void shrink_to_fit() {
    if (isOnHeap() && m_size < m_capacity) move(m_size);
  }

 private:
  T* own() { return reinterpret_cast<T*>(m_own); }
  bool isOnHeap() const { return m_data != reinterpret_cast<T const*>(m_own); }
  void freeHeap() {
    if (isOnHeap()) delete[] m_data;
  }

  /// Moves the elements into new storage: inside the object when `capacity` is at most N, else on
  /// the heap.
  void move(std::size_t capacity) {
    T* const storage = capacity > N ? new T[capacity] : own();
    std::copy(begin(), end(), storage);
    freeHeap();
    m_data = storage;
    m_capacity = std::max(capacity, N);
  }
  void take(SmallArray& other) {
    freeHeap();
    if (other.isOnHeap()) {
      m_data = std::exchange(other.m_data, other.own());
    } else {
      m_data = own();
      std::memcpy(m_own, other.m_own, other.m_size * sizeof(T));
    }
    m_size = std::exchange(other.m_size, 0);
    m_capacity = std::exchange(other.m_capacity, N);
  }

  T* m_data = own();
  std::size_t m_size = 0;
  std::size_t m_capacity = N;
  alignas(T) std::byte m_own[N * sizeof(T)];
};

}  // namespace pxg::geometry
