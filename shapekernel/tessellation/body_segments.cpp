#include "shapekernel/tessellation/body_segments.h"

#include "shapekernel/foundation/stage_runner.h"

namespace pxg::geometry {

BodyTessellator::SegmentPairs BodyTessellator::findPairs(StageRunner& stage) const {
  SegmentPairs pairs{BodySegments(*m_body, stage), {}};
  BodySegments<Body const> const& segments = pairs.segments;
  pairs.partners.resize(segments.size(), NO_ID);
  // Looks at each pair of linked segments only once, from the segment with the lower index.
  // Starting from the other segment would give the same result.
  stage.runSilently(segments.size(), [&](std::size_t i) {
    TrimLoopSegment const* const segment = segments.all[i];
    if (!segment->neighbor() || segments.find(segment) != i) return;
    unsigned int const partner = segments.find(segment->neighbor());
    if (partner == NO_ID || partner < i) return;
    if (partnerOf(segment, segments.faces[i], segments.faces[partner])) pairs.partners[i] = partner;
  });
  for (unsigned int i = 0; i < pairs.size(); ++i) {
    unsigned int const partner = pairs.partners[i];
    if (partner != NO_ID) pairs.partners[partner] = i;
  }
  return pairs;
}

}  // namespace pxg::geometry
