// Bounding boxes of faces, surfaces, loops and segments. They are computed when somebody asks for
// them, and kept until something that they depend on changes.
//
// A change of a segment marks the boxes of the segment, its loop and its face as outdated. A change
// of the surface, or an explicit call for a loop or face, also marks the boxes of everything inside
// it.

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/surface_samples.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

BoundingBox<Vec2<double>> const& Face::boundingBox2D() const {
  if (!m_boundingBox2DValid) computeBoundingBox2D();
  return m_boundingBox2D;
}

void Face::computeBoundingBox2D() const {
  m_boundingBox2D =
      m_trimmingLoops.empty() ? m_surface->boundingBox2D() : m_trimmingLoops[0]->boundingBox2D();
  m_boundingBox2DValid = true;
}

BoundingBox<Vec3<double>> const& Face::boundingBox3D(double tolerance) const {
  if (!m_boundingBox3DValid) computeBoundingBox3D(tolerance);
  return m_boundingBox3D;
}

void Face::computeBoundingBox3D(double tolerance) const {
  bool isWhole = true;
  BoundingBox<Vec2<double>> const& trimmed = boundingBox2D();
  if (!m_surface->isEmpty()) {
    BoundingBox<Vec2<double>> const& domain = m_surface->boundingBox2D();
    Vec2<double> const widths = domainWidths(*m_surface, tolerance);
    for (int const k : {0, 1}) {
      isWhole = isWhole && std::abs(domain.min[k] - trimmed.min[k]) <= widths[k] &&
                std::abs(domain.max[k] - trimmed.max[k]) <= widths[k];
    }
  }
  m_boundingBox3D = isWhole ? m_surface->boundingBox3D(tolerance)
                            : m_surface->computeBoundingBox3D(tolerance, trimmed);
  m_boundingBox3DValid = true;
}

BoundingBox<Vec3<double>> Face::Surface::computeBoundingBox3D(
    double tolerance, BoundingBox<Vec2<double>> const& box) const {
  BoundingBox<Vec3<double>> result;
  if (isEmpty()) return result;
  Vec2<double> const narrowest = domainWidths(*this, tolerance), extent = box.max - box.min;
  if (!(extent.x > narrowest.x && extent.y > narrowest.y)) return result;

  int const features = enableEvaluation(EVAL_BEZIER | EVAL_FIXED_PARAMETER);
  Array<double> parameters[2];
  sampleRegion(parameters, *this, box, toleranceForGrid(tolerance), 1 << 21);
  int const along = parameters[0].size() <= parameters[1].size() ? 1 : 0;
  for (double const fixed : parameters[1 - along]) {
    along == 1 ? setFixedU(fixed, 0) : setFixedV(fixed, 0);
    for (double const t : parameters[along]) {
      Vec3<double> point;
      along == 1 ? evalFixedU(point, t) : evalFixedV(point, t);
      result.extend(point);
    }
  }
  disableEvaluation(features);
  return result;
}

BoundingBox<Vec2<double>> const& Face::TrimLoop::boundingBox2D() const {
  if (!m_boundingBox2DValid) {
    m_boundingBox2D = {};
    for (SmartPtr<TrimLoopSegment> const& segment : m_segments) {
      if (!segment->isEmpty()) m_boundingBox2D.extend(segment->boundingBox2D());
    }
    m_boundingBox2DValid = true;
  }
  return m_boundingBox2D;
}

BoundingBox<Vec3<double>> const& Face::TrimLoop::boundingBox3D(double tolerance) const {
  if (!m_boundingBox3DValid) {
    m_boundingBox3D = {};
    Array<double> parameters;
    Array<Vec3<double>> points;
    for (SmartPtr<TrimLoopSegment> const& segment : m_segments) {
      if (!segment->m_boundingBox3DValid) {
        segment->computeBoundingBox3D(parameters, points, tolerance);
      }
      m_boundingBox3D.extend(segment->m_boundingBox3D);
    }
    m_boundingBox3DValid = true;
  }
  return m_boundingBox3D;
}

BoundingBox<Vec3<double>> const& Face::TrimLoopSegment::boundingBox3D(double tolerance) const {
  if (!m_boundingBox3DValid) {
    Array<double> parameters;
    Array<Vec3<double>> points;
    computeBoundingBox3D(parameters, points, tolerance);
  }
  return m_boundingBox3D;
}

void Face::TrimLoopSegment::computeBoundingBox3D(Array<double>& parameters,
                                                 Array<Vec3<double>>& points,
                                                 double tolerance) const {
  m_boundingBox3D = {};
  Surface const* const surface = this->surface();
  if (surface && !surface->isEmpty() && !isEmpty()) {
    surface->arcLength(parameters, points, *this, std::max(nurbsEpsilon(), tolerance));
    for (Vec3<double> const& point : points) m_boundingBox3D.extend(point);
  }
  m_boundingBox3DValid = true;
}

void Face::invalidateBoundingBox(int const& boxes) const {
  bool const with2D = boxes & BOXES_2D;
  outdateOwnBoxes(with2D);
  for (SmartPtr<TrimLoop> const& loop : m_trimmingLoops) loop->outdateBoxesBelow(with2D);
  m_surface->NURBSSurface::invalidateBoundingBox(ALL_BOXES);
}

void Face::Surface::invalidateBoundingBox(int boxes) const {
  NURBSSurface::invalidateBoundingBox(boxes);
  outdateBoxesOfFaces(boxes);
}

/// Marks the boxes of all faces that use this surface as outdated. The 2D boxes of their loops stay
/// valid, because a change of the surface doesn't move the loops in the domain.
void Face::Surface::outdateBoxesOfFaces(int boxes) const {
  for (Face const* face = m_faceBackRef; face; face = face->m_nextSharer) {
    face->outdateOwnBoxes(boxes & BOXES_2D);
    for (auto const& loop : face->m_trimmingLoops) loop->outdateBoxesBelow(false);
  }
}

void Face::TrimLoop::invalidateBoundingBox(int const& boxes) const {
  bool const with2D = boxes & BOXES_2D;
  outdateOwnBoxes(with2D);
  outdateBoxesBelow(with2D);
}

void Face::TrimLoop::outdateBoxesBelow(bool with2D) const {
  if (with2D) m_boundingBox2DValid = false;
  m_boundingBox3DValid = false;
  for (SmartPtr<TrimLoopSegment> const& segment : m_segments) {
    if (with2D) segment->NURBSCurve::invalidateBoundingBox(BOXES_2D);
    segment->m_boundingBox3DValid = false;
  }
}

// The functions below mark the 3D box of a segment, loop or face as outdated, and the 3D boxes of
// the loop and face that contain it. The 2D boxes are only marked when a curve has changed in the
// domain. BOXES_2D or with2D tells whether that is the case.

void Face::TrimLoopSegment::invalidateBoundingBox(int boxes) const {
  NURBSCurve::invalidateBoundingBox(boxes);
  m_boundingBox3DValid = false;
  if (m_trimmingLoop) m_trimmingLoop->outdateOwnBoxes(boxes & BOXES_2D);
}

void Face::TrimLoop::outdateOwnBoxes(bool with2D) const {
  if (with2D) m_boundingBox2DValid = false;
  m_boundingBox3DValid = false;
  if (m_face) m_face->outdateOwnBoxes(with2D);
}

void Face::outdateOwnBoxes(bool with2D) const {
  if (with2D) m_boundingBox2DValid = m_hasDefaultTrimmingLoopValid = false;
  m_boundingBox3DValid = false;
}

}  // namespace pxg::geometry
