// Sets and copies the definition of a curve: degree, control points, weights, knots, flags and
// tolerances. Updates the data that depends on them, such as the bounding box.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

template <typename V>
NURBSCurve<V>::~NURBSCurve() = default;

template <typename V>
NURBSCurve<V>::NURBSCurve(NURBSCurve const& other) : ParametricCurve<V>(other) {
  copy(other);
}

template <typename V>
NURBSCurve<V>& NURBSCurve<V>::operator=(NURBSCurve const& other) {
  copy(other);
  return *this;
}

template <typename V>
NURBSCurve<V>::NURBSCurve(int degree, Array<Point> const& points, Array<double> const& weights,
                          Array<double> const& knots, Array<int> const& multiplicities) {
  setCurve(degree, points, weights, knots, multiplicities);
}

template <typename V>
NURBSCurve<V>::NURBSCurve(int degree, Array<V> const& points, Array<double> const& knots,
                          Array<int> const& multiplicities) {
  setCurve(degree, points, knots, multiplicities);
}

template <typename V>
NURBSCurve<V>::NURBSCurve(int degree, Point const* points, double const* weights, int numKnots,
                          double const* knots, int const* multiplicities) {
  setCurve(degree, points, weights, numKnots, knots, multiplicities);
}

template <typename V>
NURBSCurve<V>::NURBSCurve(int degree, V const* points, int numKnots, double const* knots,
                          int const* multiplicities) {
  setCurve(degree, points, numKnots, knots, multiplicities);
}

template <typename V>
void NURBSCurve<V>::setCurve(int degree, Array<Point> const& points, Array<double> const& weights,
                             Array<double> const& knots, Array<int> const& multiplicities) {
  // A mismatch between the list sizes isn't reported. It becomes a knot count of 0 in the call
  // below, so no element of a list that is too short is read.
  bool const fits = knots.size() == multiplicities.size() &&
                    points.size() == std::size_t(numDefinedPoints(degree, multiplicities)) &&
                    (weights.empty() || weights.size() == points.size());
  setCurve(degree, points.data(), weights.empty() ? nullptr : weights.data(),
           fits ? int(knots.size()) : 0, knots.data(), multiplicities.data());
}

template <typename V>
void NURBSCurve<V>::setCurve(int degree, Array<V> const& points, Array<double> const& knots,
                             Array<int> const& multiplicities) {
  bool const fits = knots.size() == multiplicities.size() &&
                    points.size() == std::size_t(numDefinedPoints(degree, multiplicities));
  setCurve(degree, points.data(), fits ? int(knots.size()) : 0, knots.data(),
           multiplicities.data());
}

template <typename V>
void NURBSCurve<V>::setCurve(int degree, Point const* points, double const* weights, int numKnots,
                             double const* knots, int const* multiplicities) {
  int const n = numDefinedPoints(degree, {multiplicities, std::size_t(std::max(0, numKnots))});
  m_points.assign(points, points + n);
  // Without weights the count is 0, so the lambda never reads the null pointer. The points arrive
  // without their weights multiplied in, and the `true` below makes setCurveCommon() do that.
  setWeights(weights ? n : 0, [&](int i) { return weights[i]; });
  setCurveCommon(degree, numKnots, knots, multiplicities, true);
}

template <typename V>
void NURBSCurve<V>::setCurve(int degree, V const* points, int numKnots, double const* knots,
                             int const* multiplicities) {
  int const n = numDefinedPoints(degree, {multiplicities, std::size_t(std::max(0, numKnots))});
  m_points.resize(n);
  for (int i = 0; i < n; ++i) {
    // The last component of a V is the weight, and the coordinates before it are already
    // multiplied by it. So they are copied as they are, and setCurveCommon() gets `false`.
    for (int c = 0; c < DIMENSION; ++c) m_points[i][c] = points[i][c];
  }
  setWeights(n, [&](int i) { return points[i][DIMENSION]; });
  setCurveCommon(degree, numKnots, knots, multiplicities, false);
}

/// Stores the weights if at least one of them differs from 1. Otherwise the curve isn't rational.
template <typename V>
template <typename WeightAt>
void NURBSCurve<V>::setWeights(int count, WeightAt weightAt) {
  m_rational = false;
  for (int i = 0; i < count && !m_rational; ++i) {
    // The negated comparison is also true for NaN. Such a weight is therefore stored, and
    // setCurveCommon() finds it and rejects the curve.
    m_rational = !(std::abs(1 - weightAt(i)) <= m_nurbsEpsilon);
  }
  m_weights.resize(m_rational ? count : 0);
  for (std::size_t i = 0; i < m_weights.size(); ++i) m_weights[i] = weightAt(int(i));
}

// Expects m_points and m_weights to be set already. A failed check leaves an empty curve, not the
// previous one. Closed and periodic flags are reset here, so setPeriodic() has to be called after
// setCurve().
template <typename V>
void NURBSCurve<V>::setCurveCommon(int degree, int numKnots, double const* knots,
                                   int const* multiplicities, bool multiplyByWeights) {
  m_closed = m_periodic = false;
  m_period = 0;
  bool isValid = !m_points.empty() && std::all_of(m_weights.begin(), m_weights.end(),
                                                  [](double w) { return std::isfinite(w); });
  if (isValid) {
    m_degree = degree;
    m_knots.assign(knots, knots + numKnots);
    m_knotMultiplicities.assign(multiplicities, multiplicities + numKnots);
    isValid = separateKnots({m_knots.data(), m_knots.size()}, m_nurbsEpsilon);
  }
  if (!isValid) {
    clear();
    return;
  }
  if (multiplyByWeights) {
    // From here on the curve holds weighted points: (2, 3) with weight 0.5 is stored as (1, 1.5).
    // A curve that isn't rational has no weights, so the loop does nothing.
    for (std::size_t i = 0; i < m_weights.size(); ++i) m_points[i] *= m_weights[i];
  }
  updateCommon(true);
}

template <typename V>
void NURBSCurve<V>::copy(NURBSCurve const& other) {
  if (this == &other) return;
  copyWithoutStuff(other);
  if (other.m_edits.isEditing) {
    // While `other` is being edited, the data that speeds up its evaluation may be outdated. So
    // this curve computes such data itself instead of copying it.
    enableStuff(other.getEnabledStuff());
  } else {
    m_unrolled = other.m_unrolled;
    m_bezier = other.m_bezier;
    m_numSamplesEstimation = other.m_numSamplesEstimation;
  }
}

// Copies the definition but leaves all evaluation features disabled, which suits temporary curves
// that are still to be cut or joined. Callers that need the features enable them afterwards, as
// split() does.
template <typename V>
void NURBSCurve<V>::copyWithoutStuff(NURBSCurve const& other) {
  if (this == &other) return;
  // Has to come before the definition changes, because the evaluation data of this curve describes
  // the old points and knots.
  disableStuff(getEnabledStuff());
  m_degree = other.m_degree;
  m_points = other.m_points;
  m_weights = other.m_weights;
  m_knots = other.m_knots;
  m_knotMultiplicities = other.m_knotMultiplicities;
  m_closed = other.m_closed;
  m_periodic = other.m_periodic;
  m_period = other.m_period;
  m_rational = other.m_rational;
  m_boundingBoxValid = other.m_boundingBoxValid;
  m_boundingBox = other.m_boundingBox;
  m_nurbsEpsilon = other.m_nurbsEpsilon;
  m_nurbsPointEpsilon = other.m_nurbsPointEpsilon;
  m_nurbsG1MaxAngle = other.m_nurbsG1MaxAngle;
  // The corners and the bounding box are copied together with their valid flags, so whatever
  // `other` has already computed isn't computed again.
  m_g1DiscontinuitiesValid = other.m_g1DiscontinuitiesValid;
  m_g1Discontinuities = other.m_g1Discontinuities;
}

template <typename V>
void NURBSCurve<V>::clear() {
  // The qualified name calls the version of this class without virtual dispatch. Constructors can
  // get here too, through a setCurve() that fails.
  NURBSCurve::disableEvaluation(int(getEnabledStuff()));
  m_points = {};
  m_weights = {};
  m_knots = {};
  m_knotMultiplicities = {};
  m_rational = false;
  updateCommon(true);
}

template <typename V>
void NURBSCurve<V>::compactMemory() {
  m_points.shrink_to_fit();
  m_weights.shrink_to_fit();
  m_knots.shrink_to_fit();
  m_knotMultiplicities.shrink_to_fit();
  m_numSamplesEstimation.clearCapacity();
}

template <typename V>
unsigned int NURBSCurve<V>::sizeInMemory(bool withCaches) const {
  std::size_t size = sizeof(*this) + m_points.allocatedBytes() + m_weights.allocatedBytes() +
                     m_knots.allocatedBytes() + m_knotMultiplicities.allocatedBytes() +
                     m_numSamplesEstimation.capacity() * sizeof(IntervalEstimate);
  if (withCaches) {
    // Adds an estimate of the memory for the data that speeds up evaluation. The real size may
    // differ, because the formulas don't follow the present layout of this data.
    std::size_t const n = m_points.size(), k = order(), knots = m_knots.size();
    // With degree 3 and 10 points, k is 4 and this adds 10 + 16 + 32 = 58 doubles.
    if (isNurbsEvalEnabled()) size += sizeof(double) * (n + k * k + 8 * k);
    if (isBezierEvalEnabled()) {
      std::size_t const points = knots * m_degree + 1;
      size += 2 * sizeof(Point) * points;
      size += sizeof(double) * (m_rational ? 2 * points : knots - 1);
    }
  }
  // The sum is built as a size_t and capped here, so a huge curve reports the largest unsigned int
  // instead of a small wrapped number.
  return static_cast<unsigned int>(
      std::min<std::size_t>(size, std::numeric_limits<unsigned int>::max()));
}

template <typename V>
void NURBSCurve<V>::endEdit() {
  m_edits.isEditing = false;
  // During an edit, setPoint() leaves out this check, so it is made up for here, once for all
  // changed points. The flag is cleared first so that the update no longer counts as part of the
  // edit.
  checkWeights();
}

// The index counts distinct knots, not their repeated copies. The value isn't compared with its
// neighbours, so the caller has to keep the knots increasing. The bounding box stays valid because
// it depends on the control points alone.
template <typename V>
void NURBSCurve<V>::setKnot(int index, double value) {
  m_knots[index] = value;
  m_g1DiscontinuitiesValid = false;
  updateStuff();
}

// Takes the point without its weight multiplied in. A weight other than 1 first makes the whole
// curve rational, with weight 1 for the other points. Outside an edit, setting that weight back to
// 1 drops the weights again.
template <typename V>
void NURBSCurve<V>::setPoint(int index, Point const& point, double weight) {
  if (!m_rational && std::abs(1 - weight) > m_nurbsEpsilon) makeRational();
  m_points[index] = point;
  if (m_rational) {
    m_points[index] *= weight;
    m_weights[index] = weight;
  }
  invalidateBoundingBox(1);
  m_g1DiscontinuitiesValid = false;
  if (!m_edits.isEditing) checkWeights();
}

template <typename V>
void NURBSCurve<V>::setPeriodic(bool periodic) {
  Vec2<double> const domain = domainRange();
  // A domain from 2 to 5 gives the period 3. Switching periodicity off stores 0.
  setPeriodic(periodic, periodic ? domain.y - domain.x : 0);
}

template <typename V>
void NURBSCurve<V>::setPeriodic(bool periodic, double period) {
  m_periodic = periodic;
  m_period = period;
}

template <typename V>
NURBSCurve<V>& NURBSCurve<V>::translate(Point const& offset) {
  // The stored points are weighted, so the offset has to be weighted too. A coordinate 4 with
  // weight 2 is stored as 8; an offset of 1 makes it 10, and 10 / 2 = 5. Corners stay valid,
  // because moving a curve doesn't change its angles.
  for (int i = 0; i < numPoints(); ++i) m_points[i] += pointWeight(i) * offset;
  invalidateBoundingBox(1);
  updateStuff();
  return *this;
}

template <typename V>
void NURBSCurve<V>::makeRational() {
  if (m_rational) return;
  // The points need no change, because multiplying by the weight 1 leaves them as they are.
  m_weights.resize(m_points.size(), 1.0);
  m_rational = true;
  updateStuff();
}

// Returns whether the curve is non-rational afterwards. Unlike checkWeights(), it accepts any
// common weight: if all weights are 2, the points are divided by 2 and the weights dropped. A
// common weight of 0 is refused because of that division.
template <typename V>
bool NURBSCurve<V>::makeNonRational() {
  if (!m_rational) return true;
  if (!m_weights.empty() && m_weights[0] == 0) return false;
  for (double w : m_weights) {
    if (!(std::abs(w - m_weights[0]) <= std::numeric_limits<double>::epsilon())) return false;
  }
  for (Point& point : m_points) point /= m_weights[0];
  m_weights = {};
  m_rational = false;
  updateStuff();
  return true;
}

template <typename V>
void NURBSCurve<V>::checkWeights() {
  if (m_rational && std::all_of(m_weights.begin(), m_weights.end(),
                                [&](double w) { return std::abs(1 - w) <= m_nurbsEpsilon; })) {
    m_weights = {};
    m_rational = false;
  }
  // Runs even if the weights stay, because setPoint() and endEdit() rely on this call to update
  // the evaluation data after their changes.
  updateStuff();
}

template <typename V>
int NURBSCurve<V>::knotMultiplicity(double t, double tolerance) const {
  unsigned int const i = findKnotIdx(t, tolerance);
  // As the index is unsigned, a negative result of the search becomes a huge number, fails the
  // test and gives multiplicity 0.
  return i < m_knots.size() ? m_knotMultiplicities[i] : 0;
}

// Returns the form that the setCurve() overloads for V expect, with weighted coordinates followed
// by the weight.
template <typename V>
V NURBSCurve<V>::homogeneousPoint(int i) const {
  V result;
  for (int c = 0; c < DIMENSION; ++c) result[c] = m_points[i][c];
  result[DIMENSION] = pointWeight(i);
  return result;
}

template <typename V>
double NURBSCurve<V>::homogeneousPointOrd(int i, int coordinate) const {
  // The casts turn a negative coordinate into a large one. With DIMENSION 2, both 2 and -1
  // therefore give the weight.
  return unsigned(coordinate) < unsigned(DIMENSION) ? m_points[i][coordinate] : pointWeight(i);
}

template <typename V>
bool NURBSCurve<V>::isEqual(NURBSCurve const& other, double tolerance) const {
  if (m_degree != other.m_degree || numPoints() != other.numPoints() ||
      m_rational != other.m_rational || numKnots() > other.numKnots()) {
    return false;
  }
  for (int i = 0; i < numPoints(); ++i) {
    // Compares the points as stored, with their weights multiplied in, so the tolerance applies to
    // the weighted coordinates.
    if (!m_points[i].isEqual(other.m_points[i], tolerance, math::EQUAL_DISTANCE) ||
        !(std::abs(pointWeight(i) - other.pointWeight(i)) <= tolerance)) {
      return false;
    }
  }
  // std::equal() gets no end for the second list. The knot count test at the top keeps it from
  // reading past that end.
  return std::equal(m_knots.begin(), m_knots.end(), other.m_knots.begin(),
                    [&](double a, double b) { return std::abs(a - b) <= tolerance; });
}

template <typename V>
bool NURBSCurve<V>::isBezierSpline() const {
  for (int i = 0, last = numKnots() - 1; i <= last; ++i) {
    // Inner knots need the degree as multiplicity and the two end knots one more, so a cubic with
    // three pieces has 4, 3, 3, 4. A curve without knots passes.
    if (m_knotMultiplicities[i] != m_degree + (i == 0 || i == last)) return false;
  }
  return true;
}

template <typename V>
bool NURBSCurve<V>::isInterpolatingEndPoints() const {
  return !m_knots.empty() && m_knotMultiplicities.front() > m_degree &&
         m_knotMultiplicities.back() > m_degree;
}

template <typename V>
bool NURBSCurve<V>::checkConsistency() const {
  if (isEmpty()) return true;
  // Counted with repeats, there are as many knots as points plus the order. A cubic with
  // multiplicities 4, 1, 4 has 9 knots, which fits 5 points and order 4.
  return m_degree >= 1 && numPoints() >= 2 &&
         knotVector().unrolledPosition(numKnots() - 1) + 1 == numPoints() + order();
}

template <typename V>
bool NURBSCurve<V>::checkAndSetClosed(double tolerance) {
  // Only with full multiplicity at both ends does the curve start and end at its outer control
  // points, so comparing these makes sense. Other curves get false, even if their ends meet.
  m_closed = !isEmpty() && m_knotMultiplicities.front() == order() &&
             m_knotMultiplicities.back() == order() &&
             m_points.front().isEqual(m_points.back(), tolerance, math::EQUAL_DISTANCE);
  return m_closed;
}

template <typename V>
void NURBSCurve<V>::setNurbsG1MaxAngle(double degrees) const {
  m_nurbsG1MaxAngle = degrees;
  m_g1DiscontinuitiesValid = false;
  // With sample estimation enabled, the corners for the new angle are determined at once instead
  // of at their next use.
  if (isNumSamplesEstimationEnabled()) g1Discontinuities();
}

// Although const, the first call after a change computes and stores the box. Threads that share a
// curve should have this done before they start.
template <typename V>
BoundingBox<typename NURBSCurve<V>::Point> const& NURBSCurve<V>::boundingBox() const {
  if (!m_boundingBoxValid) computeBoundingBox();
  return m_boundingBox;
}

template <typename V>
void NURBSCurve<V>::computeBoundingBox() const {
  m_boundingBox = {};
  // An empty curve gets a box around one default point instead of an empty box.
  if (isEmpty()) m_boundingBox.extend(Point());
  // Uses point(i), because the stored points carry their weights. With positive weights the curve
  // lies within the hull of these points, so the box encloses it but may be larger than necessary.
  for (int i = 0; i < numPoints(); ++i) m_boundingBox.extend(point(i));
  m_boundingBoxValid = true;
}

template <typename V>
void NURBSCurve<V>::invalidateBoundingBox(int flags) const {
  // Only the lowest bit has an effect; other flags are ignored.
  if (flags & 1) m_boundingBoxValid = false;
}

}  // namespace pxg::geometry
