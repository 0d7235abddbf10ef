// Tests whether a chord is close enough to the fine samples between its ends (densely spaced points
// of a line), and finds how far a chord may reach.

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "shapekernel/tessellation/surface_rows.h"

namespace pxg::geometry {

namespace {

using Line = BodyTessellator::SurfaceTessData;

/// A chord between two fine samples (densely spaced points of a line), with tests for the fine
/// samples between them.
class Chord {
 public:
  Chord(TessellatorConfig const& config, Line const& line, int first, int last, double maxSqrDist)
      : m_line(line),
        m_start(line.points[first]),
        m_direction(line.points[last] - m_start),
        m_maxSqrDist(std::max(maxSqrDist, sqrRounding(m_start))),
        m_minCos(config.maxNormalAngleCos()) {
    double const sqrLength = m_direction.squaredLength();
    if (sqrLength > std::numeric_limits<double>::epsilon())
      m_alongPerOffset = m_direction / sqrLength;
    if (line.normals.empty()) return;
    for (int k = first; k <= last; ++k) {
      if (!line.validNormals[k]) continue;
      m_normal = line.normals[k];
      return;
    }
  }

  /// True when a fine sample is close enough to the straight line through the ends of the chord.
  bool isClose(int k) const {
    Vec3<double> const offset = m_line.points[k] - m_start;
    Vec3<double> const across = offset - m_direction * offset.dot(m_alongPerOffset);
    return !(across.squaredLength() > m_maxSqrDist);
  }
  /// True when the angle between the normal at a fine sample and the first valid normal of the
  /// chord is within the angle limit.
  bool isWithinAngle(int k) const {
    return m_line.normals.empty() || !m_line.validNormals[k] ||
           !(m_normal.dot(m_line.normals[k]) < m_minCos);
  }

 private:
  /// Returns the squared rounding error of float coordinates at a position. Smaller distance limits
  /// can't be kept, because meshes store floats.
  static double sqrRounding(Vec3<double> const& point) {
    constexpr double BIT = std::numeric_limits<float>::epsilon();
    return BIT * BIT * point.squaredLength();
  }

  Line const& m_line;
  Vec3<double> m_start, m_direction, m_normal;
  // The dot product of this vector with an offset tells how far along the chord the offset reaches:
  // 0 at the start, 1 at the end.
  Vec3<double> m_alongPerOffset;
  double m_maxSqrDist, m_minCos;
};

/// Tests whether the curvature changes evenly from one end of an arc to the other.
class CurvatureChange {
 public:
  CurvatureChange(Line const& line, int first, int last, double least)
      : m_line(line), m_first(first), m_last(last), m_least(least) {
    int a = first, b = last;
    while (a < last && line.curvatures[a] < 0) ++a;
    while (b > first && line.curvatures[b] < 0) --b;
    m_start = line.curvatures[a];
    m_end = line.curvatures[b];
    m_spread = std::sqrt(1 / std::max(0.5 * (m_start + m_end), least));
  }

  /// True when the curvature at a fine sample is close to the value interpolated between the ends.
  bool isEven(int k) const {
    double const curvature = m_line.curvatures[k];
    if (curvature < 0) return true;
    double const fraction = double(k - m_first) / (m_last - m_first);
    double const expected = (1 - fraction) * m_start + fraction * m_end;
    return !(expected > m_least &&
             (curvature > (1 + m_spread) * expected || curvature < (1 - m_spread) * expected));
  }

 private:
  Line const& m_line;
  int m_first, m_last;
  double m_least, m_start, m_end;
  // The largest relative difference allowed between a curvature and the interpolated one. It is
  // smaller for larger curvatures. Curvatures depend on the unit of the body, and so does this
  // limit (see needDifferentSteps in line_selection.cpp).
  double m_spread;
};

}  // namespace

bool BodyTessellator::testArc(TessellatorConfig const& config, int first, int last,
                              SurfaceTessData const& fine, double maxSqrDist, int step) const {
  bool const limitsDistance = config.maxDist() < TessellatorConfig::UNLIMITED;
  if (!limitsDistance && fine.normals.empty()) return true;
  Chord const chord(config, fine, first, last, maxSqrDist);
  double const leastCurvature = m_config.minConsideredCurvature();
  std::optional<CurvatureChange> curvature;
  if (!fine.curvatures.empty() && leastCurvature > std::numeric_limits<double>::epsilon()) {
    curvature.emplace(fine, first, last, leastCurvature);
  }
  // Starts in the middle of the arc, because most arcs are farthest from their chord there. So a
  // chord that fails does so early.
  auto const holdsAlong = [&](auto const& test) {
    int const middle = (first + last) / 2;
    for (int k = middle; k < last; k += step) {
      if (!test(k)) return false;
    }
    for (int k = middle - 1; k > first; k -= step) {
      if (!test(k)) return false;
    }
    return true;
  };
  return (!limitsDistance || holdsAlong([&](int k) { return chord.isClose(k); })) &&
         (fine.normals.empty() || holdsAlong([&](int k) { return chord.isWithinAngle(k); })) &&
         (!curvature || holdsAlong([&](int k) { return curvature->isEven(k); }));
}

bool BodyTessellator::testRemainingArc(TessellatorConfig const& config, int first, int from,
                                       int last, SurfaceTessData const& fine, double maxSqrDist,
                                       int step) const {
  Chord const chord(config, fine, first, last, maxSqrDist);
  for (int k = from; k < last; k += step) {
    if (!chord.isClose(k) || !chord.isWithinAngle(k)) return false;
  }
  return true;
}

int BodyTessellator::adaptIsolineArc(TessellatorConfig const& config, int start, int end,
                                     Array<SurfaceTessData> const& rows, int stride) const {
  double const maxSqrDist = config.maxDist() * config.maxDist();
  auto const passes = [&](int last) {
    return std::ranges::all_of(rows, [&](SurfaceTessData const& line) {
      return testArc(config, start, last, line, maxSqrDist, stride);
    });
  };
  // Tries `end` first, because most chords can reach it.
  if (end > start && passes(end)) return end;
  int low = start + 1, high = end;
  for (int middle = (low + high) / 2; middle > low; middle = (low + high) / 2) {
    (passes(middle) ? low : high) = middle;
  }
  return low;
}

}  // namespace pxg::geometry
