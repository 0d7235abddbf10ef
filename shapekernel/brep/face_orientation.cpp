// Flips faces, and repairs the direction of loops and the normal.

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

/// Reversing a parameter mirrors the domain, so the curves of the loops are mirrored as well. A
/// mirrored loop runs around its region in the opposite direction; reversing the loop restores the
/// former direction.
void Face::changeOrientation(bool inU) {
  unshareSurface();
  int const axis = inU ? 0 : 1;
  m_surface->reverseLinks(axis);
  inU ? m_surface->swapDirectionU() : m_surface->swapDirectionV();
  math::Mat4<double> mirror;
  mirror(axis, axis) = -1;
  for (SmartPtr<TrimLoop> const& loop : m_trimmingLoops) {
    transformTrimLoop(loop.get(), mirror);
    loop->swapDirection();
  }
  invalidateBoundingBox(BOXES_2D);
  clearSamples(SURFACE_SAMPLES | SEGMENT_SAMPLES);
}

bool Face::fixOrientation(bool segmentsOnly) {
  for (SmartPtr<TrimLoop> const& loop : m_trimmingLoops) loop->fixSegmentOrientations();
  if (segmentsOnly || m_surface->isEmpty()) return false;
  bool changed = false, isNormalOk = true, isOk = true;
  for (int i = 0; i < numTrimmingLoops(); ++i) {
    bool isLoopOk = true;
    m_trimmingLoops[i]->determineOrientation(isLoopOk, i == 0 ? isNormalOk : isOk, i);
    if (isLoopOk) continue;
    m_trimmingLoops[i]->swapDirection();
    changed = true;
  }
  if (m_trimmingLoops.empty()) makeDefaultLoop()->determineOrientation(isOk, isNormalOk, 0);
  if (isNormalOk) return changed;
  changeOrientation(true);
  return true;
}

}  // namespace pxg::geometry
