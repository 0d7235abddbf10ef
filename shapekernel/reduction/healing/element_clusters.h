// Brings together what lies closer than a tolerance: points, normals or texture coordinates.
//
// Elements are visited by ascending id. Each joins the nearest one before it that represents
// others, or comes to represent itself, so that no chain of close elements can grow long.

#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "shapekernel/foundation/finite.h"
#include "shapekernel/mesh/element_merging.h"
#include "shapekernel/mesh/topology.h"

namespace pxg::geometry {

/// The representative of each element, NO_ID for ids without element.
template <typename V>
std::vector<unsigned int> clusterElements(DataArray<V> const& elements, float tolerance) {
  std::vector<unsigned int> representatives(elements.numSlots(), NO_ID);
  NearestIndex<V> index(tolerance);
  elements.forEachUsed([&](unsigned int id) { representatives[id] = join(elements, id, index); });
  return representatives;
}

/// Calls f with each triangle that has an element at every corner.
template <typename F>
void forEachWithElements(Topology::Triples const& indices, Slots const& elements, F f) {
  indices.forEachUsed([&](unsigned int t) {
    auto const& ids = indices[t];
    if (elements.valid(ids.x) && elements.valid(ids.y) && elements.valid(ids.z)) f(t);
  });
}

/// Lets triangles name representatives.
inline void substituteRepresentatives(Topology::Triples& indices, Slots const& elements,
                                      std::vector<unsigned int> const& representatives) {
  forEachWithElements(indices, elements, [&](unsigned int t) {
    for (int c = 0; c < 3; ++c) indices[t][c] = representatives[indices[t][c]];
  });
}

/// Shrinks triangles that reach to infinity, or to what is no number, to a point among the others.
template <typename V>
void shrinkEndlessTriangles(DataArray<V>& elements, Topology::Triples& indices,
                            std::vector<unsigned int> const& representatives) {
  std::vector<std::pair<unsigned int, unsigned int>> endless;  // triangles with their corners
  std::optional<V> collapsed;
  V intact;
  forEachWithElements(indices, elements, [&](unsigned int t) {
    auto const& ids = indices[t];
    bool hasEnd = true;
    for (int c = 0; c < 3; ++c) {
      if (isFinite(elements[ids[c]])) continue;
      endless.emplace_back(t, ids[c]);
      hasEnd = false;
    }
    if (!hasEnd) return;
    unsigned int const a = representatives[ids.x], b = representatives[ids.y],
                       c = representatives[ids.z];
    if (a != b && b != c && c != a) {
      intact = elements[a];
    } else if (!collapsed) {
      collapsed = elements[ids.x];
    }
  });
  for (auto const& [t, id] : endless) {
    elements[id] = collapsed.value_or(intact);
    indices[t] = {id, id, id};
  }
}

}  // namespace pxg::geometry
