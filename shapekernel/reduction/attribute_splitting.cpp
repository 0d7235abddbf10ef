#include "shapekernel/reduction/attribute_splitting.h"

#include <algorithm>
#include <numeric>

namespace pxg::geometry {

Places::Places(Topology::Triples const& indices, Slots const& elements,
               std::vector<unsigned int> const& representatives)
    : ofCorners(3 * std::size_t(indices.numSlots()), NO_ID), elements(representatives.size()) {
  std::iota(this->elements.begin(), this->elements.end(), 0u);
  forEachWithElements(indices, elements, [&](unsigned int t) {
    for (unsigned int c = 0; c < 3; ++c) ofCorners[3 * t + c] = representatives[indices[t][c]];
  });
}

void Places::partByPoints(Topology::Triples const& triangles) {
  using Key = unsigned long long;
  auto const keyOf = [&](std::size_t c) {
    return Key(ofCorners[c]) << 32 | triangles.components()[c];
  };
  std::vector<Key> keys;
  keys.reserve(ofCorners.size());
  for (std::size_t c = 0; c < ofCorners.size(); ++c) {
    if (ofCorners[c] != NO_ID) keys.push_back(keyOf(c));
  }
  std::ranges::sort(keys);
  keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
  for (std::size_t c = 0; c < ofCorners.size(); ++c) {
    if (ofCorners[c] == NO_ID) continue;
    ofCorners[c] =
        static_cast<unsigned int>(std::ranges::lower_bound(keys, keyOf(c)) - keys.begin());
  }
  std::vector<unsigned int> parted;
  parted.reserve(keys.size());
  for (Key const key : keys) parted.push_back(elements[key >> 32]);
  elements = std::move(parted);
}

bool Places::hasCollapsed(unsigned int triangle) const {
  unsigned int const* const at = &ofCorners[3 * std::size_t(triangle)];
  return at[0] != NO_ID && (at[0] == at[1] || at[1] == at[2] || at[2] == at[0]);
}

void linkNeighbors(Topology::Triples& neighbors, Topology::Triples const& indices,
                   Places const& places, PatchMerge const& merge) {
  std::span const words = neighbors.components();
  for (unsigned int e = 0; e < words.size(); ++e) words[e] = merge.neighbor(e);
  // The surface closes over collapsed triangles: the two edges left of one run against each other.
  std::span const ids = indices.components();
  indices.forEachUsed([&](unsigned int t) {
    if (!places.hasCollapsed(t)) return;
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const next = edge::next(e), prev = edge::prev(e);
      if (ids[e] != ids[next] || ids[next] == ids[prev]) continue;
      words[next] = prev;
      words[prev] = next;
    }
  });
}

}  // namespace pxg::geometry
