// Functions that visit the faces and trim segments of a body, and a table that numbers its
// segments.

#pragma once

#include <set>
#include <span>
#include <type_traits>
#include <vector>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/trim_loop.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

class StageRunner;

/// Calls visit(index) for each of the listed faces of a body, or for all faces when the list is
/// empty. Skips indices for which the body has no face.
template <typename Visit>
void forEachFace(Body const& body, std::set<unsigned int> const& faces, Visit visit) {
  if (faces.empty()) {
    for (int i = 0; i < body.numFaces(); ++i) visit(static_cast<unsigned int>(i));
  } else {
    for (unsigned int const i : faces) {
      if (i < static_cast<unsigned int>(body.numFaces())) visit(i);
    }
  }
}

/// Returns whether a segment has a neighbour that belongs to a face. A copied segment may still
/// name a neighbour whose face has been deleted.
inline bool isLinked(Face::TrimLoopSegment const& segment) {
  return segment.neighbor() && segment.neighbor()->face();
}

/// Returns whether a segment has a curve, and a surface that isn't empty. All operations ignore
/// other segments. A segment can lose its surface when several faces hold its loop and one of these
/// faces is deleted.
inline bool isOnSurface(Face::TrimLoopSegment const& segment) {
  Face::Surface const* const surface = segment.surface();
  return surface && !surface->isEmpty() && !segment.isEmpty();
}

/// Calls visit(segment, copied) for each segment of a face and the segment with the same index in a
/// copy of the face.
template <typename FaceT, typename Visit>
void forEachSegmentPair(FaceT& face, Face& copy, Visit visit) {
  for (int l = 0; l < face.numTrimmingLoops(); ++l) {
    auto& loop = *face.trimmingLoop(l);
    for (int i = 0; i < loop.numSegments(); ++i) {
      visit(*loop.segment(i), *copy.trimmingLoop(l)->segment(i));
    }
  }
}

/// Returns the segments of a loop that have a curve. Operations ignore the others.
inline Array<Face::TrimLoopSegment*> segmentsWithCurve(Face::TrimLoop& loop) {
  Array<Face::TrimLoopSegment*> segments;
  for (int i = 0; i < loop.numSegments(); ++i) {
    if (!loop.segment(i)->isEmpty()) segments.push_back(loop.segment(i));
  }
  return segments;
}

/// Numbers the trim segments of a body, face after face and loop after loop, so that each run of a
/// program gives them the same numbers. A constant body gives constant segments. The loops may not
/// change as long as the table is in use.
template <typename BodyT>
struct BodySegments {
  using Segment = std::conditional_t<std::is_const_v<BodyT>, Face::TrimLoopSegment const,
                                     Face::TrimLoopSegment>;

  std::vector<Segment*> all;
  // For each face, the number of its first segment. One more entry at the end is the number of all
  // segments.
  std::vector<unsigned int> firstOfFace;
  std::vector<unsigned int> faces;  // for each segment, the index of its face

  /// Numbers the segments of the listed faces, or of all faces when the list is empty.
  explicit BodySegments(BodyT& body, std::set<unsigned int> const& listed = {});
  BodySegments(BodyT& body, StageRunner& stage);

  std::size_t size() const { return all.size(); }
  std::span<Segment* const> ofFace(std::size_t face) const {
    return std::span(all).subspan(firstOfFace[face], firstOfFace[face + 1] - firstOfFace[face]);
  }
  /// Returns the number of a segment, or NO_ID when the table doesn't contain it. The pointer isn't
  /// dereferenced, so it may be null or point to a deleted segment.
  unsigned int find(Face::TrimLoopSegment const* segment) const { return m_slots[slotOf(segment)]; }

 private:
  void number(BodyT& body, std::vector<unsigned int> const& listed, StageRunner& stage);
  /// Returns the slot of the hash table that holds the segment, or the empty slot where it would
  /// go.
  std::size_t slotOf(Face::TrimLoopSegment const* segment) const;

  // Hash table from addresses to segment numbers. Its size is a power of two, and no more than half
  // of the slots are taken.
  std::vector<unsigned int> m_slots;
};

extern template struct BodySegments<Body>;
extern template struct BodySegments<Body const>;

}  // namespace pxg::geometry
