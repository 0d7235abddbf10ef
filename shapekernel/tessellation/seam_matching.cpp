// Moves the boundaries of the face meshes onto the points that trim segments share.
//
// Each face has evaluated its own surface there, so its boundary lies a little beside that of its
// neighbour. Boundary points that are near to no shared point go, and shared points that no
// boundary point stands for are inserted into the boundary.

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "shapekernel/foundation/finite.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/nearest_index.h"
#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/tessellation/domain_tolerance.h"
#include "shapekernel/tessellation/global_mesh.h"
#include "shapekernel/tessellation/place_joining.h"

namespace pxg::geometry {

namespace {

/// Where the surface of a segment lies at a sample, which may share a point beside it.
Vec3<double> imageOf(Face::TrimLoopSegment const& segment,
                     Face::TrimLoopSegmentSample const& sample) {
  Vec3<double> image;
  segment.surface()->eval(image, sample.point2D());
  return image;
}

/// The shared points of one face, and the points of its mesh that lie in the very same places.
class OwnPlaces {
 public:
  struct Entry {
    unsigned int place = NO_ID;
    unsigned int point = NO_ID;  // of the mesh
  };

  OwnPlaces(std::span<Vec3<float> const> places, std::span<unsigned int const> ofFace)
      : m_places(places), m_entries(std::bit_ceil(2 * ofFace.size() + 1)) {
    for (unsigned int const place : ofFace) {
      if (math::isFinite(places[place])) m_entries[slotOf(places[place])].place = place;
    }
  }
  /// Null when there is none.
  Entry* find(Vec3<float> const& at) {
    Entry& entry = m_entries[slotOf(at)];
    return entry.place == NO_ID ? nullptr : &entry;
  }

 private:
  /// That of the place, or an empty one.
  std::size_t slotOf(Vec3<float> const& at) const {
    std::uint64_t hash = 0;
    for (float const c : {at.x, at.y, at.z}) {
      hash = (hash ^ std::bit_cast<std::uint32_t>(c + 0.f)) * 0x9E3779B97F4A7C15;  // -0 is 0
    }
    std::size_t slot = (hash >> 32) & (m_entries.size() - 1);
    while (m_entries[slot].place != NO_ID && m_places[m_entries[slot].place] != at) {
      slot = (slot + 1) & (m_entries.size() - 1);
    }
    return slot;
  }

  std::span<Vec3<float> const> m_places;
  SmallArray<Entry, 128> m_entries;  // a power of two, at most half of them taken
};

/// The boundary of one face mesh. Where a closed surface meets itself, points inside the mesh with
/// different surface parameters count as well.
class FaceBoundary {
 public:
  FaceBoundary(RawMesh& mesh, SeamPoints const& seams, int face)
      : m_mesh(mesh),
        m_seams(seams),
        m_face(face),
        m_own(seams.places(), seams.placesOfFace(face)),
        m_match(numPointSlots(), NO_ID) {}

  void findSeamPoints(unsigned int texUnit, double tolerance) {
    if (!m_mesh.hasExplicitTexCoordIndices(texUnit)) return;
    m_isSeam.resize(numPointSlots());
    auto const sqrTolerance = static_cast<float>(tolerance * tolerance);
    m_mesh.points()->forEachUsed([&](unsigned int p) {
      auto const edges = m_mesh.backRefs(p);
      if (edges.empty() || m_mesh.boundaryPoint(p)) return;
      Vec2<float> const first = m_mesh.edgeStartTexCoord(edges[0], texUnit);
      m_isSeam[p] = std::ranges::any_of(edges, [&](unsigned int e) {
        return (m_mesh.edgeStartTexCoord(e, texUnit) - first).squaredLength() > sqrTolerance;
      });
    });
  }

  /// Most points lie in the very place of a sample of the face. Those that the triangulation made
  /// beside one lie where the face itself sees it.
  void moveOntoSeams(float distance) {
    std::vector<unsigned int> others;
    auto const match = [&](unsigned int p, unsigned int place) {
      m_match[p] = place;
      m_mesh.setPoint(p, m_seams.places()[place]);
    };
    m_mesh.points()->forEachUsed([&](unsigned int p) {
      if (!m_mesh.boundaryPoint(p) && !isSeam(p)) return;
      if (OwnPlaces::Entry* const own = m_own.find(m_mesh.point(p))) {
        m_mayHaveDoubles |= own->point != NO_ID;
        own->point = p;
        m_match[p] = own->place;
        return;
      }
      m_mayHaveDoubles = true;
      unsigned int const place = m_seams.nearest(m_mesh.point(p), distance);
      place == NO_ID ? others.push_back(p) : match(p, place);
    });
    if (others.empty()) return;

    NearestIndex<Vec3<float>> images(distance);
    forEachSegment([&](Segment const* segment, std::span<unsigned int const> places) {
      for (std::size_t i = 0; i < places.size(); ++i) {
        images.insert(Vec3<float>(imageOf(*segment, segment->sampleSlot(0)[i])), places[i]);
      }
    });
    for (unsigned int const p : others) {
      unsigned int const place = images.nearest(m_mesh.point(p));
      if (place != NO_ID) match(p, place);
    }
  }

  /// Points of the boundary that have moved onto the same shared point become one: two cells of the
  /// grid can see the end of the line between them in different places.
  void mergeDoublePoints(float mergeDistance) {
    if (!m_mayHaveDoubles) return;
    std::vector<std::pair<unsigned int, unsigned int>> matched;
    for (unsigned int p = 0; p < m_match.size(); ++p) {
      if (m_match[p] != NO_ID) matched.push_back({m_match[p], p});
    }
    std::ranges::sort(matched);
    std::set<unsigned int> doubles;
    for (std::size_t i = 1; i < matched.size(); ++i) {
      if (matched[i - 1].first != matched[i].first) continue;
      doubles.insert({matched[i - 1].second, matched[i].second});
    }
    if (doubles.empty()) return;
    m_mesh.mergePointsCandidates(doubles, mergeDistance, 1, /*compact*/ false,
                                 /*removeDegeneratedTriangles*/ true,
                                 std::numeric_limits<float>::epsilon(), /*texCoordSet*/ NO_ID,
                                 /*keepNonCoincidentPoints*/ false, /*keepUnusedPoints*/ false, {});
    m_mesh.buildNeighborInfo(false, false);
  }

  /// Collapses points without a match into the nearer of their neighbours on the boundary, and
  /// removes triangles that have collapsed.
  void removeUnmatchedPoints() {
    std::set<unsigned int> unmatched, collapsed;
    forEachBoundaryEdge([&](unsigned int e) {
      unsigned int const a = m_mesh.edgeStart(e), b = m_mesh.edgeEnd(e);
      for (unsigned int const p : {a, b}) {
        if (m_match[p] == NO_ID) unmatched.insert(p);
      }
      if (m_match[a] != NO_ID && m_match[a] == m_match[b]) collapsed.insert(edge::triangle(e));
    });
    auto const sqrLength = [&](unsigned int e) {
      return (m_mesh.edgeEndPoint(e) - m_mesh.edgeStartPoint(e)).squaredLength();
    };
    for (unsigned int const point : unmatched) {
      // The boundary around it as the collapses before have left it.
      unsigned int in = NO_ID, out = NO_ID;
      for (unsigned int const e : m_mesh.backRefs(point)) {
        if (isBoundary(e)) out = e;
        if (isBoundary(edge::prev(e))) in = edge::prev(e);
      }
      bool const isIn = out == NO_ID || (in != NO_ID && sqrLength(in) <= sqrLength(out));
      unsigned int const e = isIn ? in : out;
      if (e == NO_ID) continue;
      m_mesh.edgeCollapse(e, isIn ? 0.f : 1.f);
      collapsed.erase(edge::triangle(e));
    }
    for (unsigned int const t : collapsed) {
      if (m_mesh.triangleValid(t)) m_mesh.removeTriangle(t);
    }
  }

  /// Takes the samples that are missing into the boundary. One that lies on an edge splits it.
  /// Others are the tips of spikes too narrow for triangles in the domain, and get a flat one.
  void insertMissingSamples(float maxDistance) {
    if (!mayMissSamples()) return;
    std::unordered_set<unsigned int> found;
    for (unsigned int p = 0; p < m_match.size(); ++p) {
      // Some have lost all their triangles.
      if (m_match[p] != NO_ID && !m_mesh.unusedPoint(p)) found.insert(m_match[p]);
    }
    auto const isFound = [&](unsigned int sample) { return found.contains(sample); };
    std::vector<Chain> const chains = findChains();
    if (std::ranges::all_of(chains,
                            [&](Chain const& c) { return std::ranges::all_of(c, isFound); })) {
      return;
    }
    // The boundary edge that starts at each shared point.
    std::unordered_map<unsigned int, unsigned int> edgeFrom;
    forEachBoundaryEdge([&](unsigned int e) {
      if (m_match[m_mesh.edgeStart(e)] != NO_ID) edgeFrom[m_match[m_mesh.edgeStart(e)]] = e;
    });
    for (Chain const& chain : chains) {
      for (std::size_t i = 1; i < chain.size(); ++i) {
        auto const from = edgeFrom.find(chain[i - 1]);
        if (from == edgeFrom.end() || isFound(chain[i])) continue;
        unsigned int const e = from->second, end = m_mesh.edgeEnd(e);
        Vec3<float> const place = m_seams.places()[chain[i]];
        float t;
        float const sqrDistance =
            sqrDistToSegment(place, m_mesh.edgeStartPoint(e), m_mesh.edgeEndPoint(e), t);
        unsigned int point = NO_ID;
        if (sqrDistance < maxDistance * maxDistance && t > 0 && t < 1) {
          point = m_mesh.splitEdge(e, place, t);
        } else {
          auto const next = std::find_if(chain.begin() + i, chain.end(), isFound);
          if (next != chain.end() && m_match[end] == *next) point = addFlatTriangle(e, place);
        }
        if (point == NO_ID) continue;
        m_match.resize(numPointSlots(), NO_ID);
        m_match[point] = chain[i];
        found.insert(chain[i]);
        unsigned int const rest = m_mesh.findEdge(point, end);
        if (rest == NO_ID) continue;
        edgeFrom[chain[i]] = rest;
        edgeFrom[chain[i - 1]] = m_mesh.findEdge(m_mesh.edgeStart(e), point);
        // The split gives the edge behind the rest to another triangle, too.
        unsigned int const next = edge::next(rest);
        if (m_mesh.boundaryEdge(next) && m_match[end] != NO_ID) edgeFrom[m_match[end]] = next;
      }
    }
  }

  std::vector<unsigned int> takeMatches() { return std::move(m_match); }

 private:
  using Segment = Face::TrimLoopSegment;
  /// The shared points of samples that follow each other along a loop.
  using Chain = std::vector<unsigned int>;

  template <typename Visit>
  void forEachSegment(Visit visit) const {
    m_seams.forEachSegmentOfFace(m_face, visit);
  }

  /// Those of the face. A loop goes on behind its last sample, until its first ones come again.
  std::vector<Chain> findChains() const {
    std::vector<Chain> chains;
    Face::TrimLoop const* loop = nullptr;
    std::size_t first = 0;
    bool isBroken = true;
    auto const closeLoop = [&] {
      if (first == chains.size() || isBroken || chains.back().back() != chains[first].front()) {
        return;
      }
      Chain const start = chains[first];
      chains.back().insert(chains.back().end(), start.begin() + 1, start.end());
    };
    forEachSegment([&](Segment const* segment, std::span<unsigned int const> samples) {
      if (segment->trimmingLoop() != loop) {
        closeLoop();
        loop = segment->trimmingLoop();
        first = chains.size();
        isBroken = true;
      }
      if (isClosedAt(*segment)) {
        isBroken = true;
        return;
      }
      if (samples.empty()) return;
      if (isBroken) chains.emplace_back();
      isBroken = false;
      Chain& chain = chains.back();
      for (unsigned int const sample : samples) {
        if (chain.empty() || chain.back() != sample) chain.push_back(sample);
      }
    });
    closeLoop();
    return chains;
  }

  /// Where the face meets itself, its mesh is closed unless it keeps a seam for coordinates.
  bool isClosedAt(Segment const& segment) const {
    return m_isSeam.empty() && segment.neighbor() && segment.neighbor()->face() == segment.face();
  }

  /// Mostly there is a point in the very place of each sample.
  bool mayMissSamples() {
    auto const isInPlace = [&](unsigned int place) {
      OwnPlaces::Entry const* const own = m_own.find(m_seams.places()[place]);
      return own && m_mesh.validPointId(own->point) && !m_mesh.unusedPoint(own->point);
    };
    bool result = false;
    forEachSegment([&](Segment const* segment, std::span<unsigned int const> places) {
      result = result || !(std::ranges::all_of(places, isInPlace) || isClosedAt(*segment));
    });
    return result;
  }

  /// Joins an edge of the boundary to a place beside it.
  unsigned int addFlatTriangle(unsigned int e, Vec3<float> const& place) {
    std::vector<unsigned int> triangles;
    unsigned int point;
    m_mesh.fillSmallHole({e}, triangles, point);
    m_mesh.setPoint(point, place);
    m_mesh.forEachAttribute([&](auto& attribute) {
      attribute.values()[attribute.id(3 * triangles.front() + 2)] = attribute.value(e);
    });
    return point;
  }

  std::size_t numPointSlots() const { return m_mesh.points()->numSlots(); }
  bool isSeam(unsigned int p) const { return p < m_isSeam.size() && m_isSeam[p]; }

  bool isBoundary(unsigned int e) const {
    return m_mesh.boundaryEdge(e) || (isSeam(m_mesh.edgeStart(e)) && isSeam(m_mesh.edgeEnd(e)));
  }

  template <typename Visit>
  void forEachBoundaryEdge(Visit visit) const {
    m_mesh.triangles()->forEachUsed([&](unsigned int t) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        if (isBoundary(e)) visit(e);
      }
    });
  }

  RawMesh& m_mesh;
  SeamPoints const& m_seams;
  int m_face;
  OwnPlaces m_own;
  bool m_mayHaveDoubles = false;
  std::vector<unsigned int> m_match;  // the shared point of each boundary point
  std::vector<bool> m_isSeam;
};

/// Begins the mesh of a face that has none, because its loop lies on a line of the domain as far as
/// the raster there tells: three of its samples become a flat triangle, the others join it later.
void beginFlatMesh(RawMesh& mesh, Body::Face const& face, float maxDistance, unsigned int texUnit) {
  if (face.numTrimmingLoops() != 1) return;
  std::vector<Face::TrimLoopSegmentSample const*> samples;
  std::vector<Vec3<float>> places;
  Face::TrimLoop const& loop = *face.trimmingLoop(0);
  for (int s = 0; s < loop.numSegments(); ++s) {
    for (Face::TrimLoopSegmentSample const& sample : loop.segment(s)->sampleSlot(0)) {
      Vec3<float> const place(sample.point());
      if (!places.empty() && places.back() == place) continue;
      samples.push_back(&sample);
      places.push_back(place);
    }
  }
  // The first three that don't run back on themselves.
  std::size_t first = 0;
  while (first + 2 < places.size() && places[first] == places[first + 2]) ++first;
  if (first + 2 >= places.size()) return;
  Vec3<float> twiceArea;
  float length = 0;
  for (std::size_t i = 1; i < places.size(); ++i) {
    twiceArea += (places[i - 1] - places[0]).cross(places[i] - places[0]);
    length += (places[i] - places[i - 1]).length();
  }
  if (!(twiceArea.length() <= length * maxDistance)) return;
  // A triangulation that came to nothing can have left indices, which would name no value here.
  mesh.deleteNormalIndices();
  mesh.deleteTexCoordIndices(texUnit);
  Vec3<unsigned int> corners;
  for (int k : {0, 1, 2}) {
    Vec2<double> const uv = samples[first + k]->point2D();
    Vec3<double> normal;
    face.surface()->evalNormal(normal, uv);
    corners[k] = mesh.addPoint(places[first + k]);
    mesh.setNormal(corners[k], Vec3<float>(normal));
    if (mesh.hasTexCoords(texUnit)) mesh.setTexCoord(corners[k], Vec2<float>(uv), texUnit);
  }
  mesh.addTriangle(corners);
}

}  // namespace

SeamPoints::SeamPoints(Body const& body, float mergeDistance, StageRunner& stage)
    : m_segments(body, stage), m_firstSamples(m_segments.size() + 1) {
  stage.runSilently(m_segments.size(), [&](std::size_t s) {
    m_firstSamples[s + 1] = m_segments.all[s]->sampleSlot(0).size();
  });
  std::partial_sum(m_firstSamples.begin(), m_firstSamples.end(), m_firstSamples.begin());
  UnsetArray<Vec3<float>> places(m_firstSamples.back());
  stage.runSilently(m_segments.size(), [&](std::size_t s) {
    std::ranges::transform(m_segments.all[s]->sampleSlot(0), places.begin() + m_firstSamples[s],
                           [](auto const& sample) { return Vec3<float>(sample.point()); });
  });

  JoinedPlaces joined = joinNearest(places, mergeDistance, stage);
  m_samples = std::move(joined.ids);
  m_places.resize(joined.kept.size());
  std::ranges::transform(joined.kept, m_places.begin(), [&](unsigned int i) { return places[i]; });

  std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive> runs(
      (m_places.size() + PLACES_IN_A_RUN - 1) / PLACES_IN_A_RUN);
  for (unsigned int i = 0; i < m_places.size(); ++i) {
    runs[i / PLACES_IN_A_RUN].index = i / PLACES_IN_A_RUN;
    runs[i / PLACES_IN_A_RUN].box.extend(m_places[i]);
  }
  m_runs.build(runs, 0);
}

unsigned int SeamPoints::nearest(Vec3<float> const& place, float distance) const {
  unsigned int nearest = NO_ID;
  float least = distance * distance;
  m_runs.visitNearest(place, least, [&](unsigned int run, unsigned int, float& bound) {
    unsigned int const first = run * PLACES_IN_A_RUN;
    auto const end =
        static_cast<unsigned int>(std::min<std::size_t>(first + PLACES_IN_A_RUN, m_places.size()));
    for (unsigned int i = first; i < end; ++i) {
      float const sqrDist = (m_places[i] - place).squaredLength();
      bool const isTie = sqrDist == least && nearest != NO_ID;
      if (!(sqrDist < least) && !(isTie && i < nearest)) continue;
      nearest = i;
      bound = least = sqrDist;
    }
  });
  return nearest;
}

double BodyTessellator::maxErrorOfSharedPoints() const {
  double most = 0;
  for (int i = 0; i < m_body->numFaces(); ++i) {
    forEachSegment(*m_body->face(i), [&](TrimLoopSegment const& segment) {
      for (Face::TrimLoopSegmentSample const& sample : segment.sampleSlot(0)) {
        most = std::max(most, (imageOf(segment, sample) - sample.point()).squaredLength());
      }
    });
  }
  return std::sqrt(most);
}

std::vector<std::vector<unsigned int>> BodyTessellator::matchFaceBoundariesToSegmentEdges(
    SeamPoints const& seams, StageRunner& stage) const {
  auto const mergeDistance = static_cast<float>(m_config.mergePointsEpsilon());
  std::vector<std::vector<unsigned int>> matches(m_faceMeshes.size());
  stage.runSilently(m_faceMeshes.size(), [&](std::size_t i) {
    if (!m_faceMeshes[i]) return;
    RawMesh& mesh = *m_faceMeshes[i];
    int const face = static_cast<int>(i);
    // Where triangles have collapsed, the neighbours meet.
    if (mesh.points()->numSlots() == 0) {
      beginFlatMesh(mesh, *m_body->face(face), static_cast<float>(m_config.maxDist()),
                    static_cast<unsigned int>(m_textureUnitForNurbsUVs));
    }
    if (mesh.numPoints() == 0) return;
    mesh.buildNeighborInfo(false, false);
    mesh.doUpdateNeighborInfo(true);
    // Far from the origin, rounding alone moves points apart.
    float farthest = 0;
    mesh.points()->forEachUsed(
        [&](unsigned int p) { farthest = std::max(farthest, mesh.point(p).length()); });
    float const rounding = 2 * std::numeric_limits<float>::epsilon() * farthest;
    float const samePlace = std::max(10 * mergeDistance, rounding);
    FaceBoundary boundary(mesh, seams, face);
    if (m_nurbsUVs) {
      boundary.findSeamPoints(static_cast<unsigned int>(m_textureUnitForNurbsUVs),
                              domainTolerance(*m_body->face(face)->surface(), m_config));
    }
    boundary.moveOntoSeams(samePlace);
    boundary.mergeDoublePoints(mergeDistance);
    boundary.removeUnmatchedPoints();
    boundary.insertMissingSamples(static_cast<float>(m_config.maxDist()));
    mesh.doUpdateNeighborInfo(false);
    matches[i] = boundary.takeMatches();
  });
  return matches;
}

}  // namespace pxg::geometry
