// Groups elements (points, normals or texture coordinates) that are closer to each other than a
// tolerance. Each group has one element as its representative.
//
// Elements are visited in ascending order of their ids. Each joins the nearest representative
// within the tolerance, or becomes a representative when there is none. So no element is farther
// than the tolerance from its representative, even in a long row of close elements.

#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "shapekernel/foundation/finite.h"
#include "shapekernel/mesh/element_merging.h"
#include "shapekernel/mesh/topology.h"

namespace pxg::geometry {

/// Returns the id of each element's representative, and NO_ID for ids without an element.
template <typename V>
std::vector<unsigned int> clusterElements(DataArray<V> const& elements, float tolerance) {
  std::vector<unsigned int> representatives(elements.numSlots(), NO_ID);
  NearestIndex<V> index(tolerance);
  elements.forEachUsed([&](unsigned int id) { representatives[id] = join(elements, id, index); });
  return representatives;
}

/// Calls f with each triangle whose corners all refer to existing elements.
template <typename F>
void forEachWithElements(Topology::Triples const& indices, Slots const& elements, F f) {
  indices.forEachUsed([&](unsigned int t) {
    auto const& ids = indices[t];
    if (elements.valid(ids.x) && elements.valid(ids.y) && elements.valid(ids.z)) f(t);
  });
}

/// Replaces the elements of each triangle by their representatives.
inline void substituteRepresentatives(Topology::Triples& indices, Slots const& elements,
                                      std::vector<unsigned int> const& representatives) {
  forEachWithElements(indices, elements, [&](unsigned int t) {
    for (int c = 0; c < 3; ++c) indices[t][c] = representatives[indices[t][c]];
  });
}

/// Collapses each triangle that has an infinite or undefined coordinate into a single point. The
/// point gets the position of a corner of another triangle, so that it doesn't enlarge the mesh.
template <typename V>
void shrinkEndlessTriangles(DataArray<V>& elements, Topology::Triples& indices,
                            std::vector<unsigned int> const& representatives) {
  // pairs of a triangle and an element at its corners that has an infinite or undefined coordinate
  std::vector<std::pair<unsigned int, unsigned int>> endless;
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
