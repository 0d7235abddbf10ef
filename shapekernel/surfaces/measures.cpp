// Lengths of curves on a surface, its area, and the range of its normals.

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/interval_samples.h"
#include "shapekernel/surfaces/bezier_patches.h"
#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

namespace {

using Vec = Vec3<double>;

using Uv = Vec2<double>;

/// Divides the range from `start` to `end` into steps, as sampleIntervals does.
template <typename CountOf>
void divideRange(std::span<double const> knots, double start, double end, CountOf countOf,
                 Array<double>& parameters) {
  parameters.clear();
  if (!(end > start) || !std::isfinite(end - start)) return;
  sampleIntervals(knots, start, end, countOf, [&](double t) { parameters.push_back(t); });
}

/// Inserts the middle of each step.
void halveSteps(Array<double>& parameters) {
  if (parameters.size() < 2) return;
  std::size_t const last = parameters.size() - 1;
  parameters.resize(2 * last + 1);
  for (std::size_t i = last; i > 0; --i) {
    parameters[2 * i] = parameters[i];
    parameters[2 * i - 1] = (parameters[i - 1] + parameters[i]) * 0.5;
  }
}

/// Adds a parameter wherever a curve in the domain crosses a knot line of the surface, if the steps
/// are not much shorter than the distances between these lines.
///
/// The number of steps only depends on the length of the curve. A surface of many patches can have
/// a corner or a bend at each knot line, and long steps would skip them.
void addKnotCrossings(std::span<double const> knotsU, std::span<double const> knotsV,
                      NURBSCurve<Vec3<double>> const& curve, Array<double>& parameters) {
  constexpr std::size_t ENOUGH_STEPS = 8;  // steps from one knot line to the next
  std::size_t const numLines = knotsU.size() + knotsV.size() - 4;  // without the domain's sides
  if (parameters.size() < 2 || ENOUGH_STEPS * numLines < parameters.size()) return;
  // Crossings closer to a sample than this fraction of a step are left out. Their chords would be
  // so short that rounding errors decide their directions.
  constexpr double CLOSE = 1e-6;
  // A crossing is interpolated between two samples. That is exact for lines. For other curves,
  // Newton steps improve it.
  int const numNewtonSteps = curve.degree() == 1 && !curve.isRational() ? 0 : 2;
  Array<double> all = {parameters.front()};
  Uv from, to;
  curve.eval(from, parameters.front());
  for (std::size_t s = 1; s < parameters.size(); ++s, from = to) {
    double const start = parameters[s - 1], step = parameters[s] - start;
    curve.eval(to, parameters[s]);
    std::size_t const first = all.size();
    for (int const axis : {0, 1}) {
      std::span<double const> const knots = axis == 0 ? knotsU : knotsV;
      auto const [low, high] = std::minmax(from[axis], to[axis]);
      if (!(low < high)) continue;
      for (auto k = std::upper_bound(knots.begin(), knots.end(), low); k != knots.end(); ++k) {
        if (!(*k < high)) break;
        double t = start + (*k - from[axis]) / (to[axis] - from[axis]) * step;
        for (int i = 0; i < numNewtonSteps; ++i) {
          Uv uv, derivative;
          curve.evalD1(uv, derivative, t);
          double const next = t + (*k - uv[axis]) / derivative[axis];
          if (start < next && next < start + step) t = next;
        }
        all.push_back(t);
      }
    }
    std::sort(all.begin() + first, all.end());
    all.push_back(parameters[s]);
    auto const isClose = [&](double a, double b) { return b - a <= CLOSE * step; };
    all.erase(std::unique(all.begin() + (first - 1), all.end(), isClose), all.end());
    all.back() = parameters[s];
  }
  parameters.swap(all);
}

/// Calls visit(length) for the distance between every two successive points.
template <typename Visit>
void forChords(Array<Vec> const& points, Visit visit) {
  for (std::size_t i = 1; i < points.size(); ++i) visit((points[i] - points[i - 1]).length());
}

double lengthOf(Array<Vec> const& points) {
  double length = 0;
  forChords(points, [&](double chord) { length += chord; });
  return length;
}

}  // namespace

double NURBSSurface::measure(Array<double>& parameters, Array<Vec>& points, Array<Vec>* normals,
                             DomainCurve const& curve, Vec2<double> const& range,
                             double tolerance) const {
  parameters.clear();
  points.clear();
  if (normals) normals->clear();
  if (isEmpty() || curve.isEmpty()) return 0;
  double const epsilon = domainEpsilon(curve, tolerance) * 0.5;
  auto const countOf = [&](int i) { return curve.surfaceCurveNumSamplesForInterval(i, epsilon); };
  divideRange(curve.knots(), range.x, range.y, countOf, parameters);
  // If normals are wanted, no samples are added at corners: a surface has several normals there.
  if (!normals) addKnotCrossings(knotsU(), knotsV(), curve, parameters);
  halveSteps(parameters);
  points.resize(parameters.size());
  if (normals) normals->resize(parameters.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    Uv uv;
    curve.eval(uv, parameters[i]);
    if (normals) {
      evalNormal(points[i], (*normals)[i], uv);
    } else {
      eval(points[i], uv);
    }
  }
  return lengthOf(points);
}

double NURBSSurface::arcLength(Array<double>& parameters, Array<Vec>& points, double& longestChord,
                               DomainCurve const& curve, double start, double end,
                               double tolerance) const {
  double const length = arcLength(parameters, points, curve, start, end, tolerance);
  longestChord = 0;
  forChords(points, [&](double chord) { longestChord = std::max(longestChord, chord); });
  return length;
}

double NURBSSurface::arcLength(DomainCurve const& curve, double start, double end,
                               double tolerance) const {
  Array<double> parameters;
  Array<Vec> points;
  return arcLength(parameters, points, curve, start, end, tolerance);
}

double NURBSSurface::isolineLength(int axis, double start, double end, double tolerance) const {
  if (isEmpty()) return 0;
  auto const countOf = [&](int i) { return numSamplesForInterval(axis, i, tolerance * 0.5); };
  Array<double> parameters;
  divideRange(m_net.axes[axis].knots, start, end, countOf, parameters);
  halveSteps(parameters);
  Array<Vec> points(parameters.size());
  for (std::size_t i = 0; i < points.size(); ++i) evalFixedU(points[i], parameters[i]);
  return lengthOf(points);
}

bool NURBSSurface::isDegenerated(double minArea) const {
  return isEmpty() || area(std::sqrt(minArea), minArea) < minArea;
}

double NURBSSurface::area(double tolerance, double enough) const {
  double sum = 0;
  if (isEmpty()) return sum;
  int const features = enableEvaluation(EVAL_BEZIER | EVAL_FIXED_PARAMETER);
  tolerance = toleranceForGrid(tolerance);
  Array<double> parameters;
  Array<Vec> row, previous;
  for (int j = 0; j < numKnotIntervalsV() && sum < enough; ++j) {
    parameters.clear();
    int numRows = 1;
    for (int i = 0; i < numKnotIntervalsU(); ++i) {
      Vec2<int> counts;
      numSamplesForPatch(counts, i, j, tolerance);
      numRows = std::max(numRows, counts.y);
      double const step = (knotU(i + 1) - knotU(i)) / counts.x;
      for (int k = 0; k < counts.x; ++k) parameters.push_back(knotU(i) + k * step);
    }
    parameters.push_back(knotsU().back());
    PreparedParameters const prepared(m_net.axes[0], parameters);
    row.resize(parameters.size());
    for (int r = 0; r <= numRows && sum < enough; ++r) {
      previous.swap(row);
      row.resize(parameters.size());
      setFixedV(knotV(j) + r * ((knotV(j + 1) - knotV(j)) / numRows), 0);
      evalIsoline(prepared, 0, row);
      for (std::size_t i = 1; r > 0 && i < row.size(); ++i) {
        sum += (row[i] - previous[i - 1]).cross(row[i - 1] - previous[i]).length() / 2;
      }
    }
  }
  disableEvaluation(features);
  return sum;
}

void NURBSSurface::normalCone(Vec& axis, double& angle, double tolerance) const {
  axis = Vec();
  angle = 0;
  if (isEmpty()) return;
  int const features = enableEvaluation(EVAL_BEZIER | EVAL_FIXED_PARAMETER);
  tolerance = toleranceForGrid(tolerance);
  Array<double> u, v;
  parametrizationU(u, tolerance);
  parametrizationV(v, tolerance);
  Array<Vec> normals;
  for (double t : v) {
    setFixedV(t, 255);
    for (double s : u) {
      Vec point, normal;
      evalNormalFixedV(point, normal, s);
      if (normal == Vec()) continue;
      normals.push_back(normal);
      axis += normal;
    }
  }
  disableEvaluation(features);
  // If the normals cancel out, there is no mean direction, and the angle stays 0.
  if (!(axis.normalize(std::numeric_limits<double>::epsilon()) > 0)) return;
  double least = 1;
  for (Vec const& normal : normals) least = std::min(least, normal.dot(axis));
  angle = std::acos(std::max(least, -1.0));
}

// Variants of the functions above for u and v, or with other arguments.

double NURBSSurface::arcLength(Array<double>& parameters, Array<Vec>& points, Array<Vec>& normals,
                               DomainCurve const& curve, double start, double end,
                               double tolerance) const {
  return measure(parameters, points, &normals, curve, {start, end}, tolerance);
}

double NURBSSurface::arcLength(Array<double>& parameters, Array<Vec>& points,
                               DomainCurve const& curve, double start, double end,
                               double tolerance) const {
  return measure(parameters, points, nullptr, curve, {start, end}, tolerance);
}

double NURBSSurface::arcLength(Array<double>& parameters, Array<Vec>& points, Array<Vec>& normals,
                               DomainCurve const& curve, double tolerance) const {
  return measure(parameters, points, &normals, curve, curve.domainRange(), tolerance);
}

double NURBSSurface::arcLength(Array<double>& parameters, Array<Vec>& points, double& longestChord,
                               DomainCurve const& curve, double tolerance) const {
  Vec2<double> const range = curve.domainRange();
  return arcLength(parameters, points, longestChord, curve, range.x, range.y, tolerance);
}

double NURBSSurface::arcLength(Array<double>& parameters, Array<Vec>& points,
                               DomainCurve const& curve, double tolerance) const {
  return measure(parameters, points, nullptr, curve, curve.domainRange(), tolerance);
}

double NURBSSurface::arcLength(DomainCurve const& curve, double tolerance) const {
  Vec2<double> const range = curve.domainRange();
  return arcLength(curve, range.x, range.y, tolerance);
}

double NURBSSurface::arcLengthFixedU(double startV, double endV, double tolerance) const {
  return isolineLength(1, startV, endV, tolerance);
}

double NURBSSurface::arcLengthFixedV(double startU, double endU, double tolerance) const {
  return isolineLength(0, startU, endU, tolerance);
}

double NURBSSurface::surfaceArea(double tolerance) const {
  return area(tolerance, std::numeric_limits<double>::infinity());
}

}  // namespace pxg::geometry
