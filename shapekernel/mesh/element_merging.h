// Helpers for merging points or attribute values that lie close together.

#pragma once

#include "shapekernel/arrays/data_arrays.h"
#include "shapekernel/mesh/nearest_index.h"

namespace pxg::geometry {

/// Adds an element to the index unless an equal one is there already. Later elements with the same
/// value aren't needed, because a search returns the first one.
template <typename V>
void insertUnlessThere(DataArray<V> const& elements, unsigned int id, NearestIndex<V>& index) {
  unsigned int const nearest = index.nearest(elements[id]);
  if (nearest == NO_ID || !(elements[nearest] == elements[id])) index.insert(elements[id], id);
}

/// Finds the element into which the given one is to be merged, and returns its id. This is the
/// nearest element in the index that is closer than the distance set for the index. If there is
/// none, adds the given element to the index and returns `id`.
template <typename V>
unsigned int join(DataArray<V> const& elements, unsigned int id, NearestIndex<V>& index) {
  // Prefetches the memory for an element that comes soon, because most of the time is spent waiting
  // for memory.
  if (id + 8 < elements.numSlots()) __builtin_prefetch(index.memoryAround(elements[id + 8]));
  unsigned int const nearest = index.nearest(elements[id]);
  if (nearest != NO_ID) return nearest;
  index.insert(elements[id], id);
  return id;
}

/// Removes the elements that no triangle uses, except those whose bit in isUsed is set. `triples`
/// contains the ids of the elements at the three corners of each triangle.
template <typename V>
void removeUnused(DataArray<V>& elements, DataArray<math::Vec3<unsigned int>> const* triples,
                  BitField isUsed) {
  isUsed.resize(elements.numSlots());
  if (triples) {
    triples->forEachUsed([&](unsigned int t) {
      for (int c = 0; c < 3; ++c) {
        unsigned int const id = (*triples)[t][c];
        if (id < isUsed.size()) isUsed.set(id);
      }
    });
  }
  for (unsigned int id = 0; id < isUsed.size(); ++id) {
    if (elements.valid(id) && !isUsed[id]) elements.remove(id);
  }
}

}  // namespace pxg::geometry
