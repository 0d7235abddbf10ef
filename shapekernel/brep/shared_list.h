// Removes elements from a list and puts them back. Used for lists in which callers address the
// elements by index: the faces of a body and the wires of a wire set.

#pragma once

#include <algorithm>
#include <iterator>
#include <numeric>
#include <vector>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/ref_counted.h"

namespace pxg::geometry {

/// Removes the elements with the given indices and returns them in the order of the list.
/// newIndices receives the new index of every old element, or 0xFFFFFFFF for removed ones. Indices
/// beyond the end are ignored.
template <typename T>
std::vector<SmartPtr<T>> takeOut(std::vector<SmartPtr<T>>& list, Array<unsigned int>& newIndices,
                                 Array<unsigned int> const& indices) {
  std::vector<bool> isTaken(list.size());
  for (unsigned int const i : indices) {
    if (i < isTaken.size()) isTaken[i] = true;
  }
  newIndices.assign(list.size(), NO_ID);
  std::vector<SmartPtr<T>> taken, kept;
  for (std::size_t i = 0; i < list.size(); ++i) {
    if (!isTaken[i]) newIndices[i] = static_cast<unsigned int>(kept.size());
    (isTaken[i] ? taken : kept).push_back(std::move(list[i]));
  }
  list.swap(kept);
  return taken;
}

/// Inserts elements at the indices that they are to have afterwards, which undoes takeOut. Returns
/// the inserted elements, by rising index. Elements with an index beyond the end are appended. If
/// there are fewer indices than elements, the remaining elements are left out.
template <typename T>
std::vector<SmartPtr<T>> putBack(std::vector<SmartPtr<T>>& list,
                                 std::vector<SmartPtr<T>> const& elements,
                                 Array<unsigned int> const& indices) {
  std::vector<std::size_t> order(std::min(elements.size(), indices.size()));
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](std::size_t a, std::size_t b) { return indices[a] < indices[b]; });

  std::vector<SmartPtr<T>> returned, result;
  result.reserve(list.size() + order.size());
  auto next = list.begin();
  for (std::size_t const k : order) {
    while (result.size() < indices[k] && next != list.end()) result.push_back(std::move(*next++));
    result.push_back(elements[k]);
    returned.push_back(elements[k]);
  }
  std::move(next, list.end(), std::back_inserter(result));
  list.swap(result);
  return returned;
}

}  // namespace pxg::geometry
