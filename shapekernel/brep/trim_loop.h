// The trimming loop: a closed sequence of segments in the domain of a surface. Each segment begins
// where the one before it ends.

#pragma once

#include "shapekernel/brep/trim_segment.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT Face::TrimLoop final : public Shared {
 public:
  // Defined in trim_loop.cpp:

  // Copies hold the same segment objects as their source. The segments still name the source as
  // their loop.
  TrimLoop(TrimLoop const&) = default;
  TrimLoop& operator=(TrimLoop const& other);
  ~TrimLoop() override;
  /// Returns a loop with copies of the segments. The copies have no neighbours, and the loop has no
  /// face.
  SmartPtr<TrimLoop> getCopy() const;

  Face* face() { return m_face; }
  Face const* face() const { return m_face; }
  Surface* surface() { return m_face ? m_face->surface() : nullptr; }
  Surface const* surface() const { return m_face ? m_face->surface() : nullptr; }
  int numSegments() const { return static_cast<int>(m_segments.size()); }
  TrimLoopSegment* segment(int const& i) { return m_segments[i].get(); }
  TrimLoopSegment const* segment(int const& i) const { return m_segments[i].get(); }
  /// Returns the index of the segment, or 0xFFFFFFFF when the loop doesn't contain it.
  unsigned int segmentIdx(TrimLoopSegment const* segment) const;
  /// Appends an empty segment, which the loop owns. It gets the tolerances of the surface.
  TrimLoopSegment* createSegment();
  void setSegment(int const& i, TrimLoopSegment* segment);

  // Defined in face_boxes.cpp:
  BoundingBox<Vec2<double>> const& boundingBox2D() const;
  /// Returns the box of all segments in space. The box is computed with the tolerance of the first
  /// call and then kept until the loop changes; tolerances of later calls have no effect.
  BoundingBox<Vec3<double>> const& boundingBox3D(double tolerance) const;
  /// Marks the boxes of the loop as outdated, and those of its segments and its face.
  virtual void invalidateBoundingBox(int const& boxes) const;

  // Defined in face_memory.cpp:
  virtual unsigned int sizeInMemory(bool withCaches) const;
  virtual void compactMemory();

  // Defined in loop_editing.cpp:

  // Remove a segment from the loop and unlink it from its neighbour. The segments before and after
  // it aren't moved, so a gap remains.
  void deleteSegment(int const& i);
  void deleteSegment(TrimLoopSegment* segment);
  bool splitSegment(int const& i, double const& t) { return splitSegment(segment(i), t); }
  /// Splits a segment at the parameter t, and returns the piece after t. The two pieces have no
  /// neighbours. Pieces that are too short are deleted: if only one piece is left, it is returned;
  /// if none is left, null is returned.
  ///
  /// If t is too close to an end of the segment, nothing changes and null is returned.
  TrimLoopSegment* splitSegment(TrimLoopSegment* segment, double const& t);
  /// Joins consecutive segments into one where they meet exactly and have no neighbours.
  void simplify();
  /// Reparametrizes the segments so that their ranges follow each other from 0 to 1. Does nothing
  /// when the widths of their ranges already add up to 1.
  void normalize();

  // Defined in loop_direction.cpp:
  /// Reverses the direction of the loop: each segment, and the order of the segments.
  void swapDirection();
  /// Sets orientationOk to whether the loop runs in the right direction: counter-clockwise for
  /// loopIndex 0, clockwise for holes. A loop that encloses no area counts as right for loopIndex
  /// 0, and as wrong for holes. If such a loop is also very short, or if the surface is empty,
  /// orientationOk keeps the value that it had.
  ///
  /// For loop 0, also sets normalOk to whether the surface's normal agrees with the directions of u
  /// and v. For holes, and when this can't be determined, normalOk becomes true.
  void determineOrientation(bool& orientationOk, bool& normalOk, int loopIndex) const;
  /// Reverses segments until each begins where the one before it ends. Calls deleteEqualSegments
  /// first.
  void fixSegmentOrientations();
  /// Deletes each segment that is the same curve as the one before it.
  void deleteEqualSegments();

  // Defined in loop_gaps.cpp:
  /// Deletes segments that are shorter on the surface than minLength, and joins the ends next to
  /// them. Segments on a collapsed side of the domain stay, because the loop needs them. Returns
  /// whether any were deleted.
  ///
  /// With keepLinked, segments with a neighbour stay. Otherwise a small hole could disappear from
  /// this face, although the adjacent faces inside the hole remain.
  bool deleteShortSegments(double const& minLength, bool keepLinked = false);
  /// Adds a straight segment wherever the gap between consecutive segments is wider in space than
  /// the tolerance.
  void forceClosed(double tolerance);

  // Defined in loop_area.cpp:
  /// Returns whether the loop encloses no more than this area on the surface.
  bool isDegenerated(double minArea) const;

 protected:
  // Defined in loop_editing.cpp:
  /// Does nothing: intersecting segments stay as they are.
  void trimIntersectingSegments();

 private:
  friend class Face;
  friend class TrimLoopSegment;
  TrimLoop() = default;

  /// Gives the segment the tolerances of the surface.
  void takeTolerances(TrimLoopSegment& segment) const;
  /// Unlinks a segment that was removed from the list, and marks the boxes of the loop as outdated.
  void release(TrimLoopSegment& segment);
  /// Marks the boxes of the loop and its face as outdated, but not those of the segments. Segments
  /// call this after they have changed.
  void outdateOwnBoxes(bool with2D) const;
  /// Marks the boxes of the loop and of its segments as outdated, but not those of the face. With
  /// with2D, also marks the boxes in the domain.
  void outdateBoxesBelow(bool with2D) const;

  Array<SmartPtr<TrimLoopSegment>> m_segments;
  Face* m_face = nullptr;
  mutable bool m_boundingBox2DValid = false;
  mutable bool m_boundingBox3DValid = false;
  mutable BoundingBox<Vec2<double>> m_boundingBox2D;
  mutable BoundingBox<Vec3<double>> m_boundingBox3D;
};

/// Calls visit(segment) for all segments of a face, loop after loop. visit may not add or remove
/// loops or segments.
template <typename FaceT, typename Visit>
void forEachSegment(FaceT& face, Visit visit) {
  for (int l = 0; l < face.numTrimmingLoops(); ++l) {
    auto& loop = *face.trimmingLoop(l);
    for (int i = 0; i < loop.numSegments(); ++i) visit(*loop.segment(i));
  }
}

/// Applies transformTrimSegment to every segment of the loop.
SHAPEKERNEL_EXPORT void transformTrimLoop(Face::TrimLoop* loop, math::Mat4<double> const& m);

}  // namespace pxg::geometry
