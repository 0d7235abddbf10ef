// Construction, copying and destruction of faces, and operations on a face with all its loops and
// segments.
//
// Neighbouring surfaces, and neighbouring segments, hold references to each other. So before a
// surface or segment is released, its links have to be removed; otherwise it would never be freed.

#include "shapekernel/brep/face.h"

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/brep/trim_loop.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

// Starts with an empty surface instead of null, because the other methods use m_surface without a
// check. Joining enters the face in the surface's list of users, which outdateBoxesOfFaces walks.
Face::Face() : m_surface(new Surface) { m_surface->join(*this); }

// m_surface is still null when copy runs; setSurface allows for that and skips the leave step.
Face::Face(Face const& other) : ParametricBase(other) { copy(other); }

Face& Face::operator=(Face const& other) {
  copy(other);
  return *this;
}

Face::~Face() {
  // The surface may live on in other faces, and its list holds plain pointers to faces, so this
  // one has to be taken out.
  if (m_surface) m_surface->leave(*this);
  for (SmartPtr<TrimLoop> const& loop : m_trimmingLoops) {
    // A loop in the array may meanwhile name another face. Its back pointer and its links then
    // stay as they are.
    if (loop->m_face != this) continue;
    loop->m_face = nullptr;
    for (SmartPtr<TrimLoopSegment> const& segment : loop->m_segments) segment->setNeighbor(nullptr);
  }
}

Face Face::getCopy() const { return *this; }

void Face::copy(Face const& other) {
  // Without this test, self-assignment would replace the surface and the loops by copies that have
  // no neighbours.
  if (this == &other) return;
  setSurface(other.m_surface->getCopy());
  Array<SmartPtr<TrimLoop>> loops;
  loops.reserve(other.m_trimmingLoops.size());
  for (SmartPtr<TrimLoop> const& loop : other.m_trimmingLoops) {
    loops.push_back(loop->getCopy());
    // Changes of a segment climb through this pointer to mark the face's boxes as outdated, so it
    // must name the new face.
    loops.back()->m_face = this;
  }
  m_trimmingLoops.swap(loops);
  m_cadIdentifier = other.m_cadIdentifier;
  // The cached boxes fit the copied geometry. The flags have to be set after setSurface, which
  // marks all boxes as outdated.
  m_boundingBox3DValid = other.m_boundingBox3DValid;
  m_boundingBox2DValid = other.m_boundingBox2DValid;
  m_hasDefaultTrimmingLoopValid = other.m_hasDefaultTrimmingLoopValid;
  m_hasDefaultTrimmingLoop = other.m_hasDefaultTrimmingLoop;
  m_boundingBox3D = other.m_boundingBox3D;
  m_boundingBox2D = other.m_boundingBox2D;
}

void Face::setSurface(SmartPtr<Surface> surface) {
  if (!surface) surface = new Surface;
  // A face that shares the surface without being the one in m_faceBackRef also leaves and joins
  // again, which brings it to the front of the list.
  if (surface->m_faceBackRef != this) {
    if (m_surface) m_surface->leave(*this);
    m_surface = surface;
    m_surface->join(*this);
  }
  invalidateBoundingBox(ALL_BOXES);
}

void Face::unshareSurface() {
  // If face A and then face B were given the same surface, m_faceBackRef names B. A call on A
  // makes a copy, while a call on B changes nothing.
  if (m_surface->m_faceBackRef != this) setSurface(m_surface->getCopy());
}

unsigned int Face::trimmingLoopIdx(TrimLoop const* loop) const {
  for (std::size_t i = 0; i < m_trimmingLoops.size(); ++i) {
    if (m_trimmingLoops[i] == loop) return static_cast<unsigned int>(i);
  }
  return NO_ID;
}

Face::TrimLoop* Face::createTrimmingLoop() {
  m_trimmingLoops.push_back(createUnboundTrimmingLoop());
  outdateOwnBoxes(true);
  return m_trimmingLoops.back().get();
}

// The destructor resets m_face only for loops in m_trimmingLoops, so a loop made here would keep a
// dangling pointer if it outlived the face.
SmartPtr<Face::TrimLoop> Face::createUnboundTrimmingLoop() {
  SmartPtr<TrimLoop> const loop = new TrimLoop;
  loop->m_face = this;
  return loop;
}

// Changes only the back pointer. The loop arrays of both faces stay as they are, and no box is
// marked as outdated.
void Face::setFaceOfLoop(TrimLoop& loop, Face* face) { loop.m_face = face; }

void Face::setTrimmingLoop(int const& i, TrimLoop* loop) {
  loop->m_face = this;
  m_trimmingLoops[i] = loop;
  outdateOwnBoxes(true);
}

void Face::deleteTrimmingLoop(int const& i) {
  // Keeps the loop alive after the erase, so that its segments can still be unlinked.
  SmartPtr<TrimLoop> const loop = m_trimmingLoops[i];
  m_trimmingLoops.erase(m_trimmingLoops.begin() + i);
  for (SmartPtr<TrimLoopSegment> const& segment : loop->m_segments) segment->setNeighbor(nullptr);
  if (loop->m_face == this) loop->m_face = nullptr;
  outdateOwnBoxes(true);
}

void Face::deleteTrimmingLoop(TrimLoop* loop) {
  unsigned int const i = trimmingLoopIdx(loop);
  // NO_ID, the result for a loop that isn't in this face, fails this test, so such a call does
  // nothing.
  if (i < m_trimmingLoops.size()) deleteTrimmingLoop(static_cast<int>(i));
}

/// Creates a loop of four segments that runs counter-clockwise along the sides of the domain. The
/// segments get the evaluation features of the surface. If the surface is empty, so are the
/// segments.
SmartPtr<Face::TrimLoop> Face::makeDefaultLoop() {
  BoundingBox<Vec2<double>> const domain = m_surface->boundingBox2D();
  // The first corner is repeated at the end so that corners[i + 1] closes the loop. A domain from
  // (0, 0) to (2, 1) gives sides to (2, 0), (2, 1), (0, 1) and back to (0, 0).
  Vec2<double> const corners[] = {domain.min,
                                  {domain.max.x, domain.min.y},
                                  domain.max,
                                  {domain.min.x, domain.max.y},
                                  domain.min};
  int const features = enabledFeatures(*m_surface);
  SmartPtr<TrimLoop> const loop = createUnboundTrimmingLoop();
  for (int i = 0; i < 4; ++i) {
    TrimLoopSegment& segment = *loop->createSegment();
    if (m_surface->isEmpty()) continue;
    segment.copy(DomainCurve::createLine(corners[i], corners[i + 1], i, i + 1));
    loop->takeTolerances(segment);
    segment.enableEvaluation(features);
  }
  return loop;
}

void Face::setDefaultTrimmingLoop(bool onlyThis) {
  SmartPtr<TrimLoop> const loop = makeDefaultLoop();
  // An empty array gets one null entry, which the next line fills. Without onlyThis, a face with
  // three loops keeps its loops 1 and 2.
  if (m_trimmingLoops.empty() || onlyThis) m_trimmingLoops.resize(1);
  m_trimmingLoops[0] = loop;
  outdateOwnBoxes(true);
}

SmartPtr<Face::TrimLoopSegment3D> Face::createCurve3D() { return new TrimLoopSegment3D; }

double Face::nurbsEpsilon() const { return m_surface->nurbsEpsilon(); }
double Face::nurbsPointEpsilon() const { return m_surface->nurbsPointEpsilon(); }
double Face::nurbsG1MaxAngle() const { return m_surface->nurbsG1MaxAngle(); }

void Face::setNurbsEpsilon(double epsilon) const {
  m_surface->setNurbsEpsilon(epsilon);
  forEachSegment(*this, [&](TrimLoopSegment const& s) { s.setNurbsEpsilon(epsilon); });
}

void Face::setNurbsPointEpsilon(double epsilon) const {
  m_surface->setNurbsPointEpsilon(epsilon);
  m_hasDefaultTrimmingLoopValid = false;  // It depends on the unit; see unitOf.
  forEachSegment(*this, [&](TrimLoopSegment const& s) { s.setNurbsPointEpsilon(epsilon); });
}

void Face::setNurbsG1MaxAngle(double degrees) const {
  m_surface->setNurbsG1MaxAngle(degrees);
  forEachSegment(*this, [&](TrimLoopSegment const& s) { s.setNurbsG1MaxAngle(degrees); });
}

int Face::enableEvaluation(int features) const {
  int enabled = m_surface->enableEvaluation(features);
  // A bit is in the result if the surface or at least one segment reported it.
  forEachSegment(*this, [&](TrimLoopSegment const& s) { enabled |= s.enableEvaluation(features); });
  return enabled;
}

void Face::disableEvaluation(int features) const {
  m_surface->disableEvaluation(features);
  forEachSegment(*this, [&](TrimLoopSegment const& s) { s.disableEvaluation(features); });
}

bool Face::deleteShortSegments(double const& minLength, bool keepLinked) {
  bool changed = false;
  for (int i = 0; i < numTrimmingLoops(); ++i) {
    changed |= m_trimmingLoops[i]->deleteShortSegments(minLength, keepLinked);
    // Holes mean nothing without an outline, so once loop 0 has no segments all loops go. That
    // also ends the for loop, whose bound is read anew on each pass. A hole that becomes empty
    // isn't removed here.
    if (m_trimmingLoops[0]->numSegments() == 0) {
      while (!m_trimmingLoops.empty()) deleteTrimmingLoop(0);
    }
  }
  return changed;
}

void Face::forceClosedTrimmingLoops(double tolerance) {
  for (SmartPtr<TrimLoop> const& loop : m_trimmingLoops) loop->forceClosed(tolerance);
}

void Face::simplifyTrimmingLoops() {
  for (SmartPtr<TrimLoop> const& loop : m_trimmingLoops) loop->simplify();
}

void Face::limitKnotMultiplicity(double const& tolerance) {
  m_surface->limitKnotUMultiplicity(tolerance);
  m_surface->limitKnotVMultiplicity(tolerance);
  // The tolerance is a distance in space, but the segments are curves in the domain, so it has to
  // be converted before they can use it.
  double const epsilon = m_surface->domainEpsilon(tolerance);
  forEachSegment(*this, [&](TrimLoopSegment& s) { s.limitKnotMultiplicity(epsilon); });
}

}  // namespace pxg::geometry
