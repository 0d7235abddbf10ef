// The trim segments of a body, numbered face by face, and which two of them share their samples.

#pragma once

#include <vector>

#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

struct BodyTessellator::SegmentPairs {
  std::vector<TrimLoopSegment const*> segments;
  std::vector<unsigned int> firstOfFace;  // and the end
  std::vector<unsigned int> partners;     // NO_ID for those without one

  std::size_t size() const { return segments.size(); }
  TrimLoopSegment const* partnerOf(std::size_t i) const {
    return partners[i] == NO_ID ? nullptr : segments[partners[i]];
  }
};

}  // namespace pxg::geometry
