// The trimmed face: a surface, and the loops that cut a region out of the surface's domain.
//
// This header is the table of contents of the class: each operation is defined in the source that
// stands above it. The parts of a face have headers of their own: face_surface.h, trim_loop.h,
// trim_segment.h and segment_sample.h.
//
// Loop 0 is the outer one and runs counter-clockwise, further ones are holes and run clockwise. A
// face without loops has no triangles: setDefaultTrimmingLoop takes the whole surface. One thread
// uses a face at a time: const operations fill caches.

#pragma once

#include <iosfwd>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT Face : public ParametricBase {
 public:
  class Surface;
  class TrimLoop;
  class TrimLoopSegment;
  class TrimLoopSegment3D;
  class PointAkku;
  class TrimLoopSegmentSample;

  /// A curve in the domain of a surface.
  using DomainCurve = NURBSCurve<Vec3<double>>;

  /// What the adjacency test needs of a curve: sampled once, compared with many.
  struct CheckAdjacencyData {
    DomainCurve const* curve = nullptr;
    Surface const* surface = nullptr;
    Array<Vec3<double>> samplePoints;  // on the surface, from the curve's start to its end
    Array<double> sampleParameters;    // of the curve, one for each point
    double arcLength = 0;              // of these points
  };

  /// What clearSamples clears.
  static constexpr unsigned int SURFACE_SAMPLES = 1;
  static constexpr unsigned int SEGMENT_SAMPLES = 2;
  /// What invalidateBoundingBox outdates.
  static constexpr int BOXES_2D = 1;
  static constexpr int BOXES_3D = 2;
  static constexpr int ALL_BOXES = 0xFF;

  // face.cpp
  /// An empty surface, no loops.
  Face();
  /// A copy has a surface and loops of its own, without neighbours.
  Face(Face const& other);
  Face& operator=(Face const& other);
  ~Face() override;
  Face getCopy() const;
  Surface* surface() { return m_surface.get(); }
  Surface const* surface() const { return m_surface.get(); }
  /// Shares the surface, which from then on names this face as its own.
  void setSurface(SmartPtr<Surface> surface);
  /// Before an edit of the surface: if it belongs to another face, this one gets a copy.
  void unshareSurface();
  int numTrimmingLoops() const { return static_cast<int>(m_trimmingLoops.size()); }
  TrimLoop* trimmingLoop(int const& i) { return m_trimmingLoops[i].get(); }
  TrimLoop const* trimmingLoop(int const& i) const { return m_trimmingLoops[i].get(); }
  /// 0xFFFFFFFF when the face has no such loop.
  unsigned int trimmingLoopIdx(TrimLoop const* loop) const;
  /// The face owns the loop.
  TrimLoop* createTrimmingLoop();
  /// A loop that knows the face, but isn't one of its loops. It may not outlive the face.
  SmartPtr<TrimLoop> createUnboundTrimmingLoop();
  /// Whoever holds the former loop can put it back: it keeps its links and still names the face,
  /// which it may not outlive. The same goes for setDefaultTrimmingLoop.
  void setTrimmingLoop(int const& i, TrimLoop* loop);
  /// The loop leaves its neighbours and the face.
  void deleteTrimmingLoop(int const& i);
  void deleteTrimmingLoop(TrimLoop* loop);
  /// Replaces loop 0 by one along the four sides of the domain; the other loops go if onlyThis.
  void setDefaultTrimmingLoop(bool onlyThis);
  static SmartPtr<TrimLoopSegment3D> createCurve3D();
  unsigned int getCADIdentifier() const { return m_cadIdentifier; }
  void setCADIdentifier(unsigned int id) { m_cadIdentifier = id; }
  double nurbsEpsilon() const;
  double nurbsPointEpsilon() const;
  double nurbsG1MaxAngle() const;
  // For the surface and the segments.
  void setNurbsEpsilon(double epsilon) const;
  void setNurbsPointEpsilon(double epsilon) const;
  void setNurbsG1MaxAngle(double degrees) const;
  int enableEvaluation(int features) const override;
  void disableEvaluation(int features) const override;
  // On every loop.
  bool deleteShortSegments(double const& minLength, bool keepLinked = false);
  void forceClosedTrimmingLoops(double tolerance);
  void simplifyTrimmingLoops();
  /// Of the surface and the segments.
  void limitKnotMultiplicity(double const& tolerance);

  // face_boxes.cpp
  /// Of loop 0, or the surface's domain.
  BoundingBox<Vec2<double>> const& boundingBox2D() const;
  /// Of the surface over the 2D box. Kept, whatever tolerance is asked for next.
  BoundingBox<Vec3<double>> const& boundingBox3D(double tolerance) const;
  /// Also those of the surface, the loops and the segments.
  virtual void invalidateBoundingBox(int const& boxes) const;

  // face_memory.cpp
  virtual void clearSamples(unsigned int samples) const;
  virtual unsigned int sizeInMemory(bool withCaches) const;
  virtual void compactMemory();

  // face_domain.cpp
  /// Whether a single loop runs along the sides of the domain.
  bool hasDefaultTrimmingLoop() const;
  void computeHasDefaultTrimmingLoop(double const& tolerance) const;
  // Both use the surface to which the segment belongs.
  /// Whether a segment is a whole side of the domain.
  bool isIdenticalToDomainBoundary(TrimLoopSegment const* segment, double tolerance) const;
  /// Whether a segment runs along a side of the domain.
  bool isOnDomainBoundary(TrimLoopSegment const* segment, double tolerance) const;
  /// Whether the surface or loop 0 encloses less than this area.
  bool isDegenerated(double const& minArea) const;
  /// Maps the domain onto the unit square, if the face has loops.
  void normalizeDomain();
  /// Clamps segments whose image strays farther than maxDistance from the surface's box.
  bool clampTrimmingLoops(double maxDistance, double tolerance);
  /// Joins the ends of consecutive segments that meet in space.
  void adjustSegmentEndPoints(double const& tolerance);

  // face_orientation.cpp
  /// Turns the face over by reversing u or v.
  virtual void changeOrientation(bool inU);
  /// Makes segments follow each other and, unless segmentsOnly, loops run the right way around a
  /// surface whose normal is on the right side. True when a loop or the face was turned.
  bool fixOrientation(bool segmentsOnly);

  // loop_area.cpp
  /// Straightens segments that meet on a collapsed side of the domain.
  void fixClosedCornerLoop();

  // sewing/segment_match.cpp
  // Whether two curves are the same edge: 0 no, 1 in opposite directions, 2 in the same direction.
  // Fewer than 3 samples ask for a quick test by the ends alone.
  /// In space. maxSqrDist gets the largest squared distance between samples, if that was measured.
  static int checkAdjacency(DomainCurve const* curveA, Surface const* surfaceA,
                            DomainCurve const* curveB, Surface const* surfaceB,
                            double const& tolerance, double& maxSqrDist, int numSamples);
  /// Samples the curves anew when the tolerance exceeds their lengths.
  static int checkAdjacency(Array<double>& parameters, CheckAdjacencyData& a, CheckAdjacencyData& b,
                            double const& tolerance, double& maxSqrDist, int numSamples);
  static void prepareCheckAdjacencyData(Array<double>& parameters, CheckAdjacencyData& data,
                                        DomainCurve const* curve, Surface const* surface,
                                        double tolerance);
  /// In one domain.
  static int checkEquality(DomainCurve const* curveA, DomainCurve const* curveB,
                           double const& tolerance, int numSamples);

  // segment_links.cpp
  /// Tests each link of the segments again: corrects its orientation flag, or parts the two.
  void fixCorruptSegmentNeighbors(double const& tolerance);

 protected:
  // face.cpp
  void copy(Face const& other);
  /// What the loop names as its face. It may be null.
  static void setFaceOfLoop(TrimLoop& loop, Face* face);

  // face_domain.cpp
  /// Maps the domain and all that lies in it, unless it is the unit square already.
  void mapToUnitSquare(double epsilon);
  /// Maps the curves in the domain, not the surface.
  virtual void transformDomainCurves(math::Mat4<double> const& m);

 private:
  friend class TrimLoop;

  void computeBoundingBox2D() const;
  void computeBoundingBox3D(double tolerance) const;
  /// Outdates the boxes of the face alone, on request with that in the domain: what its loops call
  /// after a change.
  void outdateOwnBoxes(bool with2D) const;
  SmartPtr<TrimLoop> makeDefaultLoop();

  SmartPtr<Surface> m_surface;
  // In the list of faces that share the surface.
  Face* m_nextSharer = nullptr;
  Face* m_previousSharer = nullptr;
  Array<SmartPtr<TrimLoop>> m_trimmingLoops;
  unsigned int m_cadIdentifier = 0;
  mutable bool m_boundingBox3DValid = false;
  mutable bool m_boundingBox2DValid = false;
  mutable bool m_hasDefaultTrimmingLoopValid = false;
  mutable bool m_hasDefaultTrimmingLoop = false;
  mutable BoundingBox<Vec3<double>> m_boundingBox3D;
  mutable BoundingBox<Vec2<double>> m_boundingBox2D;
};

// face_dump.cpp
SHAPEKERNEL_EXPORT std::ostream& operator<<(std::ostream& out, Face const& face);

}  // namespace pxg::geometry
