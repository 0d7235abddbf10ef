#include "shapekernel/sdf/solid_components.h"

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <span>
#include <utility>

#include "shapekernel/foundation/disjoint_sets.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/sdf/sliced_boxes.h"

namespace pxg::geometry {

namespace {

/// An edge at which its triangle has no neighbour.
struct Edge {
  // the two point ids, the lower one in the upper 32 bits
  std::uint64_t ends;
  unsigned int triangle;
  // true when the edge runs from the lower to the higher point id
  bool isForth;

  /// Returns a pseudo-random number for the two points. Its sign depends on the direction, so that
  /// two edges in opposite directions cancel each other out in a sum.
  std::uint64_t hash() const {
    std::uint64_t hash = ends * 0x9E3779B97F4A7C15;
    hash = (hash ^ hash >> 29) * 0xBF58476D1CE4E5B9;
    hash ^= hash >> 32;
    return isForth ? hash : -hash;
  }
};

/// Divides a mesh into surfaces of triangles that share edges, and finds out which of them are
/// closed.
///
/// A surface is closed when along each edge as many of its triangles run in one direction as in the
/// other. Its winding number is then a whole number everywhere, and only changes at the surface.
/// Surfaces that aren't closed are joined when they share points.
class Surfaces {
 public:
  explicit Surfaces(RawMesh const& mesh)
      : m_corners(mesh.triangles()->slots()), m_sets(m_corners.size()), m_isOpen(m_corners.size()) {
    joinEdges(mesh);
    joinCollapsed(mesh);
    if (m_edges.empty()) return;

    // Adds up the hashes of all edges of each surface. When the surface is closed, they cancel out
    // and the sum is 0. An open surface has the sum 0 only in one of 2^64 cases.
    std::vector<std::uint64_t> sums(m_corners.size());
    for (Edge const& edge : m_edges) sums[m_sets.find(edge.triangle)] += edge.hash();
    std::vector<unsigned int> open;
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      if (sums[m_sets.find(t)] == 0) return;
      m_isOpen[t] = true;
      open.push_back(t);
    });
    std::vector<unsigned int> triangleAt(mesh.points()->slots().size(), NO_ID);
    for (unsigned int const t : open) {
      for (int i = 0; i < 3; ++i) {
        unsigned int& other = triangleAt[m_corners[t][i]];
        if (other == NO_ID) other = t;
        m_sets.join(t, other);
      }
    }
  }

  /// Returns a number that is the same for all triangles of a surface.
  unsigned int numberOf(unsigned int triangle) { return m_sets.find(triangle); }
  bool isClosed(unsigned int triangle) const { return !m_isOpen[triangle]; }

 private:
  /// Joins triangles that share an edge, and collects the edges without a neighbour in m_edges.
  void joinEdges(RawMesh const& mesh) {
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      for (unsigned int i = 0; i < 3; ++i) {
        unsigned int const neighbor = mesh.neighbor(3 * t + i);
        std::uint64_t const from = m_corners[t][i], to = m_corners[t][(i + 1) % 3];
        if (edge::isEdge(neighbor)) {
          m_sets.join(t, edge::triangle(neighbor));
        } else if (from != to) {
          m_edges.push_back({std::min(from, to) << 32 | std::max(from, to), t, from < to});
        }
      }
    });
    sortEdges(mesh.points()->slots().size());
    for (std::size_t i = 1; i < m_edges.size(); ++i) {
      Edge const &a = m_edges[i - 1], &b = m_edges[i];
      if (a.ends == b.ends) m_sets.join(a.triangle, b.triangle);
    }
  }

  /// Sorts the edges by their two points: first into groups with the same lower point, then each
  /// group. Groups are small, so this is faster than sorting the whole list.
  void sortEdges(std::size_t numPoints) {
    if (m_edges.empty()) return;
    std::vector<std::size_t> nextIndex(numPoints + 1);
    for (Edge const& edge : m_edges) ++nextIndex[(edge.ends >> 32) + 1];
    std::partial_sum(nextIndex.begin(), nextIndex.end(), nextIndex.begin());
    std::vector<Edge> sorted(m_edges.size());
    for (Edge const& edge : m_edges) sorted[nextIndex[edge.ends >> 32]++] = edge;
    m_edges = std::move(sorted);
    std::size_t first = 0;
    for (std::size_t const last : nextIndex) {  // the index at which the edges of each point end
      std::sort(m_edges.begin() + static_cast<std::ptrdiff_t>(first),
                m_edges.begin() + static_cast<std::ptrdiff_t>(last),
                [](Edge const& a, Edge const& b) { return a.ends < b.ends; });
      first = last;
    }
  }

  /// Joins each triangle with two equal corners to another triangle at one of its points. Otherwise
  /// such a triangle could count as a surface of its own.
  void joinCollapsed(RawMesh const& mesh) {
    std::vector<unsigned int> collapsed;
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      if (isCollapsed(t)) collapsed.push_back(t);
    });
    if (collapsed.empty()) return;
    std::vector<unsigned int> triangleAt(mesh.points()->slots().size(), NO_ID);
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      if (isCollapsed(t)) return;
      for (int i = 0; i < 3; ++i) triangleAt[m_corners[t][i]] = t;
    });
    for (unsigned int const t : collapsed) {
      unsigned int& other = triangleAt[m_corners[t].x];
      if (other == NO_ID) other = t;
      m_sets.join(t, other);
    }
  }
  bool isCollapsed(unsigned int triangle) const {
    Vec3<unsigned int> const& ids = m_corners[triangle];
    return ids.x == ids.y || ids.y == ids.z || ids.z == ids.x;
  }

  std::span<Vec3<unsigned int> const> m_corners;
  DisjointSets m_sets;
  std::vector<Edge> m_edges;
  std::vector<bool> m_isOpen;
};

}  // namespace

SolidComponents::SolidComponents(RawMesh const& mesh)
    : m_componentOfTriangle(mesh.triangles()->slots().size()) {
  auto const corners = mesh.triangles()->slots();
  Surfaces surfaces(mesh);
  std::vector<unsigned int> componentOfSurface(corners.size(), NO_ID);
  std::vector<std::vector<unsigned int>> trianglesOfComponents;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    unsigned int& component = componentOfSurface[surfaces.numberOf(t)];
    if (component == NO_ID) {
      component = static_cast<unsigned int>(trianglesOfComponents.size());
      trianglesOfComponents.emplace_back();
    }
    trianglesOfComponents[component].push_back(t);
  });

  std::vector<unsigned int> open;
  std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive> boxes;
  std::vector<std::array<Vec3<float>, 3>> shape;
  // A mesh can have very many small components, so the total number of boxes is limited.
  auto const maxBoxes = static_cast<unsigned int>(std::clamp<std::size_t>(
      1'000'000 / std::max<std::size_t>(trianglesOfComponents.size(), 1), 1, 32));
  auto const add = [&](std::vector<unsigned int> const& triangles, WindingNumber&& number) {
    auto const component = static_cast<unsigned int>(m_components.size());
    shape.clear();
    for (unsigned int const t : triangles) {
      m_componentOfTriangle[t] = component;
      shape.push_back(
          {mesh.point(corners[t].x), mesh.point(corners[t].y), mesh.point(corners[t].z)});
    }
    // Assumes that the winding number is 1 inside of a closed surface for which WindingNumber finds
    // no clear value. This happens when a solid and a cavity share edges: some front sides of their
    // common surface then face inwards and others outwards.
    bool const isClosed = surfaces.isClosed(triangles[0]);
    int const numberInside = isClosed && !number.isClosed() ? 1 : number.numberInside();
    m_windingInside.push_back(static_cast<signed char>(numberInside));
    m_isClosedOutward.push_back(isClosed && numberInside > 0);
    if (numberInside != 0) {
      addBoxes(boxes, component, shape, isClosed || number.isClosed() ? maxBoxes : 1);
      if (!isClosed) {
        for (auto const& triangle : shape) {
          for (Vec3<float> const& corner : triangle) m_boxOfOpen.extend(corner);
        }
      }
    }
    m_components.push_back(std::move(number));
  };
  for (auto const& triangles : trianglesOfComponents) {
    WindingNumber number(mesh, triangles);
    if (number.isClosed() || surfaces.isClosed(triangles[0])) {
      add(triangles, std::move(number));
    } else {
      open.insert(open.end(), triangles.begin(), triangles.end());
    }
  }
  if (!open.empty()) add(open, WindingNumber(mesh, open));
  if (!boxes.empty()) m_boxesOfSolids.build(boxes, /*method: by surface*/ 2);
}

bool SolidComponents::isInAny(Vec3<float> const& position) const {
  SmallArray<unsigned int, 32> around;
  m_boxesOfSolids.visitNearest(position, 0, [&](unsigned int component, unsigned int, float&) {
    around.push_back(component);
  });
  // Removes duplicates. A component is found twice when the position lies on the border between two
  // of its boxes.
  std::sort(around.begin(), around.end());
  unsigned int const* const end = std::unique(around.begin(), around.end());
  float sum = 0;
  for (unsigned int const* component = around.begin(); component != end; ++component)
    sum += m_components[*component](position);
  return sum > 0.5f;
}

std::optional<bool> SolidComponents::isInside(Vec3<float> const& position,
                                              unsigned int component) const {
  if (isInAny(position)) return true;
  if (!isSolid(component)) return {};
  return m_components[component](position) > 0.5f * static_cast<float>(m_windingInside[component]);
}

}  // namespace pxg::geometry
