// Samples trim segments so that both sides of a shared edge have the same points.
//
// A segment and its neighbour are sampled together. First each of them is sampled for itself, where
// it crosses the sample lines of its surface and where it bends. Then the samples of each are
// projected onto the other. Finally, samples without a counterpart on the other segment are
// removed.

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/segment_list.h"
#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/spatial/primitive_bvh.h"
#include "shapekernel/tessellation/bilinear_patch.h"
#include "shapekernel/tessellation/body_tessellator.h"
#include "shapekernel/tessellation/domain_tolerance.h"

namespace pxg::geometry {

namespace {

using Sample = Face::TrimLoopSegmentSample;
using Samples = BodyTessellator::SegmentSamples;
using Segment = Face::TrimLoopSegment;

/// True when there are at least two samples, their positions are finite, and their parameters
/// ascend.
bool isSound(Samples const& samples) {
  if (samples.size() < 2) return false;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    Vec3<double> const p = samples[i].point();
    if (!std::isfinite(p.x + p.y + p.z) || !std::isfinite(samples[i].t())) return false;
    if (i > 0 && !(samples[i - 1].t() < samples[i].t())) return false;
  }
  return true;
}

/// True when a segment and its neighbour run in opposite directions, so that the first sample of
/// one corresponds to the last sample of the other. This is so if their faces have the same
/// orientation.
bool runsOppositeToNeighbor(Segment const& segment) { return segment.hasNeighborSameOrientation(); }

/// Returns the index of the sample that corresponds to sample i on the other segment. Both segments
/// have `count` samples.
std::size_t counterpartOf(std::size_t i, std::size_t count, bool areOpposite) {
  return areOpposite ? count - 1 - i : i;
}

Vec3<double> pointAt(Segment const& segment, double t) {
  Vec2<double> uv;
  Vec3<double> point;
  segment.eval(uv, t);
  segment.surface()->eval(point, uv);
  return point;
}

/// The ends of a segment in space, and estimates of its length.
struct SegmentEnds {
  Segment const& segment;
  Vec3<double> start, end;

  explicit SegmentEnds(Segment const& ofSegment) : segment(ofSegment) {
    segment.boundaryPoints(start, end);
  }

  /// Returns a lower bound of the length: the distance between the ends. It costs nothing, because
  /// the ends are known. The factor allows for rounding.
  double leastLength() const { return (1 - 1e-12) * (end - start).length(); }
  double length() const {
    constexpr int NUM_CHORDS = 8;
    Vec2<double> const range = segment.domainRange();
    double length = 0;
    Vec3<double> last = start;
    for (int i = 1; i < NUM_CHORDS; ++i) {
      Vec3<double> const point = pointAt(segment, range.x + (range.y - range.x) * i / NUM_CHORDS);
      length += (point - last).length();
      last = point;
    }
    return length + (end - last).length();
  }
};

/// True when the control points of a segment lie between the same two sample lines in both
/// directions, and all weights are positive. Then the whole segment lies there.
bool liesInOneCell(Segment const& segment) {
  if (!std::ranges::all_of(segment.weights(), [](double weight) { return weight > 0; })) {
    return false;
  }
  BoundingBox<Vec2<double>> const& box = segment.boundingBox2D();
  for (int const axis : {0, 1}) {
    Array<double> const& lines =
        axis == 0 ? segment.surface()->sampleSlotU(0) : segment.surface()->sampleSlotV(0);
    if (lines.size() < 2) continue;
    auto const next = std::ranges::lower_bound(lines, box.min[axis]);
    if (next == lines.begin() || next == lines.end() || !(box.max[axis] < *next)) return false;
  }
  return true;
}

/// True when a segment surely crosses no sample line of its surface between its ends. The ends are
/// then enough as a first sampling. Always false for rational surfaces, because they aren't tested.
bool runsBetweenLines(Segment const& segment, TessellatorConfig const& config, double tolerance) {
  Face::Surface const& surface = *segment.surface();
  if (surface.isRational()) return false;
  if (!isLine(segment)) return liesInOneCell(segment);
  Vec2<double> ends[2];
  segment.boundaryPoints2D(ends[0], ends[1]);
  for (int const axis : {0, 1}) {
    Array<double> const& lines = axis == 0 ? surface.sampleSlotU(0) : surface.sampleSlotV(0);
    if (lines.size() < 2) continue;
    double const least = lines.front(), most = lines.back();
    double from = ends[0][axis], to = ends[1][axis];
    // Moves ends that lie slightly outside the grid onto its outermost line, as the search for
    // crossings does later (insertSurfaceIsoValues).
    if (std::min(from, to) < least || std::max(from, to) > most) {
      double const width = domainWidths(surface, config.pointEpsilon())[axis];
      for (double* const end : {&from, &to}) {
        double const inside = std::clamp(*end, least, most);
        if (std::abs(*end - inside) <= width) *end = inside;
      }
    }
    double const low = std::min(from, to), high = std::max(from, to);
    auto const first = std::ranges::upper_bound(lines, low);
    if (first != lines.end() && *first < high) return false;
    // If a segment starts on a sample line, its start counts as a crossing only if the next sample
    // is farther from the line than the tolerance. A segment that leaves the line very slowly can
    // have thousands of samples, so the next one may be too close. Returns false for such a
    // segment, because its samples aren't known yet.
    constexpr double MOST_SAMPLES = 1e4;
    bool const startsOnLine = std::ranges::binary_search(lines, from);
    if (startsOnLine && from != to && high - low <= MOST_SAMPLES * tolerance) return false;
  }
  return true;
}

/// Projects successive samples of a neighbour onto a segment.
class Projection {
 public:
  Projection(Segment const& segment, Segment const& neighbor, TessellatorConfig const& config)
      : m_segment(segment),
        m_accuracy(0.1 * config.mergePointsEpsilon()),
        m_farthest(farthestOn(segment, config)) {
    Vec2<double> const own = segment.domainRange(), other = neighbor.domainRange();
    bool const isOpposite = runsOppositeToNeighbor(segment);
    m_t = isOpposite ? own.y : own.x;
    m_tOfNeighbor = other.x;
    if (other.y > other.x) {
      m_rate = (isOpposite ? own.x - own.y : own.y - own.x) / (other.y - other.x);
    }
  }

  /// Returns the point of the segment that is closest to a sample of the neighbour, as a new
  /// sample.
  Sample operator()(Sample const& sample) {
    Vec3<double> const query = sample.point();
    // Guesses the parameter from the sample before: parameters of the two segments mostly advance
    // in the same proportion. If the point found from there is too far away, searches the whole
    // segment.
    m_t += m_rate * (sample.t() - m_tOfNeighbor);
    m_tOfNeighbor = sample.t();
    Sample near = find(query, true);
    if ((near.point() - query).squaredLength() <= m_farthest * m_farthest) return near;
    Sample found = find(query, false);
    bool const isCloser =
        (found.point() - query).squaredLength() < (near.point() - query).squaredLength();
    return std::move(isCloser ? found : near);
  }

 private:
  Sample find(Vec3<double> const& query, bool startGiven) {
    Vec2<double> uv;
    Vec3<double> foot;
    double t = m_t;
    // If startGiven is false, the search begins at the nearest of several points on the segment.
    // The argument 0.01 * m_farthest limits how far the chords between these points may be from the
    // segment. Because of the factor 0.01, there are about ten times as many points.
    m_segment.surface()->findParameter(t, uv, foot, query, m_segment, m_accuracy, 0.01 * m_farthest,
                                       startGiven);
    m_t = t;
    return {t, uv, foot};
  }

  /// Returns m_farthest for a segment: the largest distance at which a projected point still counts
  /// as close to its original.
  static double farthestOn(Segment const& segment, TessellatorConfig const& config) {
    constexpr double FRACTION = 0.05;
    SegmentEnds const ends{segment};
    double length = ends.leastLength();
    if (FRACTION * length < config.maxDist()) length = ends.length();
    return std::max(config.pointEpsilon(), std::min(config.maxDist(), FRACTION * length));
  }

  Segment const& m_segment;
  /// Accuracy of the search. It is finer than the merge distance, so that projected points are
  /// merged with their originals.
  double m_accuracy;
  /// If a projected point is farther from its original than this, it may lie on a wrong part of the
  /// segment, and the whole segment is searched. The distance is at most a twentieth of the length
  /// of the segment: otherwise, in a coarse mesh, the opposite side of a small ring would count as
  /// near.
  double m_farthest;
  double m_t;            // parameter on m_segment at which the last search ended
  double m_tOfNeighbor;  // parameter of the last projected sample on the neighbouring segment
  double m_rate = 0;     // change of m_t per change of the neighbour's parameter
};

/// Finds the sample that is nearest to a position. Of equally near ones, returns the first.
class NearestSample {
 public:
  explicit NearestSample(Samples const& samples) : m_samples(samples) {
    std::vector<IndexedPrimitiveBVH<Vec3<double>>::BuildPrimitive> points;
    for (unsigned int i = 0; i < samples.size(); ++i) {
      points.push_back({{samples[i].point(), samples[i].point()}, i});
    }
    m_bvh.build(points, 0);
  }

  unsigned int operator()(Vec3<double> const& query) const {
    unsigned int nearest = 0;
    double least = std::numeric_limits<double>::infinity();
    m_bvh.visitNearest(query, least, [&](unsigned int i, unsigned int, double& bound) {
      double const sqrDist = (m_samples[i].point() - query).squaredLength();
      if (sqrDist > least || (sqrDist == least && i > nearest)) return;
      nearest = i;
      bound = least = sqrDist;
    });
    return nearest;
  }

 private:
  Samples const& m_samples;
  IndexedPrimitiveBVH<Vec3<double>> m_bvh;
};

/// Removes the inner samples that aren't the nearest one to any inner sample of the other segment.
/// The ends always stay: on a closed segment both lie at the same position, so the nearest sample
/// would be ambiguous.
void keepNearest(Samples& samples, Samples const& others) {
  NearestSample const nearestTo(samples);
  std::vector<bool> isKept(samples.size());
  isKept.front() = isKept.back() = true;
  for (std::size_t i = 1; i + 1 < others.size(); ++i) isKept[nearestTo(others[i].point())] = true;
  std::size_t kept = 0;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    if (isKept[i] && kept++ != i) samples[kept - 1] = std::move(samples[i]);
  }
  samples.resize(kept);
}

/// True when both segments have the same number of samples, and each sample is at least as close to
/// its counterpart as to the samples beside the counterpart.
bool arePaired(Samples const& samples, Samples const& others, bool areOpposite) {
  std::size_t const count = samples.size();
  if (others.size() != count) return false;
  for (std::size_t i = 1; i + 1 < count; ++i) {
    std::size_t const counterpart = counterpartOf(i, count, areOpposite);
    auto const sqrDistTo = [&](std::size_t k) {
      return (samples[i].point() - others[k].point()).squaredLength();
    };
    double const nearest = std::min(sqrDistTo(counterpart - 1), sqrDistTo(counterpart + 1));
    if (nearest < sqrDistTo(counterpart)) return false;
  }
  return true;
}

/// True when no inner sample needs to be projected onto the other segment: each one is so close to
/// its counterpart there that the projected sample would only be merged with the counterpart.
///
/// With onLines, each counterpart must also lie on a sample line of its surface. Merging prefers
/// samples on sample lines. Any other counterpart could be replaced by the projected sample, which
/// then has to be computed.
bool coincide(Samples const& samples, Samples const& others, bool areOpposite, double mergeDistance,
              bool onLines) {
  std::size_t const count = samples.size();
  if (others.size() != count) return false;
  for (std::size_t i = 1; i + 1 < count; ++i) {
    Sample const& counterpart = others[counterpartOf(i, count, areOpposite)];
    if (onLines && !counterpart.isOnIsoline()) return false;
    if (!isWithin(samples[i].point(), counterpart.point(), 0.5 * mergeDistance)) return false;
  }
  return true;
}

}  // namespace

/// One of two segments that are sampled together, or a segment that is sampled alone.
struct BodyTessellator::SampledSegment {
  TrimLoopSegment const* segment;
  TessellatorConfig const& config;
  Surface const& surface = *segment->surface();
  double tolerance = domainTolerance(surface, config);
  bool isOnBoundary = segment->face()->isOnDomainBoundary(segment, config.pointEpsilon());

  SegmentSamples& samples() const { return segment->sampleSlot(0); }
  /// If the segment runs along the border of the domain, marks all its samples as lying on this
  /// border.
  void markBoundary() const {
    if (!isOnBoundary) return;
    for (Sample& sample : samples()) sample.setSegOnDomainBoundary(true);
  }
};

unsigned int BodyTessellator::faceIdx(TrimLoopSegment const* segment,
                                      unsigned int likelyFace) const {
  Face const* const face = segment->face();
  bool const isLikely = likelyFace != NO_ID && m_body->face(static_cast<int>(likelyFace)) == face;
  return isLikely ? likelyFace : m_body->faceIdx(face);
}

Face::TrimLoopSegment const* BodyTessellator::partnerOf(TrimLoopSegment const* segment,
                                                        unsigned int likelyFace,
                                                        unsigned int likelyNeighborFace) const {
  TrimLoopSegment const* const neighbor = segment->neighbor();
  if (!neighbor || neighbor == segment || neighbor->neighbor() != segment) return nullptr;
  if (!isOnSurface(*segment) || !isOnSurface(*neighbor)) return nullptr;
  for (unsigned int const face :
       {faceIdx(segment, likelyFace), faceIdx(neighbor, likelyNeighborFace)}) {
    if (face >= m_faceConfigs.size() || !usesNeighbors(m_faceConfigs[face])) return nullptr;
  }
  SegmentEnds const a{*segment}, b{*neighbor};
  bool const isOpposite = runsOppositeToNeighbor(*segment);
  auto const meet = [&](double length) {
    // An end of one segment may be a tenth of the length away from the matching end of the other.
    // For short segments it may be up to four tenths, if that is within maxDist, because the mesh
    // doesn't show such a gap.
    double const tolerance = std::max(0.1 * length, std::min(0.4 * length, m_config.maxDist()));
    return isWithin(a.start, isOpposite ? b.end : b.start, tolerance) &&
           isWithin(a.end, isOpposite ? b.start : b.end, tolerance);
  };
  return meet(std::min(a.leastLength(), b.leastLength())) || meet(std::min(a.length(), b.length()))
             ? neighbor
             : nullptr;
}

void BodyTessellator::tessellateSegment(TrimLoopSegment const* segment,
                                        TessellatorConfig const& config,
                                        TessellatorConfig const* neighborConfig) const {
  sampleSegment(segment, config, neighborConfig ? partnerOf(segment) : nullptr, neighborConfig);
}

void BodyTessellator::sampleSegment(TrimLoopSegment const* segment, TessellatorConfig const& config,
                                    TrimLoopSegment const* partner,
                                    TessellatorConfig const* partnerConfig) const {
  if (!isOnSurface(*segment)) return;
  SegmentSamples& samples = segment->sampleSlot(0);
  if (!partner) {
    if (!isSound(samples)) sampleAlone({segment, config});
    return;
  }
  // Keeps the samples of an earlier run or of a stored body if both segments have the same number
  // of them.
  SegmentSamples& others = partner->sampleSlot(0);
  if (isSound(samples) && isSound(others) && samples.size() == others.size()) return;
  SampledSegment const one{segment, config}, other{partner, *partnerConfig};
  if (sampleTogether(one, other)) return;
  sampleAlone(one);
  sampleAlone(other);
}

void BodyTessellator::sampleCoarsely(SampledSegment const& s, Array<double>& scratch) const {
  s.samples().clear();
  getCoarseSegmentParametrization(
      scratch, s.segment, true, s.tolerance, s.config,
      s.isOnBoundary || runsBetweenLines(*s.segment, m_config, s.tolerance));
  if (s.samples().empty()) return;
  s.samples().front().setMandatory(true);
  s.samples().back().setMandatory(true);
  removeUnnecessarySegmentSamples(s.samples());
  insertUvCutSegmentIntersections(s.segment, s.tolerance);
}

void BodyTessellator::refineSamples(SampledSegment const& s, Array<double>& scratch) const {
  if (!s.isOnBoundary) getAdaptiveSegmentParametrization(scratch, s.segment, s.config);
  removeSamplesOnSurfaceIsoValues(s.samples(), s.surface.sampleSlotU(0), 0, s.segment, s.tolerance);
  removeSamplesOnSurfaceIsoValues(s.samples(), s.surface.sampleSlotV(0), 1, s.segment, s.tolerance);
}

void BodyTessellator::finishSamples(SampledSegment const& s) const {
  s.samples().front().setEndSample(true);
  s.samples().back().setEndSample(true);
}

void BodyTessellator::sampleAlone(SampledSegment const& s) const {
  Array<double> scratch;
  sampleCoarsely(s, scratch);
  refineSamples(s, scratch);
  if (s.samples().size() < 2) return s.samples().fullClear();
  s.markBoundary();
  adaptSegmentSamplesToSurfaceIsovalues(s.segment, s.config);
  finishSamples(s);
}

void BodyTessellator::dropDoubleSamples(SampledSegment const& one,
                                        SampledSegment const& other) const {
  std::size_t const count = one.samples().size();
  if (count == 2) return;  // the samples at the two ends are never removed
  bool const areOpposite = runsOppositeToNeighbor(*one.segment);
  auto const sampleOfOther = [&](std::size_t i) -> Sample const& {
    return other.samples()[counterpartOf(i, count, areOpposite)];
  };
  // The factors of 3 allow for the rounding of domain points, which can later move each of two
  // points by one step towards the other.
  auto const areTooClose = [&](std::size_t i, std::size_t k) {
    auto const areNear = [](Sample const& a, Sample const& b, double tolerance) {
      return isWithin(a.point2D(), b.point2D(), 3 * tolerance);
    };
    Sample const &a = one.samples()[i], &b = one.samples()[k];
    return isOnePoint(a.point(), b.point(), 3 * m_config.mergePointsEpsilon()) ||
           areNear(a, b, one.tolerance) ||
           areNear(sampleOfOther(i), sampleOfOther(k), other.tolerance);
  };
  std::vector<std::size_t> kept = {0};
  for (std::size_t i = 1; i + 1 < count; ++i) {
    if (!areTooClose(kept.back(), i)) kept.push_back(i);
  }
  // The last sample stays. Removes the samples before it instead.
  while (kept.size() > 1 && areTooClose(kept.back(), count - 1)) kept.pop_back();
  kept.push_back(count - 1);
  if (kept.size() == count) return;
  SegmentSamples ofOne, ofOther;
  for (std::size_t const i : kept) {
    ofOne.push_back(one.samples()[i]);
    ofOther.push_back(sampleOfOther(i));
  }
  if (areOpposite) std::ranges::reverse(ofOther);
  one.samples() = std::move(ofOne);
  other.samples() = std::move(ofOther);
}

bool BodyTessellator::sampleTogether(SampledSegment const& one, SampledSegment const& other) const {
  bool const areOpposite = runsOppositeToNeighbor(*one.segment);
  std::size_t numPassedOn = 0;  // the number of samples of `one` at the last call of passOn
  // Projects all samples of `one` onto `other`. If the samples of both already coincide, no
  // projection is needed: the samples of `other` are only marked as mandatory and as coming from
  // the neighbour.
  auto const passOn = [&] {
    SegmentSamples& others = other.samples();
    bool const hasChanged = numPassedOn != one.samples().size();
    numPassedOn = one.samples().size();
    if (coincide(one.samples(), others, areOpposite, other.config.mergePointsEpsilon(),
                 /*onLines*/ hasChanged)) {
      for (std::size_t i = 1; i + 1 < others.size(); ++i) {
        others[i].setMandatory(true);
        others[i].setFromNeighbor(true);
      }
      return;
    }
    insertSamplesFromNeighborSegment(other.segment, one.segment, other.isOnBoundary, true,
                                     other.tolerance, other.config);
  };
  // Projects the samples of `other` back onto `one`, except those that came from `one`.
  auto const takeBack = [&] {
    insertSamplesFromNeighborSegment(one.segment, other.segment, one.isOnBoundary, false,
                                     one.tolerance, one.config);
  };
  Array<double> scratch;
  sampleCoarsely(one, scratch);
  sampleCoarsely(other, scratch);
  if (one.samples().size() < 2 || other.samples().size() < 2) return false;
  passOn();
  takeBack();
  refineSamples(one, scratch);
  one.markBoundary();
  passOn();
  refineSamples(other, scratch);
  takeBack();

  if (!arePaired(one.samples(), other.samples(), areOpposite)) {
    removeSingleNeighborSamples(one.samples(), other.samples(), areOpposite, one.config);
  }
  if (one.samples().size() < 2 || other.samples().size() < 2) return false;
  // Moves the samples of both segments onto sample lines that are very close. If only one segment
  // were moved, a sample and its counterpart could come apart.
  adaptSegmentSamplesToSurfaceIsovalues(one.segment, one.config);
  adaptSegmentSamplesToSurfaceIsovalues(other.segment, one.config);
  dropDoubleSamples(one, other);
  finishSamples(one);
  finishSamples(other);
  // Copies the mark of samples on the border of a domain to their counterparts: from `one` to
  // `other` if `one` runs along the border, otherwise from `other` to `one`.
  std::size_t const count = one.samples().size();
  for (std::size_t i = 0; i < count; ++i) {
    Sample& a = one.samples()[i];
    Sample& b = other.samples()[counterpartOf(i, count, areOpposite)];
    if ((one.isOnBoundary ? a : b).isSegOnDomainBoundary()) {
      (one.isOnBoundary ? b : a).setSegOnDomainBoundary(true);
    }
  }
  return true;
}

void BodyTessellator::insertSamplesFromNeighborSegment(TrimLoopSegment const* segment,
                                                       TrimLoopSegment const* neighbor,
                                                       bool segmentOnDomainBoundary, bool takeAll,
                                                       double eps,
                                                       TessellatorConfig const& config) const {
  SegmentSamples& samples = segment->sampleSlot(0);
  if (samples.size() < 2) return;
  // Projects only the inner samples: the ends already correspond, even across a small gap.
  SegmentSamples const& others = neighbor->sampleSlot(0);
  SegmentSamples all;
  std::optional<Projection> project;
  for (std::size_t i = 1; i + 1 < others.size(); ++i) {
    Sample const& other = others[i];
    if (!takeAll && other.isFromNeighbor()) continue;
    if (!project) project.emplace(*segment, *neighbor, config);
    Sample& taken = all.emplace_back((*project)(other));
    taken.setMandatory(takeAll || other.mandatory());
    taken.setFromNeighbor(takeAll);
  }
  if (all.empty() && samples.size() == 2) return;
  double const halfRange = 0.5 * (samples.back().t() - samples.front().t());
  all.insert(all.begin(), std::make_move_iterator(samples.begin()),
             std::make_move_iterator(samples.end()));
  samples.clear();
  if (!std::is_sorted(all.begin(), all.end())) std::stable_sort(all.begin(), all.end());

  // Merges samples at the same position into one. Keeps a sample on a sample line of the surface if
  // there is one, otherwise one that is marked as mandatory.
  double const merge = config.mergePointsEpsilon();
  auto const isSamePosition = [&](Sample const& a, Sample const& b) {
    // The two ends of a closed segment are at the same position, but stay separate.
    if (b.t() - a.t() > halfRange) return false;
    if ((a.point2D() - b.point2D()).squaredLength() <= eps * eps) return true;
    // Where two surfaces continue each other, so do their sample lines. Therefore a sample on a
    // sample line and a sample from the neighbour are mostly the same point, even if they are
    // somewhat farther apart.
    bool const mayContinueLine =
        segmentOnDomainBoundary &&
        ((a.isOnIsoline() && b.isFromNeighbor()) || (b.isOnIsoline() && a.isFromNeighbor()));
    return isOnePoint(a.point(), b.point(), mayContinueLine ? 10 * merge : merge);
  };
  auto const rank = [](Sample const& s) { return s.isOnIsoline() ? 2 : s.mandatory() ? 1 : 0; };
  for (std::size_t i = 0; i < all.size();) {
    Sample merged = std::move(all[i]);
    bool onIsoline = false, mandatory = false, onBoundary = false, fromNeighbor = false;
    auto const noteFlags = [&](Sample const& s) {
      onIsoline |= s.isOnIsoline();
      mandatory |= s.mandatory();
      onBoundary |= s.isSegOnDomainBoundary();
      fromNeighbor |= s.isFromNeighbor();
    };
    noteFlags(merged);
    for (++i; i < all.size() && isSamePosition(merged, all[i]); ++i) {
      noteFlags(all[i]);
      if (rank(all[i]) > rank(merged)) merged = std::move(all[i]);
    }
    merged.setOnIsoline(onIsoline);
    merged.setMandatory(mandatory);
    merged.setSegOnDomainBoundary(onBoundary);
    merged.setFromNeighbor(fromNeighbor);
    samples.push_back(std::move(merged));
  }
}

void BodyTessellator::insertFoundSegmentSample(SegmentSamples& samples,
                                               SegmentSamples::iterator& hint, Sample const& sample,
                                               bool const& reverse) const {
  auto const isBetween = [&](auto before) {
    return before->t() < sample.t() && sample.t() < std::next(before)->t();
  };
  if (!reverse) {
    auto before = hint;
    while (std::next(before) != samples.end() && !isBetween(before)) ++before;
    hint = std::prev(samples.insert(std::next(before), sample));
  } else {
    auto after = hint;
    while (std::prev(after) != samples.begin() && !isBetween(std::prev(after))) --after;
    hint = std::next(samples.insert(after, sample));
  }
}

void BodyTessellator::removeUnnecessarySegmentSamples(SegmentSamples& samples) const {
  std::erase_if(samples, [](Sample const& sample) { return !sample.mandatory(); });
}

void BodyTessellator::removeSingleNeighborSamples(SegmentSamples& a, SegmentSamples& b, bool,
                                                  TessellatorConfig const&) const {
  if (a.size() < 2 || b.size() < 2) {
    a.clear();
    b.clear();
    return;
  }
  // Every round but the first removes samples from b, so the loop ends.
  do {
    keepNearest(b, a);
    keepNearest(a, b);
  } while (a.size() != b.size());
}

}  // namespace pxg::geometry
