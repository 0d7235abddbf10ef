#include "shapekernel/tessellation/body_segments.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <numeric>

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/foundation/stage_runner.h"

namespace pxg::geometry {

BodySegments::BodySegments(Body const& body, StageRunner& stage) {
  auto const numFaces = static_cast<std::size_t>(body.numFaces());
  firstOfFace.resize(numFaces + 1);
  stage.runSilently(numFaces, [&](std::size_t f) {
    Face const& face = *body.face(static_cast<int>(f));
    for (int l = 0; l < face.numTrimmingLoops(); ++l) {
      firstOfFace[f + 1] += static_cast<unsigned int>(face.trimmingLoop(l)->numSegments());
    }
  });
  std::partial_sum(firstOfFace.begin(), firstOfFace.end(), firstOfFace.begin());
  all.resize(firstOfFace.back());
  faces.resize(all.size());
  stage.runSilently(numFaces, [&](std::size_t f) {
    auto next = all.begin() + firstOfFace[f];
    forEachSegment(*body.face(static_cast<int>(f)), [&](Segment const& s) { *next++ = &s; });
    std::fill(faces.begin() + firstOfFace[f], faces.begin() + firstOfFace[f + 1],
              static_cast<unsigned int>(f));
  });

  m_slots.resize(std::bit_ceil(2 * size() + 1), NO_ID);
  for (unsigned int i = 0; i < size(); ++i) {
    unsigned int& slot = m_slots[slotOf(all[i])];
    if (slot == NO_ID) slot = i;  // a loop that several faces hold counts once
  }
}

std::size_t BodySegments::slotOf(Segment const* segment) const {
  std::size_t const last = m_slots.size() - 1;
  std::size_t slot = (reinterpret_cast<std::uintptr_t>(segment) * 0x9E3779B97F4A7C15) >> 32 & last;
  while (m_slots[slot] != NO_ID && all[m_slots[slot]] != segment) slot = (slot + 1) & last;
  return slot;
}

BodyTessellator::SegmentPairs BodyTessellator::findPairs(StageRunner& stage) const {
  SegmentPairs pairs{BodySegments(*m_body, stage), {}};
  BodySegments const& segments = pairs.segments;
  pairs.partners.resize(segments.size(), NO_ID);
  // The first of the two is asked: the other one would tell the same.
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
