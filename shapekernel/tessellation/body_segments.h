// The trim segments of a body, numbered face by face, and which two of them share their samples.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

struct BodySegments {
  using Segment = Face::TrimLoopSegment;

  std::vector<Segment const*> all;
  std::vector<unsigned int> firstOfFace;  // and the end
  std::vector<unsigned int> faces;        // of each segment

  BodySegments(Body const& body, StageRunner& stage);
  std::size_t size() const { return all.size(); }
  std::span<Segment const* const> ofFace(std::size_t face) const {
    return std::span(all).subspan(firstOfFace[face], firstOfFace[face + 1] - firstOfFace[face]);
  }
  /// The number of a segment, NO_ID when it isn't there. Takes any address.
  unsigned int find(Segment const* segment) const { return m_slots[slotOf(segment)]; }

 private:
  /// That of the segment, or an empty one.
  std::size_t slotOf(Segment const* segment) const;

  std::vector<unsigned int> m_slots;  // a power of two, at most half of them taken
};

struct BodyTessellator::SegmentPairs {
  BodySegments segments;
  std::vector<unsigned int> partners;  // NO_ID for those without one

  std::size_t size() const { return partners.size(); }
  TrimLoopSegment const* partnerOf(std::size_t i) const {
    return partners[i] == NO_ID ? nullptr : segments.all[partners[i]];
  }
};

/// The edges of the global mesh that run along each segment.
struct BodyTessellator::SegmentEdges {
  BodySegments segments;
  std::vector<std::vector<unsigned int>> edges;
};

}  // namespace pxg::geometry
