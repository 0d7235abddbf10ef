// Finds which triangles belong to the same solid at an edge where several solids touch.
//
// Normals point out of a solid, so each triangle has its solid behind it. The triangles are sorted
// by their angle around the edge. In this order, a triangle that uses the edge forwards begins a
// solid, and one that uses it backwards ends a solid. So the triangles pair up like opening and
// closing brackets.

#include "shapekernel/reduction/healing/solid_pairing.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numbers>

namespace pxg::geometry {

namespace {

/// Triangles whose angles around the edge differ by less than this, in radians, count as lying on
/// each other. Touching walls can be triangulated differently, so that their angles aren't exactly
/// equal.
constexpr double EQUAL_ANGLES = 1e-3;

/// One of the triangles around an edge.
struct TriangleAtEdge {
  double angle;  // angle around the edge, in radians
  // true when a path around the edge, in the order of falling angles, enters a solid at this
  // triangle
  bool opens;
  unsigned int edge;
};

/// Sorts the triangles by falling angle. The order begins after the widest gap between two angles,
/// so that triangles at nearly the same angle stay together.
void sortAround(std::vector<TriangleAtEdge>& triangles) {
  constexpr double TURN = 2 * std::numbers::pi;
  std::ranges::sort(triangles, std::greater(), &TriangleAtEdge::angle);
  std::size_t first = 0;
  double widest = triangles.back().angle - (triangles[0].angle - TURN);
  for (std::size_t i = 1; i < triangles.size(); ++i) {
    double const space = triangles[i - 1].angle - triangles[i].angle;
    if (space > widest) {
      widest = space;
      first = i;
    }
  }
  for (std::size_t i = 0; i < first; ++i) triangles[i].angle -= TURN;
  std::rotate(triangles.begin(), triangles.begin() + first, triangles.end());

  // Sorts triangles at the same angle: those at which a solid ends come before those at which the
  // next one begins.
  //
  // A solid can be in the mesh twice, so that its triangles lie on those of its copy. Such
  // triangles are sorted by their ids. So at every edge, triangles of the same copy become
  // neighbours.
  auto const isBefore = [](TriangleAtEdge const& a, TriangleAtEdge const& b) {
    if (a.opens != b.opens) return b.opens;
    return a.opens ? a.edge < b.edge : a.edge > b.edge;
  };
  for (auto begin = triangles.begin(); begin != triangles.end();) {
    auto const end = std::find_if(begin, triangles.end(), [&](TriangleAtEdge const& f) {
      return f.angle < begin->angle - EQUAL_ANGLES;
    });
    std::sort(begin, end, isBefore);
    begin = end;
  }
}

/// Rotates the order so that it begins outside of all solids. Otherwise a solid could end before it
/// has begun.
void beginOutside(std::vector<TriangleAtEdge>& triangles) {
  int depth = 0, least = 0;
  auto first = triangles.begin();
  for (auto triangle = triangles.begin(); triangle != triangles.end(); ++triangle) {
    depth += triangle->opens ? 1 : -1;
    if (depth >= least) continue;
    least = depth;
    first = triangle + 1;
  }
  std::rotate(triangles.begin(), first, triangles.end());
}

}  // namespace

void pairAroundSolids(DataArray<Vec3<float>> const& points, CornerPositions const& positions,
                      CoincidentEdges const& edges, Topology::Triples& neighbors) {
  using Vec = Vec3<double>;
  std::span const words = neighbors.components();
  auto const hasNeighbor = [&](unsigned int e) {
    return words[e] < words.size() && words[words[e]] == e;
  };
  auto const positionOf = [&](unsigned int corner) {
    return Vec(points[positions.elements[positions.ofCorners[corner]]]);
  };

  std::vector<TriangleAtEdge> triangles;
  std::vector<unsigned int> open;
  for (unsigned int run = 0; run < edges.numRuns(); run += 2) {
    auto const forth = edges.run(run), back = edges.run(run + 1);
    if (forth.size() + back.size() < 4 || std::ranges::any_of(forth, hasNeighbor) ||
        std::ranges::any_of(back, hasNeighbor)) {
      continue;
    }

    Vec const origin = positionOf(forth.empty() ? edge::next(back[0]) : forth[0]);
    Vec const end = positionOf(forth.empty() ? back[0] : edge::next(forth[0]));
    Vec const axis = (end - origin) / (end - origin).length();
    Vec zero, quarter;
    triangles.clear();
    int numOpen = 0;
    auto const add = [&](unsigned int e, bool opens) {
      Vec const side = positionOf(edge::prev(e)) - origin;
      Vec const height = side - axis * side.dot(axis);
      // A triangle without area has no angle around the edge, so it is left out.
      constexpr double FLAT = std::numeric_limits<float>::epsilon();
      if (!(height.squaredLength() > FLAT * FLAT * side.squaredLength())) return;
      if (triangles.empty()) {
        zero = height;
        quarter = axis.cross(height);
      }
      triangles.push_back({std::atan2(height.dot(quarter), height.dot(zero)), opens, e});
      numOpen += opens ? 1 : -1;
    };
    for (unsigned int const e : forth) add(e, true);
    for (unsigned int const e : back) add(e, false);
    if (triangles.empty() || numOpen != 0) continue;

    sortAround(triangles);
    beginOutside(triangles);
    for (TriangleAtEdge const& triangle : triangles) {
      if (triangle.opens) {
        open.push_back(triangle.edge);
        continue;
      }
      words[triangle.edge] = open.back();
      words[open.back()] = triangle.edge;
      open.pop_back();
    }
  }
}

}  // namespace pxg::geometry
