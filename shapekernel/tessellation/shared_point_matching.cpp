// Moves the boundaries of the face meshes onto the shared points of trim segments.
//
// Each face evaluates its own surface along a shared edge, so the boundaries of two neighbouring
// faces differ slightly. A boundary point that is close to a shared point is moved there. Boundary
// points without a shared point nearby are removed. Shared points that are missing in the boundary
// are inserted.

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
#include "shapekernel/tessellation/merged_points.h"

namespace pxg::geometry {

namespace {

/// Returns the point of the segment's own surface at a sample. The point of the sample itself can
/// lie beside it, because it is shared with other faces.
Vec3<double> imageOf(Face::TrimLoopSegment const& segment,
                     Face::TrimLoopSegmentSample const& sample) {
  Vec3<double> image;
  segment.surface()->eval(image, sample.point2D());
  return image;
}

/// A table of the shared points of one face. For a position, it returns the shared point that lies
/// exactly there. It also stores which point of the face mesh has the same position.
class OwnSharedPoints {
 public:
  struct Entry {
    unsigned int shared = NO_ID;
    unsigned int point = NO_ID;  // point of the face mesh at the same position, or NO_ID
  };

  OwnSharedPoints(std::span<Vec3<float> const> points, std::span<unsigned int const> ofFace)
      : m_points(points), m_entries(std::bit_ceil(2 * ofFace.size() + 1)) {
    for (unsigned int const shared : ofFace) {
      if (math::isFinite(points[shared])) m_entries[slotOf(points[shared])].shared = shared;
    }
  }
  /// Returns the entry of the shared point at exactly this position, or null if there is none.
  Entry* find(Vec3<float> const& at) {
    Entry& entry = m_entries[slotOf(at)];
    return entry.shared == NO_ID ? nullptr : &entry;
  }

 private:
  /// Returns the slot of the shared point at this position, or an empty slot if there is none.
  std::size_t slotOf(Vec3<float> const& at) const {
    std::uint64_t hash = 0;
    for (float const c : {at.x, at.y, at.z}) {
      // Adding 0 turns -0 into 0, so that equal positions have equal hashes.
      hash = (hash ^ std::bit_cast<std::uint32_t>(c + 0.f)) * 0x9E3779B97F4A7C15;
    }
    std::size_t slot = (hash >> 32) & (m_entries.size() - 1);
    while (m_entries[slot].shared != NO_ID && m_points[m_entries[slot].shared] != at) {
      slot = (slot + 1) & (m_entries.size() - 1);
    }
    return slot;
  }

  std::span<Vec3<float> const> m_points;
  // A hash table. Its size is a power of two, and at most half of the slots are used.
  SmallArray<Entry, 128> m_entries;
};

/// The boundary of one face mesh. It includes the points inside the mesh at which a closed surface
/// meets itself: these have several surface parameters.
class FaceBoundary {
 public:
  FaceBoundary(RawMesh& mesh, SharedPoints const& sharedPoints, int face)
      : m_mesh(mesh),
        m_sharedPoints(sharedPoints),
        m_face(face),
        m_own(sharedPoints.points(), sharedPoints.pointsOfFace(face)),
        m_match(numPointSlots(), NO_ID) {}

  /// Finds the points inside the mesh whose triangles have different surface parameters there: they
  /// lie on a seam.
  void findPointsOnSeam(unsigned int texUnit, double tolerance) {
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

  /// Moves boundary points onto shared points. Most boundary points are at a shared point of the
  /// face already. The others go to the nearest shared point within `distance`.
  ///
  /// A shared point can lie beside the surface of this face, because it is a mean of several faces.
  /// So for boundary points that are still left, each sample is evaluated on this surface. If the
  /// result is within `distance` of the boundary point, this point moves to the shared point of the
  /// sample.
  void moveOntoSharedPoints(float distance) {
    std::vector<unsigned int> others;
    auto const match = [&](unsigned int p, unsigned int shared) {
      m_match[p] = shared;
      m_mesh.setPoint(p, m_sharedPoints.points()[shared]);
    };
    m_mesh.points()->forEachUsed([&](unsigned int p) {
      if (!m_mesh.boundaryPoint(p) && !isSeam(p)) return;
      if (OwnSharedPoints::Entry* const own = m_own.find(m_mesh.point(p))) {
        m_mayHaveDoubles |= own->point != NO_ID;
        own->point = p;
        m_match[p] = own->shared;
        return;
      }
      m_mayHaveDoubles = true;
      unsigned int const shared = m_sharedPoints.nearest(m_mesh.point(p), distance);
      if (shared == NO_ID) {
        others.push_back(p);
      } else {
        match(p, shared);
      }
    });
    if (others.empty()) return;

    NearestIndex<Vec3<float>> images(distance);
    forEachSegment([&](Segment const* segment, std::span<unsigned int const> shared) {
      for (std::size_t i = 0; i < shared.size(); ++i) {
        images.insert(Vec3<float>(imageOf(*segment, segment->sampleSlot(0)[i])), shared[i]);
      }
    });
    for (unsigned int const p : others) {
      unsigned int const shared = images.nearest(m_mesh.point(p));
      if (shared != NO_ID) match(p, shared);
    }
  }

  /// Merges boundary points that have moved onto the same shared point. This happens when two cells
  /// of the grid have computed slightly different ends for the line between them.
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

  /// Removes boundary points that have no shared point, by collapsing each into the nearer of its
  /// two neighbours on the boundary. Then removes triangles that have collapsed.
  void removeUnmatchedPoints() {
    // `collapsed` holds triangles with two corners at the same shared point.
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
      // Finds the boundary edges at the point again, because earlier collapses may have changed
      // them.
      unsigned int in = NO_ID, out = NO_ID;
      for (unsigned int const e : m_mesh.backRefs(point)) {
        if (isBoundary(e)) out = e;
        if (isBoundary(edge::prev(e))) in = edge::prev(e);
      }
      bool const isIn = out == NO_ID || (in != NO_ID && sqrLength(in) <= sqrLength(out));
      unsigned int const e = isIn ? in : out;
      if (e == NO_ID) continue;
      m_mesh.edgeCollapse(e, isIn ? 0.f : 1.f);
      collapsed.erase(edge::triangle(e));  // already removed by edgeCollapse
    }
    for (unsigned int const t : collapsed) {
      if (m_mesh.triangleValid(t)) m_mesh.removeTriangle(t);
    }
  }

  /// Inserts shared points that are missing in the boundary of the mesh. If a missing point lies on
  /// a boundary edge, the edge is split there. Otherwise the face has a spike that is too narrow to
  /// be triangulated in the domain. Then a flat triangle connects the missing point with the
  /// boundary edge.
  void insertMissingPoints(float maxDistance) {
    if (!mayMissPoints()) return;
    // The shared points that already have a point in the mesh.
    std::unordered_set<unsigned int> found;
    for (unsigned int p = 0; p < m_match.size(); ++p) {
      // Skips points that have lost all their triangles.
      if (m_match[p] != NO_ID && !m_mesh.unusedPoint(p)) found.insert(m_match[p]);
    }
    auto const isFound = [&](unsigned int shared) { return found.contains(shared); };
    std::vector<Chain> const chains = findChains();
    if (std::ranges::all_of(chains,
                            [&](Chain const& c) { return std::ranges::all_of(c, isFound); })) {
      return;
    }
    // For each shared point, the boundary edge that starts there.
    std::unordered_map<unsigned int, unsigned int> edgeFrom;
    forEachBoundaryEdge([&](unsigned int e) {
      if (m_match[m_mesh.edgeStart(e)] != NO_ID) edgeFrom[m_match[m_mesh.edgeStart(e)]] = e;
    });
    for (Chain const& chain : chains) {
      for (std::size_t i = 1; i < chain.size(); ++i) {
        auto const from = edgeFrom.find(chain[i - 1]);
        if (from == edgeFrom.end() || isFound(chain[i])) continue;
        unsigned int const e = from->second, end = m_mesh.edgeEnd(e);
        unsigned int const point =
            insertPoint(e, std::span(chain).subspan(i), isFound, maxDistance);
        if (point == NO_ID) continue;
        m_match.resize(numPointSlots(), NO_ID);
        m_match[point] = chain[i];
        found.insert(chain[i]);
        // The old edge is now two: one from its start to the new point, and the rest.
        unsigned int const rest = m_mesh.findEdge(point, end);
        if (rest == NO_ID) continue;
        edgeFrom[chain[i]] = rest;
        edgeFrom[chain[i - 1]] = m_mesh.findEdge(m_mesh.edgeStart(e), point);
        // The split also gives a new id to the edge behind `rest`, because this edge now belongs to
        // another triangle.
        unsigned int const next = edge::next(rest);
        if (m_mesh.boundaryEdge(next) && m_match[end] != NO_ID) edgeFrom[m_match[end]] = next;
      }
    }
  }

  std::vector<unsigned int> takeMatches() { return std::move(m_match); }

 private:
  using Segment = Face::TrimLoopSegment;
  /// The shared points of successive samples along a loop.
  using Chain = std::vector<unsigned int>;

  /// Calls visit(segment, sharedPoints) for each trim segment of the face. sharedPoints holds the
  /// index of the shared point of each sample.
  template <typename Visit>
  void forEachSegment(Visit visit) const {
    m_sharedPoints.forEachSegmentOfFace(m_face, visit);
  }

  /// Returns the shared points of the face as chains, in the order of its loops. A new chain begins
  /// with each loop and behind each seam at which the mesh is closed. At the end of a closed loop,
  /// the points of its first chain are repeated. So points that are missing between the last sample
  /// and the first are found, too.
  std::vector<Chain> findChains() const {
    std::vector<Chain> chains;
    Face::TrimLoop const* loop = nullptr;
    std::size_t first = 0;  // index of the first chain of the current loop
    bool isBroken = true;   // whether the next segment begins a new chain
    auto const closeLoop = [&] {
      if (first == chains.size() || isBroken || chains.back().back() != chains[first].front()) {
        return;
      }
      Chain const start = chains[first];
      chains.back().insert(chains.back().end(), start.begin() + 1, start.end());
    };
    forEachSegment([&](Segment const* segment, std::span<unsigned int const> sharedPoints) {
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
      if (sharedPoints.empty()) return;
      if (isBroken) chains.emplace_back();
      isBroken = false;
      Chain& chain = chains.back();
      for (unsigned int const shared : sharedPoints) {
        if (chain.empty() || chain.back() != shared) chain.push_back(shared);
      }
    });
    closeLoop();
    return chains;
  }

  /// True when a segment is a seam at which the mesh itself is closed. If the mesh has texture
  /// coordinates, seams are treated as parts of its boundary, and the result is always false.
  bool isClosedAt(Segment const& segment) const {
    return m_isSeam.empty() && segment.neighbor() && segment.neighbor()->face() == segment.face();
  }

  /// Returns false when there is surely a mesh point at the position of each sample. That is so for
  /// most faces.
  bool mayMissPoints() {
    auto const isInMesh = [&](unsigned int shared) {
      OwnSharedPoints::Entry const* const own = m_own.find(m_sharedPoints.points()[shared]);
      return own && m_mesh.validPointId(own->point) && !m_mesh.unusedPoint(own->point);
    };
    bool result = false;
    forEachSegment([&](Segment const* segment, std::span<unsigned int const> sharedPoints) {
      result = result || !(std::ranges::all_of(sharedPoints, isInMesh) || isClosedAt(*segment));
    });
    return result;
  }

  /// Inserts the first shared point of `points` at the boundary edge e. `points` are successive
  /// shared points of a loop, and isFound(shared) tells which of them the mesh has.
  ///
  /// Splits the edge if it passes the point within maxDistance. Otherwise adds a flat triangle, but
  /// only if the edge ends at the next point that the mesh has. Returns the new mesh point, or
  /// NO_ID if none was added.
  template <typename IsFound>
  unsigned int insertPoint(unsigned int e, std::span<unsigned int const> points, IsFound isFound,
                           float maxDistance) {
    Vec3<float> const position = m_sharedPoints.points()[points.front()];
    float t;
    float const sqrDistance =
        sqrDistToSegment(position, m_mesh.edgeStartPoint(e), m_mesh.edgeEndPoint(e), t);
    if (sqrDistance < maxDistance * maxDistance && t > 0 && t < 1) {
      return m_mesh.splitEdge(e, position, t);
    }
    auto const next = std::ranges::find_if(points, isFound);
    bool const leadsToNext = next != points.end() && m_match[m_mesh.edgeEnd(e)] == *next;
    return leadsToNext ? addFlatTriangle(e, position) : NO_ID;
  }

  /// Connects a boundary edge with a point beside it by a new triangle. Returns the id of the new
  /// point.
  unsigned int addFlatTriangle(unsigned int e, Vec3<float> const& position) {
    std::vector<unsigned int> triangles;
    unsigned int point;
    m_mesh.fillSmallHole({e}, triangles, point);
    m_mesh.setPoint(point, position);
    // The third corner is at the new point. It gets the attributes of the start of the edge.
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
  SharedPoints const& m_sharedPoints;
  int m_face;
  OwnSharedPoints m_own;
  bool m_mayHaveDoubles = false;
  std::vector<unsigned int> m_match;  // the shared point of each boundary point, or NO_ID
  std::vector<bool> m_isSeam;         // for each point, whether it lies on a seam; may be empty
};

/// Creates a mesh for a face whose triangulation is empty because its loop is as thin as a line in
/// the domain. Makes one flat triangle of three samples. The other samples are inserted later, as
/// missing boundary points.
void beginFlatMesh(RawMesh& mesh, Body::Face const& face, float maxDistance, unsigned int texUnit) {
  if (face.numTrimmingLoops() != 1) return;
  std::vector<Face::TrimLoopSegmentSample const*> samples;
  std::vector<Vec3<float>> points;
  Face::TrimLoop const& loop = *face.trimmingLoop(0);
  for (int s = 0; s < loop.numSegments(); ++s) {
    for (Face::TrimLoopSegmentSample const& sample : loop.segment(s)->sampleSlot(0)) {
      Vec3<float> const point(sample.point());
      if (!points.empty() && points.back() == point) continue;
      samples.push_back(&sample);
      points.push_back(point);
    }
  }
  // Finds the first three successive samples that can form a triangle: the third one must not be at
  // the position of the first.
  std::size_t first = 0;
  while (first + 2 < points.size() && points[first] == points[first + 2]) ++first;
  if (first + 2 >= points.size()) return;
  // A loop that is wider than maxDistance isn't a line. It has no triangles for another reason, and
  // a flat mesh would not follow it.
  Vec3<float> twiceArea;
  float length = 0;
  for (std::size_t i = 1; i < points.size(); ++i) {
    twiceArea += (points[i - 1] - points[0]).cross(points[i] - points[0]);
    length += (points[i] - points[i - 1]).length();
  }
  if (!(twiceArea.length() <= length * maxDistance)) return;
  // A triangulation without any triangle may have left indices of normals or texture coordinates.
  // They would refer to values that don't exist.
  mesh.deleteNormalIndices();
  mesh.deleteTexCoordIndices(texUnit);
  Vec3<unsigned int> corners;
  for (int k : {0, 1, 2}) {
    Vec2<double> const uv = samples[first + k]->point2D();
    Vec3<double> normal;
    face.surface()->evalNormal(normal, uv);
    corners[k] = mesh.addPoint(points[first + k]);
    mesh.setNormal(corners[k], Vec3<float>(normal));
    if (mesh.hasTexCoords(texUnit)) mesh.setTexCoord(corners[k], Vec2<float>(uv), texUnit);
  }
  mesh.addTriangle(corners);
}

}  // namespace

SharedPoints::SharedPoints(Body const& body, float mergeDistance, StageRunner& stage)
    : m_segments(body, stage), m_firstSamples(m_segments.size() + 1) {
  stage.runSilently(m_segments.size(), [&](std::size_t s) {
    m_firstSamples[s + 1] = m_segments.all[s]->sampleSlot(0).size();
  });
  std::partial_sum(m_firstSamples.begin(), m_firstSamples.end(), m_firstSamples.begin());
  UnsetArray<Vec3<float>> points(m_firstSamples.back());
  stage.runSilently(m_segments.size(), [&](std::size_t s) {
    std::ranges::transform(m_segments.all[s]->sampleSlot(0), points.begin() + m_firstSamples[s],
                           [](auto const& sample) { return Vec3<float>(sample.point()); });
  });

  MergedPoints merged = mergeClosePoints(points, mergeDistance, stage);
  m_samples = std::move(merged.ids);
  m_points.resize(merged.kept.size());
  std::ranges::transform(merged.kept, m_points.begin(), [&](unsigned int i) { return points[i]; });

  std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive> runs(
      (m_points.size() + POINTS_IN_A_RUN - 1) / POINTS_IN_A_RUN);
  for (unsigned int i = 0; i < m_points.size(); ++i) {
    runs[i / POINTS_IN_A_RUN].index = i / POINTS_IN_A_RUN;
    runs[i / POINTS_IN_A_RUN].box.extend(m_points[i]);
  }
  m_runs.build(runs, 0);
}

unsigned int SharedPoints::nearest(Vec3<float> const& query, float distance) const {
  unsigned int nearest = NO_ID;
  float least = distance * distance;
  m_runs.visitNearest(query, least, [&](unsigned int run, unsigned int, float& bound) {
    unsigned int const first = run * POINTS_IN_A_RUN;
    auto const end =
        static_cast<unsigned int>(std::min<std::size_t>(first + POINTS_IN_A_RUN, m_points.size()));
    for (unsigned int i = first; i < end; ++i) {
      float const sqrDist = (m_points[i] - query).squaredLength();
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
    SharedPoints const& sharedPoints, StageRunner& stage) const {
  auto const mergeDistance = static_cast<float>(m_config.mergePointsEpsilon());
  std::vector<std::vector<unsigned int>> matches(m_faceMeshes.size());
  stage.runSilently(m_faceMeshes.size(), [&](std::size_t i) {
    if (!m_faceMeshes[i]) return;
    RawMesh& mesh = *m_faceMeshes[i];
    int const face = static_cast<int>(i);
    // A face can be so thin that its mesh is empty. It gets a flat mesh, so that its neighbours are
    // connected.
    if (mesh.points()->numSlots() == 0) {
      beginFlatMesh(mesh, *m_body->face(face), static_cast<float>(m_config.maxDist()),
                    static_cast<unsigned int>(m_textureUnitForNurbsUVs));
    }
    if (mesh.numPoints() == 0) return;
    mesh.buildNeighborInfo(false, false);
    mesh.doUpdateNeighborInfo(true);
    // Points match within 10 times the merge distance. Far from the origin the rounding errors of
    // float coordinates are larger than that, so they set the distance there.
    float farthest = 0;
    mesh.points()->forEachUsed(
        [&](unsigned int p) { farthest = std::max(farthest, mesh.point(p).length()); });
    float const rounding = 2 * std::numeric_limits<float>::epsilon() * farthest;
    float const matchDistance = std::max(10 * mergeDistance, rounding);
    FaceBoundary boundary(mesh, sharedPoints, face);
    if (m_nurbsUVs) {
      boundary.findPointsOnSeam(static_cast<unsigned int>(m_textureUnitForNurbsUVs),
                                domainTolerance(*m_body->face(face)->surface(), m_config));
    }
    boundary.moveOntoSharedPoints(matchDistance);
    boundary.mergeDoublePoints(mergeDistance);
    boundary.removeUnmatchedPoints();
    boundary.insertMissingPoints(static_cast<float>(m_config.maxDist()));
    mesh.doUpdateNeighborInfo(false);
    matches[i] = boundary.takeMatches();
  });
  return matches;
}

}  // namespace pxg::geometry
