// Walks over the faces and trim segments of bodies, and the segments' numbering.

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

/// Calls visit(index) for the listed faces of a body, or for all when none is listed. Numbers that
/// name no face are passed over.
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

/// Whether a segment has a neighbour that lies on a face: what a copy points to may be gone.
inline bool isLinked(Face::TrimLoopSegment const& segment) {
  return segment.neighbor() && segment.neighbor()->face();
}

/// Whether a segment has a curve on a surface: the others take no part in anything. A loop that
/// several faces hold may name one that is gone.
inline bool isOnSurface(Face::TrimLoopSegment const& segment) {
  Face::Surface const* const surface = segment.surface();
  return surface && !surface->isEmpty() && !segment.isEmpty();
}

/// Calls visit(segment, copied) for the segments of a face and those at the same places in its
/// copy.
template <typename FaceT, typename Visit>
void forEachSegmentPair(FaceT& face, Face& copy, Visit visit) {
  for (int l = 0; l < face.numTrimmingLoops(); ++l) {
    auto& loop = *face.trimmingLoop(l);
    for (int i = 0; i < loop.numSegments(); ++i) {
      visit(*loop.segment(i), *copy.trimmingLoop(l)->segment(i));
    }
  }
}

/// The segments of a loop that have a curve: the others take no part in anything.
inline Array<Face::TrimLoopSegment*> segmentsWithCurve(Face::TrimLoop& loop) {
  Array<Face::TrimLoopSegment*> segments;
  for (int i = 0; i < loop.numSegments(); ++i) {
    if (!loop.segment(i)->isEmpty()) segments.push_back(loop.segment(i));
  }
  return segments;
}

/// The trim segments of a body, numbered by face, loop and place in the loop: an order that is the
/// same on every run. Those of a constant body are constant. The loops may not change meanwhile.
template <typename BodyT>
struct BodySegments {
  using Segment = std::conditional_t<std::is_const_v<BodyT>, Face::TrimLoopSegment const,
                                     Face::TrimLoopSegment>;

  std::vector<Segment*> all;
  std::vector<unsigned int> firstOfFace;  // and the end
  std::vector<unsigned int> faces;        // of each segment

  /// No faces stand for all.
  explicit BodySegments(BodyT& body, std::set<unsigned int> const& listed = {});
  BodySegments(BodyT& body, StageRunner& stage);

  std::size_t size() const { return all.size(); }
  std::span<Segment* const> ofFace(std::size_t face) const {
    return std::span(all).subspan(firstOfFace[face], firstOfFace[face + 1] - firstOfFace[face]);
  }
  /// The number of a segment, NO_ID when it isn't there. Takes any address.
  unsigned int find(Face::TrimLoopSegment const* segment) const { return m_slots[slotOf(segment)]; }

 private:
  void number(BodyT& body, std::vector<unsigned int> const& listed, StageRunner& stage);
  /// That of the segment, or an empty one.
  std::size_t slotOf(Face::TrimLoopSegment const* segment) const;

  std::vector<unsigned int> m_slots;  // a power of two, at most half of them taken
};

extern template struct BodySegments<Body>;
extern template struct BodySegments<Body const>;

}  // namespace pxg::geometry
