// Finds which triangles belong to the same surface where several surfaces touch.
//
// Joining all edges with equal positions would also join surfaces that only touch. So triangles are
// first grouped into patches: triangles whose connection is beyond doubt. Then patches are joined
// when their borders run in opposite directions along the same positions.
//
// Two patches are not joined when both have a triangle on the same side of an edge. Otherwise more
// than two triangles of the joined patch would meet at this edge.

#pragma once

#include <unordered_map>
#include <unordered_set>

#include "shapekernel/reduction/healing/coincident_edges.h"

namespace pxg::geometry {

class PatchMerge {
 public:
  /// Takes the position index of each corner (see CoincidentEdges) and the neighbour of each edge
  /// as stored in the mesh. A triangle that CoincidentEdges ignores belongs to the patch of a
  /// neighbour, or to no patch if it has no neighbours.
  PatchMerge(std::span<unsigned int const> positions, std::span<unsigned int const> neighbors)
      : PatchMerge(CoincidentEdges(positions), positions, neighbors) {}
  /// Takes the result of CoincidentEdges instead of computing it from the positions.
  PatchMerge(CoincidentEdges edges, std::span<unsigned int const> positions,
             std::span<unsigned int const> neighbors);

  /// Visits each triangle once. Joins its patch with the neighbouring patch that has the longest
  /// common border, unless the neighbouring patch is the larger one. In that case, the two can
  /// still be joined when a triangle of the larger one is visited.
  ///
  /// Returns true when any patches were joined. Call this function again until it returns false,
  /// because a patch that has grown can fit to patches that it didn't fit to before.
  bool joinPatches();

  /// Makes edges of the same patch neighbours when they run in opposite directions between the same
  /// positions.
  void linkEdges();
  /// Returns the edges at which a patch touches itself: those where it has more than two edges
  /// between the same two positions.
  std::vector<unsigned int> edgesInLayers() const;

  /// Returns the triangles of all patches, patch by patch. The patches are sorted by the number of
  /// triangles that they had before any patches were joined, the largest first.
  std::vector<unsigned int> triangles() const;
  /// Returns the patch of the triangle, or NO_ID when it has none.
  unsigned int patch(unsigned int triangle) const { return m_patchOf[triangle]; }
  /// Returns the neighbour of the edge, or NO_ID when it has none.
  unsigned int neighbor(unsigned int edge) const { return m_neighbors[edge]; }

 private:
  /// Where more edges than this run in the same direction between the same two positions, their
  /// patches aren't joined there. Comparing that many edges would take long, and the patches could
  /// hardly be told apart.
  static constexpr std::size_t MAX_CHOICE = 256;
  /// To find out whether a patch has one of the edges that run in the same direction between the
  /// same two positions, these edges are searched one by one if they are at most this many. If
  /// there are more, the answer is looked up in m_patchesInLongRuns.
  static constexpr std::size_t MAX_SEARCH = 16;

  /// A linked list of edges or triangles. The successor of each element is stored in a table that
  /// all lists share: m_nextEdge or m_nextTriangle.
  struct LinkedList {
    unsigned int first = NO_ID;
    unsigned int last = NO_ID;
    unsigned int size = 0;

    /// Appends another list. next is the table of successors.
    void append(LinkedList const& other, std::vector<unsigned int>& next);
  };
  struct Patch {
    LinkedList triangles;
    LinkedList edges;  // edges at positions where other patches have edges, too
  };

  /// The stored result of numMatches() for two patches. A result above 0 is only valid while both
  /// patches together have numEdges border edges. A result of 0 stays valid when the patches grow.
  struct Comparison {
    unsigned int numEdges;
    unsigned int matches;
  };

  /// The triangle on the other side of an edge, or NO_ID when there is none or when there are
  /// several.
  struct Crossing {
    unsigned int triangle;
    // true when the mesh already stores the triangle as a neighbour
    bool isNeighbor;
    // true when other triangles at the same positions could be neighbours, too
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
  void noteInLongRun(unsigned int patch, unsigned int edge);

  CoincidentEdges m_edges;
  std::vector<unsigned int> m_neighbors;
  std::vector<unsigned int> m_patchOf;
  std::vector<Patch> m_patches;
  std::vector<unsigned int> m_nextTriangle;
  std::vector<unsigned int> m_nextEdge;
  std::unordered_map<unsigned long long, Comparison> m_comparisons;
  // Pairs of a patch and a run of CoincidentEdges in which the patch has an edge. Only filled in
  // for runs with more than MAX_SEARCH and at most MAX_CHOICE edges.
  std::unordered_set<unsigned long long> m_patchesInLongRuns;
  std::vector<unsigned int> m_candidates;
};

}  // namespace pxg::geometry
