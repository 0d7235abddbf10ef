#include "shapekernel/brep/segment_list.h"

#include <algorithm>

namespace pxg::geometry {

SegmentList::SegmentList(Body& body, std::set<unsigned int> const& faces) {
  forEachFace(body, faces, [&](unsigned int f) {
    forEachSegment(*body.face(static_cast<int>(f)), [&](Face::TrimLoopSegment& segment) {
      m_byAddress.emplace_back(&segment, size());
      m_segments.push_back(&segment);
      m_faces.push_back(f);
    });
  });
  std::sort(m_byAddress.begin(), m_byAddress.end());
}

unsigned int SegmentList::find(Face::TrimLoopSegment const* segment) const {
  auto const found =
      std::lower_bound(m_byAddress.begin(), m_byAddress.end(), std::pair(segment, 0u));
  return found != m_byAddress.end() && found->first == segment ? found->second : NO_ID;
}

}  // namespace pxg::geometry
