#include "shapekernel/brep/segment_sample.h"

namespace pxg::geometry {

Face::TrimLoopSegmentSample Face::TrimLoopSegmentSample::getCopy() const {
  TrimLoopSegmentSample copy(*this);
  copy.m_pointAkku = new PointAkku;
  if (m_pointAkku->numAkkumulatedPoints() > 0) copy.m_pointAkku->addPoint(point());
  return copy;
}

void Face::TrimLoopSegmentSample::setSample(double t, Vec2<double> const& uv,
                                            Vec3<double> const& point, bool resetFlags) {
  m_t = t;
  m_point2D = uv;
  m_pointAkku->reset();
  m_pointAkku->addPoint(point);
  if (resetFlags) m_flags = 0;
}

// The sample's present point may be the mean of several points. It still counts as a single point
// in the mean of the new PointAkku.
void Face::TrimLoopSegmentSample::setPointAkku(PointAkku* akku) {
  if (m_pointAkku == akku) return;
  if (m_pointAkku->numAkkumulatedPoints() > 0) akku->addPoint(point());
  m_pointAkku = akku;
}

}  // namespace pxg::geometry
