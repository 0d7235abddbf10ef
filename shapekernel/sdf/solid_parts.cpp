#include "shapekernel/sdf/solid_parts.h"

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

/// An edge of a triangle that has no neighbour there.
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
    std::vector<std::size_t> places(numPoints + 1);
    for (Edge const& edge : m_edges) ++places[(edge.ends >> 32) + 1];
    std::partial_sum(places.begin(), places.end(), places.begin());
    std::vector<Edge> sorted(m_edges.size());
    for (Edge const& edge : m_edges) sorted[places[edge.ends >> 32]++] = edge;
    m_edges = std::move(sorted);
    std::size_t first = 0;
    for (std::size_t const last : places) {  // the index at which the edges of each point end
      std::sort(m_edges.begin() + static_cast<std::ptrdiff_t>(first),
                m_edges.begin() + static_cast<std::ptrdiff_t>(last),
                [](Edge const& a, Edge const& b) { return a.ends < b.ends; });
      first = last;
    }
  }

  /// Joins each triangle with two equal corners to another triangle at one of its points.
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

SolidParts::SolidParts(RawMesh const& mesh) : m_partOfTriangle(mesh.triangles()->slots().size()) {
  auto const corners = mesh.triangles()->slots();
  Surfaces surfaces(mesh);
  std::vector<unsigned int> partOfSurface(corners.size(), NO_ID);
  std::vector<std::vector<unsigned int>> trianglesOfParts;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    unsigned int& part = partOfSurface[surfaces.numberOf(t)];
    if (part == NO_ID) {
      part = static_cast<unsigned int>(trianglesOfParts.size());
      trianglesOfParts.emplace_back();
    }
    trianglesOfParts[part].push_back(t);
  });

  std::vector<unsigned int> open;
  std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive> boxes;
  std::vector<std::array<Vec3<float>, 3>> shape;
  // A mesh can have very many small components, so the total number of boxes is limited.
  auto const maxBoxes = static_cast<unsigned int>(std::clamp<std::size_t>(
      1'000'000 / std::max<std::size_t>(trianglesOfParts.size(), 1), 1, 32));
  auto const add = [&](std::vector<unsigned int> const& triangles, WindingNumber&& number) {
    auto const part = static_cast<unsigned int>(m_parts.size());
    shape.clear();
    for (unsigned int const t : triangles) {
      m_partOfTriangle[t] = part;
      shape.push_back(
          {mesh.point(corners[t].x), mesh.point(corners[t].y), mesh.point(corners[t].z)});
    }
    // When a solid and a cavity share edges, they are one closed surface. Some of its front sides
    // then face inwards and others outwards, which the winding number can't describe.
    bool const isClosed = surfaces.isClosed(triangles[0]);
    int const numberInside = isClosed && !number.isClosed() ? 1 : number.numberInside();
    m_numbersInside.push_back(static_cast<signed char>(numberInside));
    m_isTight.push_back(isClosed && numberInside > 0);
    if (numberInside != 0) {
      addBoxes(boxes, part, shape, isClosed || number.isClosed() ? maxBoxes : 1);
      if (!isClosed) {
        for (auto const& triangle : shape) {
          for (Vec3<float> const& corner : triangle) m_boxOfOpen.extend(corner);
        }
      }
    }
    m_parts.push_back(std::move(number));
  };
  for (auto const& triangles : trianglesOfParts) {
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

bool SolidParts::isInAny(Vec3<float> const& place) const {
  SmallArray<unsigned int, 32> around;
  m_boxesOfSolids.visitNearest(
      place, 0, [&](unsigned int part, unsigned int, float&) { around.push_back(part); });
  // A position on the border between two boxes of a component finds the component twice.
  std::sort(around.begin(), around.end());
  unsigned int const* const end = std::unique(around.begin(), around.end());
  float sum = 0;
  for (unsigned int const* part = around.begin(); part != end; ++part) sum += m_parts[*part](place);
  return sum > 0.5f;
}

std::optional<bool> SolidParts::isInside(Vec3<float> const& place, unsigned int part) const {
  if (isInAny(place)) return true;
  if (!isSolid(part)) return {};
  return m_parts[part](place) > 0.5f * static_cast<float>(m_numbersInside[part]);
}

}  // namespace pxg::geometry
