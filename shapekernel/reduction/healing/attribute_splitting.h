// Decides which corners of triangles share an element (a point or a texture coordinate), once
// PatchMerge has found which triangles belong together.
//
// Surfaces that only touch each other get elements of their own with equal values. So do regions of
// one surface that are connected only at a single point.

#pragma once

#include <cmath>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/reduction/healing/element_clusters.h"
#include "shapekernel/reduction/healing/patch_merge.h"

namespace pxg::geometry {

/// Rounds each component to the nearest multiple of 2^-23, halves away from zero. Values that
/// differ only by rounding errors then become equal.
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

/// The positions of all triangle corners. Each position is known by an index. Corners have the same
/// position when their elements (points or texture coordinates) are equal within a tolerance.
struct CornerPositions {
  /// Gives two corners the same position when their elements have the same representative.
  /// representatives is the result of clusterElements().
  CornerPositions(Topology::Triples const& indices, Slots const& elements,
                  std::vector<unsigned int> const& representatives);
  /// Makes sure that corners at different points of the mesh have different positions, even if
  /// their texture coordinates are equal. triangles holds the ids of the points at the corners.
  void splitByPoints(Topology::Triples const& triangles);

  /// Returns true when two corners of the triangle have the same position.
  bool hasCollapsed(unsigned int triangle) const;

  // position index of each corner; NO_ID in triangles that refer to an element that doesn't exist
  std::vector<unsigned int> ofCorners;
  std::vector<unsigned int> elements;  // for each position, the element that holds its value
};

/// Separates patches (groups of connected triangles) that use the same elements. At each position,
/// every patch gets an element of its own, which all of its corners there share.
template <typename V>
void shareInPatches(DataArray<V>& elements, Topology::Triples& indices,
                    CornerPositions const& positions, PatchMerge const& merge) {
  struct Use {
    unsigned int patch = NO_ID;
    unsigned int element = NO_ID;
  };
  std::vector<Use> lastUses(positions.elements.size());
  BitField isTaken(elements.numSlots());
  // Chooses the element that a patch uses at a position. Prefers `element`. If another patch has
  // already taken that one, uses `own`, the element that the corner has had so far. If `own` is
  // taken as well, creates a copy.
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
      Use& use = lastUses[positions.ofCorners[c]];
      if (use.patch != merge.patch(t)) {
        use = {merge.patch(t), take(positions.elements[positions.ofCorners[c]], ids[c])};
      }
      ids[c] = use.element;
    }
  }
  // A collapsed triangle, with two corners at one position, may be in no patch. Then its corners
  // get the element that represents their position.
  for (unsigned int c = 0; c < ids.size(); ++c) {
    unsigned int const position = positions.ofCorners[c];
    if (position != NO_ID && merge.patch(c / 3) == NO_ID) ids[c] = positions.elements[position];
  }
}

/// Writes the neighbours that the merge has found into the array neighbors. A collapsed triangle
/// has only two edges left: these two become neighbours of each other.
void linkNeighbors(Topology::Triples& neighbors, Topology::Triples const& indices,
                   CornerPositions const& positions, PatchMerge const& merge);

/// Separates fans that use the same element: the first fan keeps the element, each further one gets
/// a copy. Fans end at borders and at edges for which isCut returns true.
///
/// Closed fans, which have no end, normally all keep the element. They are only separated at the
/// end points of edgesInLayers, the edges at which a surface touches itself.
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
  BitField hasFan(elements.numSlots()), isDone(ids.size());
  auto const splitFrom = [&](unsigned int first) {
    if (isDone[first]) return;
    unsigned int const element = ids[first];
    unsigned int const own = hasFan[element] ? elements.duplicate(element) : element;
    hasFan.set(element);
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

/// Separates layers of a surface that touch along an edge. Handles those that splitFans() couldn't
/// separate, because both layers belong to the same fan.
///
/// At such an edge, each layer has a triangle edge of its own, with the same two end points. The
/// two triangle edges exchange their neighbours. This splits the fan at each end point into two,
/// and one of the two gets a new point.
void separateLayers(DataArray<Vec3<float>>& points, Topology::Triples& triangles,
                    Topology::Triples& neighbors, std::vector<unsigned int> const& edgesInLayers);

}  // namespace pxg::geometry
