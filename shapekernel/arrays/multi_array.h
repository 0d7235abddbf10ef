#pragma once

#include <algorithm>
#include <iostream>
#include <span>

#include "shapekernel/arrays/multi_array_mem.h"

namespace pxg::geometry {

/// Lists of pointers. Each list keeps its values in the order in which they were added, as long as
/// none is removed.
template <typename T>
class MultiArray : private MultiArrayMem {
 public:
  MultiArray() : MultiArrayMem(sizeof(T), 1) { setSortLocalArrays(false); }

  using MultiArrayMem::clear;
  using MultiArrayMem::createArray;
  using MultiArrayMem::currentMaxId;
  using MultiArrayMem::deleteArray;
  using MultiArrayMem::forEachUsed;
  using MultiArrayMem::nextUsed;
  using MultiArrayMem::numArrays;
  using MultiArrayMem::numSlots;
  using MultiArrayMem::valid;

  // Returns a list. The span is valid until any list is created, enlarged or deleted.
  std::span<T> operator[](unsigned int id) {
    return {static_cast<T*>((*this)(id, 0)), this->size(id)};
  }
  std::span<T const> operator[](unsigned int id) const {
    return {static_cast<T const*>((*this)(id, 0)), this->size(id)};
  }
  void append(unsigned int id, T value) {
    extend(id);
    (*this)[id].back() = value;
  }
  /// Removes the value from a list if it is there. The last value of the list moves to its index.
  void remove(unsigned int id, T value) {
    std::span<T> const list = (*this)[id];
    auto const found = std::find(list.begin(), list.end(), value);
    if (found == list.end()) return;
    *found = list.back();
    this->setSize(id, this->size(id) - 1);
  }
  void swap(MultiArray& other) { MultiArrayMem::swap(other); }

  void dprint() const {
    dprintRecords();
    unsigned int ordinal = 0;
    forEachUsed([&](unsigned int id) {
      std::cerr << ordinal++ << " : ";
      char const* separator = "";
      for (T const value : (*this)[id]) {
        std::cerr << separator << '[' << value << ']';
        separator = ", ";
      }
      std::cerr << std::endl;
    });
  }
};

}  // namespace pxg::geometry
