// Finds out which triangles hold together where several surfaces come to the same places.
//
// Gluing everything that coincides would also glue surfaces that only touch. Therefore triangles
// first form patches: what hangs together beyond doubt. Then patches whose borders run against each
// other are joined, unless somewhere both have a triangle on the same side of an edge. So only a
// patch that touches itself has edges with more than two triangles.

#pragma once

#include <unordered_map>
#include <unordered_set>

#include "shapekernel/reduction/healing/coincident_edges.h"

namespace pxg::geometry {

class PatchMerge {
 public:
  /// Takes the place of each corner, see CoincidentEdges, and the neighbour word of each edge.
  /// Triangles without edges go with their neighbours.
  PatchMerge(std::span<unsigned int const> places, std::span<unsigned int const> neighbors)
      : PatchMerge(CoincidentEdges(places), places, neighbors) {}
  /// The same with edges that have been gathered already.
  PatchMerge(CoincidentEdges edges, std::span<unsigned int const> places,
             std::span<unsigned int const> neighbors);

  /// Joins patches at each triangle once, the larger one taking in the smaller. False when there
  /// was nothing to join.
  bool joinPatches();

  /// Finds a neighbour in its patch for every edge that can have one.
  void linkEdges();
  /// The edges that have more than one other of their patch between their places: there the surface
  /// touches itself.
  std::vector<unsigned int> edgesInLayers() const;

  /// The triangles of all patches, patch by patch, those that were large at first in front.
  std::vector<unsigned int> triangles() const;
  /// NO_ID for a triangle that is in none.
  unsigned int patch(unsigned int triangle) const { return m_patchOf[triangle]; }
  /// NO_ID for an edge without neighbour.
  unsigned int neighbor(unsigned int edge) const { return m_neighbors[edge]; }

 private:
  /// Where more edges than this run the same way, they don't count for joining: it would take long
  /// and tell nothing.
  static constexpr std::size_t MAX_CHOICE = 256;
  /// Where more edges than this run the same way, a table tells faster who holds one of them.
  static constexpr std::size_t MAX_SEARCH = 16;

  /// A list of edges or triangles, each of which has its successor in a common table.
  struct Chain {
    unsigned int first = NO_ID;
    unsigned int last = NO_ID;
    unsigned int size = 0;

    void append(Chain const& other, std::vector<unsigned int>& next);
  };
  struct Patch {
    Chain triangles;
    Chain edges;  // where other patches had edges too
  };

  /// What comparing the borders of two patches told, when they had so many edges together.
  struct Comparison {
    unsigned int numEdges;
    unsigned int matches;
  };

  struct Crossing {
    unsigned int triangle;
    bool isNeighbor;
    bool isInDoubt;
  };

  Crossing crossing(unsigned int edge) const;
  void findPatches();
  void listSharedEdges();
  bool joinAround(unsigned int triangle);
  unsigned int numMatches(unsigned int patch, unsigned int other);
  unsigned int countMatches(unsigned int patch, unsigned int other) const;
  void absorb(unsigned int patch, unsigned int other);

  unsigned int patchOfEdge(unsigned int edge) const { return m_patchOf[edge::triangle(edge)]; }
  template <typename F>
  void forEachMeeting(F f) const;

  bool holds(unsigned int patch, unsigned int run) const;
  void noteHolder(unsigned int patch, unsigned int edge);

  CoincidentEdges m_edges;
  std::vector<unsigned int> m_neighbors;
  std::vector<unsigned int> m_patchOf;
  std::vector<Patch> m_patches;
  std::vector<unsigned int> m_nextTriangle;
  std::vector<unsigned int> m_nextEdge;
  std::unordered_map<unsigned long long, Comparison> m_comparisons;
  std::unordered_set<unsigned long long> m_holders;  // patches with the long runs that they hold
  std::vector<unsigned int> m_candidates;
};

}  // namespace pxg::geometry
