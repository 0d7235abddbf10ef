// What merging is made of, whatever the elements are.

#pragma once

#include "shapekernel/arrays/data_arrays.h"
#include "shapekernel/mesh/nearest_index.h"

namespace pxg::geometry {

/// Of several at the same place the first is always found: the others need not be in the index.
template <typename V>
void insertUnlessThere(DataArray<V> const& elements, unsigned int id, NearestIndex<V>& index) {
  unsigned int const nearest = index.nearest(elements[id]);
  if (nearest == NO_ID || !(elements[nearest] == elements[id])) index.insert(elements[id], id);
}

/// The element that this one joins: itself when no other is close, and then it goes into the index.
template <typename V>
unsigned int join(DataArray<V> const& elements, unsigned int id, NearestIndex<V>& index) {
  // Most of the time goes into waiting for memory, so send for what is needed soon.
  if (id + 8 < elements.numSlots()) __builtin_prefetch(index.memoryAround(elements[id + 8]));
  unsigned int const nearest = index.nearest(elements[id]);
  if (nearest != NO_ID) return nearest;
  index.insert(elements[id], id);
  return id;
}

/// Removes the elements that no triple names, except marked ones.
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
