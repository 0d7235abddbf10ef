#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace pxg::geometry {

/// A vector for lists of millions: from 65,536 elements on, appending takes room for a tenth more
/// instead of twice as many.
template <typename T>
class SmartAllocVector : public std::vector<T> {
 public:
  using std::vector<T>::vector;

  void push_back(T value) {
    growForOneMore();
    std::vector<T>::push_back(std::move(value));
  }
  template <typename... Arguments>
  T& emplace_back(Arguments&&... arguments) {
    push_back(T(std::forward<Arguments>(arguments)...));
    return this->back();
  }

 private:
  static constexpr std::size_t LARGE = 65536;

  void growForOneMore() {
    std::size_t const size = this->size();
    if (size >= LARGE && size == this->capacity()) this->reserve(size + size / 10);
  }
};

}  // namespace pxg::geometry
