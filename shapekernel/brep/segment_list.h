// Walks over the faces and trim segments of bodies, and the segments' numbering.

#pragma once

#include <set>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/trim_loop.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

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

/// The trim segments of faces, numbered by face, loop and place in the loop: an order that is the
/// same on every run. The loops may not change meanwhile.
class SegmentList {
 public:
  /// No faces stand for all.
  explicit SegmentList(Body& body, std::set<unsigned int> const& faces = {});

  unsigned int size() const { return static_cast<unsigned int>(m_segments.size()); }
  Face::TrimLoopSegment* operator[](unsigned int i) const { return m_segments[i]; }
  /// The index of the segment's face in the body.
  unsigned int face(unsigned int i) const { return m_faces[i]; }
  /// The number of a segment, NO_ID when it isn't listed. Takes any address.
  unsigned int find(Face::TrimLoopSegment const* segment) const;

 private:
  std::vector<Face::TrimLoopSegment*> m_segments;
  std::vector<unsigned int> m_faces;
  std::vector<std::pair<Face::TrimLoopSegment const*, unsigned int>> m_byAddress;  // sorted
};

}  // namespace pxg::geometry
