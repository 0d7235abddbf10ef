// Links between trim segments of adjacent faces.
//
// Linked segments hold references to each other. A copied segment is an exception: it refers to the
// neighbour of its source, but that neighbour refers only to the source. Changing the link of the
// copy must not affect the source and its neighbour.

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

void Face::TrimLoopSegment::setNeighbor(TrimLoopSegment* other) {
  if (other == this || (other && m_neighbor == other && other->m_neighbor == this)) return;
  SmartPtr<TrimLoopSegment> const former = m_neighbor,
                                  othersFormer = other ? other->m_neighbor : nullptr;
  m_neighbor = other;
  if (other) other->m_neighbor = this;
  if (othersFormer && othersFormer != this && othersFormer->m_neighbor == other) {
    othersFormer->m_neighbor = nullptr;
  }
  // Removes the link of the former neighbour last. When `other` is null, that link may be the only
  // reference that keeps this segment alive, so the segment may be deleted here.
  if (former && former != other && former->m_neighbor == this) former->m_neighbor = nullptr;
}

void Face::TrimLoopSegment::setNeighbor(TrimLoopSegment* other, bool const& sameOrientation) {
  if (other == this) return;
  bool const same = sameOrientation;
  m_sameOrientation = same;
  if (other) other->m_sameOrientation = same;
  setNeighbor(other);
}

void Face::TrimLoopSegment::setNeighborOrientation(bool const& same) {
  bool const value = same;
  m_sameOrientation = value;
  if (m_neighbor && m_neighbor->m_neighbor == this) m_neighbor->m_sameOrientation = value;
}

void Face::fixCorruptSegmentNeighbors(double const& tolerance) {
  forEachSegment(*this, [&](TrimLoopSegment& segment) {
    TrimLoopSegment* const neighbor = segment.neighbor();
    if (!neighbor) return;
    double sqrDeviation = 0;
    int const adjacency =
        neighbor->neighbor() == &segment && neighbor->face()
            ? checkAdjacency(&segment, segment.surface(), neighbor, neighbor->surface(), tolerance,
                             sqrDeviation, adjacency::NUM_SAMPLES)
            : adjacency::DIFFERENT;
    if (adjacency == adjacency::DIFFERENT) {
      segment.setNeighbor(nullptr);
    } else {
      segment.setNeighborOrientation(adjacency == adjacency::OPPOSITE);
    }
  });
}

}  // namespace pxg::geometry
