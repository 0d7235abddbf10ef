#include "shapekernel/brep/body_face.h"

namespace pxg::geometry {

Body::Face::Face() : m_uvCutSegments(createUnboundTrimmingLoop()) {}

Body::Face::Face(Face const& other)
    : geometry::Face(other),
      Shared(other),
      m_shellId(other.m_shellId),
      m_isASide(other.m_isASide),
      m_isVisible(other.m_isVisible),
      m_compactReferenceUVs(other.m_compactReferenceUVs),
      m_uvCutSegments(other.m_uvCutSegments->getCopy()),
      m_uvCuts(other.m_uvCuts) {
  setFaceOfLoop(*m_uvCutSegments, this);
}

Body::Face& Body::Face::operator=(Face const& other) {
  if (this == &other) return *this;
  geometry::Face::operator=(other);
  m_shellId = other.m_shellId;
  m_isASide = other.m_isASide;
  m_isVisible = other.m_isVisible;
  m_compactReferenceUVs = other.m_compactReferenceUVs;
  setUvCutSegments(other.m_uvCutSegments->getCopy().get());
  m_uvCuts = other.m_uvCuts;
  return *this;
}

Body::Face& Body::Face::operator=(geometry::Face const& other) {
  geometry::Face::operator=(other);
  return *this;
}

Body::Face::~Face() { releaseUvCutSegments(); }

SmartPtr<Body::Face> Body::Face::getCopy() const { return new Face(*this); }

/// Mirrors the UV cuts together with the surface. Their loop is reversed like the trimming loops,
/// so the intervals and UV set indices have to be reversed, too.
void Body::Face::changeOrientation(bool inU) {
  geometry::Face::changeOrientation(inU);
  for (int i = 0; i < m_uvCutSegments->numSegments(); ++i) {
    UvCut& cut = uvCut(i);
    cut.interval = {-cut.interval.y, -cut.interval.x};
  }
  m_uvCuts.resize(m_uvCutSegments->numSegments());
  std::reverse(m_uvCuts.begin(), m_uvCuts.end());
  math::Mat4<double> mirror;
  mirror(inU ? 0 : 1, inU ? 0 : 1) = -1;
  transformTrimLoop(m_uvCutSegments.get(), mirror);
  m_uvCutSegments->swapDirection();
}

void Body::Face::transformDomainCurves(math::Mat4<double> const& m) {
  geometry::Face::transformDomainCurves(m);
  transformTrimLoop(m_uvCutSegments.get(), m);
}

void Body::Face::clearSamples(unsigned int samples) const {
  geometry::Face::clearSamples(samples);
  if (!(samples & SEGMENT_SAMPLES)) return;
  for (int i = 0; i < m_uvCutSegments->numSegments(); ++i) {
    m_uvCutSegments->segment(i)->clearSamples();
  }
}

}  // namespace pxg::geometry
