// Refines the samples of trim segments where a face is narrower than the distance limit of the
// mesh.
//
// The chords of a trim segment may be as far from it as the distance limit. If two sides of a
// face are closer to each other than that, their chords can cross in the domain, and the area
// between them would get no triangles. Therefore chords that cross or touch each other are halved
// until they don't any more. The chords on the other side of the shared edge are halved with them.

#include <algorithm>
#include <compare>
#include <numeric>
#include <optional>
#include <set>
#include <unordered_map>

#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/tessellation/bilinear_patch.h"
#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

namespace {

using Uv = Vec2<double>;
using Sample = Face::TrimLoopSegmentSample;
using Segment = Face::TrimLoopSegment;

/// A chord between two successive samples of a segment, in the domain.
struct Chord {
  Segment const* segment;
  std::size_t index;  // index of the sample at which the chord starts
  BoundingBox<Uv> box = {};

  Uv const& start() const { return segment->sampleSlot(0)[index].point2D(); }
  Uv const& end() const { return segment->sampleSlot(0)[index + 1].point2D(); }

  /// True when the segment leaves its chord by more than the tolerance.
  bool isBent(double tolerance) const {
    double const from = segment->sampleSlot(0)[index].t();
    double const to = segment->sampleSlot(0)[index + 1].t();
    for (double const fraction : {0.5, 0.25, 0.75}) {
      Uv uv;
      segment->eval(uv, from + fraction * (to - from));
      double const sqrDist = math::squaredDistancePointSegment(uv, start(), end());
      if (sqrDist > tolerance * tolerance) return true;
    }
    return false;
  }
};

/// True when two chords come within the tolerance of each other. Chords that have one end in common
/// don't count; chords that have both ends in common do.
bool touch(Chord const& one, Chord const& other, double tolerance) {
  Uv const a = one.start(), b = one.end(), c = other.start(), d = other.end();
  bool const meetAtA = isWithin(a, c, tolerance) || isWithin(a, d, tolerance);
  bool const meetAtB = isWithin(b, c, tolerance) || isWithin(b, d, tolerance);
  if (meetAtA || meetAtB) return meetAtA && meetAtB;
  auto const isNear = [&](Uv const& p, Uv const& from, Uv const& to) {
    return math::squaredDistancePointSegment(p, from, to) <= tolerance * tolerance;
  };
  if (isNear(a, c, d) || isNear(b, c, d) || isNear(c, a, b) || isNear(d, a, b)) return true;
  auto const isLeft = [](Uv const& p, Uv const& from, Uv const& to) {
    return (to.x - from.x) * (p.y - from.y) > (to.y - from.y) * (p.x - from.x);
  };
  return isLeft(a, c, d) != isLeft(b, c, d) && isLeft(c, a, b) != isLeft(d, a, b);
}

bool overlap(BoundingBox<Uv> const& a, BoundingBox<Uv> const& b) {
  return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y;
}

/// Visits all pairs of chords whose boxes overlap; some pairs are visited more than once. Divides
/// the list of chords into two halves by position, again and again, until each list is short enough
/// to compare all of its chords with each other.
template <typename Visit>
void forEachPair(std::vector<Chord const*>& chords, Visit const& visit) {
  constexpr std::size_t FEW = 16;
  if (chords.size() > FEW) {
    auto const middle = [](Chord const* chord) { return (chord->box.min + chord->box.max) * 0.5; };
    BoundingBox<Uv> middles;
    for (Chord const* const chord : chords) middles.extend(middle(chord));
    Uv const size = middles.max - middles.min;
    int const axis = size.x > size.y ? 0 : 1;
    auto const median = chords.begin() + static_cast<std::ptrdiff_t>(chords.size() / 2);
    std::ranges::nth_element(chords, median, {},
                             [&](Chord const* chord) { return middle(chord)[axis]; });
    double const cut = middle(*median)[axis];
    std::vector<Chord const*> below, above;
    for (Chord const* const chord : chords) {
      if (chord->box.min[axis] <= cut) below.push_back(chord);
      if (chord->box.max[axis] >= cut) above.push_back(chord);
    }
    // Chords that cross the dividing line are in both lists. If these are most of the chords,
    // dividing the list saves nothing, and all pairs are compared.
    if (4 * std::max(below.size(), above.size()) <= 3 * chords.size()) {
      forEachPair(below, visit);
      forEachPair(above, visit);
      return;
    }
  }
  for (std::size_t i = 0; i < chords.size(); ++i) {
    for (std::size_t k = 0; k < i; ++k) {
      if (overlap(chords[i]->box, chords[k]->box)) visit(*chords[i], *chords[k]);
    }
  }
}

/// True when a segment may be farther than the tolerance from one of its chords. Only a straight
/// segment whose samples lie on it is surely close to all its chords.
bool mayBend(Segment const& segment, double tolerance) {
  return !isLine(segment) || std::ranges::any_of(segment.sampleSlot(0), [&](Sample const& sample) {
    return !isWithin(pointOnLine(segment, sample.t()), sample.point2D(), tolerance);
  });
}

/// Returns the chords of a face that cross or touch other chords. Leaves out chords that the trim
/// segment follows within the tolerance, because halving them would change nothing.
std::vector<Chord> findTouchingChords(Body::Face const& face, TessellatorConfig const& config) {
  double const tolerance = face.surface()->domainEpsilon(
      face.surface()->boundingBox2D(),
      std::min(config.pointEpsilon(), lengths::TOUCH_FRACTION * config.maxDist()));
  std::size_t count = 0;
  bool isStraight = true;
  forEachSegment(face, [&](Segment const& segment) {
    count += segment.sampleSlot(0).size();
    isStraight = isStraight && !mayBend(segment, tolerance);
  });
  std::vector<Chord> chords;
  if (isStraight) return chords;
  chords.reserve(count);
  forEachSegment(face, [&](Segment const& segment) {
    for (std::size_t i = 0; i + 1 < segment.sampleSlot(0).size(); ++i) {
      Chord chord{&segment, i};
      chord.box.extend(chord.start());
      chord.box.extend(chord.end());
      chord.box.min -= Uv(tolerance, tolerance);
      chords.push_back(chord);
    }
  });
  std::vector<Chord const*> all;
  all.reserve(chords.size());
  for (Chord const& chord : chords) all.push_back(&chord);
  std::vector<bool> touches;
  touches.reserve(chords.size());
  // A chord no longer than the tolerance is treated as if it touched another one. It can stand for
  // a whole small loop, which would get no area without more samples.
  for (Chord const& chord : chords) {
    touches.push_back(isWithin(chord.start(), chord.end(), tolerance));
  }
  forEachPair(all, [&](Chord const& a, Chord const& b) {
    if (!touch(a, b, tolerance)) return;
    touches[&a - chords.data()] = touches[&b - chords.data()] = true;
  });
  std::vector<Chord> found;
  for (std::size_t i = 0; i < chords.size(); ++i) {
    if (touches[i] && chords[i].isBent(tolerance)) found.push_back(chords[i]);
  }
  return found;
}

Sample sampleAt(Segment const& segment, double t) {
  Uv uv;
  Vec3<double> point;
  segment.eval(uv, t);
  segment.surface()->eval(point, uv);
  return {t, uv, point};
}

/// Returns the sample of a segment that is nearest to `position`. If that one isn't between the two
/// given samples, returns a sample in the middle between them.
Sample sampleNear(Segment const& segment, Vec3<double> const& position, Sample const& before,
                  Sample const& after, double accuracy) {
  double const middle = 0.5 * (before.t() + after.t());
  double t = middle;
  Uv uv;
  Vec3<double> foot;
  segment.surface()->findParameter(t, uv, foot, position, segment, accuracy, accuracy, true);
  return before.t() < t && t < after.t() ? Sample(t, uv, foot) : sampleAt(segment, middle);
}

}  // namespace

void BodyTessellator::halveChords(SampledEdge const& edge,
                                  std::vector<std::size_t> const& chords) const {
  SegmentSamples& samples = edge.segment->sampleSlot(0);
  std::size_t const last = samples.size() - 1;
  auto const add = [](SegmentSamples& all, std::size_t chord, Sample middle) {
    middle.setSegOnDomainBoundary(all[chord].isSegOnDomainBoundary() &&
                                  all[chord + 1].isSegOnDomainBoundary());
    all.push_back(middle);
  };
  for (std::size_t const i : chords) {
    add(samples, i, sampleAt(*edge.segment, 0.5 * (samples[i].t() + samples[i + 1].t())));
    if (!edge.partner) continue;
    SegmentSamples& others = edge.partner->sampleSlot(0);
    std::size_t const k = edge.segment->hasNeighborSameOrientation() ? last - 1 - i : i;
    add(others, k,
        sampleNear(*edge.partner, samples.back().point(), others[k], others[k + 1],
                   0.1 * m_config.mergePointsEpsilon()));
  }
  for (TrimLoopSegment const* const side : {edge.segment, edge.partner}) {
    if (!side) continue;
    std::ranges::sort(side->sampleSlot(0), {}, &Sample::t);
    adaptSegmentSamplesToSurfaceIsovalues(side, m_faceConfigs[m_body->faceIdx(side->face())]);
  }
}

void BodyTessellator::refineNarrowRegions(std::vector<SampledEdge> edges,
                                          StageRunner& stage) const {
  /// A chord of a shared edge. It also stands for the corresponding chord of the partner, so that
  /// both are halved together. `edge` is an index in `edges`, and `chord` the index of the chord on
  /// edges[edge].segment.
  struct EdgeChord {
    std::size_t edge, chord;
    auto operator<=>(EdgeChord const&) const = default;
  };
  // For each segment with a chord that has to be halved, the index in `edges` of the element that
  // contains the segment.
  std::unordered_map<TrimLoopSegment const*, std::optional<std::size_t>> edgeOf;
  auto const edgeChordOf = [&](Chord const& chord) {
    std::size_t const edge = *edgeOf.at(chord.segment);
    bool const isReversed =
        chord.segment == edges[edge].partner && chord.segment->hasNeighborSameOrientation();
    std::size_t const count = chord.segment->sampleSlot(0).size();
    return EdgeChord{edge, isReversed ? count - 2 - chord.index : chord.index};
  };

  std::vector<unsigned int> faces(m_body->numFaces());
  std::iota(faces.begin(), faces.end(), 0u);
  constexpr int MOST_ROUNDS = 10;
  for (int round = 0; round < MOST_ROUNDS && !faces.empty(); ++round) {
    std::vector<std::vector<Chord>> found(faces.size());
    stage.runSilently(faces.size(), [&](std::size_t i) {
      found[i] =
          findTouchingChords(*m_body->face(static_cast<int>(faces[i])), m_faceConfigs[faces[i]]);
    });
    edgeOf.clear();
    for (std::vector<Chord> const& ofFace : found) {
      for (Chord const& chord : ofFace) edgeOf[chord.segment] = {};
    }
    if (edgeOf.empty()) return;
    std::vector<unsigned char> areFound(edges.size());
    stage.runSilently(edges.size(), [&](std::size_t i) {
      areFound[i] = edgeOf.contains(edges[i].segment) || edgeOf.contains(edges[i].partner);
    });
    for (std::size_t i = 0; i < edges.size(); ++i) {
      if (!areFound[i]) continue;
      for (TrimLoopSegment const* const side : {edges[i].segment, edges[i].partner}) {
        if (auto const found = edgeOf.find(side); found != edgeOf.end()) found->second = i;
      }
    }
    std::set<EdgeChord> touching;
    for (std::vector<Chord> const& ofFace : found) {
      for (Chord const& chord : ofFace) {
        if (edgeOf[chord.segment]) touching.insert(edgeChordOf(chord));
      }
    }
    faces.clear();
    for (auto next = touching.begin(); next != touching.end();) {
      SampledEdge const& edge = edges[next->edge];
      std::vector<std::size_t> chords;
      for (std::size_t const k = next->edge; next != touching.end() && next->edge == k; ++next) {
        chords.push_back(next->chord);
      }
      halveChords(edge, chords);
      faces.push_back(m_body->faceIdx(edge.segment->face()));
      if (edge.partner) faces.push_back(m_body->faceIdx(edge.partner->face()));
    }
    std::ranges::sort(faces);
    faces.erase(std::unique(faces.begin(), faces.end()), faces.end());
  }
}

}  // namespace pxg::geometry
