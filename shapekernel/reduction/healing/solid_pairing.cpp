// Finds out which triangles belong together at an edge where several solids touch.
//
// A triangle has its solid behind it. Seen with the edge pointing at the viewer and going around it
// clockwise, a solid begins at each triangle that runs forth and ends at each that runs back: they
// pair like brackets.

#include "shapekernel/reduction/healing/solid_pairing.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numbers>

namespace pxg::geometry {

namespace {

/// Walls that touch can be triangulated in different ways, and don't lie at the same angle exactly.
constexpr double EQUAL_ANGLES = 1e-3;

/// A triangle at an edge that it has in common with others.
struct Fin {
  double angle;  // around the edge
  bool opens;    // a solid, when met with falling angle
  unsigned int edge;
};

/// Begins where the space between two fins is widest, and goes on with falling angle.
void sortAround(std::vector<Fin>& fins) {
  constexpr double TURN = 2 * std::numbers::pi;
  std::ranges::sort(fins, std::greater(), &Fin::angle);
  std::size_t first = 0;
  double widest = fins.back().angle - (fins[0].angle - TURN);
  for (std::size_t i = 1; i < fins.size(); ++i) {
    double const space = fins[i - 1].angle - fins[i].angle;
    if (space > widest) {
      widest = space;
      first = i;
    }
  }
  for (std::size_t i = 0; i < first; ++i) fins[i].angle -= TURN;
  std::rotate(fins.begin(), fins.begin() + first, fins.end());

  // At the same angle one solid ends before the next begins. Where triangles exist several times,
  // the first belongs to the first everywhere.
  auto const isBefore = [](Fin const& a, Fin const& b) {
    if (a.opens != b.opens) return b.opens;
    return a.opens ? a.edge < b.edge : a.edge > b.edge;
  };
  for (auto begin = fins.begin(); begin != fins.end();) {
    auto const end = std::find_if(
        begin, fins.end(), [&](Fin const& f) { return f.angle < begin->angle - EQUAL_ANGLES; });
    std::sort(begin, end, isBefore);
    begin = end;
  }
}

/// Begins where no solid is open, so that none ends before it has begun.
void beginOutside(std::vector<Fin>& fins) {
  int depth = 0, least = 0;
  auto first = fins.begin();
  for (auto fin = fins.begin(); fin != fins.end(); ++fin) {
    depth += fin->opens ? 1 : -1;
    if (depth >= least) continue;
    least = depth;
    first = fin + 1;
  }
  std::rotate(fins.begin(), first, fins.end());
}

}  // namespace

void pairAroundSolids(DataArray<Vec3<float>> const& points, Places const& places,
                      CoincidentEdges const& edges, Topology::Triples& neighbors) {
  using Vec = Vec3<double>;
  std::span const words = neighbors.components();
  auto const hasNeighbor = [&](unsigned int e) {
    return words[e] < words.size() && words[words[e]] == e;
  };
  auto const placeOf = [&](unsigned int corner) {
    return Vec(points[places.elements[places.ofCorners[corner]]]);
  };

  std::vector<Fin> fins;
  std::vector<unsigned int> open;
  for (unsigned int run = 0; run < edges.numRuns(); run += 2) {
    auto const forth = edges.run(run), back = edges.run(run + 1);
    if (forth.size() + back.size() < 4 || std::ranges::any_of(forth, hasNeighbor) ||
        std::ranges::any_of(back, hasNeighbor)) {
      continue;
    }

    Vec const origin = placeOf(forth.empty() ? edge::next(back[0]) : forth[0]);
    Vec const end = placeOf(forth.empty() ? back[0] : edge::next(forth[0]));
    Vec const axis = (end - origin) / (end - origin).length();
    Vec zero, quarter;
    fins.clear();
    int numOpen = 0;
    auto const add = [&](unsigned int e, bool opens) {
      Vec const side = placeOf(edge::prev(e)) - origin;
      Vec const height = side - axis * side.dot(axis);
      // Nobody knows where a triangle without area belongs.
      constexpr double FLAT = std::numeric_limits<float>::epsilon();
      if (!(height.squaredLength() > FLAT * FLAT * side.squaredLength())) return;
      if (fins.empty()) {
        zero = height;
        quarter = axis.cross(height);
      }
      fins.push_back({std::atan2(height.dot(quarter), height.dot(zero)), opens, e});
      numOpen += opens ? 1 : -1;
    };
    for (unsigned int const e : forth) add(e, true);
    for (unsigned int const e : back) add(e, false);
    if (fins.empty() || numOpen != 0) continue;

    sortAround(fins);
    beginOutside(fins);
    for (Fin const& fin : fins) {
      if (fin.opens) {
        open.push_back(fin.edge);
        continue;
      }
      words[fin.edge] = open.back();
      words[open.back()] = fin.edge;
      open.pop_back();
    }
  }
}

}  // namespace pxg::geometry
