// Finds the lattice points on one triangle by its corners' coordinates in the lattice.
//
// They are looked for in rows of the lattice, and only where the triangle meets the row, so that
// long thin triangles cost no more than their length.

#include <algorithm>
#include <cmath>

#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// Coordinates beyond this are those of no triangle that can be worked on.
constexpr double LARGEST = 1 << 30;

struct Range {
  double min = std::numeric_limits<double>::max(), max = std::numeric_limits<double>::lowest();

  void extend(double x) {
    min = std::min(min, x);
    max = std::max(max, x);
  }
  /// Lies between two integers and is no point.
  bool isBetweenIntegers(double tolerance) const {
    return std::floor(max) - std::floor(min) < tolerance && max - min > tolerance;
  }
};

template <typename Get>
Range rangeOf(Get&& get) {
  Range range;
  for (int i = 0; i < 3; ++i) range.extend(get(i));
  return range;
}

/// What the triangle covers along x while y lies in the strip.
Range rowRange(std::array<Vec2<double>, 3> const& corners, double low, double high) {
  Range range;
  for (int i = 0; i < 3; ++i) {
    Vec2<double> const &a = corners[i], &b = corners[(i + 1) % 3];
    double const t0 = (low - a.y) / (b.y - a.y), t1 = (high - a.y) / (b.y - a.y);
    // Along the row the division gives no number, or the edge lies in the strip as a whole.
    bool const isLevel = a.y == b.y;
    if (isLevel && (a.y < low || a.y > high)) continue;
    double const first = isLevel ? 0 : std::max(0.0, std::min(t0, t1));
    double const last = isLevel ? 1 : std::min(1.0, std::max(t0, t1));
    if (first > last) continue;
    range.extend(a.x + (b.x - a.x) * first);
    range.extend(a.x + (b.x - a.x) * last);
  }
  return range;
}

/// Calls f(x, y) for the integer points near the triangle, row by row.
template <typename F>
void forEachIntegerPoint(std::array<Vec2<double>, 3> const& corners, double tolerance, F&& f) {
  Range const x = rangeOf([&](int i) { return corners[i].x; });
  Range const y = rangeOf([&](int i) { return corners[i].y; });
  if (!(x.min > -LARGEST && x.max < LARGEST && y.min > -LARGEST && y.max < LARGEST)) return;
  // A little more than the tolerance: rounding must not cut off what the distance then accepts.
  double const margin = tolerance * 1.01 + 1e-9;
  for (double row = std::floor(y.min); row <= std::ceil(y.max); ++row) {
    Range const covered = rowRange(corners, row - margin, row + margin);
    if (covered.min > covered.max) continue;
    double const first = std::max(std::floor(x.min), std::ceil(covered.min - margin));
    double const last = std::min(std::ceil(x.max), std::floor(covered.max + margin));
    for (double column = first; column <= last; ++column) f(column, row);
  }
}

}  // namespace

void InstantMesh::computeSplitPointsOfTriangle(double tolerance, std::vector<Vec3<double>>& out,
                                               Triangle const& triangle, int type) {
  auto const& uv = triangle.texCoords;
  auto const append = [&](Vec3<double> const& weights) {
    auto const& p = triangle.positions;
    out.push_back(p[0] * weights.x + p[1] * weights.y + p[2] * weights.z);
  };
  auto const isMissed = [&](auto&& get) { return rangeOf(get).isBetweenIntegers(tolerance); };
  Vec3<double> weights;

  if (type != 2) {
    if (isMissed([&](int i) { return uv[i].x; }) || isMissed([&](int i) { return uv[i].y; }))
      return;
    Vec2<double> const e1 = uv[0] - uv[2], e2 = uv[1] - uv[2];
    forEachIntegerPoint(uv, tolerance, [&](double u, double v) {
      Vec2<double> const p(u, v);
      double const sqrDist = sqrDistToTriangle(p, uv[0], uv[1], uv[2], e1, e2, weights);
      if (std::sqrt(sqrDist) < tolerance) append(weights);
    });
    return;
  }

  // Three coordinates, one for each direction of lines. The first is the sum of the others, also at
  // lattice points, where all are integers.
  constexpr double K = 0.5773502691896257;
  std::array<Vec3<double>, 3> corners;
  std::array<Vec2<double>, 3> plane;
  for (int i = 0; i < 3; ++i) {
    corners[i] = {uv[i].x + K * uv[i].y, uv[i].x - K * uv[i].y, 2 * K * uv[i].y};
    plane[i] = {corners[i].y, corners[i].z};
  }
  for (int axis = 0; axis < 3; ++axis) {
    if (isMissed([&](int i) { return corners[i][axis]; })) return;
  }
  Vec3<double> const e1 = corners[0] - corners[2], e2 = corners[1] - corners[2], n = e1.cross(e2);
  forEachIntegerPoint(plane, tolerance, [&](double b, double c) {
    Vec3<double> const p(b + c, b, c);
    double const sqrDist =
        sqrDistToTriangle(p, corners[0], corners[1], corners[2], e1, e2, n, weights);
    if (std::sqrt(sqrDist) < tolerance) append(weights);
  });
}

}  // namespace pxg::geometry
