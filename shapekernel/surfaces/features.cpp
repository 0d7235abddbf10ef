// The evaluation features: what is prepared once so that many evaluations are fast.

#include <algorithm>
#include <cmath>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

int NURBSSurface::enableEvaluation(int features) const {
  unsigned int const missing =
      unsigned(features) & ~getEnabledStuff() &
      (EVAL_NURBS | EVAL_BEZIER | EVAL_FIXED_PARAMETER | EVAL_NUM_SAMPLES_ESTIMATION);
  enableStuff(missing);
  return int(missing);
}

void NURBSSurface::disableEvaluation(int features) const { disableStuff(unsigned(features)); }

void NURBSSurface::enableStuff(unsigned int features) const {
  if (features & EVAL_NURBS) enableNurbsEval();
  if (features & EVAL_BEZIER) enableBezierEval();
  if (features & EVAL_FIXED_PARAMETER) enableFixedParameterEval(1);
  if (features & EVAL_NUM_SAMPLES_ESTIMATION) enableNumSamplesEstimation();
}

void NURBSSurface::disableStuff(unsigned int features) const {
  if (features & EVAL_NURBS) disableNurbsEval();
  if (features & EVAL_BEZIER) disableBezierEval();
  if (features & EVAL_FIXED_PARAMETER) disableFixedParameterEval();
  if (features & EVAL_NUM_SAMPLES_ESTIMATION) disableNumSamplesEstimation(false);
}

unsigned int NURBSSurface::getEnabledStuff() const {
  return (isNurbsEvalEnabled() ? EVAL_NURBS : 0) | (isBezierEvalEnabled() ? EVAL_BEZIER : 0) |
         (isFixedParameterEvalEnabled() ? EVAL_FIXED_PARAMETER : 0) |
         (isNumSamplesEstimationEnabled() ? EVAL_NUM_SAMPLES_ESTIMATION : 0);
}

void NURBSSurface::updateStuff() const {
  if (!m_edits.isEditing) enableStuff(getEnabledStuff());
}

void NURBSSurface::invalidateBoundingBox(int flags) const {
  if (flags & 1) m_known.boundingBox2DValid = false;
  if (flags & 2) m_known.boundingBox3DValid = false;
}

void NURBSSurface::enableNurbsEval() const {
  if (isEmpty()) return;
  unrollKnotsU(m_unrolledKnots[0]);
  unrollKnotsV(m_unrolledKnots[1]);
}

void NURBSSurface::disableNurbsEval() const {
  m_unrolledKnots[0] = {};
  m_unrolledKnots[1] = {};
}

void NURBSSurface::enableBezierEval() const {
  if (isEmpty()) return;
  m_patches = BezierPatches(m_net);
  degeneratedSides();  // normals need to know them, and threads that share the patches only read
}

void NURBSSurface::enableNumSamplesEstimation() const {
  m_isEstimationEnabled = !isEmpty();
  estimates();
}

void NURBSSurface::disableNumSamplesEstimation(bool) const {
  m_isEstimationEnabled = false;
  m_known.estimates = {};
}

void NURBSSurface::computeEstimates() const {
  if (isEmpty()) return;
  Axis const &u = m_net.axes[0], &v = m_net.axes[1];
  BezierPatches const own = isBezierEvalEnabled() ? BezierPatches() : BezierPatches(m_net);
  BezierPatches const& patches = isBezierEvalEnabled() ? m_patches : own;

  SampleEstimates& estimates = m_known.estimates;
  estimates.intervals[0].assign(u.numIntervals(), 0.0);
  estimates.intervals[1].assign(v.numIntervals(), 0.0);
  Array<Vec> points((u.degree + 1) * (v.degree + 1));
  for (int j = 0; j < v.numIntervals(); ++j) {
    for (int i = 0; i < u.numIntervals(); ++i) {
      Vec* out = points.data();
      for (int l = 0; l <= v.degree; ++l) {
        for (int k = 0; k <= u.degree; ++k) {
          WeightedPoint const& p = patches.weightedPoint(
              i * (u.degree + 1) + k + (j * (v.degree + 1) + l) * patches.rowLength);
          *out++ = isRational() ? p.coordinates() / p.weight() : p.coordinates();
        }
      }
      SampleEstimates::Patch const patch = estimatePatch(points.data(), u.degree, v.degree);
      estimates.patches.push_back(patch);
      for (int axis : {0, 1}) {
        double& strongest = estimates.intervals[axis][axis == 0 ? i : j];
        strongest = std::max(strongest, patch.bend[axis]);
      }
    }
  }
}

// A bend is an eighth of a bound on the second derivative: chords of n equal steps stray by that
// divided by n squared.
auto NURBSSurface::estimatePatch(Vec const* points, int degreeU, int degreeV)
    -> SampleEstimates::Patch {
  auto const at = [&](int i, int j) { return points[i + j * (degreeU + 1)]; };
  double slopeU = 0, slopeV = 0, bendU = 0, bendV = 0, twist = 0;  // squared
  auto const raise = [](double& largest, Vec const& difference) {
    largest = std::max(largest, difference.squaredLength());
  };
  for (int i = 0; i < degreeU; ++i) {
    for (int j = 0; j < degreeV; ++j) {
      Vec const p = at(i, j), nextU = at(i + 1, j), nextV = at(i, j + 1);
      raise(slopeU, nextU - p);
      raise(slopeV, nextV - p);
      raise(twist, at(i + 1, j + 1) - nextV - nextU + p);
      if (i + 2 <= degreeU) raise(bendU, at(i + 2, j) - 2.0 * nextU + p);
      if (j + 2 <= degreeV) raise(bendV, at(i, j + 2) - 2.0 * nextV + p);
    }
  }
  double const mixed = degreeU * degreeV * std::sqrt(twist);
  return {{(degreeU * (degreeU - 1) * std::sqrt(bendU) + mixed) * 0.125,
           (degreeV * (degreeV - 1) * std::sqrt(bendV) + mixed) * 0.125},
          {degreeU * std::sqrt(slopeU), degreeV * std::sqrt(slopeV)}};
}

}  // namespace pxg::geometry
