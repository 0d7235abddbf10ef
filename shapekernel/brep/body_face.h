// A face of a body: a trimmed face that also stores its shell, its visibility, texture coordinates
// and UV cuts.
//
// UV cuts are curves in the domain of the face along which its texture coordinates are cut apart. A
// face can have several sets of texture coordinates (UV sets). The cuts are the segments of one
// separate loop; each cut has a parameter interval and the index of the UV set that it belongs to.

#pragma once

#include "shapekernel/brep/body.h"
#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT Body::Face : public geometry::Face, public Shared {
 public:
  // Defined in body_face.cpp:

  // Copies share nothing with their source. A face made by the copy constructor belongs to no body.
  // Assignment doesn't change which body a face belongs to.
  Face(Face const& other);
  Face& operator=(Face const& other);
  /// Copies the surface, the loops and the CAD identifier. All other data of this face, such as its
  /// UV cuts, stay unchanged.
  Face& operator=(geometry::Face const& other);
  SmartPtr<Face> getCopy() const;

  /// The body that holds the face, or null.
  Body* body() { return m_body; }
  Body const* body() const { return m_body; }
  unsigned int shellId() const { return m_shellId; }
  void setShellId(unsigned int id) { m_shellId = id; }
  bool isASide() const { return m_isASide; }
  void setIsASide(bool on) { m_isASide = on; }
  bool isVisible() const { return m_isVisible; }
  void setVisibility(bool on) { m_isVisible = on; }
  /// A mesh of the face with texture coordinates, as packed bytes. BodyChunk::encodeReferenceUVs
  /// writes them, and decodeReferenceUVs reads them.
  Array<unsigned char>& compactReferenceUVs() { return m_compactReferenceUVs; }
  Array<unsigned char> const& compactReferenceUVs() const { return m_compactReferenceUVs; }

  void changeOrientation(bool inU) override;
  void clearSamples(unsigned int samples) const override;

  // Defined in uv_cuts.cpp:
  TrimLoop* uvCutSegments() { return m_uvCutSegments.get(); }
  TrimLoop const* uvCutSegments() const { return m_uvCutSegments.get(); }
  /// Replaces the loop of UV cuts. Intervals and UV set indices stay as they are.
  void setUvCutSegments(TrimLoop* loop);
  // Append a UV cut, which the face owns. t0 and t1 are the interval of the cut. Without them, the
  // interval consists of the indices of two knots, those at which the curve begins and ends. If an
  // end of the cut lies on a collapsed side of the domain (a side that is a single point in space),
  // it is moved along that side, so that the cut reaches the side at a right angle.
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
  /// Deletes the cuts of one UV set, or all cuts when uvSet is 0xFFFFFFFF.
  void clearUvCutSegments(unsigned int uvSet);
  /// Finds the UV cuts that end on a trim segment, and adds the parameters of these points on the
  /// segment to intersections[segment]. If both ends of a cut are on the same segment, only the
  /// start of the cut is added.
  void findUvCutSegmentsIntersections(
      std::map<TrimLoopSegment const*, Array<double>>& intersections, double tolerance) const;

 private:
  friend class Body;
  /// The data of one UV cut, apart from its curve. m_uvCuts[i] belongs to segment i of
  /// m_uvCutSegments.
  struct UvCut {
    Vec2<double> interval;
    unsigned int uvSet = 0;
  };

  Face();
  ~Face() override;

  void releaseUvCutSegments();
  void transformDomainCurves(math::Mat4<double> const& m) override;
  /// Returns the data of cut i. Hosts can add segments to the loop of cuts directly. For such cuts,
  /// this function first adds empty data.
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
