#include "shapekernel/reduction/healing/attribute_splitting.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <unordered_map>

namespace pxg::geometry {

CornerPositions::CornerPositions(Topology::Triples const& indices, Slots const& elements,
                                 std::vector<unsigned int> const& representatives)
    : ofCorners(3 * std::size_t(indices.numSlots()), NO_ID), elements(representatives.size()) {
  std::iota(this->elements.begin(), this->elements.end(), 0u);
  forEachWithElements(indices, elements, [&](unsigned int t) {
    for (unsigned int c = 0; c < 3; ++c) ofCorners[3 * t + c] = representatives[indices[t][c]];
  });
}

void CornerPositions::splitByPoints(Topology::Triples const& triangles) {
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
  std::vector<unsigned int> split;
  split.reserve(keys.size());
  for (Key const key : keys) split.push_back(elements[key >> 32]);
  elements = std::move(split);
}

bool CornerPositions::hasCollapsed(unsigned int triangle) const {
  unsigned int const* const at = &ofCorners[3 * std::size_t(triangle)];
  return at[0] != NO_ID && (at[0] == at[1] || at[1] == at[2] || at[2] == at[0]);
}

void linkNeighbors(Topology::Triples& neighbors, Topology::Triples const& indices,
                   CornerPositions const& positions, PatchMerge const& merge) {
  std::span const words = neighbors.components();
  // Skips free slots. Each of them holds the id of the next free slot, which must not be
  // overwritten.
  indices.forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) words[e] = merge.neighbor(e);
  });
  // A collapsed triangle has two edges left, which run in opposite directions between the same
  // points. They become neighbours, so that the surface is closed there.
  std::span const ids = indices.components();
  indices.forEachUsed([&](unsigned int t) {
    if (!positions.hasCollapsed(t)) return;
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const next = edge::next(e), prev = edge::prev(e);
      if (ids[e] != ids[next] || ids[next] == ids[prev]) continue;
      words[next] = prev;
      words[prev] = next;
    }
  });
}

void separateLayers(DataArray<Vec3<float>>& points, Topology::Triples& triangles,
                    Topology::Triples& neighbors, std::vector<unsigned int> const& edgesInLayers) {
  std::span const ids = triangles.components();
  std::span const words = neighbors.components();
  /// Takes two corners at the same point, of which at least one lies in a closed fan. Returns the
  /// corner whose fan is closed; when both are, the one with the shorter fan.
  auto const inClosedFan = [&](unsigned int a, unsigned int b) {
    // Walks around the point from both corners in alternate steps, until one walk returns to its
    // start.
    std::array const firsts = {a, b};
    std::array at = firsts;
    for (unsigned int i = 0;; i ^= 1) {
      if (edge::isEdge(at[i])) at[i] = words[edge::prev(at[i])];
      if (at[i] == firsts[i]) return firsts[i];
    }
  };
  auto const separate = [&](unsigned int a, unsigned int b) {
    unsigned int const first = inClosedFan(a, b), own = points.duplicate(ids[first]);
    unsigned int c = first;
    do {
      ids[c] = own;
      c = words[edge::prev(c)];
    } while (c != first);
  };
  auto const ends = [&](unsigned int e) {
    return static_cast<unsigned long long>(ids[e]) << 32 | ids[edge::next(e)];
  };
  // Separates two edges of edgesInLayers when they have the same end points, and repeats this until
  // there are no such edges left. The loop ends, because each separation creates new points, which
  // no other edge uses.
  for (bool isDone = false; !isDone;) {
    isDone = true;
    std::unordered_map<unsigned long long, unsigned int> edges;
    for (unsigned int const e : edgesInLayers) {
      unsigned int& f = edges.try_emplace(ends(e), e).first->second;
      if (ends(f) != ends(e)) f = e;  // the stored edge has got other end points in the meantime
      if (f == e) continue;
      std::swap(words[e], words[f]);
      for (unsigned int const g : {e, f}) {
        if (edge::isEdge(words[g])) words[words[g]] = g;
      }
      separate(e, f);
      separate(edge::next(e), edge::next(f));
      isDone = false;
    }
  }
}

}  // namespace pxg::geometry
