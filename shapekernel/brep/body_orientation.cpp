// Flips faces until linked faces agree about which side is outside.
//
// First, linked faces that already agree are collected in groups. Then, beginning with the largest
// group, each group takes in the groups that it is linked to, and flips their faces if they
// disagree. The faces of the largest group are never flipped. Whether they face outward isn't
// checked.

#include <algorithm>
#include <functional>
#include <queue>
#include <utility>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/segment_list.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

using Indices = std::vector<unsigned int>;

class FaceGroups {
 public:
  FaceGroups(Body const& body, bool sameShellOnly)
      : m_body(body),
        m_numFaces(body.numFaces()),
        m_firstLinks(m_numFaces + 1),
        m_longEdges(m_numFaces, UNKNOWN),
        m_groupOf(m_numFaces, NO_ID),
        m_isFlipped(m_numFaces) {
    for (unsigned int f = 0; f < m_numFaces; ++f) {
      forEachSegment(*body.face(f), [&](Face::TrimLoopSegment const& segment) {
        Face const* const other = segment.neighbor() ? segment.neighbor()->face() : nullptr;
        unsigned int const g = other ? body.faceIdx(other) : NO_ID;
        if (g == NO_ID) return;
        if (sameShellOnly && body.face(f)->shellId() != body.face(g)->shellId()) return;
        m_links.push_back({&segment, g, segment.hasNeighborSameOrientation()});
      });
      m_firstLinks[f + 1] = static_cast<unsigned int>(m_links.size());
    }
  }

  /// Merges groups of faces until no two groups are linked. Returns the faces that have to be
  /// flipped so that linked faces agree about which side is outside.
  Indices unite() {
    collect();
    m_nextLinks = m_firstLinks;
    for (unsigned int group = 0; group < m_groups.size(); ++group) absorbLinkedGroups(group);
    Indices flipped;
    for (unsigned int f = 0; f < m_numFaces; ++f) {
      if (m_isFlipped[f]) flipped.push_back(f);
    }
    return flipped;
  }

 private:
  struct Link {
    Face::TrimLoopSegment const* segment;
    unsigned int face;  // face on the other side of the link
    bool agree;
  };
  enum Answer : char { UNKNOWN, NO, YES };

  static bool isLong(Face::TrimLoopSegment const& segment) {
    if (!isOnSurface(segment)) return false;
    double const unit = unitOf(*segment.surface());
    return segment.surface()->arcLength(segment, lengths::ROUGH_SAMPLING * unit) >=
           lengths::SHORTEST_ORIENTING_EDGE * unit;
  }
  bool hasLongEdge(unsigned int f) {
    if (m_longEdges[f] == UNKNOWN) {
      m_longEdges[f] = NO;
      forEachSegment(*m_body.face(f), [&](Face::TrimLoopSegment const& segment) {
        if (m_longEdges[f] == NO && isLong(segment)) m_longEdges[f] = YES;
      });
    }
    return m_longEdges[f] == YES;
  }
  /// Returns whether a link may put two faces into one group. Links along short edges are often
  /// wrong, so they only count when one of the faces has no long edge.
  bool isReliable(unsigned int f, Link const& link) {
    return isLong(*link.segment) || !hasLongEdge(f) || !hasLongEdge(link.face);
  }

  /// Collects groups of linked faces that already agree about which side is outside. Sorts the
  /// groups by size, the largest first.
  void collect() {
    std::vector<bool> isListed(m_numFaces);
    for (unsigned int start = 0; start < m_numFaces; ++start) {
      if (isListed[start]) continue;
      isListed[start] = true;
      Indices group{start};
      for (std::size_t next = 0; next < group.size(); ++next) {
        unsigned int const f = group[next];
        for (unsigned int l = m_firstLinks[f]; l < m_firstLinks[f + 1]; ++l) {
          Link const& link = m_links[l];
          if (!link.agree || isListed[link.face] || !isReliable(f, link)) continue;
          isListed[link.face] = true;
          group.push_back(link.face);
        }
      }
      m_groups.push_back(std::move(group));
    }
    std::stable_sort(m_groups.begin(), m_groups.end(),
                     [](Indices const& a, Indices const& b) { return a.size() > b.size(); });
    for (unsigned int group = 0; group < m_groups.size(); ++group) {
      for (unsigned int const f : m_groups[group]) m_groupOf[f] = group;
    }
  }

  /// Adds to a group all groups that are linked to it, directly or through others. Flips the faces
  /// of an added group if they disagree with the group. Follows the links of the face with the
  /// lowest index first.
  void absorbLinkedGroups(unsigned int group) {
    std::priority_queue<unsigned int, Indices, std::greater<>> open(
        std::greater<>(), std::exchange(m_groups[group], {}));
    while (!open.empty()) {
      unsigned int const f = open.top();
      if (m_nextLinks[f] == m_firstLinks[f + 1]) {
        open.pop();
        continue;
      }
      Link const& link = m_links[m_nextLinks[f]++];
      unsigned int const other = m_groupOf[link.face];
      if (other <= group) continue;
      bool const disagree = link.agree == (m_isFlipped[f] != m_isFlipped[link.face]);
      for (unsigned int const g : std::exchange(m_groups[other], {})) {
        m_groupOf[g] = group;
        if (disagree) flip(g);
        open.push(g);
      }
    }
  }

  /// Marks a face as flipped. Flipping reverses its loops, so its links have to be followed in
  /// reverse order within each loop.
  void flip(unsigned int f) {
    m_isFlipped[f] = true;
    auto const end = m_links.begin() + m_firstLinks[f + 1];
    for (auto first = m_links.begin() + m_firstLinks[f]; first != end;) {
      auto const next =
          std::find_if(first, end, [loop = first->segment->trimmingLoop()](Link const& link) {
            return link.segment->trimmingLoop() != loop;
          });
      std::reverse(first, next);
      first = next;
    }
  }

  Body const& m_body;
  unsigned int m_numFaces;
  std::vector<Link> m_links;  // links of all faces, those of face 0 first
  Indices m_firstLinks;       // index of the first link of each face, then the number of all links
  Indices m_nextLinks;
  std::vector<Answer> m_longEdges;
  std::vector<Indices> m_groups;
  Indices m_groupOf;
  std::vector<bool> m_isFlipped;
};

}  // namespace

Array<unsigned int> Body::fixOrientation(bool sameShellOnly) {
  Indices const flipped = FaceGroups(*this, sameShellOnly).unite();
  if (!flipped.empty()) unshareSurfaces();
  for (unsigned int const f : flipped) m_faces[f]->changeOrientation(true);
  return {flipped.begin(), flipped.end()};
}

}  // namespace pxg::geometry
