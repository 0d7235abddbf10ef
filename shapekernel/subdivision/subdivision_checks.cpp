// Functions for users of a refined mesh: normals, groups of triangles, and consistency checks.

#include <iostream>
#include <queue>

#include "shapekernel/subdivision/sqrt3_mesh.h"

namespace pxg::geometry {

namespace {

/// A triangle is skipped as flat when the sine of its first angle is below this value. A sum of
/// unit normals that is shorter than this value gives a zero normal.
constexpr float EPSILON = 0x1p-23f;

}  // namespace

void Sqrt3Mesh::computeVertexNormals() {
  deleteNormalIndices();
  deleteNormals();
  if (!m_corners || !createNormals()) return;
  // The weight of each corner is the sine of its angle divided by the product of the lengths of its
  // two edges. Unlike other weights, this gives the exact normals if the points lie on a sphere.
  std::vector<Vec3<double>> sums(m_positions->numSlots());
  m_corners->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> const& c = (*m_corners)[t];
    Vec3<double> const p0((*m_positions)[c.x]), p1((*m_positions)[c.y]), p2((*m_positions)[c.z]);
    double const l01 = (p1 - p0).squaredLength(), l02 = (p2 - p0).squaredLength();
    double const l12 = (p2 - p1).squaredLength();
    Vec3<double> const n = (p1 - p0).cross(p2 - p0);
    double const size = n.squaredLength();
    if (!(size > double(EPSILON) * EPSILON * l01 * l02)) return;
    sums[c.x] += n / (l01 * l02);
    sums[c.y] += n / (l01 * l12);
    sums[c.z] += n / (l02 * l12);
  });
  m_positions->forEachUsed([&](unsigned int p) {
    setNormal(p, Vec3<float>(sums[p].normalized(std::numeric_limits<double>::min())));
  });
}

bool Sqrt3Mesh::vertexNormal(unsigned int p, Vec3<float>& n) const {
  n = {};
  if (!hasBackRefs() || edgesFrom(p).empty()) return false;
  for (unsigned int const e : edgesFrom(p)) n += triangleNormal(edge::triangle(e), true);
  n.normalize(EPSILON);
  return true;
}

std::vector<std::vector<unsigned int>> Sqrt3Mesh::generateSubmeshes(unsigned int depth) const {
  using Key = TriangleHierarchyKey;
  std::vector<std::vector<unsigned int>> parts;
  if (!m_corners || !m_triangleLists.levels) return parts;
  TriangleHierarchy::Lookup const hierarchy(m_hierarchy);
  BitField isPlaced(m_corners->numSlots());
  // Entries of the triangle hierarchy that are still to be visited, the one with the lowest key
  // first.
  std::priority_queue<Key, std::vector<Key>, std::greater<>> open;
  m_corners->forEachUsed([&](unsigned int t) {
    if (isPlaced[t]) return;
    Key ancestor(t, triangleLevel(t));
    unsigned int const stop = ancestor.level > depth ? ancestor.level - depth : 0;
    while (ancestor.level > stop) {
      Key const parent = hierarchy[ancestor].parent;
      if (parent.triangle == NO_ID) break;
      ancestor = parent;
    }
    std::vector<unsigned int>& part = parts.emplace_back();
    for (open.push(ancestor); !open.empty();) {
      Key const key = open.top();
      open.pop();
      TriangleHierarchyItem const item = hierarchy[key];
      for (unsigned int i = 0; i < item.numChildren; ++i) open.push(item.children[i]);
      if (item.numChildren != 0 || isPlaced[key.triangle]) continue;
      part.push_back(key.triangle);
      isPlaced.set(key.triangle);
    }
  });
  return parts;
}

unsigned int Sqrt3Mesh::numOrphanedPoints() const {
  if (!m_positions || !m_edgeLists) return 0;
  BitField isInRing(m_positions->numSlots());
  for (std::vector<ExtraStencil> const& rings : m_groups) {
    for (ExtraStencil const& ring : rings) {
      for (unsigned int i = 0; i < ring.size(); ++i) isInRing.set(ring[i]);
    }
  }
  unsigned int count = 0;
  m_positions->forEachUsed([&](unsigned int p) {
    bool const isNamed = !edgesFrom(p).empty() || isInRing[p] ||
                         (m_stencilBackRefs && !stencilBackRefs(p).empty()) ||
                         (m_splitVertexBackRefs && (*m_splitVertexBackRefs)[p] != NO_ID);
    count += !isNamed;
  });
  return count;
}

bool Sqrt3Mesh::consistencyCheck() const {
  if (!m_corners || !m_neighbors || !m_triangleLists.levels || !m_splitVertices) return false;
  if (numTriangleLevels() == 0 && !m_corners->empty()) return false;
  for (unsigned int t = m_corners->nextUsed(0); t < m_corners->numSlots();
       t = m_corners->nextUsed(t + 1)) {
    if (!consistencyCheckTri(t)) return false;
  }
  for (unsigned int p = m_positions->nextUsed(0); p < m_positions->numSlots();
       p = m_positions->nextUsed(p + 1)) {
    unsigned int lowest = NO_ID, highest = 0;
    for (unsigned int const e : edgesFrom(p)) {
      if (levelAt(e) % 2 != 0) continue;
      lowest = std::min(lowest, levelAt(e));
      highest = std::max(highest, levelAt(e));
    }
    // If no triangle around the point has an even level, `highest` is 0 and `lowest` is NO_ID.
    // Their unsigned difference is then 1, so no error is reported.
    if (highest - lowest > 2) {
      std::cerr << "check failed: level difference around vertex fan is too high" << std::endl;
      return false;
    }
  }
  return numOrphanedPoints() == 0;
}

bool Sqrt3Mesh::consistencyCheckTri(unsigned int t) const {
  unsigned int const level = triangleLevel(t);
  bool hasBoundary = false;
  for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
    if (nonmanifoldPoint(start(e))) return false;
    unsigned int const n = across(e);
    if (!edge::isEdge(n)) {
      hasBoundary = true;
    } else if (levelAt(n) + 1 < level || levelAt(n) > level + 1) {
      std::cerr << "check failed: level difference is too high: level(" << t << ")=" << level
                << " and level(" << edge::triangle(n) << ")=" << levelAt(n) << ")" << std::endl;
      return false;
    }
  }
  bool const hasFirst = triSplitVertex(t) != NO_ID, hasSecond = triSplit2ndVertex(t) != NO_ID;
  if (level % 2 == 0) return hasFirst && !hasSecond;

  // Checks a special case: t is one of the three pieces of a triangle that had no neighbours. Each
  // of these pieces has a boundary edge, so it must have both split points of this edge.
  bool isAlone = false;
  for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
    EdgeList const edges = edgesFrom(start(e));
    if (!regularPoint(start(e)) || edges.size() != 3) continue;
    isAlone = std::ranges::none_of(
        edges, [this](unsigned int x) { return edge::isEdge(across(edge::next(x))); });
  }
  if (isAlone) return hasFirst && hasSecond;
  return hasBoundary || (!hasFirst && !hasSecond);
}

void Sqrt3Mesh::dump(std::ostream& out) const {
  out << "# points: " << numPoints() << std::endl;
  if (m_positions && m_edgeLists && m_splitVertexBackRefs) {
    m_positions->forEachUsed([&](unsigned int p) {
      out << p << "\t : sv4tri=" << (*m_splitVertexBackRefs)[p]
          << "  # edges: " << edgesFrom(p).size() << std::endl;
    });
  }
  out << std::string(70, '-') << std::endl;
  out << "# triangles: " << numTriangles() << std::endl;
  if (m_corners && m_triangleLists.levels) {
    m_corners->forEachUsed([&](unsigned int t) {
      Vec3<unsigned int> const& c = (*m_corners)[t];
      out << t << "\t : [" << c.x << ' ' << c.y << ' ' << c.z << "]  lvl=" << triangleLevel(t)
          << std::endl;
    });
  }
}

}  // namespace pxg::geometry
