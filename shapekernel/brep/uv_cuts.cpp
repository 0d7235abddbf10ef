#include <algorithm>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

/// Returns the interval that stands for a whole curve: the indices of the two knots at which the
/// curve begins and ends. Stored bodies contain indices here, not parameters.
Vec2<double> knotInterval(Face::DomainCurve const& curve) {
  if (curve.isEmpty()) return {};
  return {double(curve.firstValidKnot()), double(curve.lastValidKnot())};
}

}  // namespace

Body::Face::UvCut& Body::Face::uvCut(int i) const {
  std::size_t const needed = std::max(i + 1, m_uvCutSegments->numSegments());
  if (m_uvCuts.size() < needed) m_uvCuts.resize(needed);
  return m_uvCuts[i];
}

void Body::Face::setUvCutSegments(TrimLoop* loop) {
  if (m_uvCutSegments != loop) releaseUvCutSegments();
  m_uvCutSegments = loop;
  setFaceOfLoop(*loop, this);
}

/// Makes face() of the loop of UV cuts return null, unless the loop has passed to another face.
void Body::Face::releaseUvCutSegments() {
  if (m_uvCutSegments->face() == this) setFaceOfLoop(*m_uvCutSegments, nullptr);
}

Body::TrimLoopSegment* Body::Face::createUvCutSegment(DomainCurve const& curve, double t0,
                                                      double t1, unsigned int uvSet) {
  int const i = m_uvCutSegments->numSegments();
  TrimLoopSegment* const segment = m_uvCutSegments->createSegment();
  uvCut(i).uvSet = uvSet;
  setUvCutSegment(i, curve, t0, t1);
  return segment;
}

Body::TrimLoopSegment* Body::Face::createUvCutSegment(DomainCurve const& curve,
                                                      unsigned int uvSet) {
  Vec2<double> const interval = knotInterval(curve);
  return createUvCutSegment(curve, interval.x, interval.y, uvSet);
}

void Body::Face::setUvCutSegment(int i, DomainCurve const& curve, double t0, double t1) {
  setUvCutSegment(i, curve, false);
  uvCut(i).interval = {t0, t1};
}

void Body::Face::setUvCutSegment(int i, DomainCurve const& curve, bool intervalFromKnots) {
  if (intervalFromKnots) uvCut(i).interval = knotInterval(curve);
  TrimLoopSegment& segment = *m_uvCutSegments->segment(i);
  segment.copy(curve);
  alignUvCutEndsOnDegeneratedSides(segment);
}

/// Moves the ends of a cut that lie on a collapsed side of the domain. They move along the side,
/// until they have the same parameter as the control point next to them.
void Body::Face::alignUvCutEndsOnDegeneratedSides(TrimLoopSegment& segment) const {
  int const last = segment.numPoints() - 1;
  if (last < 1 || surface()->isEmpty()) return;
  auto const align = [&](int end, int inner) {
    Vec2<double> p = segment.point(end);
    unsigned int const sides = surface()->isOnDegeneratedSide(p, doubleEpsilon());
    if (sides == 0) return;
    int const along = sides & (NURBSSurface::DEGENERATED_U_MIN | NURBSSurface::DEGENERATED_U_MAX);
    int const k = along ? 1 : 0;
    p[k] = segment.point(inner)[k];
    segment.setPoint(end, p, 1.0);
  };
  align(0, 1);
  align(last, last - 1);
}

void Body::Face::deleteUvCutSegment(TrimLoopSegment* segment) {
  unsigned int const i = m_uvCutSegments->segmentIdx(segment);
  if (i == NO_ID) return;
  if (i < m_uvCuts.size()) m_uvCuts.erase(m_uvCuts.begin() + i);
  m_uvCutSegments->deleteSegment(segment);
}

void Body::Face::deleteUvCutSegment(int i) { deleteUvCutSegment(m_uvCutSegments->segment(i)); }

void Body::Face::clearUvCutSegments(unsigned int uvSet) {
  for (int i = m_uvCutSegments->numSegments() - 1; i >= 0; --i) {
    if (uvSet == 0xFFFFFFFF || uvCut(i).uvSet == uvSet) deleteUvCutSegment(i);
  }
}

void Body::Face::findUvCutSegmentsIntersections(
    std::map<TrimLoopSegment const*, Array<double>>& intersections, double tolerance) const {
  if (m_uvCutSegments->numSegments() == 0 || surface()->isEmpty()) return;
  double const epsilon = std::max(surface()->domainEpsilon(tolerance), 1e-5);
  forEachSegment(static_cast<geometry::Face const&>(*this), [&](TrimLoopSegment const& segment) {
    if (segment.isEmpty()) return;
    for (int i = 0; i < m_uvCutSegments->numSegments(); ++i) {
      TrimLoopSegment const& cut = *m_uvCutSegments->segment(i);
      if (cut.isEmpty()) continue;
      Vec2<double> ends[2];
      cut.boundaryPoints2D(ends[0], ends[1]);
      for (Vec2<double> const& end : ends) {
        double t = 0;
        Vec2<double> foot;
        segment.findParameter(t, foot, end, epsilon, epsilon, false);
        if ((foot - end).squaredLength() >= epsilon * epsilon) continue;
        intersections[&segment].push_back(t);
        break;
      }
    }
  });
}

}  // namespace pxg::geometry
