// The trim segment: a curve in the domain of a face's surface, linked to the segment of the
// adjacent face that runs along the same edge in space.

#pragma once

#include "shapekernel/brep/sample_slots.h"
#include "shapekernel/brep/segment_sample.h"

namespace pxg::geometry {

/// The curve of an edge in the space of the source model.
class SHAPEKERNEL_EXPORT Face::TrimLoopSegment3D final : public NURBSCurve<Vec4<double>>,
                                                         public Shared {
 public:
  TrimLoopSegment3D(TrimLoopSegment3D const&) = default;
  TrimLoopSegment3D& operator=(TrimLoopSegment3D const&) = default;
  SmartPtr<TrimLoopSegment3D> getCopy() const { return new TrimLoopSegment3D(*this); }

 private:
  friend class Face;
  TrimLoopSegment3D() = default;
};

/// Linked segments hold each other, and both know whether their faces are oriented consistently. A
/// link is mutual, except that a copied segment points to the neighbour of its source.
class SHAPEKERNEL_EXPORT Face::TrimLoopSegment final : public NURBSCurve<Vec3<double>>,
                                                       public Shared {
 public:
  // trim_segment.cpp
  // Copies share the points of the samples and the 3D curve.
  TrimLoopSegment(TrimLoopSegment const& other);
  TrimLoopSegment& operator=(TrimLoopSegment const& other);
  ~TrimLoopSegment() override;
  /// Shares nothing and has neither a neighbour nor a loop.
  SmartPtr<TrimLoopSegment> getCopy() const;

  // Take over a curve as NURBSCurve does, and outdate the boxes that depend on it.
  void copy(NURBSCurve const& curve);
  void copyWithoutStuff(NURBSCurve const& curve);

  // Null for a segment that stands in no loop, or in a loop without a face.
  TrimLoop* trimmingLoop() { return m_trimmingLoop; }
  TrimLoop const* trimmingLoop() const { return m_trimmingLoop; }
  Face* face();
  Face const* face() const;
  Surface* surface();
  Surface const* surface() const;
  // Cyclic. They search the loop: walk long loops by index.
  TrimLoopSegment* nextSegment();
  TrimLoopSegment const* nextSegment() const;
  TrimLoopSegment* prevSegment();
  TrimLoopSegment const* prevSegment() const;

  TrimLoopSegment3D* curve3D() { return m_curve3D.get(); }
  TrimLoopSegment3D const* curve3D() const { return m_curve3D.get(); }
  void setCurve3D(TrimLoopSegment3D* curve) { m_curve3D = curve; }
  unsigned int getCADIdentifier() const { return m_cadIdentifier; }
  void setCADIdentifier(unsigned int id) { m_cadIdentifier = id; }

  int numSampleSlots() const { return m_sampleSlots.size(); }
  void setNumSampleSlots(int const& count) const { m_sampleSlots.resize(count); }
  Array<TrimLoopSegmentSample>& sampleSlot(int const& i) const { return m_sampleSlots[i]; }
  void clearSamples() const { m_sampleSlots.clearSlots(); }
  Array<double>& arcLengthSamples() const { return m_arcLengthSamples; }

  /// The ends of the curve; (0, 0) twice when it is empty.
  void boundaryPoints2D(Vec2<double>& start, Vec2<double>& end) const;
  /// Their images on the surface.
  void boundaryPoints(Vec3<double>& start, Vec3<double>& end) const;
  void boundaryPoints(Vec3<double>& start, Vec3<double>& end, Vec2<double>& start2D,
                      Vec2<double>& end2D) const;
  /// Samples and the 3D curve stay as they are.
  void swapDirection() override;

  // segment_links.cpp
  /// True when the neighbour runs the opposite way in space, so that the faces agree.
  bool hasNeighborSameOrientation() const { return m_sameOrientation; }
  void setNeighborOrientation(bool const& same);
  TrimLoopSegment* neighbor() { return m_neighbor.get(); }
  TrimLoopSegment const* neighbor() const { return m_neighbor.get(); }
  // Links the two segments and frees their former neighbours. Null parts this one from its own.
  void setNeighbor(TrimLoopSegment* other);
  void setNeighbor(TrimLoopSegment* other, bool const& sameOrientation);

  // face_boxes.cpp
  BoundingBox<Vec2<double>> const& boundingBox2D() const { return boundingBox(); }
  /// Of samples on the surface. Kept, whatever tolerance is asked for next.
  BoundingBox<Vec3<double>> const& boundingBox3D(double tolerance) const;
  /// Both arrays receive the samples.
  void computeBoundingBox3D(Array<double>& parameters, Array<Vec3<double>>& points,
                            double tolerance) const;
  /// Those of the loop and the face with them.
  void invalidateBoundingBox(int boxes) const override;

  // face_memory.cpp
  unsigned int sizeInMemory(bool withCaches) const override;
  void compactMemory() override;

  // sewing/segment_match.cpp
  /// The largest angle, in degrees, between the normals of the two faces along the segment; -1
  /// without a neighbour, or when the segment is too short. The neighbour's normals come back.
  double maxAngleToNeighbor(double const& tolerance, Array<Vec3<double>>& neighborNormals) const;

 private:
  friend class Face;
  friend class TrimLoop;
  TrimLoopSegment() = default;

  TrimLoop* m_trimmingLoop = nullptr;
  SmartPtr<TrimLoopSegment> m_neighbor;
  bool m_sameOrientation = true;
  mutable bool m_boundingBox3DValid = false;
  unsigned int m_cadIdentifier = 0;
  mutable SampleSlots<TrimLoopSegmentSample> m_sampleSlots;
  mutable Array<double> m_arcLengthSamples;
  mutable BoundingBox<Vec3<double>> m_boundingBox3D;
  SmartPtr<TrimLoopSegment3D> m_curve3D;
};

/// Maps the control points (x, y, 0) of a segment by an affine matrix.
SHAPEKERNEL_EXPORT Face::TrimLoopSegment* transformTrimSegment(Face::TrimLoopSegment* segment,
                                                               math::Mat4<double> const& m);

}  // namespace pxg::geometry
