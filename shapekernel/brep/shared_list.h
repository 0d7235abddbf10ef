// Lists of shared objects whose places callers know by index: the faces of a body, the wires of a
// wire set.

#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/ref_counted.h"

namespace pxg::geometry {

/// Takes out the elements at the indices and returns them in the order of the list. newIndices gets
/// the new index of every old element, 0xFFFFFFFF for those that are gone. Indices beyond the end
/// are ignored.
template <typename T>
std::vector<SmartPtr<T>> takeOut(std::vector<SmartPtr<T>>& list, Array<unsigned int>& newIndices,
                                 Array<unsigned int> const& indices) {
  std::vector<bool> isTaken(list.size());
  for (unsigned int const i : indices) {
    if (i < isTaken.size()) isTaken[i] = true;
  }
  newIndices.assign(list.size(), 0xFFFFFFFF);
  std::vector<SmartPtr<T>> taken, kept;
  for (std::size_t i = 0; i < list.size(); ++i) {
    if (!isTaken[i]) newIndices[i] = static_cast<unsigned int>(kept.size());
    (isTaken[i] ? taken : kept).push_back(std::move(list[i]));
  }
  list.swap(kept);
  return taken;
}

/// Inserts elements so that each has its index in the longer list, as before it was taken out.
/// Indices beyond the end append.
template <typename T>
void putBack(std::vector<SmartPtr<T>>& list, std::vector<SmartPtr<T>> const& elements,
             Array<unsigned int> const& indices) {
  std::vector<std::pair<unsigned int, SmartPtr<T>>> returning;
  for (std::size_t k = 0; k < elements.size(); ++k) {
    returning.emplace_back(k < indices.size() ? indices[k] : 0xFFFFFFFF, elements[k]);
  }
  std::stable_sort(returning.begin(), returning.end(),
                   [](auto const& a, auto const& b) { return a.first < b.first; });

  std::vector<SmartPtr<T>> result;
  result.reserve(list.size() + returning.size());
  auto next = list.begin();
  for (auto& [index, element] : returning) {
    while (result.size() < index && next != list.end()) result.push_back(std::move(*next++));
    result.push_back(std::move(element));
  }
  std::move(next, list.end(), std::back_inserter(result));
  list.swap(result);
}

}  // namespace pxg::geometry
