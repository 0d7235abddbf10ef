// The pairs of trim segments that share their samples, and the edges of the global mesh along each
// segment.

#pragma once

#include <vector>

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

/// The trim segments of a body, and for each of them the segment that gets the same samples: its
/// partner.
struct BodyTessellator::SegmentPairs {
  BodySegments<Body const> segments;
  std::vector<unsigned int> partners;  // for each segment, the index of its partner, or NO_ID

  std::size_t size() const { return partners.size(); }
  TrimLoopSegment const* partnerOf(std::size_t i) const {
    return partners[i] == NO_ID ? nullptr : segments.all[partners[i]];
  }
};

/// The edges of the global mesh that run along each segment.
struct BodyTessellator::SegmentEdges {
  BodySegments<Body const> segments;
  std::vector<std::vector<unsigned int>> edges;
};

}  // namespace pxg::geometry
