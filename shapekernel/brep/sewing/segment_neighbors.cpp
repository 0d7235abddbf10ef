// Finds and links the trim segments at which faces meet.
//
// Each pair of segments that may be the same edge is compared once, and the closest pairs are
// linked first. Several edges can lie on each other, as in the walls between touching solids; then
// distances can't tell which of them belong together. In this case these rules decide, one after
// the other:
//
//   - Two edges that begin and end at the same positions belong together, unless a third edge does
//     so, too.
//   - The two sides of a seam belong together.
//   - Faces that have a solid between them belong together. Normals tell on which side of a face
//     its solid is.
//   - Where edges are only close to each other, or where some faces have the wrong orientation,
//     existing links decide. The links of a loop show how its face is oriented. The other segments
//     of this loop are linked with segments that agree with this orientation and whose own loops
//     have no links yet.
//   - Segments that are still free, as where solids share a single edge, are linked with segments
//     of the same component: of faces that are connected with each other by links.

#include <algorithm>
#include <numeric>
#include <optional>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/sewing/edge_frame.h"
#include "shapekernel/brep/sewing/face_copies.h"
#include "shapekernel/brep/sewing/passing_segments.h"
#include "shapekernel/brep/sewing/segment_pairs.h"
#include "shapekernel/brep/surface_samples.h"
#include "shapekernel/foundation/disjoint_sets.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

using Segment = Face::TrimLoopSegment;

/// Returns whether two segments of one face, which are the same edge in space, also lie on each
/// other within the face. That is the case for the long sides of a very narrow face, but not for
/// the two sides of a seam.
///
/// Compares three points of one segment with the closest ones on the other. On a narrow face the
/// way across the face is as short as the direct distance. From one side of a seam to the other, it
/// leads all around the face. Both are lengths in space, so the scale of the domain doesn't matter.
bool coincideOnFace(Face::CheckAdjacencyData const& a, Face::CheckAdjacencyData const& b,
                    double unit) {
  double const accuracy = lengths::AMBIGUOUS_EDGES * unit;
  Face::Surface const& surface = *a.surface;
  for (std::size_t const quarter : {2, 1, 3}) {
    std::size_t const i = quarter * (a.samplePoints.size() - 1) / 4;
    Vec3<double> const& point = a.samplePoints[i];
    double t = findOnSamples(b.samplePoints, b.sampleParameters, point).parameter;
    Vec2<double> from, to;
    Vec3<double> closest;
    surface.findParameter(t, to, closest, point, *b.curve, 0.01 * accuracy, 0.01 * accuracy, true);
    a.curve->eval(from, a.sampleParameters[i]);
    double const gap = (closest - point).length();
    double const way = surface.arcLength(Face::DomainCurve::createLine(from, to, 0, 1), accuracy);
    constexpr double ROUNDING = 1e-3;
    if (way > accuracy || way > 2 * gap + ROUNDING * accuracy) return false;
  }
  return true;
}

/// Returns how far the ends of two curves are apart: the larger of the two distances. The ends are
/// paired in the order that gives the smaller result.
double gapAtEnds(Face::CheckAdjacencyData const& a, Face::CheckAdjacencyData const& b) {
  auto const &p = a.samplePoints, &q = b.samplePoints;
  auto const sqrGap = [&](Vec3<double> const& start, Vec3<double> const& end) {
    return std::max((p.front() - start).squaredLength(), (p.back() - end).squaredLength());
  };
  return std::sqrt(std::min(sqrGap(q.front(), q.back()), sqrGap(q.back(), q.front())));
}

/// Links the segments of a body, or of some of its faces. The rules are at the beginning of this
/// file.
class NeighborSearch {
 public:
  /// Prepares a search among the segments of the given faces. areSplit tells whether edges have
  /// already been split where other edges end on them. If not, a close segment may have to stay
  /// free for a better neighbour; see hasCloserPartner.
  NeighborSearch(Body& body, Body::FaceSet const& faces, double adjacencyTolerance,
                 double endPointTolerance, bool areSplit)
      : m_segments(body, faces),
        m_unit(unitOf(body)),
        m_adjacencyTolerance(adjacencyTolerance),
        m_endTolerance(std::min(adjacencyTolerance, endPointTolerance)),
        m_areSplit(areSplit) {}

  /// Links all neighbours that it can find. Returns whether any segments were linked because they
  /// are closest to each other. Links that were chosen by the orientation of the faces don't count.
  bool run() {
    std::vector<unsigned int> all(m_segments.size());
    std::iota(all.begin(), all.end(), 0);
    double const ambiguous = lengths::AMBIGUOUS_EDGES * m_unit;
    ClosePairs found = findSegmentPairs(m_segments, all, m_endTolerance, ambiguous);
    Matches const matches = findMatches(found.pairs);
    bool changed = linkMatches(matches);
    std::vector<unsigned int> const componentOf = connectedFaces();
    std::ranges::stable_sort(found.crowded, {}, [&](unsigned int i) { return componentOf[i]; });
    changed |= linkWithinComponents(matches, found.crowded, componentOf);
    // Some crowded edges (those with very many others around them) may still be free, because they
    // have no partner in their own connected component. Searches for partners in all components.
    // This time, an edge is only left out if very many others are in practically the same place.
    found =
        findSegmentPairs(m_segments, found.crowded, m_endTolerance, lengths::SAME_EDGE * m_unit);
    return linkMatches(findMatches(found.pairs)) || changed;
  }

 private:
  /// Two segments that are the same edge within the tolerance.
  struct Match : NumberedPair {
    double sqrDeviation;  // largest squared distance between the two curves, without their ends
    double gapAtEnds;
    int adjacency;  // OPPOSITE or SAME_DIRECTION
    bool isSeam;    // whether the two segments are the seam of a closed face

    unsigned int other(unsigned int i) const { return i == a ? b : a; }
  };

  using Matches = std::vector<Match>;  // sorted by distance, the closest first

  /// Links segments by all rules at the top of this file, except the last one. The loop visits the
  /// matches twice. The first time, linkClosest skips segments that have several close matches, so
  /// that linkSolids and linkByOrientation can decide about them. The second time, linkClosest also
  /// links such a segment if one of the matches is clearly closer than the others.
  bool linkMatches(Matches const& matches) {
    if (matches.empty()) return false;
    bool changed = linkByEnds(matches);
    changed |= linkSeams(matches);
    for (double const closeness : {lengths::AMBIGUOUS_EDGES, lengths::SAME_EDGE}) {
      changed |= linkClosest(matches, closeness * m_unit);
      linkSolids(matches);
      linkByOrientation(matches);
    }
    return changed;
  }

  /// Compares pairs of segments, and returns those that are the same edge. The samples of a segment
  /// are computed for its first pair and freed after its last pair.
  Matches findMatches(std::vector<NumberedPair> const& pairs) const {
    Matches matches;
    std::vector<unsigned int> numPairsLeft(m_segments.size());
    for (NumberedPair const& pair : pairs) {
      ++numPairsLeft[pair.a];
      ++numPairsLeft[pair.b];
    }
    Array<double> parameters;
    std::vector<std::unique_ptr<Face::CheckAdjacencyData>> samples(m_segments.size());
    auto const samplesOf = [&](unsigned int i) -> Face::CheckAdjacencyData& {
      if (!samples[i]) {
        samples[i] = std::make_unique<Face::CheckAdjacencyData>();
        Face::prepareCheckAdjacencyData(parameters, *samples[i], m_segments.all[i],
                                        m_segments.all[i]->surface(), m_adjacencyTolerance);
      }
      return *samples[i];
    };
    // Smaller distances are rounding errors. They become 0, so that they don't decide the order of
    // equal edges (see sortByDistance).
    constexpr double ROUNDING = 1e-6 * lengths::SAME_EDGE;
    for (NumberedPair const& pair : pairs) {
      double sqrDeviation = 0;
      int const adjacency =
          Face::checkAdjacency(parameters, samplesOf(pair.a), samplesOf(pair.b),
                               m_adjacencyTolerance, sqrDeviation, adjacency::NUM_SAMPLES);
      bool const isOnOneFace = m_segments.faces[pair.a] == m_segments.faces[pair.b];
      if (adjacency != adjacency::DIFFERENT &&
          !(isOnOneFace && coincideOnFace(samplesOf(pair.a), samplesOf(pair.b), m_unit))) {
        if (std::sqrt(sqrDeviation) <= ROUNDING * m_unit) sqrDeviation = 0;
        // Opposite edges of a narrow strip can be close to each other as well. So only edges in
        // practically the same position count as a seam.
        bool const isSeam = isOnOneFace && std::sqrt(sqrDeviation) < lengths::SAME_EDGE * m_unit;
        double const gap = gapAtEnds(samplesOf(pair.a), samplesOf(pair.b));
        matches.push_back({pair, sqrDeviation, gap, adjacency, isSeam});
      }
      for (unsigned int const i : {pair.a, pair.b}) {
        if (--numPairsLeft[i] == 0) samples[i].reset();
      }
    }
    sortByDistance(matches);
    return matches;
  }

  /// Sorts matches by distance. At equal distances, pairs with close segment numbers come first.
  /// They belong to faces that follow each other in the body, which are mostly faces of one solid.
  static void sortByDistance(Matches& matches) {
    std::ranges::sort(matches, {}, [](Match const& match) {
      return std::tuple(match.sqrDeviation, match.b - match.a, match.a);
    });
  }

  bool areFree(NumberedPair const& pair) const {
    return !isLinked(*m_segments.all[pair.a]) && !isLinked(*m_segments.all[pair.b]);
  }

  void link(Match const& match) const { link(match, match.adjacency == adjacency::OPPOSITE); }
  void link(NumberedPair const& pair, bool haveSameOrientation) const {
    Segment &a = *m_segments.all[pair.a], &b = *m_segments.all[pair.b];
    a.setNeighbor(&b, haveSameOrientation);
    a.clearSamples();
    b.clearSamples();
  }

  /// Where a segment lies on a line with several others, links it to the one that also ends at the
  /// same positions, if there is exactly one. This has to come before linkSeams: where a face is so
  /// narrow that its two long sides lie on each other, linkSeams would take them for a seam.
  bool linkByEnds(Matches const& matches) const {
    double const sameEdge = lengths::SAME_EDGE * m_unit;
    double const maxEndGap = lengths::AMBIGUOUS_EDGES * m_unit;
    std::vector<unsigned int> numOnLine(m_segments.size()), numWithEnds(m_segments.size());
    for (Match const& match : matches) {
      if (match.sqrDeviation > sameEdge * sameEdge) break;
      for (unsigned int const i : {match.a, match.b}) {
        ++numOnLine[i];
        numWithEnds[i] += match.gapAtEnds <= maxEndGap;
      }
    }
    bool changed = false;
    for (Match const& match : matches) {
      if (match.sqrDeviation > sameEdge * sameEdge) break;
      if (match.gapAtEnds > maxEndGap || !areFree(match)) continue;
      if (numWithEnds[match.a] != 1 || numWithEnds[match.b] != 1) continue;
      if (numOnLine[match.a] == 1 && numOnLine[match.b] == 1) continue;
      link(match);
      changed = true;
    }
    return changed;
  }

  /// Links the two sides of seams. They belong together, whatever other faces touch the face there.
  bool linkSeams(Matches const& matches) const {
    bool changed = false;
    for (Match const& match : matches) {
      if (!match.isSeam || !areFree(match)) continue;
      link(match);
      changed = true;
    }
    return changed;
  }

  /// Links the closest matches, but skips ambiguous segments. A segment is ambiguous if it has
  /// several matches that are similarly close: no farther away than twice the distance of its
  /// closest match, plus `closeness`.
  bool linkClosest(Matches const& matches, double closeness) {
    std::vector<unsigned int> numClose(m_segments.size());
    std::vector<double> closest(m_segments.size());
    for (Match const& match : matches) {
      if (!areFree(match)) continue;
      double const distance = std::sqrt(match.sqrDeviation);
      for (unsigned int const i : {match.a, match.b}) {
        if (numClose[i] == 0) closest[i] = distance;
        if (distance <= 2 * closest[i] + closeness) ++numClose[i];
      }
    }
    m_isAmbiguous.resize(m_segments.size());
    for (unsigned int i = 0; i < m_segments.size(); ++i) m_isAmbiguous[i] = numClose[i] > 1;
    bool changed = false;
    for (Match const& match : matches) {
      if (m_isAmbiguous[match.a] || m_isAmbiguous[match.b] || !areFree(match)) continue;
      if (hasCloserPartner(match)) continue;
      link(match);
      changed = true;
    }
    return changed;
  }

  /// Returns true if the two segments must not be linked with each other yet, because a third
  /// segment runs closer along one of them. The third segment begins and ends elsewhere, so it can
  /// only be linked after an edge has been split there.
  bool hasCloserPartner(Match const& match) {
    double const distance = std::sqrt(match.sqrDeviation);
    if (m_areSplit || distance < lengths::LOOSE_EDGE * m_unit) return false;
    if (!m_passing) m_passing.emplace(m_segments, m_adjacencyTolerance);
    return m_passing->isPassed(match.a, match.b, 0.5 * distance) ||
           m_passing->isPassed(match.b, match.a, 0.5 * distance);
  }

  /// Links the segments of faces that have a solid between them, where several edges lie on one
  /// line. The normals tell on which side of a face its solid is. So nothing is done when existing
  /// links show that some faces have to be flipped.
  void linkSolids(Matches const& matches) const {
    bool const areFlipped = std::ranges::any_of(m_segments.all, [](Segment const* segment) {
      return isLinked(*segment) && !segment->hasNeighborSameOrientation();
    });
    if (areFlipped) return;
    std::vector<bool> const isOnLine = segmentsOnOneLine(matches);
    std::vector<unsigned int> const componentOf = connectedFaces();
    std::vector<Wedge> wedges;
    std::vector<std::optional<EdgeFrame>> frames(m_segments.size());
    auto const frameOf = [&](unsigned int i) -> EdgeFrame const& {
      return frames[i] ? *frames[i] : frames[i].emplace(*m_segments.all[i]);
    };
    double const sameEdge = lengths::SAME_EDGE * m_unit;
    for (Match const& match : matches) {
      if (match.sqrDeviation > sameEdge * sameEdge) break;
      if (!isOnLine[match.a] || !isOnLine[match.b]) continue;
      if (match.adjacency != adjacency::OPPOSITE || !areFree(match)) continue;
      wedges.push_back({match, angleInside(frameOf(match.a), frameOf(match.b)),
                        componentOf[match.a] == componentOf[match.b]});
    }
    for (NumberedPair const& pair : chooseWedges(std::move(wedges), m_segments.size())) {
      link(pair, true);
    }
  }

  /// Groups segments that are close to each other, and returns for each segment whether all
  /// segments of its group lie exactly on each other. If any two of them are only close, the result
  /// is false for the whole group.
  ///
  /// Ends are compared more strictly than curves, because distances between curves are less exact.
  /// The ends also reveal a narrow chamfer, whose two long sides end at different positions.
  std::vector<bool> segmentsOnOneLine(Matches const& matches) const {
    double const strictEndGap = 0.1 * lengths::SAME_EDGE * m_unit;
    double const sameEdge = lengths::SAME_EDGE * m_unit;
    double const ambiguous = lengths::AMBIGUOUS_EDGES * m_unit;
    DisjointSets close(m_segments.size());
    std::vector<unsigned int> apart;
    for (Match const& match : matches) {
      if (match.sqrDeviation > ambiguous * ambiguous) break;
      if (!areFree(match)) continue;
      close.join(match.a, match.b);
      if (match.gapAtEnds > strictEndGap || match.sqrDeviation > sameEdge * sameEdge) {
        apart.push_back(match.a);
      }
    }
    std::vector<bool> isOnLine(m_segments.size(), true);
    for (unsigned int const i : apart) isOnLine[close.find(i)] = false;
    for (unsigned int i = 0; i < m_segments.size(); ++i) isOnLine[i] = isOnLine[close.find(i)];
    return isOnLine;
  }

  /// Counts the links of a loop, which show how its face is oriented.
  struct LoopLinks {
    int count = 0;
    // Number of links to faces with the same orientation, minus the number of other links.
    int vote = 0;
  };

  /// Links segments that linkClosest has skipped because they have several close matches. Only
  /// works on loops that already have links, because these show how the face of the loop is
  /// oriented. Each segment takes its closest match that agrees with this orientation and whose own
  /// loop has no links yet.
  void linkByOrientation(Matches const& matches) const {
    std::vector<LoopLinks> loops;
    std::vector<unsigned int> loopOf(m_segments.size());
    for (unsigned int i = 0; i < m_segments.size(); ++i) {
      Segment const& segment = *m_segments.all[i];
      if (i == 0 || segment.trimmingLoop() != m_segments.all[i - 1]->trimmingLoop()) {
        loops.emplace_back();
      }
      loopOf[i] = static_cast<unsigned int>(loops.size()) - 1;
      if (!isLinked(segment)) continue;
      ++loops.back().count;
      loops.back().vote += segment.hasNeighborSameOrientation() ? 1 : -1;
    }

    // For each segment, the closest match that it may take. Only matches with an ambiguous segment
    // are considered.
    std::vector<Match const*> choices(m_segments.size());
    for (Match const& match : matches) {
      if (!areFree(match) || !(m_isAmbiguous[match.a] || m_isAmbiguous[match.b])) continue;
      for (unsigned int const i : {match.a, match.b}) {
        LoopLinks const &own = loops[loopOf[i]], &others = loops[loopOf[match.other(i)]];
        if (choices[i] || own.count == 0 || others.count > 0) continue;
        if (match.adjacency == (own.vote >= 0 ? adjacency::OPPOSITE : adjacency::SAME_DIRECTION)) {
          choices[i] = &match;
        }
      }
    }
    // Links the closest matches first. `matches` is sorted by distance, and `choices` points into
    // it, so sorting the pointers is enough.
    //
    // In any other order, the walls on both sides of a narrow slit could be linked with each other,
    // because their edges are close together. Each wall must be linked with the top and the bottom
    // face of the solid, whose edges are closer.
    std::ranges::sort(choices);
    for (Match const* const choice : choices) {
      if (choice && areFree(*choice)) link(*choice);
    }
  }

  /// Links free segments with segments of the same connected component of faces. This decides where
  /// solids touch along a single edge, because all other edges of their faces are linked by now.
  ///
  /// `matches` are the matches found so far. `crowded` lists the segments that have too many others
  /// around them to be compared with all. Here they are compared with those of their own component.
  /// The list has to be sorted by component.
  bool linkWithinComponents(Matches const& matches, std::vector<unsigned int> const& crowded,
                            std::vector<unsigned int> const& componentOf) {
    Matches within = closestWithinComponents(matches, componentOf);
    Matches const others = findMatches(pairsWithinComponents(crowded, componentOf));
    within.insert(within.end(), others.begin(), others.end());
    double const ambiguous = lengths::AMBIGUOUS_EDGES * m_unit;
    std::erase_if(within, [&](Match const& m) { return m.sqrDeviation > ambiguous * ambiguous; });
    sortByDistance(within);

    bool changed = linkSeams(within);
    // The long sides of a very narrow face lie close to each other, but each of them lies even
    // closer to the edge of the adjacent face. These edges are ambiguous in the first pass, and
    // linked in the second.
    for (double const closeness : {ambiguous, 0.0}) changed |= linkClosest(within, closeness);
    return changed;
  }

  /// Returns the matches between free segments of one component. Leaves out a match if one of its
  /// segments has another free match, in any component, that is less than half as far away.
  /// Differences within SAME_EDGE don't count.
  Matches closestWithinComponents(Matches const& matches,
                                  std::vector<unsigned int> const& componentOf) const {
    Matches kept;
    std::vector<double> closest(m_segments.size(), std::numeric_limits<double>::max());
    for (Match const& match : matches) {
      if (!areFree(match)) continue;
      double const distance = std::sqrt(match.sqrDeviation);
      for (unsigned int const i : {match.a, match.b}) closest[i] = std::min(closest[i], distance);
      double const least = std::min(closest[match.a], closest[match.b]);
      if (componentOf[match.a] == componentOf[match.b] &&
          distance <= 2 * least + lengths::SAME_EDGE * m_unit) {
        kept.push_back(match);
      }
    }
    return kept;
  }

  /// Returns the pairs that may be the same edge, among segments that are sorted by component. Both
  /// segments of a pair are in the same component.
  std::vector<NumberedPair> pairsWithinComponents(
      std::vector<unsigned int> const& segments,
      std::vector<unsigned int> const& componentOf) const {
    std::vector<NumberedPair> pairs;
    for (auto first = segments.begin(); first != segments.end();) {
      auto const last = std::find_if(first, segments.end(), [&](unsigned int i) {
        return componentOf[i] != componentOf[*first];
      });
      ClosePairs const found = findSegmentPairs(m_segments, {first, last}, m_endTolerance,
                                                lengths::AMBIGUOUS_EDGES * m_unit);
      pairs.insert(pairs.end(), found.pairs.begin(), found.pairs.end());
      first = last;
    }
    return pairs;
  }

  /// Returns for each segment a number that tells the connected component of its face. Faces that
  /// are connected by links have the same number.
  std::vector<unsigned int> connectedFaces() const {
    std::vector<unsigned int> faces = m_segments.faces;
    DisjointSets sets(faces.empty() ? 0 : faces.back() + 1);
    for (unsigned int i = 0; i < m_segments.size(); ++i) {
      unsigned int const other = m_segments.find(m_segments.all[i]->neighbor());
      if (other != NO_ID) sets.join(faces[i], faces[other]);
    }
    for (unsigned int& face : faces) face = sets.find(face);
    return faces;
  }

  BodySegments<Body> m_segments;
  double m_unit;
  double m_adjacencyTolerance;
  double m_endTolerance;
  bool m_areSplit;
  std::optional<PassingSegments> m_passing;  // created when hasCloserPartner first needs it
  // For each segment, whether linkClosest found several similarly close matches.
  std::vector<bool> m_isAmbiguous;
};

}  // namespace

bool Body::determineSegmentNeighbors(double adjacencyTolerance, double endPointTolerance,
                                     FaceSet const& faces, bool splitBoundaryFirst,
                                     bool splitAtG1Breaks) {
  bool const isSplit =
      splitBoundaryFirst && splitBoundarySegments(nullptr, adjacencyTolerance, endPointTolerance,
                                                  faces, 0, false, splitAtG1Breaks);
  PreparedEvaluation const prepared(*this, ParametricBase::EVAL_BEZIER, faces);
  auto const search = [&](FaceSet const& among) {
    return NeighborSearch(*this, among, adjacencyTolerance, endPointTolerance, splitBoundaryFirst)
        .run();
  };
  bool changed = isSplit;
  // Links copies of faces like their originals. Their positions don't tell which belong together.
  FaceCopies const copies(*this, faces);
  if (!copies.isEmpty()) {
    changed |= search(copies.originals());
    changed |= copies.linkLikeOriginals();
  }
  return search(faces) || changed;
}

bool Body::fixHolesOfDetermineSegmentNeighbors(double tolerance, FaceSet const& faces) {
  double const accuracy = std::clamp(tolerance, lengths::COARSEST_SAMPLING * unitOf(*this),
                                     lengths::ROUGH_SAMPLING * unitOf(*this));
  bool changed = false;
  // Returns whether a segment can be deleted without opening a gap between the faces. `next` and
  // `previous` are the segments after and before it. Their neighbours belong to the two adjacent
  // faces, which must already be linked with each other at this corner.
  auto const isCornerClosed = [](Segment& next, Segment& previous) {
    if (!isLinked(next) || !isLinked(previous)) return false;
    Segment const* const after = next.neighbor()->nextSegment();
    Segment const* const before = previous.neighbor()->prevSegment();
    return after && before && after->neighbor() == before;
  };
  forEachFace(*this, faces, [&](unsigned int f) {
    Surface const& surface = *m_faces[f]->surface();
    if (surface.isEmpty()) return;
    for (int l = 0; l < m_faces[f]->numTrimmingLoops(); ++l) {
      TrimLoop& loop = *m_faces[f]->trimmingLoop(l);
      if (loop.numSegments() < 3) continue;
      for (int i = 0; i < loop.numSegments();) {
        int const count = loop.numSegments();
        Segment& segment = *loop.segment(i);
        if (!isLinked(segment) && !segment.isEmpty() &&
            isCornerClosed(*loop.segment((i + 1) % count),
                           *loop.segment((i + count - 1) % count)) &&
            surface.arcLength(segment, accuracy) <= tolerance) {
          loop.deleteSegment(i);
          changed = true;
        } else {
          ++i;
        }
      }
    }
  });
  return changed;
}

void Body::fixCorruptSegmentNeighbors(double const& tolerance, bool unlinkOtherBodies) {
  for (SmartPtr<Face> const& face : m_faces) {
    face->fixCorruptSegmentNeighbors(tolerance);
    if (!unlinkOtherBodies) continue;
    forEachSegment(*face, [&](TrimLoopSegment& segment) {
      if (segment.neighbor() && faceIdx(segment.neighbor()->face()) == NO_ID) {
        segment.setNeighbor(nullptr);
      }
    });
  }
}

void Body::adjustSegmentEndPoints(double const& tolerance) {
  for (SmartPtr<Face> const& face : m_faces) face->adjustSegmentEndPoints(tolerance);
}

void Body::invalidateNeighborSegments() {
  for (int i = 0; i < numFaces(); ++i) invalidateNeighborSegmentsOfFace(i, {});
}

void Body::invalidateNeighborSegmentsOfFace(int faceIndex, FaceSet const& faces) {
  forEachSegment(*m_faces[faceIndex], [&](TrimLoopSegment& segment) {
    if (!segment.neighbor()) return;
    if (faces.empty() || faces.contains(faceIdx(segment.neighbor()->face()))) {
      segment.setNeighbor(nullptr);
    }
  });
}

}  // namespace pxg::geometry
