// Finds the lattice points on a triangle from the lattice coordinates of its corners.
//
// The search goes through the lattice row by row, and looks only at the part of each row that the
// triangle covers. So a long thin triangle takes time in proportion to its length, not to its
// bounding box.

#include <algorithm>
#include <cmath>

#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// Triangles with lattice coordinates beyond this limit are skipped. They would have too many
/// lattice points.
constexpr double LARGEST = 1 << 30;

struct Range {
  double min = std::numeric_limits<double>::max(), max = std::numeric_limits<double>::lowest();

  void extend(double x) {
    min = std::min(min, x);
    max = std::max(max, x);
  }
  /// Returns true when the range is longer than the tolerance and contains no integer, except
  /// perhaps at its lower end.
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

/// Returns the range of x that the triangle covers where y is between low and high.
Range rowRange(std::array<Vec2<double>, 3> const& corners, double low, double high) {
  Range range;
  for (int i = 0; i < 3; ++i) {
    Vec2<double> const &a = corners[i], &b = corners[(i + 1) % 3];
    double const t0 = (low - a.y) / (b.y - a.y), t1 = (high - a.y) / (b.y - a.y);
    // An edge with the same y at both ends is used as a whole if this y is between low and high,
    // otherwise not at all. The parameters t0 and t1 can't be used for such an edge, because they
    // come from a division by zero.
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

/// Calls f(x, y) for the integer points on and near the triangle, row by row.
template <typename F>
void forEachIntegerPoint(std::array<Vec2<double>, 3> const& corners, double tolerance, F&& f) {
  Range const x = rangeOf([&](int i) { return corners[i].x; });
  Range const y = rangeOf([&](int i) { return corners[i].y; });
  if (!(x.min > -LARGEST && x.max < LARGEST && y.min > -LARGEST && y.max < LARGEST)) return;
  // The margin is slightly larger than the tolerance, so that rounding doesn't exclude a point that
  // the caller's distance test would accept.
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

  if (type != TRIANGLES) {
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

  // Converts the corners to the three coordinates of a triangular lattice, one for each direction
  // of its lines. At lattice points all three are integers. The first is the sum of the other two,
  // so the search below needs only these two.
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
