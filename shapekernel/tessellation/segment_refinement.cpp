// Samples a trim segment as densely as its image on the surface needs: first coarsely, then more
// densely wherever the chord between two samples isn't close enough.

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>

#include "shapekernel/foundation/finite.h"
#include "shapekernel/tessellation/bilinear_patch.h"
#include "shapekernel/tessellation/domain_tolerance.h"
#include "shapekernel/tessellation/surface_rows.h"

namespace pxg::geometry {

namespace {

using Sample = Face::TrimLoopSegmentSample;

/// The image of a trim segment on its surface: a curve in space.
struct Image {
  Face::TrimLoopSegment const& segment;
  Face::Surface const& surface = *segment.surface();
  bool isStraight = isLine(segment);

  Vec2<double> uvAt(double t) const {
    if (isStraight) return pointOnLine(segment, t);
    Vec2<double> uv;
    segment.eval(uv, t);
    return uv;
  }
  Sample sampleAt(double t) const {
    Vec2<double> const uv = uvAt(t);
    Vec3<double> point;
    surface.eval(point, uv);
    return {t, uv, point};
  }
  /// Evaluates the point at t, and with withNormals also the surface normal. Otherwise `normal`
  /// isn't changed.
  void pointAndNormal(Vec3<double>& point, Vec3<double>& normal, double t, bool withNormals) const {
    Vec2<double> const uv = uvAt(t);
    withNormals ? surface.evalNormal(point, normal, uv) : surface.eval(point, uv);
  }
};

/// A quick test whether a single chord between two samples is close enough to a segment. It works
/// for straight segments and conic sections on a bilinear patch. One chord is nearly always enough
/// there, and the test saves evaluating fine samples, which would take as long as all other steps
/// together.
class ChordTest {
 public:
  explicit ChordTest(Image const& image)
      : m_segment(image.segment), m_isStraight(image.isStraight) {
    if (m_isStraight || isConic(m_segment)) m_patch = BilinearPatch::of(image.surface);
  }

  /// True when the chord from a to b is surely close and short enough. False when it isn't, or when
  /// the segment or the surface is not simple enough to tell.
  bool isEnough(Sample const& a, Sample const& b, TessellatorConfig const& config) const {
    if (!m_patch) return false;
    std::optional<Arc> const arc = m_isStraight ? straightArc(a, b) : conicArc(a.t(), b.t());
    return arc && arc->height <= std::min(0.999 * config.maxDist(), 0.4 * arc->chord) &&
           arc->length <= config.maxLength();
  }

 private:
  struct Arc {
    double chord, height, length;  // height and length are upper bounds
  };

  /// True when a segment consists of quadratic pieces with positive weights, with three control
  /// points for each knot interval.
  static bool isConic(Face::TrimLoopSegment const& segment) {
    return segment.degree() == 2 && segment.isBezierSpline() && !segment.isPeriodic() &&
           std::ranges::all_of(segment.weights(), [](double weight) { return weight > 0; });
  }

  /// Measures the image of a straight segment. On a bilinear patch the image is a parabola, so its
  /// height over the chord follows directly from the mixed derivative of the patch.
  Arc straightArc(Sample const& a, Sample const& b) const {
    Vec2<double> const direction = b.point2D() - a.point2D();
    double const chord = (b.point() - a.point()).length();
    double const height = 0.25 * m_patch->mixed.length() * std::abs(direction.x * direction.y);
    return {chord, height, chord + 4 * height};
  }

  /// Measures the image of a conic section between two parameters. Returns nothing when there is a
  /// knot between them.
  std::optional<Arc> conicArc(double from, double to) const {
    int const i = static_cast<int>(m_segment.findInterval(0.5 * (from + to)));
    double const first = m_segment.knot(i), size = m_segment.knot(i + 1) - first;
    double const s = (from - first) / size, t = (to - first) / size;
    if (!(0 <= s && s < t && t <= 1)) return std::nullopt;
    // Computes the control points of the piece between the two parameters.
    auto const blossom = [&](double x, double y, auto const& valueAt) {
      return (1 - x) * (1 - y) * valueAt(2 * i) + ((1 - x) * y + x * (1 - y)) * valueAt(2 * i + 1) +
             x * y * valueAt(2 * i + 2);
    };
    auto const weightAt = [&](int k) { return m_segment.pointWeight(k); };
    auto const pointAt = [&](int k) { return m_segment.points()[k]; };
    Vec3<double> const weights(blossom(s, s, weightAt), blossom(s, t, weightAt),
                               blossom(t, t, weightAt));
    Vec2<double> const start = blossom(s, s, pointAt) / weights.x;
    Vec2<double> const toMiddle = blossom(s, t, pointAt) / weights.y - start;
    Vec2<double> const toEnd = blossom(t, t, pointAt) / weights.z - start;

    // Computes the control points of the piece in the tangent plane of the patch at the start of
    // the piece. They form a triangle, from which the height of the piece over its chord follows.
    Vec2<double> const offset = start - m_patch->corner;
    Vec3<double> const alongU = m_patch->alongU + m_patch->mixed * offset.y;
    Vec3<double> const alongV = m_patch->alongV + m_patch->mixed * offset.x;
    Vec3<double> const middle = alongU * toMiddle.x + alongV * toMiddle.y;
    Vec3<double> const end = alongU * toEnd.x + alongV * toEnd.y;
    double const chord = end.length();
    if (!(chord > 0)) return std::nullopt;
    double const fraction = weights.y / (std::sqrt(weights.x * weights.z) + weights.y);
    double const height = fraction * middle.cross(end).length() / chord;
    // The height and the length of the piece were computed in the tangent plane, but the patch
    // isn't flat. `twist` is an upper bound for the distance between the patch and this plane.
    // Multiples of it are added to the height and the length, so that these are upper bounds, too.
    double const twist = m_patch->mixed.length() *
                         std::max(std::abs(toMiddle.x), std::abs(toEnd.x)) *
                         std::max(std::abs(toMiddle.y), std::abs(toEnd.y));
    return Arc{chord, height + 2 * twist, middle.length() + (end - middle).length() + 4 * twist};
  }

  Face::TrimLoopSegment const& m_segment;
  bool m_isStraight;
  std::optional<BilinearPatch> m_patch;
};

/// Divides the range of `params` into intervals. A new interval begins wherever the surface normal
/// has turned by the angle limit. The normal at the last parameter isn't tested, because no
/// interval can begin there.
FineBreaks findBreaks(Image const& image, Array<double> const& params, double angleLimit) {
  FineBreaks breaks;
  breaks.params = {params.front()};
  Vec3<double> reference, last;
  double length = 0, angle = 0;
  bool hasTurned = false;
  for (std::size_t i = 0; i + 1 < params.size(); ++i) {
    Vec3<double> point, normal;
    image.pointAndNormal(point, normal, params[i], std::isfinite(angleLimit));
    if (i == 0) {
      reference = normal;
    } else {
      length += (point - last).length();
      angle = std::max(angle, std::acos(std::clamp(normal.dot(reference), -1.0, 1.0)));
    }
    last = point;
    hasTurned = angle > angleLimit;
    if (!hasTurned) continue;
    breaks.add(params[i], length, angle);
    length = angle = 0;
    reference = normal;
  }
  if (!hasTurned) breaks.add(params.back(), length, angle);
  return breaks;
}

}  // namespace

bool BodyTessellator::getCoarseSegmentParametrization(Array<double>& params,
                                                      TrimLoopSegment const* segment,
                                                      bool insertIsoValues, double isoTolerance,
                                                      TessellatorConfig const& config,
                                                      bool onDomainBoundary) const {
  Image const image{*segment};
  if (onDomainBoundary) {
    params.assign({segment->knots().front(), segment->knots().back()});
  } else {
    image.surface.curveParametrization(params, *segment, config.maxDist());
  }
  SegmentSamples& samples = segment->sampleSlot(0);
  samples.reserve(samples.size() + params.size());
  for (std::size_t i = 0; i < params.size(); ++i) {
    Sample sample = image.sampleAt(params[i]);
    if (!isFinite(sample.point())) continue;
    bool const isLast = i + 1 == params.size();
    if (isLast || samples.empty() ||
        (sample.point() - samples.back().point()).squaredLength() > config.sqrPointEpsilon()) {
      samples.push_back(std::move(sample));
    }
  }
  if (insertIsoValues) {
    insertSurfaceIsoValues(samples, image.surface.sampleSlotU(0), 0, segment, isoTolerance);
    insertSurfaceIsoValues(samples, image.surface.sampleSlotV(0), 1, segment, isoTolerance);
  }
  return true;
}

void BodyTessellator::getAdaptiveSegmentParametrization(Array<double>& params,
                                                        TrimLoopSegment const* segment,
                                                        TessellatorConfig const& config) const {
  Image const image{*segment};
  bool const withNormals = limitsNormals(config) && !image.surface.isPlanar();
  if (image.surface.isSimplePlane()) {
    BoundingBox<Vec2<double>> const& box = segment->boundingBox2D();
    double const tolerance =
        std::min(1e-5, image.surface.domainEpsilon(box, config.mergePointsEpsilon()));
    if (std::min(box.max.x - box.min.x, box.max.y - box.min.y) <= tolerance) return;
  }
  double const angleLimit = withNormals ? config.maxNormalAngle() * std::numbers::pi / 180
                                        : std::numeric_limits<double>::infinity();
  double const density = fineStepsPerLength(config);

  SegmentSamples& samples = segment->sampleSlot(0);
  if (samples.size() < 2) return;
  ChordTest const chord(image);
  auto const needsMore = [&](Sample const& a, Sample const& b) {
    return withNormals || !chord.isEnough(a, b, config);
  };
  if (std::ranges::adjacent_find(samples, needsMore) == samples.end()) return;
  std::list<SurfaceArrayTessData> row;
  SegmentSamples refined;
  refined.reserve(samples.size());
  refined.push_back(std::move(samples.front()));
  for (std::size_t j = 1; j < samples.size(); ++j) {
    if (!needsMore(refined.back(), samples[j])) {
      refined.push_back(std::move(samples[j]));
      continue;
    }
    double const start = refined.back().t(), end = samples[j].t();
    image.surface.curveParametrization(params, *segment, start, end, config.maxDist());
    if (params.size() > 2) {
      FineBreaks const breaks = findBreaks(image, params, angleLimit);
      double const numChords = std::max(static_cast<double>(params.size() - 1),
                                        breaks.lengths.front() / config.maxLength());
      double const mostSteps =
          withNormals ? MOST_FINE_PARAMETERS
                      : std::min<double>(STEPS_FOR_A_CHORD * numChords, MOST_FINE_PARAMETERS);
      params.assign(1, start);
      appendFineParameters(params, breaks, {mostSteps, density, angleLimit}, false);
      params.push_back(end);
    }
    if (row.empty()) row.emplace_back().tessData.resize(1);
    SurfaceTessData& line = row.front().tessData.front();
    std::size_t const count = params.size();
    line.points.resize(count);
    line.distances.resize(count - 1);
    if (withNormals) {
      line.normals.resize(count);
      line.validNormals = BitField(count);
    }
    for (std::size_t i = 0; i < count; ++i) {
      Vec3<double> normal;
      image.pointAndNormal(line.points[i], normal, params[i], withNormals);
      if (i > 0) line.distances[i - 1] = (line.points[i] - line.points[i - 1]).length();
      if (!withNormals) continue;
      line.normals[i] = normal;
      if (normal.squaredLength() > 0.5) line.validNormals.set(i);
    }
    row.front().params = params;
    getSamplesFromFineSampling(row, config, false);
    Array<double> const& selected = row.front().selectedParams;
    for (std::size_t i = 1; i + 1 < selected.size(); ++i) {
      Sample sample = image.sampleAt(selected[i]);
      if (isFinite(sample.point())) refined.push_back(std::move(sample));
    }
    refined.push_back(std::move(samples[j]));
  }
  samples = std::move(refined);
}

void BodyTessellator::getSegmentParametrization(Array<double>& params,
                                                TrimLoopSegment const* segment,
                                                TessellatorConfig const& config) const {
  Image const image{*segment};
  SegmentSamples& samples = segment->sampleSlot(0);
  if (samples.size() < 2) return;
  double const maxSqrDist = config.maxDist() * config.maxDist();
  SegmentSamples refined = {samples.front()};
  for (std::size_t i = 0; i + 1 < samples.size(); ++i) {
    image.surface.curveParametrization(params, *segment, samples[i].t(), samples[i + 1].t(),
                                       config.maxDist());
    Vec3<double> const end = samples[i + 1].point();
    Vec3<double> start = samples[i].point();
    for (std::size_t k = 1; k + 1 < params.size(); ++k) {
      Sample const sample = image.sampleAt(params[k]);
      Vec3<double> const chord = end - start;
      Vec3<double> offset = sample.point() - start;
      double const sqrLength = chord.squaredLength();
      if (sqrLength > std::numeric_limits<double>::epsilon()) {
        offset -= chord * (offset.dot(chord) / sqrLength);
      }
      if (!(offset.squaredLength() > maxSqrDist)) continue;
      if (!((sample.point() - start).squaredLength() > config.sqrPointEpsilon())) continue;
      refined.push_back(sample);
      start = sample.point();
    }
    refined.push_back(samples[i + 1]);
  }
  samples = std::move(refined);
}

}  // namespace pxg::geometry
