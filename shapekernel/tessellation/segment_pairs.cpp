#include "shapekernel/tessellation/segment_pairs.h"

#include <bit>
#include <cstdint>

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/foundation/stage_runner.h"

namespace pxg::geometry {

namespace {

using Segment = Face::TrimLoopSegment;

/// Finds the number of a segment by its address.
class Numbers {
 public:
  explicit Numbers(std::vector<Segment const*> const& segments)
      : m_segments(segments), m_slots(std::bit_ceil(2 * segments.size() + 1), NO_ID) {
    for (unsigned int i = 0; i < segments.size(); ++i) {
      unsigned int& slot = m_slots[slotOf(segments[i])];
      if (slot == NO_ID) slot = i;  // a loop that several faces hold counts once
    }
  }

  unsigned int find(Segment const* segment) const { return m_slots[slotOf(segment)]; }

 private:
  /// That of the segment, or an empty one.
  std::size_t slotOf(Segment const* segment) const {
    auto const address = reinterpret_cast<std::uintptr_t>(segment);
    std::size_t slot = (address * 0x9E3779B97F4A7C15) >> 32;
    while (m_slots[slot &= m_slots.size() - 1] != NO_ID && m_segments[m_slots[slot]] != segment) {
      ++slot;
    }
    return slot;
  }

  std::vector<Segment const*> const& m_segments;
  std::vector<unsigned int> m_slots;  // a power of two, at most half of them taken
};

}  // namespace

BodyTessellator::SegmentPairs BodyTessellator::findPairs(StageRunner& stage) const {
  SegmentPairs pairs;
  for (int i = 0; i < m_body->numFaces(); ++i) {
    pairs.firstOfFace.push_back(static_cast<unsigned int>(pairs.size()));
    forEachSegment(*m_body->face(i), [&](Segment const& s) { pairs.segments.push_back(&s); });
  }
  pairs.firstOfFace.push_back(static_cast<unsigned int>(pairs.size()));

  Numbers const numbers(pairs.segments);
  pairs.partners.resize(pairs.size());
  stage.runSilently(pairs.size(), [&](std::size_t i) {
    Segment const* const partner = partnerOf(pairs.segments[i]);
    pairs.partners[i] = partner ? numbers.find(partner) : NO_ID;
  });
  // In a damaged body, only one of the two may see the other.
  for (unsigned int i = 0; i < pairs.size(); ++i) {
    unsigned int& partner = pairs.partners[i];
    if (partner != NO_ID && pairs.partners[partner] != i) partner = NO_ID;
  }
  return pairs;
}

}  // namespace pxg::geometry
