// Evaluation features: data that is computed in advance to make evaluation faster. It consists of a
// list of all knots with their copies, the Bezier segments, and estimates of the number of samples.
// The data is computed when a feature is switched on, and again after every edit.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>

#include "shapekernel/curves/interval_samples.h"
#include "shapekernel/curves/knot_edits.h"
#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

template <typename V>
int NURBSCurve<V>::enableEvaluation(int features) const {
  unsigned int const missing =
      unsigned(features) & ~getEnabledStuff() &
      (this->EVAL_NURBS | this->EVAL_BEZIER | this->EVAL_NUM_SAMPLES_ESTIMATION);
  enableStuff(missing);
  if (isNumSamplesEstimationEnabled()) findSharedProperties();
  return int(missing);
}

// Computes the bounding box and the G1 discontinuities in advance. Otherwise threads that share the
// curve could compute and write them at the same time.
template <typename V>
void NURBSCurve<V>::findSharedProperties() const {
  boundingBox();
  g1Discontinuities();
}

template <typename V>
void NURBSCurve<V>::disableEvaluation(int features) const {
  disableStuff(unsigned(features));
  if (features & this->EVAL_NUM_SAMPLES_ESTIMATION) disableNumSamplesEstimation(true);
}

template <typename V>
void NURBSCurve<V>::enableStuff(unsigned int features) const {
  if (features & this->EVAL_NURBS) enableNurbsEval();
  if (features & this->EVAL_BEZIER) enableBezierEval();
  if (features & this->EVAL_NUM_SAMPLES_ESTIMATION) enableNumSamplesEstimation();
}

template <typename V>
void NURBSCurve<V>::disableStuff(unsigned int features) const {
  if (features & this->EVAL_NURBS) disableNurbsEval();
  if (features & this->EVAL_BEZIER) disableBezierEval();
  if (features & this->EVAL_NUM_SAMPLES_ESTIMATION) disableNumSamplesEstimation(false);
}

template <typename V>
unsigned int NURBSCurve<V>::getEnabledStuff() const {
  return (isNurbsEvalEnabled() ? this->EVAL_NURBS : 0) |
         (isBezierEvalEnabled() ? this->EVAL_BEZIER : 0) |
         (isNumSamplesEstimationEnabled() ? this->EVAL_NUM_SAMPLES_ESTIMATION : 0);
}

template <typename V>
void NURBSCurve<V>::updateStuff() const {
  if (!m_edits.isEditing) enableStuff(getEnabledStuff());
}

template <typename V>
void NURBSCurve<V>::updateCommon(bool invalidateBox) {
  m_g1DiscontinuitiesValid = false;
  if (invalidateBox) invalidateBoundingBox(1);
  if (m_edits.numOpen == 0) updateStuff();
}

template <typename V>
NURBSCurve<V>::CompoundEdit::CompoundEdit(NURBSCurve& curve)
    : m_curve(curve), m_features(curve.getEnabledStuff()) {
  if (m_curve.m_edits.numOpen++ == 0) m_curve.disableStuff(m_features);
}

// If there is not enough memory to compute the data of an evaluation feature again, the feature
// stays off. The curve can still be evaluated, but more slowly.
template <typename V>
NURBSCurve<V>::CompoundEdit::~CompoundEdit() {
  --m_curve.m_edits.numOpen;
  try {
    m_curve.updateCommon(true);
    if (m_curve.m_edits.numOpen == 0) m_curve.enableStuff(m_features);
  } catch (std::bad_alloc const&) {
  }
}

template <typename V>
void NURBSCurve<V>::enableNurbsEval() const {
  if (isEmpty()) return;
  KnotVector const vector = knotVector();
  int const last = vector.lastValid();
  vector.unroll(m_unrolled.knots);
  m_unrolled.degree = m_degree;
  m_unrolled.first = vector.unrolledPosition(vector.firstValid());
  m_unrolled.last = vector.unrolledPosition(last) - m_knotMultiplicities[last] + 1;
}

template <typename V>
template <typename Visit>
void NURBSCurve<V>::visitBezierPoints(Visit visit) const {
  int const width = DIMENSION + m_rational;
  detail::FactorRows rows(order() * width);
  PointRows const segment{.points = {rows.data(), width, width}, .rational = m_rational};
  int const first = firstValidKnot(), last = lastValidKnot();
  // Index of the interval's first control point.
  int point = knotVector().unrolledPosition(first) - m_degree;
  for (int interval = first; interval < last; point += m_knotMultiplicities[++interval]) {
    for (int i = 0; i <= m_degree; ++i) {
      double* const row = rows.data() + i * width;
      for (int c = 0; c < DIMENSION; ++c) row[c] = m_points[point + i][c];
      if (m_rational) row[DIMENSION] = m_weights[point + i];
    }
    makeBezierSegment(m_degree, knots(), knotMultiplicities(), interval, segment);
    visit(interval, rows.data());
  }
}

template <typename V>
void NURBSCurve<V>::enableBezierEval() const {
  if (isEmpty()) return;
  int const first = firstValidKnot(), numIntervals = lastValidKnot() - first;
  std::size_t const rowLength = DIMENSION + m_rational, segmentLength = order() * rowLength;
  m_bezier.values.resize(numIntervals + 1 + numIntervals * segmentLength);
  m_bezier.degree = m_degree;
  m_bezier.firstInterval = first;
  m_bezier.numIntervals = numIntervals;
  m_bezier.isRational = m_rational;
  double* out = std::copy_n(m_knots.begin() + first, numIntervals + 1, m_bezier.values.data());
  visitBezierPoints([&](int, double const* rows) {
    for (std::size_t i = 0; i < segmentLength; ++i) *out++ = rows[i];
  });
}

template <typename V>
void NURBSCurve<V>::enableNumSamplesEstimation() const {
  if (isEmpty()) return;
  findSharedProperties();
  m_numSamplesEstimation.assign(numKnotIntervals(), {});
  SmallArray<Point, 16> points(order());
  visitBezierPoints([&](int interval, double const* rows) {
    IntervalEstimate& estimate = m_numSamplesEstimation[interval];
    BoundingBox<Point> box;
    bool isInHull = true, isBounded = true;
    for (int i = 0; i <= m_degree; ++i, rows += DIMENSION + m_rational) {
      for (int c = 0; c < DIMENSION; ++c) points[i][c] = rows[c];
      if (m_rational) {
        points[i] /= rows[DIMENSION];
        isInHull = isInHull && rows[DIMENSION] > 0;
        isBounded = isBounded && rows[DIMENSION] != 0;
      }
      box.extend(points[i]);
    }
    // The box contains the curve if all weights are positive. It is enlarged a little because of
    // rounding errors. With a weight of 0 or less the curve may lie anywhere, so the box is made
    // unlimited.
    constexpr double EPSILON = std::numeric_limits<double>::epsilon();
    for (int c = 0; c < DIMENSION; ++c) {
      double const rounding = 8 * EPSILON * (std::abs(box.min[c]) + std::abs(box.max[c]));
      estimate.centre[c] = isInHull ? 0.5 * (box.min[c] + box.max[c]) : 0;
      estimate.halfSize[c] = isInHull ? 0.5 * (box.max[c] - box.min[c]) + rounding
                                      : std::numeric_limits<double>::max();
    }

    // Sets both bounds to infinity if a control point has the weight 0, because such a point lies
    // at infinity. The differences below could be NaN then.
    if (!isBounded) {
      estimate.quarterLength = estimate.chordErrorBound = std::numeric_limits<double>::infinity();
      return;
    }
    double speed = 0, bend = 0;
    for (int i = 0; i < m_degree; ++i) {
      speed = std::max(speed, (points[i + 1] - points[i]).squaredLength());
    }
    for (int i = 0; i + 1 < m_degree; ++i) {
      Point difference;
      forwardDiff2(difference, points[i], points[i + 1], points[i + 2]);
      bend = std::max(bend, difference.squaredLength());
    }
    estimate.quarterLength = m_degree * std::sqrt(speed) * 0.25;
    estimate.chordErrorBound = m_degree * (m_degree - 1) * std::sqrt(bend) * 0.25;
  });
}

template <typename V>
void NURBSCurve<V>::disableNumSamplesEstimation(bool freeMemory) const {
  m_numSamplesEstimation.clear();
  if (freeMemory) m_numSamplesEstimation.fullClear();
}

namespace detail {

/// Returns how many chords are needed to stay within the tolerance. `bound` is the greatest
/// distance that is expected between the curve and a single chord.
inline int numSamples(double bound, double tolerance) {
  // Used if there is no finite bound because of a control point at infinity. Such a segment may be
  // half a circle, for which 32 chords are enough.
  constexpr int WITHOUT_BOUND = 32;
  if (!std::isfinite(bound)) return WITHOUT_BOUND;
  double const count = std::sqrt(bound / tolerance) + 0.5;
  return count >= 1 ? int(std::min<double>(count, MOST_SAMPLES)) : 1;
}

}  // namespace detail

template <typename V>
int NURBSCurve<V>::numSamplesForInterval(int interval, double tolerance) const {
  return detail::numSamples(estimate(interval).chordErrorBound, tolerance);
}

template <typename V>
int NURBSCurve<V>::surfaceCurveNumSamplesForInterval(int interval, double tolerance) const {
  return detail::numSamples(estimate(interval).quarterLength, tolerance);
}

template <typename V>
typename NURBSCurve<V>::IntervalEstimate const& NURBSCurve<V>::estimate(int interval) const {
  static IntervalEstimate const nothing;
  if (!isNumSamplesEstimationEnabled()) enableNumSamplesEstimation();
  bool const isKnown = std::size_t(interval) < m_numSamplesEstimation.size();
  return isKnown ? m_numSamplesEstimation[interval] : nothing;
}

}  // namespace pxg::geometry
