// Computes how densely a surface must be sampled for a tolerance, and what follows from that:
// parameters of samples, tolerances in the domain, and the bounding box in space.
//
// The bend of a patch along u or v is an upper bound for the distance between the patch and a
// single chord in that direction. If the patch is divided into n equal steps, the bound falls to
// the bend divided by n squared.

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/interval_samples.h"
#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/surface_caches.h"

namespace pxg::geometry {

namespace {

/// The largest number of samples in a grid over a whole surface, however small the tolerance is.
constexpr double MOST_GRID_POINTS = 1 << 21;

/// Returns the number of steps for which the chords stay within the tolerance, limited to the range
/// from `least` to `most`. `bend` is an upper bound for the distance between the surface and a
/// single chord. Returns `least` if the number isn't finite, for example if the tolerance is 0.
double countSamples(double bend, double tolerance, int least, double most) {
  double const count = std::trunc(std::sqrt(bend / tolerance) + 0.5);
  return std::isfinite(count) ? std::clamp<double>(count, least, most) : least;
}

void appendSteps(Array<double>& parameters, double t, double step, int count) {
  std::size_t const first = parameters.size();
  parameters.resize(first + count);
  for (int k = 0; k < count; ++k, t += step) parameters[first + k] = t;
}

/// Divides the range from `start` to `end` into steps. Each knot interval is divided separately, so
/// that there is a sample at each knot. countOf(interval) returns the number of steps for a whole
/// interval. An interval that lies only partly in the range gets fewer steps accordingly, but no
/// interval gets fewer than two. An interval is left out if the part in the range is no longer than
/// epsilon.
///
/// If `parameters` isn't null, appends the start of each step, and finally `end`. Returns the
/// number that numSamplesU and numSamplesV return for a range. It is not the number of steps: it is
/// smaller by one for each interval except the last.
template <typename CountOf>
int sampleRange(std::span<double const> knots, double start, double end, double epsilon,
                CountOf countOf, Array<double>* parameters) {
  int const first = findInterval(start, knots), last = findInterval(end, knots);
  int total = 0;
  for (int i = first; i <= last && i + 1 < int(knots.size()); ++i) {
    double from = knots[i], length = knots[i + 1] - from, count = countOf(i);
    if (i == first) {
      double const rest = knots[i + 1] - start;
      count = std::trunc(rest / length * count + 0.5);
      from = start;
      length = rest;
      if (std::abs(rest) <= epsilon) {
        if (parameters && parameters->empty()) parameters->push_back(start);
        continue;
      }
    }
    if (i == last) {
      count = std::trunc((end - from) / length * count + 0.5);
      length = end - from;
      if (std::abs(length) <= epsilon) continue;
    }
    int const n = int(std::min<double>(std::max(2.0, count), MOST_SAMPLES));
    total += i == last ? n : n - 1;
    if (!parameters) continue;
    appendSteps(*parameters, from, length / n, n + (i == last));
  }
  if (parameters) {
    if (parameters->empty()) parameters->push_back(start);
    if (parameters->size() == 1) parameters->push_back(end);
    parameters->back() = end;
  }
  return total;
}

/// Computes the parameters that divide every knot interval into countOf(interval) equal steps.
template <typename CountOf>
void sampleKnots(std::span<double const> knots, CountOf countOf, Array<double>& parameters) {
  parameters.clear();
  for (std::size_t i = 0; i + 1 < knots.size(); ++i) {
    int const n = countOf(int(i));
    appendSteps(parameters, knots[i], (knots[i + 1] - knots[i]) / n, n);
  }
  if (!knots.empty()) parameters.push_back(knots.back());
}

}  // namespace

auto NURBSSurface::estimates() const -> SampleEstimates const& {
  if (known().estimates.isEmpty()) {
    known().estimates = isBezierEvalEnabled() ? SampleEstimates(m_net, caches().patches)
                                              : SampleEstimates(m_net, BezierPatches(m_net));
    known().patchSamples = PatchSamples(known().estimates.boxes.size());
  }
  return known().estimates;
}

int NURBSSurface::numSamplesForInterval(int axis, int interval, double tolerance) const {
  auto const& bends = estimates().intervals[axis];
  if (std::size_t(interval) >= bends.size()) return 1;
  return int(countSamples(bends[interval], tolerance, bends.size() == 1 ? 2 : 1,
                          std::max(2.0, MOST_SAMPLES / double(bends.size()))));
}

void NURBSSurface::numSamplesForPatch(Vec2<int>& counts, int intervalU, int intervalV,
                                      double tolerance) const {
  int const intervals[2] = {intervalU, intervalV};
  int const numU = m_net.axes[0].numIntervals();
  Vec2<double> const bend = estimates().bends[intervalU + std::size_t(intervalV) * numU];
  for (int axis : {0, 1}) {
    int const last = m_net.axes[axis].numIntervals() - 1;
    counts[axis] = int(countSamples(bend[axis], tolerance, intervals[axis] == last ? 2 : 1,
                                    std::max(2.0, MOST_SAMPLES / (last + 1.0))));
  }
}

int NURBSSurface::numSamples(int axis, double tolerance) const {
  int sum = 0;
  for (int i = 0; i < m_net.axes[axis].numIntervals(); ++i) {
    sum += numSamplesForInterval(axis, i, tolerance);
  }
  return sum;
}

int NURBSSurface::numSamples(int axis, double start, double end, double tolerance) const {
  auto const countOf = [&](int i) { return numSamplesForInterval(axis, i, tolerance); };
  return sampleRange(m_net.axes[axis].knots, start, end, m_nurbsEpsilon, countOf, nullptr);
}

void NURBSSurface::parametrization(int axis, Array<double>& parameters, double tolerance) const {
  auto const countOf = [&](int i) { return numSamplesForInterval(axis, i, tolerance); };
  sampleKnots(m_net.axes[axis].knots, countOf, parameters);
}

void NURBSSurface::parametrization(int axis, Array<double>& parameters, double start, double end,
                                   double tolerance, bool clearFirst) const {
  if (clearFirst) parameters.clear();
  auto const countOf = [&](int i) { return numSamplesForInterval(axis, i, tolerance); };
  sampleRange(m_net.axes[axis].knots, start, end, m_nurbsEpsilon, countOf, &parameters);
}

void NURBSSurface::curveParametrization(Array<double>& parameters, DomainCurve const& curve,
                                        double tolerance) const {
  parameters.clear();
  if (curve.isEmpty()) return;
  double const epsilon = domainEpsilon(curve, tolerance);
  auto const countOf = [&](int i) { return curve.surfaceCurveNumSamplesForInterval(i, epsilon); };
  sampleKnots(curve.knots(), countOf, parameters);
}

void NURBSSurface::curveParametrization(Array<double>& parameters, DomainCurve const& curve,
                                        double start, double end, double tolerance) const {
  parameters.clear();
  if (curve.isEmpty()) return;
  double const epsilon = domainEpsilon(curve, tolerance);
  auto const countOf = [&](int i) { return curve.surfaceCurveNumSamplesForInterval(i, epsilon); };
  sampleRange(curve.knots(), start, end, m_nurbsEpsilon, countOf, &parameters);
}

double NURBSSurface::toleranceForGrid(double tolerance) const {
  SampleEstimates const& known = estimates();
  double mostPoints = 1;
  for (int axis : {0, 1}) {
    // An interval never gets more than mostSamples samples. A tolerance below `least` would not
    // lead to more samples, so it is raised to `least`.
    double const numIntervals = double(known.intervals[axis].size());
    double const mostSamples = MOST_SAMPLES / numIntervals;
    double const least = known.strongest[axis] / (mostSamples * mostSamples);
    if (least > tolerance) tolerance = least;
  }
  // Computes an upper bound for the number of points in the grid. The number of samples of one knot
  // interval is at most 1 + sqrt(bend / tolerance).
  for (int axis : {0, 1}) {
    mostPoints *= known.intervals[axis].size() + 1 + known.sumOfRoots[axis] / std::sqrt(tolerance);
  }
  if (mostPoints < MOST_GRID_POINTS) return tolerance;
  auto const countPoints = [&] {
    return double(numSamples(0, tolerance)) * double(numSamples(1, tolerance));
  };
  for (double count = countPoints(), before = count + 1;
       count > MOST_GRID_POINTS && count < before;) {
    tolerance *= count / MOST_GRID_POINTS;
    before = count;
    count = countPoints();
  }
  return tolerance;
}

Vec2<int> NURBSSurface::intervalsWithin(int axis, BoundingBox<Uv> const& box) const {
  std::span<double const> const knots = m_net.axes[axis].knots;
  int const first = findInterval(box.min[axis], knots), last = findInterval(box.max[axis], knots);
  // On a periodic surface, a box may extend across the end of the domain. Then only its part before
  // this end is used.
  return {first, last < first ? m_net.axes[axis].numIntervals() - 1 : last};
}

double NURBSSurface::domainEpsilon(int intervalU, int intervalV, double, double, double, double,
                                   double distance) const {
  return estimates().steps.stepOn(intervalU, intervalV, distance, m_nurbsEpsilon);
}

double NURBSSurface::domainEpsilon(BoundingBox<Uv> const& box, double distance) const {
  if (isEmpty()) return std::numeric_limits<double>::max();
  Vec2<int> const u = intervalsWithin(0, box), v = intervalsWithin(1, box);
  return std::max(estimates().steps.shortestStep({u.x, v.x}, {u.y, v.y}, distance, m_nurbsEpsilon),
                  m_nurbsEpsilon);
}

double NURBSSurface::domainEpsilon(DomainCurve const& curve, double distance) const {
  return domainEpsilon(curve.boundingBox(), distance);
}

double NURBSSurface::domainEpsilon(double distance) const {
  return domainEpsilon(boundingBox2D(), distance);
}

Vec2<int> NURBSSurface::textureSize(BoundingBox<Uv> const& box, double texelSize) const {
  Vec2<int> size;
  if (isEmpty()) return size;
  Vec2<int> const within[2] = {intervalsWithin(0, box), intervalsWithin(1, box)};
  for (int axis : {0, 1}) {
    std::span<double const> const knots = m_net.axes[axis].knots;
    Vec2<int> const across = within[1 - axis];
    double sum = 0;
    for (int i = within[axis].x; i <= within[axis].y; ++i) {
      double const overlap =
          std::min(box.max[axis], knots[i + 1]) - std::max(knots[i], box.min[axis]);
      double const factor = overlap / texelSize / (knots[i + 1] - knots[i]);
      double largest = 0;
      for (int j = across.x; j <= across.y; ++j) {
        std::size_t const patch = axis == 0 ? i + std::size_t(j) * m_net.axes[0].numIntervals()
                                            : j + std::size_t(i) * m_net.axes[0].numIntervals();
        largest = std::max(largest, std::ceil(factor * estimates().steps.patch(patch).along[axis]));
      }
      sum += largest;
    }
    size[axis] = int(std::min<double>(sum, std::numeric_limits<int>::max()));
  }
  return size;
}

BoundingBox<NURBSSurface::Vec> const& NURBSSurface::boundingBox3D(double tolerance) const {
  if (!caches().boxes.isSpaceKnown) computeBoundingBox3D(tolerance);
  return caches().boxes.space;
}

// Samples the isolines at the v knots first. After that, the box usually contains most patches
// completely, so these needn't be sampled.
void NURBSSurface::computeBoundingBox3D(double tolerance) const {
  caches().boxes.space = {};
  caches().boxes.isSpaceKnown = true;
  if (isEmpty()) return;
  int const features = enableEvaluation(EVAL_BEZIER | EVAL_FIXED_PARAMETER);
  tolerance = toleranceForGrid(tolerance);
  Array<double> u, v;
  parametrizationU(u, tolerance);
  parametrizationV(v, tolerance);
  PreparedParameters const preparedU(m_net.axes[0], u);

  BoundingBox<Vec>& box = caches().boxes.space;
  Array<Vec> points(u.size());
  auto const add = [&](std::size_t first, std::size_t count) {
    evalIsoline(preparedU, first, {points.data(), count});
    for (std::size_t i = 0; i < count; ++i) box.extend(points[i]);
  };
  for (double knot : knotsV()) {
    setFixedV(knot, 0);
    add(0, u.size());
  }
  std::size_t row = 0;
  for (int j = 0; j < numKnotIntervalsV(); ++j) {
    std::size_t const nextRow = row + numSamplesForIntervalV(j, tolerance);
    // For each patch that may extend the box: the index of its first sample in a row of samples,
    // and the number of its samples in the row.
    Array<Vec2<std::size_t>> open;
    std::size_t column = 0;
    for (int i = 0; i < numKnotIntervalsU(); ++i) {
      std::size_t const count = numSamplesForIntervalU(i, tolerance);
      BoundingBox<Vec> const patch =
          transformedBox(estimates().boxes[i + std::size_t(j) * numKnotIntervalsU()]);
      if (!box.contains(patch.min) || !box.contains(patch.max)) {
        open.emplace_back(column, count + 1);
      }
      column += count;
    }
    for (++row; row < nextRow && !open.empty(); ++row) {
      setFixedV(v[row], 0);
      for (auto const& samples : open) add(samples.x, samples.y);
    }
    row = nextRow;
  }
  disableEvaluation(features);
}

void NURBSSurface::insertSurfaceParams(Array<double>& parameters, Array<Uv>& uvs,
                                       Array<double> const& isoValues, DomainCurve const& curve,
                                       double tolerance, int axis) const {
  insertSurfaceParams(parameters, isoValues, curve, tolerance, axis);
  uvs.resize(parameters.size());
  for (std::size_t i = 0; i < parameters.size(); ++i) curve.eval(uvs[i], parameters[i]);
}

void NURBSSurface::insertSurfaceParams(Array<double>& parameters, Array<double> const& isoValues,
                                       DomainCurve const& curve, double tolerance, int axis) const {
  double const epsilon = domainEpsilon(curve, tolerance);
  if (parameters.empty()) {
    Vec2<double> const range = curve.domainRange();
    parameters = {range.x, range.y};
  }

  Array<double> found, samples;
  Array<Uv> points;
  /// Returns the parameter at which the curve reaches the value between samples k - 1 and k. If
  /// both samples lie within the tolerance of that point, returns the parameter of the nearer one.
  auto const findCrossing = [&](std::size_t k, double value) {
    Uv const &a = points[k - 1], &b = points[k];
    double const s = (value - a[axis]) / (b[axis] - a[axis]);
    Uv wanted = a + s * (b - a), reached;
    wanted[axis] = value;
    double t = (1 - s) * samples[k - 1] + s * samples[k];
    curve.findParameterOrd(t, reached, wanted, axis, m_nurbsEpsilon, epsilon, true);
    if (std::abs(value - reached[axis]) > m_nurbsEpsilon) {
      curve.findParameterOrd(t, reached, wanted, axis, m_nurbsEpsilon, epsilon, false);
    }
    reached[axis] = value;
    Vec crossing, before, after;
    eval(crossing, reached);
    eval(before, a);
    eval(after, b);
    double const squared = tolerance * tolerance;
    if ((before - crossing).squaredLength() < squared &&
        (after - crossing).squaredLength() < squared) {
      return std::abs(value - b[axis]) > std::abs(value - a[axis]) ? samples[k - 1] : samples[k];
    }
    return t;
  };
  for (std::size_t i = 0; i + 1 < parameters.size(); ++i) {
    curve.arcLength(samples, points, parameters[i], parameters[i + 1], epsilon);
    for (double value : isoValues) {
      for (std::size_t k = 1; k < points.size(); ++k) {
        double const a = points[k - 1][axis], b = points[k][axis];
        bool const isCrossed = (a >= value && value > b) || (a <= value && value < b);
        if (!isCrossed || std::abs(b - a) <= m_nurbsEpsilon) continue;
        found.push_back(findCrossing(k, value));
        break;
      }
    }
  }
  parameters.insert(parameters.end(), found.begin(), found.end());
  std::sort(parameters.begin(), parameters.end());
  parameters.erase(std::unique(parameters.begin(), parameters.end(), equalPredicate),
                   parameters.end());
}

// Variants of the functions above for u and v.

int NURBSSurface::numSamplesForIntervalU(int interval, double tolerance) const {
  return numSamplesForInterval(0, interval, tolerance);
}

int NURBSSurface::numSamplesForIntervalV(int interval, double tolerance) const {
  return numSamplesForInterval(1, interval, tolerance);
}

int NURBSSurface::numSamplesU(double tolerance) const { return numSamples(0, tolerance); }
int NURBSSurface::numSamplesV(double tolerance) const { return numSamples(1, tolerance); }

int NURBSSurface::numSamplesU(double start, double end, double tolerance) const {
  return numSamples(0, start, end, tolerance);
}

int NURBSSurface::numSamplesV(double start, double end, double tolerance) const {
  return numSamples(1, start, end, tolerance);
}

void NURBSSurface::parametrizationU(Array<double>& parameters, double tolerance) const {
  parametrization(0, parameters, tolerance);
}

void NURBSSurface::parametrizationV(Array<double>& parameters, double tolerance) const {
  parametrization(1, parameters, tolerance);
}

void NURBSSurface::parametrizationU(Array<double>& parameters, double start, double end,
                                    double tolerance, bool clearFirst) const {
  parametrization(0, parameters, start, end, tolerance, clearFirst);
}

void NURBSSurface::parametrizationV(Array<double>& parameters, double start, double end,
                                    double tolerance, bool clearFirst) const {
  parametrization(1, parameters, start, end, tolerance, clearFirst);
}

void NURBSSurface::insertSurfaceParamsU(Array<double>& parameters, Array<Uv>& uvs,
                                        Array<double> const& isoValues, DomainCurve const& curve,
                                        double tolerance) const {
  insertSurfaceParams(parameters, uvs, isoValues, curve, tolerance, 0);
}

void NURBSSurface::insertSurfaceParamsV(Array<double>& parameters, Array<Uv>& uvs,
                                        Array<double> const& isoValues, DomainCurve const& curve,
                                        double tolerance) const {
  insertSurfaceParams(parameters, uvs, isoValues, curve, tolerance, 1);
}

void NURBSSurface::insertSurfaceParamsU(Array<double>& parameters, Array<double> const& isoValues,
                                        DomainCurve const& curve, double tolerance) const {
  insertSurfaceParams(parameters, isoValues, curve, tolerance, 0);
}

void NURBSSurface::insertSurfaceParamsV(Array<double>& parameters, Array<double> const& isoValues,
                                        DomainCurve const& curve, double tolerance) const {
  insertSurfaceParams(parameters, isoValues, curve, tolerance, 1);
}

}  // namespace pxg::geometry
