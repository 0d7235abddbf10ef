// Samples trim segments so that both sides of a shared edge have the same points.
//
// A segment and its neighbour are sampled together. First each of them is sampled for itself, where
// it crosses the sample lines of its surface and where it bends. Then the samples of each are
// projected onto the other. Finally, samples that have no partner on the other segment are removed.

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "shapekernel/brep/closeness.h"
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

bool isSound(Samples const& samples) {
  if (samples.size() < 2) return false;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    Vec3<double> const p = samples[i].point();
    if (!std::isfinite(p.x + p.y + p.z) || !std::isfinite(samples[i].t())) return false;
    if (i > 0 && !(samples[i - 1].t() < samples[i].t())) return false;
  }
  return true;
}

bool isSampleable(Segment const& segment) {
  return !segment.isEmpty() && segment.surface() && !segment.surface()->isEmpty();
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

/// True when a segment doesn't cross any sample line. Tests the box of its control points: a
/// segment with positive weights lies inside it.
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

/// True when a segment crosses no sample line of its surface. Its ends are then enough as a first
/// sampling. A straight segment may start on a line.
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
    bool const startsOnLine = std::ranges::binary_search(lines, from);
    if (startsOnLine && from != to && high - low <= 1e4 * tolerance) return false;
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
    bool const isOpposite = segment.hasNeighborSameOrientation();
    m_t = isOpposite ? own.y : own.x;
    m_tOfNeighbor = other.x;
    if (other.y > other.x)
      m_rate = (isOpposite ? own.x - own.y : own.y - own.x) / (other.y - other.x);
  }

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
  double m_t;            // parameter at which the last search ended
  double m_tOfNeighbor;  // parameter of the neighbour's sample last projected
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
/// its partner as to the samples beside the partner.
bool arePaired(Samples const& samples, Samples const& others, bool reverse) {
  std::size_t const count = samples.size();
  if (others.size() != count) return false;
  for (std::size_t i = 1; i + 1 < count; ++i) {
    std::size_t const partner = reverse ? count - 1 - i : i;
    auto const sqrDistTo = [&](std::size_t k) {
      return (samples[i].point() - others[k].point()).squaredLength();
    };
    if (std::min(sqrDistTo(partner - 1), sqrDistTo(partner + 1)) < sqrDistTo(partner)) return false;
  }
  return true;
}

/// True when no inner sample needs to be projected onto the other segment: each one is so close to
/// its partner, the corresponding sample there, that the projected sample would only be merged with
/// the partner.
///
/// With onLines, each partner must also lie on a sample line of its surface. Merging prefers
/// samples on sample lines. Any other partner could be replaced by the projected sample, which then
/// has to be computed.
bool coincide(Samples const& samples, Samples const& others, bool reverse, double mergeDistance,
              bool onLines) {
  std::size_t const count = samples.size();
  if (others.size() != count) return false;
  for (std::size_t i = 1; i + 1 < count; ++i) {
    Sample const& partner = others[reverse ? count - 1 - i : i];
    if (onLines && !partner.isOnIsoline()) return false;
    if (!isWithin(samples[i].point(), partner.point(), 0.5 * mergeDistance)) return false;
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
  if (!isSampleable(*segment) || !isSampleable(*neighbor)) return nullptr;
  for (unsigned int const face :
       {faceIdx(segment, likelyFace), faceIdx(neighbor, likelyNeighborFace)}) {
    if (face >= m_faceConfigs.size() || !usesNeighbors(m_faceConfigs[face])) return nullptr;
  }
  SegmentEnds const a{*segment}, b{*neighbor};
  bool const isOpposite = segment->hasNeighborSameOrientation();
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
  if (!isSampleable(*segment)) return;
  SegmentSamples& samples = segment->sampleSlot(0);
  if (!partner) {
    if (!isSound(samples)) sampleAlone({segment, config});
    return;
  }
  // Keeps the samples of an earlier run or of a stored body if those of both segments match.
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
  for (Sample& sample : s.samples()) {
    if (s.isOnBoundary) sample.setSegOnDomainBoundary(true);
  }
  adaptSegmentSamplesToSurfaceIsovalues(s.segment, s.config);
  finishSamples(s);
}

void BodyTessellator::dropDoubleSamples(SampledSegment const& one,
                                        SampledSegment const& other) const {
  std::size_t const count = one.samples().size();
  if (count == 2) return;  // the two ends always stay
  bool const isOpposite = one.segment->hasNeighborSameOrientation();
  auto const partner = [&](std::size_t i) { return isOpposite ? count - 1 - i : i; };
  // The factors of 3 allow for rounding to the raster: it can bring two points closer together by a
  // step each.
  auto const areOne = [&](std::size_t i, std::size_t k) {
    auto const areNear = [](Sample const& a, Sample const& b, double tolerance) {
      return isWithin(a.point2D(), b.point2D(), 3 * tolerance);
    };
    Sample const &a = one.samples()[i], &b = one.samples()[k];
    return isOnePoint(a.point(), b.point(), 3 * m_config.mergePointsEpsilon()) ||
           areNear(a, b, one.tolerance) ||
           areNear(other.samples()[partner(i)], other.samples()[partner(k)], other.tolerance);
  };
  std::vector<std::size_t> kept = {0};
  for (std::size_t i = 1; i + 1 < count; ++i) {
    if (!areOne(kept.back(), i)) kept.push_back(i);
  }
  while (kept.size() > 1 && areOne(kept.back(), count - 1)) kept.pop_back();
  kept.push_back(count - 1);
  if (kept.size() == count) return;
  SegmentSamples ofOne, ofOther;
  for (std::size_t const i : kept) {
    ofOne.push_back(one.samples()[i]);
    ofOther.push_back(other.samples()[partner(i)]);
  }
  if (isOpposite) std::ranges::reverse(ofOther);
  one.samples() = std::move(ofOne);
  other.samples() = std::move(ofOther);
}

bool BodyTessellator::sampleTogether(SampledSegment const& one, SampledSegment const& other) const {
  bool const isOpposite = one.segment->hasNeighborSameOrientation();
  // The number of samples of `one` at the last call of `exchange`. If it has changed, `one` has new
  // samples.
  std::size_t numSent = 0;
  // Projects all samples of `one` onto `other`. If the samples of both already coincide, no
  // projection is needed: the samples of `other` are only marked as mandatory and as coming from
  // the neighbour.
  auto const exchange = [&] {
    SegmentSamples& others = other.samples();
    bool const areNew = std::exchange(numSent, one.samples().size()) != one.samples().size();
    if (coincide(one.samples(), others, isOpposite, other.config.mergePointsEpsilon(), areNew)) {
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
  exchange();
  takeBack();
  refineSamples(one, scratch);
  if (one.isOnBoundary) {
    for (Sample& sample : one.samples()) sample.setSegOnDomainBoundary(true);
  }
  exchange();
  refineSamples(other, scratch);
  takeBack();

  if (!arePaired(one.samples(), other.samples(), isOpposite)) {
    removeSingleNeighborSamples(one.samples(), other.samples(), isOpposite, one.config);
  }
  if (one.samples().size() < 2 || other.samples().size() < 2) return false;
  // Moves the samples of both segments onto sample lines that are very close. If only one segment
  // were moved, partners could come apart.
  adaptSegmentSamplesToSurfaceIsovalues(one.segment, one.config);
  adaptSegmentSamplesToSurfaceIsovalues(other.segment, one.config);
  dropDoubleSamples(one, other);
  finishSamples(one);
  finishSamples(other);
  std::size_t const count = one.samples().size();
  for (std::size_t i = 0; i < count; ++i) {
    Sample& a = one.samples()[i];
    Sample& b = other.samples()[isOpposite ? count - 1 - i : i];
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
  auto const isSamePlace = [&](Sample const& a, Sample const& b) {
    // The two ends of a closed segment are at the same position, but stay separate.
    if (b.t() - a.t() > halfRange) return false;
    if ((a.point2D() - b.point2D()).squaredLength() <= eps * eps) return true;
    bool const isLineFromBoundary =
        segmentOnDomainBoundary &&
        ((a.isOnIsoline() && b.isFromNeighbor()) || (b.isOnIsoline() && a.isFromNeighbor()));
    return isOnePoint(a.point(), b.point(), isLineFromBoundary ? 10 * merge : merge);
  };
  auto const rank = [](Sample const& s) { return s.isOnIsoline() ? 2 : s.mandatory() ? 1 : 0; };
  for (std::size_t i = 0; i < all.size();) {
    Sample left = std::move(all[i]);
    bool onIsoline = false, mandatory = false, onBoundary = false, fromNeighbor = false;
    auto const noteFlags = [&](Sample const& s) {
      onIsoline |= s.isOnIsoline();
      mandatory |= s.mandatory();
      onBoundary |= s.isSegOnDomainBoundary();
      fromNeighbor |= s.isFromNeighbor();
    };
    noteFlags(left);
    for (++i; i < all.size() && isSamePlace(left, all[i]); ++i) {
      noteFlags(all[i]);
      if (rank(all[i]) > rank(left)) left = std::move(all[i]);
    }
    left.setOnIsoline(onIsoline);
    left.setMandatory(mandatory);
    left.setSegOnDomainBoundary(onBoundary);
    left.setFromNeighbor(fromNeighbor);
    samples.push_back(std::move(left));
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
