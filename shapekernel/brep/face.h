// The trimmed face: a surface, and loops of curves that cut a region out of the surface.
//
// This header is the table of contents of the class. Each operation is defined in the source file
// that is named above it. The classes that a face consists of have headers of their own:
// face_surface.h, trim_loop.h, trim_segment.h and segment_sample.h.
//
// Loop 0 is the outline of the region and runs counter-clockwise in the domain of the surface. All
// further loops are holes and run clockwise. A face without loops gets no triangles; call
// setDefaultTrimmingLoop to use the whole surface.
//
// Only one thread may use a face at a time, because const operations fill caches.

#pragma once

#include <iosfwd>

#include "shapekernel/brep/adjacency.h"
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

  /// A curve on a surface, with its samples. The curve is sampled once and can then be compared
  /// with many others by checkAdjacency.
  struct CheckAdjacencyData {
    DomainCurve const* curve = nullptr;
    Surface const* surface = nullptr;
    Array<Vec3<double>> samplePoints;  // points on the surface, from the curve's start to its end
    Array<double> sampleParameters;    // curve parameters of the sample points
    double arcLength = 0;              // length of the curve on the surface
  };

  /// Bits for clearSamples: which samples to clear.
  static constexpr unsigned int SURFACE_SAMPLES = 1;
  static constexpr unsigned int SEGMENT_SAMPLES = 2;
  /// Bits for invalidateBoundingBox: which boxes to mark as outdated.
  static constexpr int BOXES_2D = 1;
  static constexpr int BOXES_3D = 2;
  static constexpr int ALL_BOXES = 0xFF;

  // Defined in face.cpp:
  /// Creates a face with an empty surface and no loops.
  Face();
  /// Copies the face with its surface and loops. The copied surface and segments have no
  /// neighbours.
  Face(Face const& other);
  Face& operator=(Face const& other);
  ~Face() override;
  Face getCopy() const;
  Surface* surface() { return m_surface.get(); }
  Surface const* surface() const { return m_surface.get(); }
  /// Makes the face use this surface, which other faces may use as well. Afterwards
  /// surface->faceBackRef() is this face. Null stands for an empty surface.
  void setSurface(SmartPtr<Surface> surface);
  /// Gives the face a surface that it may edit: a copy, if the present surface belongs to another
  /// face.
  void unshareSurface();
  int numTrimmingLoops() const { return static_cast<int>(m_trimmingLoops.size()); }
  TrimLoop* trimmingLoop(int const& i) { return m_trimmingLoops[i].get(); }
  TrimLoop const* trimmingLoop(int const& i) const { return m_trimmingLoops[i].get(); }
  /// Returns the index of the loop, or 0xFFFFFFFF when the face has no such loop.
  unsigned int trimmingLoopIdx(TrimLoop const* loop) const;
  /// Appends an empty loop, which the face owns.
  TrimLoop* createTrimmingLoop();
  /// Creates a loop whose face() is this face, but doesn't add it to the face's loops. The loop may
  /// not outlive the face.
  SmartPtr<TrimLoop> createUnboundTrimmingLoop();
  /// Replaces loop i. The former loop keeps its links to neighbours and still names this face, so
  /// that a caller who holds it can put it back later. It may not outlive the face.
  void setTrimmingLoop(int const& i, TrimLoop* loop);
  /// Removes the loop from the face and unlinks its segments from their neighbours.
  void deleteTrimmingLoop(int const& i);
  void deleteTrimmingLoop(TrimLoop* loop);
  /// Replaces loop 0 by a loop along the four sides of the domain. With onlyThis, all other loops
  /// are removed. The former loop 0 keeps its links, as in setTrimmingLoop.
  void setDefaultTrimmingLoop(bool onlyThis);
  static SmartPtr<TrimLoopSegment3D> createCurve3D();
  unsigned int getCADIdentifier() const { return m_cadIdentifier; }
  void setCADIdentifier(unsigned int id) { m_cadIdentifier = id; }
  double nurbsEpsilon() const;
  double nurbsPointEpsilon() const;
  double nurbsG1MaxAngle() const;
  // Set a tolerance of the surface and of all segments.
  void setNurbsEpsilon(double epsilon) const;
  void setNurbsPointEpsilon(double epsilon) const;
  void setNurbsG1MaxAngle(double degrees) const;
  int enableEvaluation(int features) const override;
  void disableEvaluation(int features) const override;
  // The functions below call deleteShortSegments, forceClosed and simplify for every loop of the
  // face; see trim_loop.h.
  bool deleteShortSegments(double const& minLength, bool keepLinked = false);
  void forceClosedTrimmingLoops(double tolerance);
  void simplifyTrimmingLoops();
  /// Lowers the multiplicity of inner knots so that it doesn't exceed the degree. Does this for the
  /// surface and for all segments.
  void limitKnotMultiplicity(double const& tolerance);

  // Defined in face_boxes.cpp:
  /// Returns the box of loop 0 in the domain, or the box of the whole domain when there are no
  /// loops.
  BoundingBox<Vec2<double>> const& boundingBox2D() const;
  /// Returns the box in space of the region of the surface that lies over boundingBox2D(). The box
  /// is computed with the tolerance of the first call and then kept until the face changes;
  /// tolerances of later calls have no effect.
  BoundingBox<Vec3<double>> const& boundingBox3D(double tolerance) const;
  /// Marks the boxes of the face, its surface, its loops and their segments as outdated. Takes bits
  /// such as BOXES_2D.
  virtual void invalidateBoundingBox(int const& boxes) const;

  // Defined in face_memory.cpp:
  virtual void clearSamples(unsigned int samples) const;
  virtual unsigned int sizeInMemory(bool withCaches) const;
  virtual void compactMemory();

  // Defined in face_domain.cpp:
  /// Returns whether the face has a single loop, which runs along the four sides of the domain.
  bool hasDefaultTrimmingLoop() const;
  void computeHasDefaultTrimmingLoop(double const& tolerance) const;
  // The two functions below test the segment in the domain of its own surface, which needn't be the
  // surface of this face. The tolerance is a distance in space.
  /// Returns whether a segment covers one whole side of the domain.
  bool isIdenticalToDomainBoundary(TrimLoopSegment const* segment, double tolerance) const;
  /// Returns whether a segment lies on a side of the domain, on the whole side or on a piece of it.
  bool isOnDomainBoundary(TrimLoopSegment const* segment, double tolerance) const;
  /// Returns true when the surface is empty or its area is smaller than minArea, or when the area
  /// of the region inside loop 0 is not larger than minArea.
  bool isDegenerated(double const& minArea) const;
  /// Reparametrizes the surface so that its domain is the unit square, and maps all curves in the
  /// domain to the new parameters. Does nothing for a face without loops.
  void normalizeDomain();
  /// Finds the segments that lead farther than maxDistance away from the box of the surface, and
  /// moves their control points into the domain. Returns whether any segment changed.
  bool clampTrimmingLoops(double maxDistance, double tolerance);
  /// Makes consecutive segments meet exactly: ends that are closer than the tolerance, in space and
  /// in the domain, are both moved to the point half way between them.
  void adjustSegmentEndPoints(double const& tolerance);

  // Defined in face_orientation.cpp:
  /// Flips the normal of the face by reversing the parameter u or v of its surface. The loops keep
  /// their shape in space.
  virtual void changeOrientation(bool inU);
  /// Reverses segments until each begins where the one before it ends. With segmentsOnly, does
  /// nothing else and returns false.
  ///
  /// Otherwise also reverses loops that run in the wrong direction, and flips the face if its
  /// normal is opposite to the cross product of the directions of u and v. Returns whether a loop
  /// or the face was reversed.
  bool fixOrientation(bool segmentsOnly);

  // Defined in loop_area.cpp:
  /// Corrects corners of loop 0 on a collapsed side of the domain (a side that is a single point in
  /// space). Where two straight segments meet on such a side, each of them is moved so that it
  /// reaches the side at a right angle.
  void fixClosedCornerLoop();

  // Defined in sewing/segment_match.cpp:

  // The functions below test whether two curves are the same edge. They return the numbers of
  // adjacency::Result: 0 when the curves differ, 1 when the curves run in opposite directions, and
  // 2 when they run in the same direction. With numSamples below 3 they compare only the lengths
  // and the ends, which is fast.
  /// Compares two curves in space. maxSqrDist receives the largest squared distance between samples
  /// of one curve and the other curve; it stays unchanged when the distance was not measured.
  static int checkAdjacency(DomainCurve const* curveA, Surface const* surfaceA,
                            DomainCurve const* curveB, Surface const* surfaceB,
                            double const& tolerance, double& maxSqrDist, int numSamples);
  /// Compares two curves that prepareCheckAdjacencyData has sampled. When the tolerance exceeds the
  /// length of both curves, they are sampled again more finely. `parameters` is working memory.
  static int checkAdjacency(Array<double>& parameters, CheckAdjacencyData& a, CheckAdjacencyData& b,
                            double const& tolerance, double& maxSqrDist, int numSamples);
  static void prepareCheckAdjacencyData(Array<double>& parameters, CheckAdjacencyData& data,
                                        DomainCurve const* curve, Surface const* surface,
                                        double tolerance);
  /// Compares two curves in the same domain. The tolerance is a distance in that domain.
  static int checkEquality(DomainCurve const* curveA, DomainCurve const* curveB,
                           double const& tolerance, int numSamples);

  // Defined in segment_links.cpp:
  /// Checks each link of the face's segments. Where the two segments still run along each other,
  /// corrects the flag that tells whether the faces agree in orientation; otherwise removes the
  /// link.
  void fixCorruptSegmentNeighbors(double const& tolerance);

 protected:
  // Defined in face.cpp:
  void copy(Face const& other);
  /// Sets the face that loop.face() returns. It may be null.
  static void setFaceOfLoop(TrimLoop& loop, Face* face);

  // Defined in face_domain.cpp:
  /// Maps the domain of the surface and all curves in it to the unit square. Does nothing when the
  /// domain is the unit square already.
  void mapToUnitSquare(double epsilon);
  /// Maps the curves in the domain by a matrix, but leaves the surface unchanged.
  virtual void transformDomainCurves(math::Mat4<double> const& m);

 private:
  friend class TrimLoop;

  void computeBoundingBox2D() const;
  void computeBoundingBox3D(double tolerance) const;
  /// Marks the boxes of the face as outdated: always the box in space, and with2D also the box in
  /// the domain. The face's loops call this after a change. The boxes of the loops aren't touched.
  void outdateOwnBoxes(bool with2D) const;
  SmartPtr<TrimLoop> makeDefaultLoop();

  SmartPtr<Surface> m_surface;
  // Neighbours in the linked list of faces that share the surface.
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

// Defined in face_dump.cpp:
SHAPEKERNEL_EXPORT std::ostream& operator<<(std::ostream& out, Face const& face);

}  // namespace pxg::geometry
