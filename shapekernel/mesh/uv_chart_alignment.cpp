// Rotates texture charts so that a direction on the surface runs parallel to u or v.
//
// Each triangle of a chart shows by which angle the chart must be rotated. The triangle is cut by a
// plane perpendicular to the given direction. After the rotation, this cut should be horizontal or
// vertical in the texture plane. The chart is rotated by the angle with the largest total weight.
// The weight of a triangle grows with the square of its area.

#include "shapekernel/mesh/uv_chart_alignment.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>

#include "shapekernel/mesh/triangle_normal.h"

namespace pxg::geometry::UVChartAlignmentOperator {

namespace {

constexpr double EPS = std::numeric_limits<float>::epsilon();
constexpr double PI = std::numbers::pi;

using Corners = std::array<Vec3<double>, 3>;
using TexCoords = std::array<Vec2<double>, 3>;
using Matrix = std::array<Vec3<double>, 3>;  // the rows of a 3 x 3 matrix

/// Returns the longest vector; the first one when several are equally long.
Vec3<double> longest(Matrix const& vectors) {
  return *std::ranges::max_element(vectors, {}, &Vec3<double>::squaredLength);
}

/// Returns the eigenvector of a symmetric matrix that belongs to the largest eigenvalue.
Vec3<double> principalAxis(Matrix const& matrix) {
  auto const minus = [&](double value) {
    Matrix result = matrix;
    for (int i = 0; i < 3; ++i) result[i][i] -= value;
    return result;
  };
  // Computes the eigenvalues e0 >= e1 >= e2 with their closed formula.
  double const mean = (matrix[0].x + matrix[1].y + matrix[2].z) / 3;
  Matrix const rest = minus(mean);
  double const spread =
      std::sqrt((rest[0].squaredLength() + rest[1].squaredLength() + rest[2].squaredLength()) / 6);
  Vec3<double> const anyDirection(1, 0, 0);
  if (spread <= EPS) return anyDirection;
  double const determinant = rest[0].dot(rest[1].cross(rest[2]));
  double const angle =
      std::acos(std::clamp(determinant / (2 * spread * spread * spread), -1.0, 1.0)) / 3;
  double const e0 = mean + 2 * spread * std::cos(angle);
  double const e2 = mean + 2 * spread * std::cos(angle + 2 * PI / 3);
  double const e1 = 3 * mean - e0 - e2;

  if (e0 - e1 > EPS) {
    Matrix const m = minus(e0);
    return directionOf(longest({m[0].cross(m[1]), m[0].cross(m[2]), m[1].cross(m[2])}));
  }
  if (e1 - e2 <= EPS) return anyDirection;
  // The two largest eigenvalues are equal: returns any direction perpendicular to the third
  // eigenvector.
  Vec3<double> const least = longest(minus((e0 + e1) / 2));
  return directionOf(std::abs(least.x) > std::abs(least.y) ? Vec3<double>(-least.z, 0, least.x)
                                                           : Vec3<double>(0, least.z, -least.y));
}

/// Collects the rotation angles of the triangles of a chart with their weights, in bins between 0
/// and 90 degrees.
class AngleHistogram {
 public:
  void add(double angle, double weight) {
    int const bin = static_cast<int>(std::ceil(angle / WIDTH)) - 1;
    Bin& b = m_bins[std::clamp(bin, 0, NUM_BINS - 1)];
    b.sum += angle * weight;
    b.weight += weight;
    m_weight += weight;
  }

  /// Returns the mean angle in the bin with the largest weight and its two neighbours. Returns
  /// nothing when the histogram is empty.
  std::optional<double> mainAngle() const {
    if (!(m_weight > 0)) return {};
    auto const best = std::ranges::max_element(m_bins, {}, &Bin::weight) - m_bins.begin();
    Bin total;
    for (int i = static_cast<int>(best) - 1; i <= best + 1; ++i) {
      // The first and the last bin are neighbours, because angles repeat after 90 degrees.
      Bin const& b = m_bins[(i + NUM_BINS) % NUM_BINS];
      double const shift = i < 0 ? -PI / 2 : i == NUM_BINS ? PI / 2 : 0;
      total.sum += b.sum + shift * b.weight;
      total.weight += b.weight;
    }
    return total.sum / total.weight;
  }

 private:
  static constexpr int NUM_BINS = 32;
  static constexpr double WIDTH = PI / 64;
  struct Bin {
    double sum = 0;
    double weight = 0;
  };

  std::array<Bin, NUM_BINS> m_bins;
  double m_weight = 0;
};

class ChartAligner {
 public:
  using Directions = std::map<unsigned int, Vec3<float>>;

  ChartAligner(RawMesh& mesh, unsigned int set, bool isGlobal)
      : m_mesh(mesh), m_set(set), m_isGlobal(isGlobal) {
    if (!mesh.hasChartIdxArray(set)) mesh.buildTexCoordChartInfo(set);
    if (mesh.hasTexCoords(set)) {
      m_texCoords = mesh.findArray<Vec2<float>>(RawMesh::ID_TEXCOORDS[set]);
    }
  }

  // selectCharts and selectTriangles choose what is to be aligned. They return false when the set
  // has no charts.
  bool selectCharts(Directions const& directions, BitField const& skipCharts) {
    if (!hasCharts()) return false;
    m_mesh.triangles()->forEachUsed([&](unsigned int t) {
      unsigned int const id = m_mesh.getChartIdx(t, m_set);
      bool const isSkipped = id < skipCharts.size() && skipCharts[id];
      if (id != NO_ID && !isSkipped) m_charts[id].triangles.push_back(t);
    });
    for (auto& [id, chart] : m_charts) {
      auto const found = directions.find(id);
      if (found != directions.end()) chart.direction = found->second;
    }
    return true;
  }
  bool selectTriangles(std::vector<unsigned int> const& triangles, Vec3<float> const& direction) {
    if (!hasCharts()) return false;
    m_charts[0] = {triangles, direction};
    return true;
  }

  /// Finds a direction for each chart that has none, and stores the directions of all charts.
  /// Returns false when this fails.
  bool findDirections(Directions& directions) {
    if (m_isGlobal) return findCommonDirection(directions);
    for (auto& [id, chart] : m_charts) {
      if (isNone(chart.direction) && !findPrincipalDirection(chart.direction, chart.triangles)) {
        return false;
      }
      directions[id] = chart.direction;
    }
    return true;
  }

  bool align() {
    // Continues even when findDirections fails: charts that have a direction can still be aligned.
    Directions directions;
    findDirections(directions);
    return std::ranges::all_of(m_charts, [&](auto const& entry) { return align(entry.second); });
  }

 private:
  struct Chart {
    std::vector<unsigned int> triangles;
    Vec3<float> direction;
  };
  using TexCoordIds = std::vector<unsigned int>;

  bool hasCharts() const { return m_mesh.hasChartIdxArray(m_set) && m_mesh.hasTriangles(); }
  static bool isNone(Vec3<float> const& direction) { return !(direction.squaredLength() > EPS); }

  // findCorners and findTexCoords read the positions and texture coordinates at the corners of a
  // triangle. They return false when one of these is not valid.
  bool findCorners(Corners& corners, unsigned int triangle) const {
    if (!m_mesh.triangleValid(triangle)) return false;
    for (int c = 0; c < 3; ++c) {
      unsigned int const p = (*m_mesh.triangles())[triangle][c];
      if (!m_mesh.validPointId(p)) return false;
      corners[c] = Vec3<double>(m_mesh.point(p));
    }
    return true;
  }
  bool findTexCoords(TexCoords& texCoords, unsigned int triangle) const {
    for (int c = 0; c < 3; ++c) {
      unsigned int const id = m_mesh.texCoordTriIndices(triangle, m_set)[c];
      if (!m_texCoords->valid(id)) return false;
      texCoords[c] = Vec2<double>((*m_texCoords)[id]);
    }
    return true;
  }

  bool findCommonDirection(Directions& directions) {
    auto const hasNone = [](auto const& entry) { return isNone(entry.second.direction); };
    if (!std::ranges::all_of(m_charts, hasNone) || !m_texCoords) return false;
    std::vector<unsigned int> all;
    m_mesh.triangles()->forEachUsed([&](unsigned int t) { all.push_back(t); });
    Vec3<float> common;
    if (!findPrincipalDirection(common, all)) return false;
    directions[0] = common;
    for (auto& [id, chart] : m_charts) chart.direction = common;
    return true;
  }

  /// Finds the direction in which the area of the triangles extends furthest: the main axis of
  /// their second moments. The triangles are scaled to a box of size 1, so that the result doesn't
  /// depend on the unit of length.
  bool findPrincipalDirection(Vec3<float>& direction,
                              std::vector<unsigned int> const& triangles) const {
    Corners corners;
    BoundingBox<Vec3<double>> box;
    for (unsigned int const t : triangles) {
      if (!findCorners(corners, t)) continue;
      for (Vec3<double> const& p : corners) box.extend(p);
    }
    Vec3<double> const extent = box.max - box.min;
    double const size = std::max({extent.x, extent.y, extent.z});

    Matrix moments;
    Vec3<double> center;
    double area = 0;
    for (unsigned int const t : triangles) {
      if (!findCorners(corners, t)) continue;
      for (Vec3<double>& p : corners) p = (p - box.min) / size;
      auto const& [p, q, r] = corners;
      Vec3<double> const middle = (p + q + r) / 3;
      double const a = (p - r).cross(q - r).length() / 2;
      for (int i = 0; i < 3; ++i) {
        moments[i] += (middle * (9 * middle[i]) + p * p[i] + q * q[i] + r * r[i]) * a;
      }
      center += middle * a;
      area += a;
    }
    if (!(area > EPS)) return false;
    center /= area;
    for (int i = 0; i < 3; ++i) moments[i] = moments[i] / (12 * area) - center * center[i];
    direction = Vec3<float>(principalAxis(moments));
    return true;
  }

  bool align(Chart const& chart) {
    if (!m_texCoords || isNone(chart.direction)) return false;
    std::optional<double> const angle = findAngle(chart);
    if (!angle || texCoordIdsOf(chart).empty()) return false;
    separateFromOthers(chart);
    TexCoordIds const ids = texCoordIdsOf(chart);
    rotate(ids, -*angle);

    BoundingBox<Vec2<float>> box;
    for (unsigned int const id : ids) box.extend((*m_texCoords)[id]);
    Vec2<float> const extent = box.max - box.min;
    if (!(extent.y >= extent.x)) rotate(ids, PI / 2);
    return true;
  }

  /// Returns the angle by which the chart is rotated away from an aligned position. Returns nothing
  /// when no triangle of the chart can be used to measure it.
  std::optional<double> findAngle(Chart const& chart) const {
    double const maxFacing = std::cos(PI / 6);
    Vec3<double> const direction = directionOf(Vec3<double>(chart.direction));
    AngleHistogram histogram;
    Corners p;
    TexCoords uv;
    for (unsigned int const t : chart.triangles) {
      if (!findCorners(p, t) || !findTexCoords(uv, t)) continue;
      // Leaves out triangles whose normal is within 30 degrees of the chart's direction or its
      // opposite. A plane perpendicular to this direction is nearly parallel to such a triangle, so
      // the line in which they meet is not reliable.
      Vec3<double> const normal = (p[1] - p[0]).cross(p[2] - p[0]);
      if (!(std::abs(direction.dot(normal)) <= maxFacing * normal.length())) continue;

      Vec3<double> const middle = (p[0] + p[1] + p[2]) / 3;
      double const distances[] = {direction.dot(p[0] - middle), direction.dot(p[1] - middle),
                                  direction.dot(p[2] - middle)};
      // A plane through the middle of the triangle, perpendicular to the direction, cuts two of its
      // edges. `line` runs from one of these cuts to the other in the texture plane.
      Vec2<double> line;
      for (int c = 0; c < 3; ++c) {
        int const next = (c + 1) % 3;
        double const from = distances[c], to = distances[next];
        if ((from < 0) == (to < 0)) continue;
        line = uv[c] + (uv[next] - uv[c]) * (from / (from - to)) - line;
      }
      // `line` has no orientation, and the chart can be aligned with u or v. So angles that differ
      // by 90 degrees count as equal.
      double angle = std::atan2(line.y, line.x);
      if (angle < 0) angle += PI;
      if (angle >= PI) angle -= PI;
      if (angle > PI / 2) angle -= PI / 2;
      if (std::isfinite(angle)) histogram.add(angle, normal.squaredLength());
    }
    return histogram.mainAngle();
  }

  /// Calls f with the id of each texture coordinate of a triangle.
  template <typename F>
  void forEachTexCoord(unsigned int triangle, F f) const {
    if (!m_mesh.triangleValid(triangle)) return;
    Vec3<unsigned int> const ids = m_mesh.texCoordTriIndices(triangle, m_set);
    for (unsigned int const id : {ids.x, ids.y, ids.z}) {
      if (m_texCoords->valid(id)) f(id);
    }
  }

  TexCoordIds texCoordIdsOf(Chart const& chart) const {
    TexCoordIds ids;
    for (unsigned int const t : chart.triangles) {
      forEachTexCoord(t, [&](unsigned int id) { ids.push_back(id); });
    }
    std::ranges::sort(ids);
    ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
    return ids;
  }

  /// Copies the texture coordinates that triangles outside of the chart use as well, so that only
  /// the chart is rotated.
  void separateFromOthers(Chart const& chart) {
    if (m_numUses.empty()) {
      m_numUses.resize(m_texCoords->numSlots());
      m_mesh.triangles()->forEachUsed(
          [&](unsigned int t) { forEachTexCoord(t, [&](unsigned int id) { ++m_numUses[id]; }); });
    }
    std::map<unsigned int, unsigned int> numUsesHere;
    for (unsigned int const t : chart.triangles) {
      forEachTexCoord(t, [&](unsigned int id) { ++numUsesHere[id]; });
    }
    std::map<unsigned int, unsigned int> copies;
    for (auto const& [id, count] : numUsesHere) {
      if (count >= m_numUses[id]) continue;
      m_numUses[id] -= count;
      m_mesh.createTexCoordIndices(m_set);
      copies[id] = m_mesh.addTexCoord(Vec2<float>((*m_texCoords)[id]), m_set);
      m_numUses.resize(m_texCoords->numSlots());
      m_numUses[copies[id]] = count;
    }
    if (copies.empty()) return;
    for (unsigned int const t : chart.triangles) {
      if (!m_mesh.triangleValid(t)) continue;
      Vec3<unsigned int> ids = m_mesh.texCoordTriIndices(t, m_set);
      bool isChanged = false;
      for (int c = 0; c < 3; ++c) {
        auto const copy = copies.find(ids[c]);
        if (copy == copies.end()) continue;
        ids[c] = copy->second;
        isChanged = true;
      }
      if (isChanged) m_mesh.setTexCoordIndices(t, ids, m_set, true);
    }
  }

  void rotate(TexCoordIds const& ids, double angle) {
    if (std::abs(angle) <= EPS) return;
    double const c = std::cos(angle), s = std::sin(angle);
    for (unsigned int const id : ids) {
      Vec2<double> const uv((*m_texCoords)[id]);
      Vec2<double> const rotated(uv.x * c - uv.y * s, uv.x * s + uv.y * c);
      m_mesh.setTexCoord(id, Vec2<float>(rotated), m_set);
    }
  }

  RawMesh& m_mesh;
  unsigned int m_set;
  bool m_isGlobal;
  DataArray<Vec2<float>> const* m_texCoords = nullptr;
  std::map<unsigned int, Chart> m_charts;
  std::vector<unsigned int> m_numUses;  // the number of corners that use each texture coordinate
};

}  // namespace

bool alignUVChartsToPrincipleDirections(RawMesh& mesh,
                                        std::map<unsigned int, Vec3<float>>& directions,
                                        BitField skipCharts, unsigned int texCoordSet,
                                        bool global) {
  ChartAligner aligner(mesh, texCoordSet, global);
  return aligner.selectCharts(directions, skipCharts) && aligner.align();
}

bool alignUVChartsToPrincipleDirections(RawMesh& mesh, std::vector<unsigned int>& triangles,
                                        Vec3<float> direction, unsigned int texCoordSet,
                                        bool global) {
  ChartAligner aligner(mesh, texCoordSet, global);
  return aligner.selectTriangles(triangles, direction) && aligner.align();
}

bool computeChartPrincipleDirection(RawMesh& mesh, std::map<unsigned int, Vec3<float>>& directions,
                                    BitField skipCharts, unsigned int texCoordSet, bool global) {
  directions.clear();
  ChartAligner aligner(mesh, texCoordSet, global);
  return aligner.selectCharts(directions, skipCharts) && aligner.findDirections(directions);
}

bool computeChartPrincipleDirection(RawMesh& mesh, std::vector<unsigned int>& triangles,
                                    Vec3<float>& direction, unsigned int texCoordSet, bool global) {
  ChartAligner aligner(mesh, texCoordSet, global);
  std::map<unsigned int, Vec3<float>> directions;
  bool const isFound =
      aligner.selectTriangles(triangles, direction) && aligner.findDirections(directions);
  direction = directions[0];
  return isFound;
}

}  // namespace pxg::geometry::UVChartAlignmentOperator
