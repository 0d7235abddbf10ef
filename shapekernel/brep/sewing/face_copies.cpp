#include "shapekernel/brep/sewing/face_copies.h"

#include <algorithm>
#include <bit>
#include <cstdint>

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/sewing/face_comparison.h"

namespace pxg::geometry {

namespace {

/// Returns a hash of all control points. Identical faces have the same hash, and different faces
/// hardly ever do.
std::uint64_t hashOf(Face const& face) {
  std::uint64_t hash = 0;
  auto const add = [&](auto const& points) {
    for (auto const& point : points) {
      for (int k = 0; k < point.DIMENSION; ++k) {
        hash = (hash ^ std::bit_cast<std::uint64_t>(point[k])) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
      }
    }
  };
  add(face.surface()->points());
  forEachSegment(face, [&](Face::TrimLoopSegment const& segment) { add(segment.points()); });
  return hash;
}

struct FacePair {
  unsigned int a, b;
};

/// Pairs the copies of two linked faces, so that each pair comes from the same copy of a solid.
/// `copies` and `others` are the copies of the two faces, by rising index.
///
/// Two copies are paired if the difference of their indices in the body is the same as for the
/// originals. This works where whole solids were copied, even if some faces are missing. If it
/// gives pairs for no more than half of the copies, the first copies are paired with each other
/// instead, then the second ones, and so on.
std::vector<FacePair> pairUp(std::vector<unsigned int> const& copies,
                             std::vector<unsigned int> const& others, FacePair const& originals) {
  std::vector<FacePair> pairs;
  for (unsigned int const a : copies) {
    unsigned int const b = a + originals.b - originals.a;
    if (std::ranges::binary_search(others, b)) pairs.push_back({a, b});
  }
  std::size_t const count = std::min(copies.size(), others.size());
  if (2 * pairs.size() > count) return pairs;
  pairs.clear();
  for (std::size_t k = 0; k < count; ++k) pairs.push_back({copies[k], others[k]});
  return pairs;
}

}  // namespace

FaceCopies::FaceCopies(Body& body, Body::FaceSet const& faces) : m_body(body) {
  struct Hashed {
    std::uint64_t hash;
    unsigned int face;
    auto operator<=>(Hashed const&) const = default;
  };
  std::vector<Hashed> hashed;
  forEachFace(body, faces, [&](unsigned int f) {
    Body::Face const& face = *body.face(static_cast<int>(f));
    bool isFree = false;
    forEachSegment(face, [&](Face::TrimLoopSegment const& s) { isFree |= !isLinked(s); });
    if (isFree && !face.surface()->isEmpty()) hashed.push_back({hashOf(face), f});
  });
  std::ranges::sort(hashed);

  std::vector<bool> isCopy(body.numFaces());
  m_copiesOf.assign(body.numFaces(), NO_ID);
  for (std::size_t i = 1, first = 0; i < hashed.size(); ++i) {
    unsigned int const original = hashed[first].face, face = hashed[i].face;
    if (hashed[i].hash != hashed[first].hash ||
        !areIdentical(*body.face(static_cast<int>(original)), *body.face(static_cast<int>(face)))) {
      first = i;
      continue;
    }
    if (m_copiesOf[original] == NO_ID) {
      m_copiesOf[original] = static_cast<unsigned int>(m_copies.size());
      m_copies.emplace_back();
    }
    m_copies[m_copiesOf[original]].push_back(face);
    isCopy[face] = true;
  }
  if (m_copies.empty()) return;
  forEachFace(body, faces, [&](unsigned int f) {
    if (!isCopy[f]) m_originals.insert(m_originals.end(), f);
  });
}

bool FaceCopies::linkLikeOriginals() const {
  BodySegments const segments(m_body);
  bool changed = false;
  for (unsigned int i = 0; i < segments.size(); ++i) {
    if (m_copiesOf[segments.faces[i]] == NO_ID) continue;
    unsigned int const j = segments.find(segments.all[i]->neighbor());
    if (j == NO_ID || m_copiesOf[segments.faces[j]] == NO_ID) continue;
    FacePair const originals{segments.faces[i], segments.faces[j]};
    for (auto const [f, g] :
         pairUp(m_copies[m_copiesOf[originals.a]], m_copies[m_copiesOf[originals.b]], originals)) {
      auto const copyOf = [&](unsigned int segment, unsigned int face) {
        return segments.all[segments.firstOfFace[face] + segment -
                            segments.firstOfFace[segments.faces[segment]]];
      };
      Face::TrimLoopSegment &a = *copyOf(i, f), &b = *copyOf(j, g);
      if (isLinked(a) || isLinked(b)) continue;
      a.setNeighbor(&b, segments.all[i]->hasNeighborSameOrientation());
      changed = true;
    }
  }
  return changed;
}

}  // namespace pxg::geometry
