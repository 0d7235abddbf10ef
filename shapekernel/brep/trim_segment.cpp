/*
 * Ties a domain curve to its place in a loop, its neighbour and its surface. The face and the
 * surface are not stored but looked up through the loop, so a segment without a loop has neither.
 * Replacing the curve marks the boxes as outdated, and copying decides separately what happens to
 * the loop and to the neighbour link.
 */
#include "shapekernel/brep/trim_segment.h"

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_loop.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

Face::TrimLoopSegment::TrimLoopSegment(TrimLoopSegment const& other) = default;

// Copies the curve and all data of the segment, including the reference to the neighbour. A segment
// that is part of a loop stays in that loop; any other one names the loop of its source.
Face::TrimLoopSegment& Face::TrimLoopSegment::operator=(TrimLoopSegment const& other) {
  // Without this check, a self-assignment would lose the neighbour, because the link is cleared
  // before anything is copied.
  if (this == &other) return *this;
  setNeighbor(nullptr);
  copy(other);
  // A loop pointer alone doesn't prove membership: a copy-constructed segment names its source's
  // loop without being in that loop's list.
  if (!m_trimmingLoop || m_trimmingLoop->segmentIdx(this) == NO_ID) {
    m_trimmingLoop = other.m_trimmingLoop;
  }
  // Sets the field directly, so the neighbour's own link is not changed and the reference goes one
  // way only.
  m_neighbor = other.m_neighbor;
  m_sameOrientation = other.m_sameOrientation;
  m_cadIdentifier = other.m_cadIdentifier;
  m_sampleSlots = other.m_sampleSlots;
  m_arcLengthSamples = other.m_arcLengthSamples;
  m_curve3D = other.m_curve3D;
  return *this;
}

Face::TrimLoopSegment::~TrimLoopSegment() = default;

SmartPtr<Face::TrimLoopSegment> Face::TrimLoopSegment::getCopy() const {
  // The copy constructor also takes over the links and the sample data. The links are cleared
  // below, and the 3D curve and the samples are replaced with copies of their own.
  SmartPtr<TrimLoopSegment> const result = new TrimLoopSegment(*this);
  result->m_trimmingLoop = nullptr;
  result->m_neighbor = nullptr;
  result->m_sameOrientation = true;
  if (m_curve3D) result->m_curve3D = m_curve3D->getCopy();
  for (int slot = 0; slot < numSampleSlots(); ++slot) {
    for (TrimLoopSegmentSample& sample : result->sampleSlot(slot)) sample = sample.getCopy();
  }
  return result;
}

void Face::TrimLoopSegment::copy(NURBSCurve const& curve) {
  NURBSCurve::copy(curve);
  invalidateBoundingBox(ALL_BOXES);
}

void Face::TrimLoopSegment::copyWithoutStuff(NURBSCurve const& curve) {
  NURBSCurve::copyWithoutStuff(curve);
  invalidateBoundingBox(ALL_BOXES);
}

Face const* Face::TrimLoopSegment::face() const {
  return m_trimmingLoop ? m_trimmingLoop->face() : nullptr;
}
Face* Face::TrimLoopSegment::face() { return m_trimmingLoop ? m_trimmingLoop->face() : nullptr; }

Face::Surface const* Face::TrimLoopSegment::surface() const {
  return m_trimmingLoop ? m_trimmingLoop->surface() : nullptr;
}
Face::Surface* Face::TrimLoopSegment::surface() {
  return m_trimmingLoop ? m_trimmingLoop->surface() : nullptr;
}

namespace {

/// Returns the segment that is `steps` further in the loop. Null when the segment isn't in a loop.
template <typename Segment>
Segment* stepInLoop(Segment* segment, int steps) {
  auto* const loop = segment->trimmingLoop();
  unsigned int const i = loop ? loop->segmentIdx(segment) : NO_ID;
  if (i == NO_ID) return nullptr;
  int const count = loop->numSegments();
  // Adding count keeps the dividend from becoming negative for a step of -1, since % keeps the
  // sign in C++. With 4 segments, going back from index 0 gives (0 + 4 - 1) % 4 = 3. In a loop
  // with one segment, the result is the segment itself.
  return loop->segment((static_cast<int>(i) + count + steps) % count);
}

}  // namespace

Face::TrimLoopSegment* Face::TrimLoopSegment::nextSegment() { return stepInLoop(this, 1); }
Face::TrimLoopSegment* Face::TrimLoopSegment::prevSegment() { return stepInLoop(this, -1); }
Face::TrimLoopSegment const* Face::TrimLoopSegment::nextSegment() const {
  return stepInLoop(this, 1);
}
Face::TrimLoopSegment const* Face::TrimLoopSegment::prevSegment() const {
  return stepInLoop(this, -1);
}

void Face::TrimLoopSegment::boundaryPoints2D(Vec2<double>& start, Vec2<double>& end) const {
  start = end = Vec2<double>();
  if (isEmpty()) return;
  // The first and last control points are then the ends of the curve, which saves two evaluations.
  if (isInterpolatingEndPoints()) {
    start = point(0);
    end = point(numPoints() - 1);
  } else {
    Vec2<double> const range = domainRange();
    eval(start, range.x);
    eval(end, range.y);
  }
}

void Face::TrimLoopSegment::boundaryPoints(Vec3<double>& start, Vec3<double>& end) const {
  Vec2<double> start2D, end2D;
  boundaryPoints(start, end, start2D, end2D);
}

void Face::TrimLoopSegment::boundaryPoints(Vec3<double>& start, Vec3<double>& end,
                                           Vec2<double>& start2D, Vec2<double>& end2D) const {
  // The ends in the domain are filled in even when there is no surface to map them to.
  boundaryPoints2D(start2D, end2D);
  start = end = Vec3<double>();
  Surface const* const surface = this->surface();
  if (!surface || surface->isEmpty()) return;
  surface->eval(start, start2D);
  surface->eval(end, end2D);
}

void Face::TrimLoopSegment::swapDirection() {
  NURBSCurve::swapDirection();
  // Only this side of the pair is reversed, so whether the two run the same way changes to the
  // opposite.
  if (m_neighbor) setNeighborOrientation(!m_sameOrientation);
}

Face::TrimLoopSegment* transformTrimSegment(Face::TrimLoopSegment* segment,
                                            math::Mat4<double> const& m) {
  segment->beginEdit();
  for (int i = 0; i < segment->numPoints(); ++i) {
    // The weight is in z, and the domain counts as the plane z = 0. For a rational point (2, 3)
    // with weight 2, this is (4, 6, 2). A shift by 1 along x gives x = 4 + 1 * 2 = 6, and dividing
    // by the weight 2 gives (3, 3). For a curve that isn't rational, the mapped w is ignored and
    // the weight stays 1.
    Vec3<double> const p = segment->homogeneousPoint(i);
    Vec4<double> const mapped = m * Vec4<double>(p.x, p.y, 0, p.z);
    double const weight = segment->isRational() ? mapped.w : 1;
    segment->setPoint(i, Vec2<double>(mapped.x, mapped.y) / weight, weight);
  }
  segment->endEdit();
  return segment;
}

}  // namespace pxg::geometry
