#include "shapekernel/surfaces/axis.h"

#include <algorithm>
#include <cmath>

#include "shapekernel/curves/bspline_bases.h"
#include "shapekernel/foundation/small_array.h"

namespace pxg::geometry {

bool Axis::set(int newDegree, int numKnots, double const* newKnots, int const* newMultiplicities,
               double tolerance) {
  std::span<int const> const given(newMultiplicities, std::max(0, numKnots));
  numPoints = newDegree < 1 ? 0 : numDefinedPoints(newDegree, given);
  if (numPoints == 0) return false;
  degree = newDegree;
  knots.assign(newKnots, newKnots + numKnots);
  multiplicities.assign(given.begin(), given.end());
  return separateKnots(knots, tolerance);
}

math::Vec2<double> Axis::domain() const {
  if (knots.empty()) return {};
  KnotVector const all = vector();
  return {knots[all.firstValid()], knots[all.lastValid()]};
}

bool Axis::isBezierSpline() const {
  for (int i = 0, last = numIntervals(); i <= last; ++i) {
    if (multiplicities[i] < degree + (i == 0 || i == last)) return false;
  }
  return true;
}

bool Axis::isClamped() const {
  return !knots.empty() && multiplicities.front() > degree && multiplicities.back() > degree;
}

double Axis::wrappedByPeriod(double t) const {
  if (!std::isfinite(period) || !std::isfinite(t) || knots.empty()) return t;
  double const first = knots.front(), last = knots.back();
  if (t < first) t += std::ceil((first - t) / period) * period;
  if (t > last) t -= std::ceil((t - last) / period) * period;
  // If the surface was cut out of a periodic one, its domain may be shorter than the period. Then t
  // may lie before the domain, and t + period behind it. The closer of the two is used.
  if (t < first && t + period - last < first - t) t += period;
  // A very large parameter has too few digits left to tell its position within the period. It
  // becomes the start of the domain.
  return std::abs(t - first) <= range() + period ? t : first;
}

SmallArray<int, 16> Axis::firstPoints() const {
  SmallArray<int, 16> first(std::max(0, numIntervals()));
  int position = -1 - degree;
  for (std::size_t i = 0; i < first.size(); ++i) first[i] = position += multiplicities[i];
  return first;
}

int Axis::computeFactors(double t, int numDerivatives, Array<double> const& unrolled,
                         double* rows) const {
  if (int(unrolled.size()) == numPoints + degree + 1) {
    int const first =
        findInterval(t, {unrolled.data() + degree, std::size_t(numPoints - degree) + 1});
    computeBSplineBases(t, degree, unrolled.data() + degree + first, numDerivatives, rows);
    return first;
  }
  // Copies only the knots around t, because no others affect the factors.
  KnotVector const all = vector();
  int const first = all.unrolledPosition(all.findValidInterval(t)) - degree;
  SmallArray<double, 16> around(2 * degree + 1);
  all.unroll(first, {around.data(), around.size()});
  computeBSplineBases(t, degree, around.data() + degree, numDerivatives, rows);
  return first;
}

}  // namespace pxg::geometry
