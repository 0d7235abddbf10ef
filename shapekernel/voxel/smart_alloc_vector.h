#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace pxg::geometry {

/// A vector for lists with millions of elements. It wastes less memory than std::vector: from
/// 65,536 elements on, appending to a full vector raises its capacity by a tenth instead of
/// doubling it.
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
