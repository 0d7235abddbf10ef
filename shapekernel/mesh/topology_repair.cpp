// Removes two kinds of triangles that don't belong in a surface. Repeated triangles have the same
// corners and orientation as another one. Folded pairs are two triangles with the same corners that
// face opposite directions.
//
// Both kinds are found by comparing point ids. Of a folded pair, the triangle with the lower id is
// kept if none of its edges runs in the same direction as an edge of another triangle. Otherwise
// both triangles are removed.

#include <algorithm>
#include <iostream>
#include <string>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/triangle_order.h"

namespace pxg::geometry {

namespace {

using Triangle = Vec3<unsigned int>;
using Triples = RawMesh::Triples;

/// Triangles that have the same three points as another triangle, in ascending order of their ids.
struct Doubles {
  std::vector<unsigned int> repeated;  // triangles that are removed because they repeat another one
  // Pairs of triangles that face opposite directions.
  std::vector<std::pair<unsigned int, unsigned int>> folded;
};

/// Rotates the corners of a triangle until the point with the lowest id comes first.
Triangle lowestFirst(Triangle t) {
  while (t.x != std::min({t.x, t.y, t.z})) t = {t.y, t.z, t.x};
  return t;
}

Doubles findDoubles(Triples const& triangles) {
  struct Entry {
    std::array<unsigned int, 3> points;
    unsigned int id;
    auto operator<=>(Entry const&) const = default;
  };
  std::vector<Entry> entries;
  entries.reserve(triangles.size());
  triangles.forEachUsed([&](unsigned int id) {
    Triangle t = triangles[id];
    sortTriple(t);
    entries.push_back({{t.x, t.y, t.z}, id});
  });
  std::ranges::sort(entries);

  Doubles doubles;
  for (auto first = entries.begin(); first != entries.end();) {
    Triangle const front = lowestFirst(triangles[first->id]);
    // the first triangle with the same points as triangle first->id, but the opposite orientation
    unsigned int back = NO_ID;
    auto next = first + 1;
    for (; next != entries.end() && next->points == first->points; ++next) {
      if (back == NO_ID && lowestFirst(triangles[next->id]) != front) {
        back = next->id;
        doubles.folded.push_back({first->id, back});
      } else {
        doubles.repeated.push_back(next->id);
      }
    }
    first = next;
  }
  std::ranges::sort(doubles.repeated);
  std::ranges::sort(doubles.folded);
  return doubles;
}

/// Returns true when an edge of another triangle joins the same points as `edge` in the same
/// direction. Ignores triangles whose bit in isRemoved is set.
bool hasSameEdgeElsewhere(unsigned int edge, Topology const& topology, BitField const& isRemoved) {
  unsigned int const from = topology.start(edge), to = topology.end(edge);
  auto const isSame = [&](unsigned int e) {
    return topology.start(e) == from && topology.end(e) == to && !isRemoved[edge::triangle(e)];
  };
  // Searches only the triangles around one of the two points: the one with fewer triangles. Every
  // triangle with an edge between the two points has both as corners, so no edge is missed.
  // Searches backwards, because removed triangles are mostly at the beginning.
  Topology::EdgeList const leaving = topology.edgesFrom(from), beside = topology.edgesFrom(to);
  bool const searchesStart = leaving.size() <= beside.size();
  Topology::EdgeList const& edges = searchesStart ? leaving : beside;
  for (unsigned int i = edges.size(); i-- > 0;) {
    if (isSame(searchesStart ? edges[i] : edge::prev(edges[i]))) return true;
  }
  return false;
}

std::string text(unsigned int a, unsigned int b, unsigned int c) {
  return '[' + std::to_string(a) + ' ' + std::to_string(b) + ' ' + std::to_string(c) + ']';
}

}  // namespace

Vec2<unsigned int> RawMesh::deleteZeroAreaTriangles(float const&) {
  // Marks the neighbours as out of date, so that mergePoints doesn't build them: fixInvalidTopology
  // does so at the end.
  invalidateNeighborInfo();
  constexpr float EQUAL = 0x1p-23f;
  constexpr unsigned int MERGE_ALL = 31;  // the merge flags of points and of all attributes
  mergePoints(EQUAL, MERGE_ALL, false, false, EQUAL, NO_ID, false, false, {});
  fixInvalidTopology();
  return {0, 0};
}

void RawMesh::fixInvalidTopology() {
  std::string report;
  m_updateNeighbors = false;
  Doubles const doubles = m_triangles ? findDoubles(*m_triangles) : Doubles();
  removeTriangles(doubles.repeated);
  if (!doubles.folded.empty() && buildBackRefs()) {
    BitField isRemoved(m_triangles->numSlots());
    std::vector<unsigned int> removed;
    for (auto const& [first, second] : doubles.folded) {
      isRemoved.set(first);
      isRemoved.set(second);
      removed.push_back(second);
      auto const isRepeated = [&](unsigned int e) {
        return hasSameEdgeElsewhere(e, topology(), isRemoved);
      };
      Triangle const& t = (*m_triangles)[first];
      if (isRepeated(3 * first) || isRepeated(3 * first + 1) || isRepeated(3 * first + 2)) {
        removed.push_back(first);
        report += "holding back " + text(t.x, t.z, t.y) + '\n';
      } else {
        isRemoved.unset(first);
        report += "re-adding " + text(t.x, t.y, t.z) + '\n';
      }
    }
    removeTriangles(removed);
  }
  doUpdateNeighborInfo(true);

  report += "============\n";
  if (m_edgeNeighbors) {
    m_edgeNeighbors->forEachUsed([&](unsigned int t) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        if (!isNonmanifoldNeighbor(m_edgeNeighbors->components()[e], true)) continue;
        report += "found nonmanifold edge: " + std::to_string(e) + " (" + std::to_string(t) + ")\n";
      }
    });
  }
  std::cerr << report << std::flush;
}

}  // namespace pxg::geometry
