// The trimming loop: a closed chain of segments, each of which begins where the one before it ends.

#pragma once

#include "shapekernel/brep/trim_segment.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT Face::TrimLoop final : public Shared {
 public:
  // trim_loop.cpp
  // Copies share the segments, which stay with the loop that they belong to.
  TrimLoop(TrimLoop const&) = default;
  TrimLoop& operator=(TrimLoop const& other);
  ~TrimLoop() override;
  /// Segments of its own, without neighbours; no face.
  SmartPtr<TrimLoop> getCopy() const;

  Face* face() { return m_face; }
  Face const* face() const { return m_face; }
  Surface* surface() { return m_face ? m_face->surface() : nullptr; }
  Surface const* surface() const { return m_face ? m_face->surface() : nullptr; }
  int numSegments() const { return static_cast<int>(m_segments.size()); }
  TrimLoopSegment* segment(int const& i) { return m_segments[i].get(); }
  TrimLoopSegment const* segment(int const& i) const { return m_segments[i].get(); }
  /// 0xFFFFFFFF when the loop has no such segment.
  unsigned int segmentIdx(TrimLoopSegment const* segment) const;
  /// Appends an empty segment, which the loop owns, with the tolerances of the surface.
  TrimLoopSegment* createSegment();
  void setSegment(int const& i, TrimLoopSegment* segment);

  // face_boxes.cpp
  BoundingBox<Vec2<double>> const& boundingBox2D() const;
  /// Kept, whatever tolerance is asked for next.
  BoundingBox<Vec3<double>> const& boundingBox3D(double tolerance) const;
  /// Those of the segments and the face with them.
  virtual void invalidateBoundingBox(int const& boxes) const;

  // face_memory.cpp
  virtual unsigned int sizeInMemory(bool withCaches) const;
  virtual void compactMemory();

  // loop_editing.cpp
  // Parts it from its neighbour. The ends next to it stay where they are.
  void deleteSegment(int const& i);
  void deleteSegment(TrimLoopSegment* segment);
  bool splitSegment(int const& i, double const& t) { return splitSegment(segment(i), t); }
  /// Returns the part after t, or what remains when a part vanishes; null when t is too close to an
  /// end. The parts have no neighbour.
  TrimLoopSegment* splitSegment(TrimLoopSegment* segment, double const& t);
  /// Joins consecutive segments that meet exactly and have no neighbours.
  void simplify();
  /// Spreads the segments over parameters from 0 to 1.
  void normalize();

  // loop_direction.cpp
  /// Reverses the segments and their order.
  void swapDirection();
  /// Whether the loop runs the right way for its index in the face. For loop 0 also whether the
  /// normal agrees with the directions of u and v. What can't be told stays as it was passed.
  void determineOrientation(bool& orientationOk, bool& normalOk, int loopIndex) const;
  /// Reverses segments until each begins where the one before it ends.
  void fixSegmentOrientations();
  /// Deletes segments that repeat the one before them.
  void deleteEqualSegments();

  // loop_gaps.cpp
  /// Deletes segments that are shorter on the surface and joins the ends around them. Those with a
  /// neighbour can stay: without them small holes would close while the walls behind them stay.
  bool deleteShortSegments(double const& minLength, bool keepLinked = false);
  /// Bridges gaps that are wider in space by straight segments.
  void forceClosed(double tolerance);

  // loop_area.cpp
  /// Whether the loop encloses no more than this area on the surface.
  bool isDegenerated(double minArea) const;

 protected:
  // loop_editing.cpp
  /// Leaves the loop as it is.
  void trimIntersectingSegments();

 private:
  friend class Face;
  friend class TrimLoopSegment;
  TrimLoop() = default;

  /// Those of the surface.
  void takeTolerances(TrimLoopSegment& segment) const;
  /// For a segment that has left the list.
  void release(TrimLoopSegment& segment);
  /// Outdates the boxes of the loop and its face, not those of the segments: what a segment calls
  /// after a change.
  void outdateOwnBoxes(bool with2D) const;
  void outdateBoxesBelow(bool with2D) const;

  Array<SmartPtr<TrimLoopSegment>> m_segments;
  Face* m_face = nullptr;
  mutable bool m_boundingBox2DValid = false;
  mutable bool m_boundingBox3DValid = false;
  mutable BoundingBox<Vec2<double>> m_boundingBox2D;
  mutable BoundingBox<Vec3<double>> m_boundingBox3D;
};

/// Calls visit(segment) for the segments of a face, loop after loop. The loops may not change.
template <typename FaceT, typename Visit>
void forEachSegment(FaceT& face, Visit visit) {
  for (int l = 0; l < face.numTrimmingLoops(); ++l) {
    auto& loop = *face.trimmingLoop(l);
    for (int i = 0; i < loop.numSegments(); ++i) visit(*loop.segment(i));
  }
}

/// Maps every segment by transformTrimSegment.
SHAPEKERNEL_EXPORT void transformTrimLoop(Face::TrimLoop* loop, math::Mat4<double> const& m);

}  // namespace pxg::geometry
