#pragma once

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <new>
#include <type_traits>

namespace pxg::geometry {

/// An array of fixed size whose elements start as zero bytes. In a large array, regions that nobody
/// touches cost neither time nor memory.
template <typename T>
class ZeroedArray {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  ZeroedArray() = default;
  explicit ZeroedArray(std::size_t size)
      : m_elements(static_cast<T*>(std::calloc(size, sizeof(T)))) {
    if (!m_elements && size != 0) throw std::bad_alloc();
  }

  T& operator[](std::size_t i) { return m_elements.get()[i]; }
  T const& operator[](std::size_t i) const { return m_elements.get()[i]; }

 private:
  struct Free {
    void operator()(T* elements) const { std::free(elements); }
  };
  std::unique_ptr<T, Free> m_elements;
};

}  // namespace pxg::geometry
