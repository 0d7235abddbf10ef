// Decides which corners of triangles share an element, once it is known which triangles hold
// together. Surfaces that only touch, and parts of one that hang together at a point alone, get
// elements of their own at the same place.

#pragma once

#include <cmath>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/reduction/healing/element_clusters.h"
#include "shapekernel/reduction/healing/patch_merge.h"

namespace pxg::geometry {

/// Rounds every component to a multiple of 2^-23, halves away from zero, so that what differs by
/// less becomes equal.
template <typename V>
void snapAttributeValues(DataArray<V>& elements) {
  auto const snapped = [](float x) {
    if (std::abs(x) >= 0x1p105f) return x;
    float const steps = x * 0x1p23f;
    return (steps >= 0 ? std::floor(steps + 0.5f) : -std::floor(0.5f - steps)) * 0x1p-23f;
  };
  elements.forEachUsed([&](unsigned int id) {
    for (int i = 0; i < V::DIMENSION; ++i) elements[id][i] = snapped(elements[id][i]);
  });
}

/// Where the corners of triangles stand.
struct Places {
  /// Each representative is a place.
  Places(Topology::Triples const& indices, Slots const& elements,
         std::vector<unsigned int> const& representatives);
  /// Parts places that are shared by corners at different points.
  void partByPoints(Topology::Triples const& triangles);

  bool hasCollapsed(unsigned int triangle) const;

  std::vector<unsigned int> ofCorners;  // NO_ID in triangles that lack an element
  std::vector<unsigned int> elements;   // whose value each place has
};

/// Lets the corners that a patch has at a place share one element, which no other patch has.
template <typename V>
void shareInPatches(DataArray<V>& elements, Topology::Triples& indices, Places const& places,
                    PatchMerge const& merge) {
  struct Use {
    unsigned int patch = NO_ID;
    unsigned int element = NO_ID;
  };
  std::vector<Use> lastUses(places.elements.size());
  BitField isTaken(elements.numSlots());
  // The element of the place itself, or else the one that the corner has had, or a new one.
  auto const take = [&](unsigned int element, unsigned int own) {
    if (isTaken[element]) {
      if (isTaken[own]) return elements.duplicate(element);
      elements[own] = elements[element];
      element = own;
    }
    isTaken.set(element);
    return element;
  };
  std::span const ids = indices.components();
  for (unsigned int const t : merge.triangles()) {
    for (unsigned int c = 3 * t; c < 3 * t + 3; ++c) {
      Use& use = lastUses[places.ofCorners[c]];
      if (use.patch != merge.patch(t)) {
        use = {merge.patch(t), take(places.elements[places.ofCorners[c]], ids[c])};
      }
      ids[c] = use.element;
    }
  }
  // Collapsed triangles that nothing holds go with whoever is there.
  for (unsigned int c = 0; c < ids.size(); ++c) {
    unsigned int const place = places.ofCorners[c];
    if (place != NO_ID && merge.patch(c / 3) == NO_ID) ids[c] = places.elements[place];
  }
}

/// Writes down which edges the merge has made neighbours.
void linkNeighbors(Topology::Triples& neighbors, Topology::Triples const& indices,
                   Places const& places, PatchMerge const& merge);

/// Where the surface ends or is cut around an element, each part of it but the first gets a copy.
/// So does each fan around the ends of edges that lie in layers.
template <typename V, typename F>
void splitFans(DataArray<V>& elements, Topology::Triples& indices,
               Topology::Triples const& neighbors, std::vector<unsigned int> const& edgesInLayers,
               F isCut) {
  std::span const ids = indices.components();
  std::span const words = neighbors.components();
  auto const across = [&](unsigned int e) {
    unsigned int const f = words[e];
    return edge::isEdge(f) && !isCut(e) && !isCut(f) ? f : NO_ID;
  };
  BitField hasPart(elements.numSlots()), isDone(ids.size());
  auto const splitFrom = [&](unsigned int first) {
    if (isDone[first]) return;
    unsigned int const element = ids[first];
    unsigned int const own = hasPart[element] ? elements.duplicate(element) : element;
    hasPart.set(element);
    for (unsigned int c = first; c != NO_ID && !isDone[c]; c = across(edge::prev(c))) {
      isDone.set(c);
      ids[c] = own;
    }
  };
  forEachWithElements(indices, elements, [&](unsigned int t) {
    if (RawMesh::degeneratedTriangle(indices[t])) return;
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (across(e) == NO_ID) splitFrom(e);
    }
  });
  for (unsigned int const e : edgesInLayers) {
    splitFrom(e);
    splitFrom(edge::next(e));
  }
}

/// Parts layers that splitFans has left joined because a fan comes to the same edge twice: there
/// the edges exchange their neighbours, and at both ends one fan becomes two.
void partLayers(DataArray<Vec3<float>>& points, Topology::Triples& triangles,
                Topology::Triples& neighbors, std::vector<unsigned int> const& edgesInLayers);

}  // namespace pxg::geometry
