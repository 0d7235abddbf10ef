// A face of a body: what the body and its host know of the face, and its UV cuts.
//
// UV cuts are curves in the domain of the face along which a set of texture coordinates is cut.
// Each is a segment of one loop of their own, with an interval and the number of its UV set.

#pragma once

#include "shapekernel/brep/body.h"
#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT Body::Face : public geometry::Face, public Shared {
 public:
  // body_face.cpp
  // Copies have everything of their own. A new one belongs to no body, an old one stays in its own.
  Face(Face const& other);
  Face& operator=(Face const& other);
  /// Takes over surface and loops alone.
  Face& operator=(geometry::Face const& other);
  SmartPtr<Face> getCopy() const;

  /// Null for a face that no body holds.
  Body* body() { return m_body; }
  Body const* body() const { return m_body; }
  unsigned int shellId() const { return m_shellId; }
  void setShellId(unsigned int id) { m_shellId = id; }
  bool isASide() const { return m_isASide; }
  void setIsASide(bool on) { m_isASide = on; }
  bool isVisible() const { return m_isVisible; }
  void setVisibility(bool on) { m_isVisible = on; }
  /// Texture coordinates for the face's mesh, as stored bodies encode them.
  Array<unsigned char>& compactReferenceUVs() { return m_compactReferenceUVs; }
  Array<unsigned char> const& compactReferenceUVs() const { return m_compactReferenceUVs; }

  void changeOrientation(bool inU) override;
  void clearSamples(unsigned int samples) const override;

  // uv_cuts.cpp
  TrimLoop* uvCutSegments() { return m_uvCutSegments.get(); }
  TrimLoop const* uvCutSegments() const { return m_uvCutSegments.get(); }
  /// Intervals and UV sets stay as they are.
  void setUvCutSegments(TrimLoop* loop);
  // The face owns the segment. Without t0 and t1, the interval goes from the first to the last
  // valid knot, counted from 0. Ends on a collapsed side are moved so that the cut runs straight
  // into it.
  TrimLoopSegment* createUvCutSegment(DomainCurve const& curve, double t0, double t1,
                                      unsigned int uvSet);
  TrimLoopSegment* createUvCutSegment(DomainCurve const& curve, unsigned int uvSet);
  void setUvCutSegment(int i, DomainCurve const& curve, double t0, double t1);
  void setUvCutSegment(int i, DomainCurve const& curve, bool intervalFromKnots);
  void setUvCutSegmentUvSetIndex(int i, unsigned int uvSet) { uvCut(i).uvSet = uvSet; }
  Vec2<double>& uvCutSegmentInterval(int i) { return uvCut(i).interval; }
  Vec2<double> const& uvCutSegmentInterval(int i) const { return uvCut(i).interval; }
  unsigned int uvCutSegmentUvSetIndex(int i) const { return uvCut(i).uvSet; }
  void deleteUvCutSegment(TrimLoopSegment* segment);
  void deleteUvCutSegment(int i);
  /// 0xFFFFFFFF stands for all sets.
  void clearUvCutSegments(unsigned int uvSet);
  /// Adds, for each trim segment, the parameters at which UV cuts end on it.
  void findUvCutSegmentsIntersections(
      std::map<TrimLoopSegment const*, Array<double>>& intersections, double tolerance) const;

 private:
  friend class Body;
  /// What belongs to the UV cut of the same number.
  struct UvCut {
    Vec2<double> interval;
    unsigned int uvSet = 0;
  };

  Face();
  ~Face() override;

  void releaseUvCutSegments();
  void transformDomainCurves(math::Mat4<double> const& m) override;
  /// Hosts may have changed the loop: there is a record for each of its segments at least.
  UvCut& uvCut(int i) const;
  void alignUvCutEndsOnDegeneratedSides(TrimLoopSegment& segment) const;

  Body* m_body = nullptr;
  unsigned int m_shellId = 0;
  bool m_isASide = true;
  bool m_isVisible = true;
  Array<unsigned char> m_compactReferenceUVs;
  SmartPtr<TrimLoop> m_uvCutSegments;
  mutable Array<UvCut> m_uvCuts;
};

}  // namespace pxg::geometry
