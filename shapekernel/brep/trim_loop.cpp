/*
 * Keeps a loop's segment list in step with the back-reference that each segment holds to its loop.
 * Copying and assigning a loop share segment objects without changing that reference, so a segment
 * can be listed in one loop and name another. Code that drops segments therefore checks which loop
 * they name before it clears anything.
 */
#include "shapekernel/brep/trim_loop.h"

#include <set>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

/// Detaches the segments from the loop and from their neighbours, because other objects may still
/// hold references to the segments.
Face::TrimLoop::~TrimLoop() {
  for (SmartPtr<TrimLoopSegment> const& segment : m_segments) {
    // After a plain copy, the shared segments still name the source loop. Destroying the copy must
    // not detach them from it.
    if (segment->m_trimmingLoop != this) continue;
    segment->m_trimmingLoop = nullptr;
    segment->setNeighbor(nullptr);
  }
}

// Replaces the segments. A loop that belongs to a face stays in that face.
Face::TrimLoop& Face::TrimLoop::operator=(TrimLoop const& other) {
  // Holds references to the old segments, so that they survive the replacement of the list until
  // they have been released. In a self-assignment, all of them are in `present`, and none is
  // released.
  Array<SmartPtr<TrimLoopSegment>> const former = m_segments;
  m_segments = other.m_segments;
  std::set<TrimLoopSegment const*> present;
  for (SmartPtr<TrimLoopSegment> const& segment : m_segments) present.insert(segment.get());
  for (SmartPtr<TrimLoopSegment> const& segment : former) {
    if (segment->m_trimmingLoop == this && !present.contains(segment.get())) release(*segment);
  }
  if (!m_face) m_face = other.m_face;
  outdateOwnBoxes(true);
  return *this;
}

SmartPtr<Face::TrimLoop> Face::TrimLoop::getCopy() const {
  SmartPtr<TrimLoop> const result = new TrimLoop(*this);
  result->m_face = nullptr;
  for (SmartPtr<TrimLoopSegment>& segment : result->m_segments) {
    segment = segment->getCopy();
    segment->m_trimmingLoop = result.get();
  }
  return result;
}

unsigned int Face::TrimLoop::segmentIdx(TrimLoopSegment const* segment) const {
  for (std::size_t i = 0; i < m_segments.size(); ++i) {
    if (m_segments[i] == segment) return static_cast<unsigned int>(i);
  }
  return NO_ID;
}

Face::TrimLoopSegment* Face::TrimLoop::createSegment() {
  SmartPtr<TrimLoopSegment> const segment = new TrimLoopSegment;
  segment->m_trimmingLoop = this;
  takeTolerances(*segment);
  m_segments.push_back(segment);
  outdateOwnBoxes(true);
  return segment.get();
}

void Face::TrimLoop::takeTolerances(TrimLoopSegment& segment) const {
  Surface const* const surface = this->surface();
  if (!surface) return;
  segment.setNurbsEpsilon(surface->nurbsEpsilon());
  segment.setNurbsPointEpsilon(surface->nurbsPointEpsilon());
  segment.setNurbsG1MaxAngle(surface->nurbsG1MaxAngle());
}

void Face::TrimLoop::setSegment(int const& i, TrimLoopSegment* segment) {
  SmartPtr<TrimLoopSegment> const former = m_segments[i];
  m_segments[i] = segment;
  segment->m_trimmingLoop = this;
  // The former segment may still be in the list, either because it was set again at the same index
  // or because it also occurs at another one. It then keeps its loop.
  if (former->m_trimmingLoop == this && segmentIdx(former.get()) == NO_ID) {
    former->m_trimmingLoop = nullptr;
  }
  outdateOwnBoxes(true);
}

void transformTrimLoop(Face::TrimLoop* loop, math::Mat4<double> const& m) {
  for (int i = 0; i < loop->numSegments(); ++i) transformTrimSegment(loop->segment(i), m);
}

}  // namespace pxg::geometry
