// The trim segment: a curve in the domain of a face's surface. It is part of the outline or of a
// hole of the face. A segment can be linked to a segment of the adjacent face that runs along the
// same edge in space; the two are neighbours.

#pragma once

#include "shapekernel/brep/sample_slots.h"
#include "shapekernel/brep/segment_sample.h"

namespace pxg::geometry {

/// A curve in space: the edge as the source model describes it.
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

/// A piece of a trimming loop.
///
/// Linked segments hold references to each other, and both store whether their faces agree in
/// orientation. Every link is mutual, with one exception: a segment made by the copy constructor or
/// by assignment still names the neighbour of its source, which doesn't name the copy.
class SHAPEKERNEL_EXPORT Face::TrimLoopSegment final : public NURBSCurve<Vec3<double>>,
                                                       public Shared {
 public:
  // Defined in trim_segment.cpp:

  // Copy the shape, the loop and the neighbour. The copy uses the same 3D curve as its source, and
  // its samples share their points in space with the samples of the source.
  TrimLoopSegment(TrimLoopSegment const& other);
  TrimLoopSegment& operator=(TrimLoopSegment const& other);
  ~TrimLoopSegment() override;
  /// Returns a copy that shares nothing with this segment. It has no neighbour and belongs to no
  /// loop.
  SmartPtr<TrimLoopSegment> getCopy() const;

  // Replace the shape like the NURBSCurve functions of the same names, and mark the boxes that
  // depend on the segment as outdated.
  void copy(NURBSCurve const& curve);
  void copyWithoutStuff(NURBSCurve const& curve);

  // The loop, face and surface that the segment belongs to. All are null for a segment without a
  // loop; face and surface are also null when the loop has no face.
  TrimLoop* trimmingLoop() { return m_trimmingLoop; }
  TrimLoop const* trimmingLoop() const { return m_trimmingLoop; }
  Face* face();
  Face const* face() const;
  Surface* surface();
  Surface const* surface() const;
  // The next and the previous segment of the loop; after the last one comes the first. Each call
  // searches the whole loop, so walk long loops by index instead.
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

  /// Returns the first and the last point of the curve in the domain, or (0, 0) twice when the
  /// curve is empty.
  void boundaryPoints2D(Vec2<double>& start, Vec2<double>& end) const;
  /// Returns the first and the last point of the segment in space. They are (0, 0, 0) when the
  /// segment has no surface.
  void boundaryPoints(Vec3<double>& start, Vec3<double>& end) const;
  void boundaryPoints(Vec3<double>& start, Vec3<double>& end, Vec2<double>& start2D,
                      Vec2<double>& end2D) const;
  /// Reverses the curve, and updates hasNeighborSameOrientation on both sides of the link. The
  /// stored samples and the 3D curve keep their direction.
  void swapDirection() override;

  // Defined in segment_links.cpp:
  /// Returns true when this segment and its neighbour run in opposite directions in space. Then the
  /// two faces agree about which side is outside.
  bool hasNeighborSameOrientation() const { return m_sameOrientation; }
  void setNeighborOrientation(bool const& same);
  TrimLoopSegment* neighbor() { return m_neighbor.get(); }
  TrimLoopSegment const* neighbor() const { return m_neighbor.get(); }
  // Link this segment and another one to each other, and remove the links that either of them had
  // before. Null only removes the link of this segment.
  void setNeighbor(TrimLoopSegment* other);
  void setNeighbor(TrimLoopSegment* other, bool const& sameOrientation);

  // Defined in face_boxes.cpp:
  BoundingBox<Vec2<double>> const& boundingBox2D() const { return boundingBox(); }
  /// Returns the box of the segment in space, computed from samples of the segment. The box is
  /// computed with the tolerance of the first call and then kept until the segment changes;
  /// tolerances of later calls have no effect.
  BoundingBox<Vec3<double>> const& boundingBox3D(double tolerance) const;
  /// Computes the box in space anew. The two arrays receive the samples that it was computed from.
  void computeBoundingBox3D(Array<double>& parameters, Array<Vec3<double>>& points,
                            double tolerance) const;
  /// Marks the boxes of the segment as outdated, and those of its loop and its face.
  void invalidateBoundingBox(int boxes) const override;

  // Defined in face_memory.cpp:
  unsigned int sizeInMemory(bool withCaches) const override;
  void compactMemory() override;

  // Defined in sewing/segment_match.cpp:
  /// Returns the largest angle, in degrees, between the normals of the two linked faces along the
  /// segment. Returns -1 when there is no neighbour or the segment is too short to tell.
  /// neighborNormals receives the normals of the neighbour's surface.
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

/// Applies an affine matrix to the control points of a segment, taken as (x, y, 0). Returns the
/// segment.
SHAPEKERNEL_EXPORT Face::TrimLoopSegment* transformTrimSegment(Face::TrimLoopSegment* segment,
                                                               math::Mat4<double> const& m);

}  // namespace pxg::geometry
