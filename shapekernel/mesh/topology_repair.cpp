// Removes triangles that have no place in a surface: those that repeat another one, and pairs that
// fold, two triangles on the same points that face each other.
//
// Both kinds show in the point ids alone. What folds goes as a whole where it hangs on the rest of
// the surface, and one triangle of it stays where it stands alone.

#include <algorithm>
#include <iostream>
#include <string>
#include <unordered_map>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/triangle_order.h"

namespace pxg::geometry {

namespace {

using Triangle = Vec3<unsigned int>;
using Triples = RawMesh::Triples;

struct TrianglePair {
  unsigned int first, second;
  auto operator<=>(TrianglePair const&) const = default;
};

/// Triangles on the same three points.
struct Doubles {
  std::vector<TrianglePair> repeated;  // the second repeats the first, which is the lowest
  std::vector<TrianglePair> folded;    // of those that are not repeated
};

/// Turned until the lowest point comes first.
Triangle turned(Triangle t) {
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
    Triangle const front = turned(triangles[first->id]);
    unsigned int back = NO_ID;  // the lowest that faces the other way
    auto next = first + 1;
    for (; next != entries.end() && next->points == first->points; ++next) {
      if (turned(triangles[next->id]) == front) {
        doubles.repeated.push_back({first->id, next->id});
      } else if (back == NO_ID) {
        back = next->id;
        doubles.folded.push_back({first->id, back});
      } else {
        doubles.repeated.push_back({back, next->id});
      }
    }
    first = next;
  }
  std::ranges::sort(doubles.repeated);
  std::ranges::sort(doubles.folded);
  return doubles;
}

/// Counts how many triangles have the same edge, running the same way.
class EdgeCounts {
 public:
  EdgeCounts(Triples const& triangles, std::vector<TrianglePair> const& watched)
      : m_triangles(triangles) {
    if (watched.empty()) return;
    for (TrianglePair const& pair : watched) {
      for (unsigned int const t : {pair.first, pair.second}) {
        for (int c = 0; c < 3; ++c) m_counts.emplace(edge(t, c), 0);
      }
    }
    triangles.forEachUsed([&](unsigned int t) { add(t, 1); });
  }

  void add(unsigned int triangle, int change) {
    for (int c = 0; c < 3; ++c) {
      auto const found = m_counts.find(edge(triangle, c));
      if (found != m_counts.end()) found->second += change;
    }
  }
  bool hasEdgeOf(unsigned int triangle) const {
    return m_counts.at(edge(triangle, 0)) || m_counts.at(edge(triangle, 1)) ||
           m_counts.at(edge(triangle, 2));
  }

 private:
  unsigned long long edge(unsigned int triangle, int corner) const {
    Triangle const& t = m_triangles[triangle];
    return static_cast<unsigned long long>(t[corner]) << 32 | t[(corner + 1) % 3];
  }

  Triples const& m_triangles;
  std::unordered_map<unsigned long long, unsigned int> m_counts;
};

std::string text(unsigned int a, unsigned int b, unsigned int c) {
  return '[' + std::to_string(a) + ' ' + std::to_string(b) + ' ' + std::to_string(c) + ']';
}

}  // namespace

Vec2<unsigned int> RawMesh::deleteZeroAreaTriangles(float const&) {
  invalidateNeighborInfo();  // what follows builds it in the end
  constexpr float EQUAL = 0x1p-23f;
  mergePoints(EQUAL, 31, false, false, EQUAL, NO_ID, false, false, {});
  fixInvalidTopology();
  return {0, 0};
}

void RawMesh::fixInvalidTopology() {
  std::string report;
  if (m_triangles) {
    Doubles const doubles = findDoubles(*m_triangles);
    std::vector<unsigned int> removed;
    for (TrianglePair const& pair : doubles.repeated) removed.push_back(pair.second);
    m_updateNeighbors = false;
    removeTriangles(removed);

    removed.clear();
    EdgeCounts others(*m_triangles, doubles.folded);
    for (auto const& [first, second] : doubles.folded) {
      others.add(first, -1);
      others.add(second, -1);
      removed.push_back(second);
      Triangle const& t = (*m_triangles)[first];
      if (others.hasEdgeOf(first)) {
        removed.push_back(first);
        report += "holding back " + text(t.x, t.z, t.y) + '\n';
      } else {
        others.add(first, 1);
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
