#include "shapekernel/surfaces/start_samples.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

struct StartSamples::Best {
  double distance = std::numeric_limits<double>::max();  // squared
  Uv uv;
};

/// One search: what it looks for, and in which part of the surface.
struct StartSamples::Search {
  StartSamples& samples;
  NURBSSurface const& surface;
  Vec target;
  BoundingBox<Uv> within;
  double closeEnough;     // squared
  Vec2<int> first, last;  // intervals of u and v
  Array<Vec> scratch{};

  Search(StartSamples& s, NURBSSurface const& ofSurface, Vec const& t, BoundingBox<Uv> const& part)
      : samples(s),
        surface(ofSurface),
        target(t),
        within(part),
        closeEnough(s.m_key.tolerance * s.m_key.tolerance) {
    std::span<double const> const knots[2] = {surface.knotsU(), surface.knotsV()};
    for (int axis : {0, 1}) {
      first[axis] = int(findInterval(within.min[axis], knots[axis]));
      last[axis] = std::max<int>(first[axis], findIntervalBefore(within.max[axis], knots[axis]));
    }
  }

  /// Offers the samples of a patch, which are the middles of equal cells. True when one is close
  /// enough.
  bool offer(int i, int j, Best& best) {
    Vec2<int> counts;
    surface.numSamplesForPatch(counts, i, j, samples.m_density);
    Uv start(surface.knotU(i), surface.knotV(j)), end(surface.knotU(i + 1), surface.knotV(j + 1));
    Array<Vec>* points = &samples.m_points[i + std::size_t(j) * samples.m_rowLength];
    for (int axis : {0, 1}) {
      double const length = end[axis] - start[axis];
      if (within.min[axis] <= start[axis] && end[axis] <= within.max[axis]) continue;
      start[axis] = std::max(start[axis], within.min[axis]);
      end[axis] = std::min(end[axis], within.max[axis]);
      counts[axis] =
          int(std::ceil(counts[axis] * std::clamp((end[axis] - start[axis]) / length, 0.0, 1.0)));
      counts[axis] = std::max(counts[axis], 1);
      points = &scratch;
      scratch.clear();
    }
    Uv const step((end.x - start.x) / counts.x, (end.y - start.y) / counts.y);
    auto const at = [&](int column, int row) {
      return Uv(start.x + (column + 0.5) * step.x, start.y + (row + 0.5) * step.y);
    };
    if (points->empty()) {
      points->resize(std::size_t(counts.x) * counts.y);
      Vec* point = points->data();
      for (int row = 0; row < counts.y; ++row) {
        for (int column = 0; column < counts.x; ++column) surface.eval(*point++, at(column, row));
      }
    }
    for (std::size_t k = 0; k < points->size(); ++k) {
      double const distance = ((*points)[k] - target).squaredLength();
      if (distance >= best.distance) continue;
      best = {distance, at(int(k % counts.x), int(k / counts.x))};
      if (distance < closeEnough) return true;
    }
    return false;
  }

  /// Calls visit(i, j) for the patches whose boxes are no farther than a bound that may shrink,
  /// until it returns true.
  template <typename Visit>
  void forPatches(double const& bound, Visit visit) {
    for (int j = first.y; j <= last.y; ++j) {
      if (samples.m_rowBoxes[j].squaredDistance(target) > bound) continue;
      for (int i = first.x; i <= last.x; ++i) {
        if (samples.box(i, j).squaredDistance(target) <= bound && visit(i, j)) return;
      }
    }
  }
};

StartSamples::StartSamples(Key const& key, double density, Array<BoundingBox<Vec>> boxes,
                           int numIntervalsU)
    : m_key(key),
      m_density(density),
      m_rowLength(numIntervalsU),
      m_boxes(std::move(boxes)),
      m_rowBoxes(m_boxes.size() / numIntervalsU),
      m_points(m_boxes.size()) {
  for (std::size_t i = 0; i < m_boxes.size(); ++i) m_rowBoxes[i / numIntervalsU].extend(m_boxes[i]);
}

std::size_t StartSamples::sizeInMemory() const {
  std::size_t size = (m_boxes.capacity() + m_rowBoxes.capacity()) * sizeof(BoundingBox<Vec>) +
                     m_points.capacity() * sizeof(Array<Vec>);
  for (Array<Vec> const& points : m_points) size += points.capacity() * sizeof(Vec);
  return size;
}

// The winner is the first one in the order of patches and samples. What may not come near it is
// skipped: the most promising patch tells at once how near that is.
void StartSamples::find(NURBSSurface const& surface, Uv& uv, Vec const& target,
                        BoundingBox<Uv> const& within) {
  Search search(*this, surface, target, within);
  double bound = std::numeric_limits<double>::max();
  Vec2<int> promising = search.first;
  search.forPatches(bound, [&](int i, int j) {
    double const distance = box(i, j).squaredDistance(target);
    if (distance < bound) promising = {i, j}, bound = distance;
    return bound == 0;
  });
  Best nearby;
  search.offer(promising.x, promising.y, nearby);

  constexpr double ROUNDING = 1 + 1e-12;
  Best best{.uv = uv};
  bound = std::max(nearby.distance * ROUNDING, search.closeEnough);
  search.forPatches(bound, [&](int i, int j) {
    bool const isFound = search.offer(i, j, best);
    bound = std::max(std::min(bound, best.distance), search.closeEnough);
    return isFound;
  });
  uv = best.uv;
}

void StartSamples::findAround(NURBSSurface const& surface, Uv& uv, Vec const& target,
                              BoundingBox<Uv> const& within) {
  constexpr int DIRECTIONS[4][2] = {{-1, -1}, {-1, 1}, {1, -1}, {1, 1}};
  Search search(*this, surface, target, within);
  int const startU = std::clamp<int>(surface.findIntervalU(uv.x), search.first.x, search.last.x);
  int const startV = std::clamp<int>(surface.findIntervalV(uv.y), search.first.y, search.last.y);
  int const farthest = std::max(startU - search.first.x, search.last.x - startU) +
                       std::max(startV - search.first.y, search.last.y - startV);
  Best best{.uv = uv};
  for (int radius = 0; radius <= farthest; ++radius) {
    Best ring;
    for (auto const [a, b] : DIRECTIONS) {
      // Two of the directions leave the patches on the axes to the other two.
      int const skipped = a == b;
      if (radius == 0 && a > 0) break;
      for (int m = skipped; m <= radius - skipped; ++m) {
        int const i = startU + a * m, j = startV + b * (radius - m);
        if (i < search.first.x || i > search.last.x || j < search.first.y || j > search.last.y ||
            box(i, j).squaredDistance(target) > 2 * best.distance) {
          continue;
        }
        if (search.offer(i, j, ring)) {
          uv = ring.uv;
          return;
        }
      }
    }
    if (ring.distance < best.distance) best = ring;
    if (ring.distance > 2 * best.distance) break;
  }
  uv = best.uv;
}

}  // namespace pxg::geometry
