// The evaluation features: what is prepared once so that many evaluations are fast.

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

int NURBSSurface::enableEvaluation(int features) const {
  unsigned int const missing =
      unsigned(features) & ~getEnabledStuff() &
      (EVAL_NURBS | EVAL_BEZIER | EVAL_FIXED_PARAMETER | EVAL_NUM_SAMPLES_ESTIMATION);
  enableStuff(missing);
  if (m_isEstimationEnabled) findSharedProperties();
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
  if (flags & 1) m_boxes.isDomainKnown = false;
  if (flags & 2) m_boxes.isSpaceKnown = false;
}

void NURBSSurface::enableNurbsEval() const {
  if (isEmpty()) return;
  unrollKnotsU(m_unrolledKnots[0]);
  unrollKnotsV(m_unrolledKnots[1]);
  degeneratedSides();
}

void NURBSSurface::disableNurbsEval() const {
  m_unrolledKnots[0] = {};
  m_unrolledKnots[1] = {};
}

void NURBSSurface::enableBezierEval() const {
  if (isEmpty()) return;
  m_patches = BezierPatches(m_net);
  degeneratedSides();
}

void NURBSSurface::enableNumSamplesEstimation() const {
  m_isEstimationEnabled = !isEmpty();
  estimates();
  findSharedProperties();
}

// Threads that share the surface would meet where the first one to ask writes them down.
void NURBSSurface::findSharedProperties() const {
  degeneratedSides();
  planarity();
  boundingBox2D();
}

void NURBSSurface::disableNumSamplesEstimation(bool) const {
  m_isEstimationEnabled = false;
  m_known.estimates = {};
  m_known.patchSamples = {};
}

}  // namespace pxg::geometry
