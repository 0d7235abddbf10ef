// Arc-length samples of surfaces and trim segments: parameters between which a straight line is
// close enough to be measured.

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/brep/side.h"
#include "shapekernel/tessellation/stage_runner.h"
#include "shapekernel/tessellation/surface_rows.h"

namespace pxg::geometry {

namespace {

using Surface = Face::Surface;
using Segment = Face::TrimLoopSegment;

/// No segment gets more dense samples than this.
constexpr double MOST_DENSE_SAMPLES = 1e6;
/// Shorter ones don't count.
constexpr double MIN_LENGTH = 0.001;

/// The limits of a configuration as the dense sampling needs them.
struct SegmentArcLengthSettings {
  double maxDist, sqrMaxDist, maxLength;
  double samplesPerLength;

  explicit SegmentArcLengthSettings(TessellatorConfig const& config)
      : maxDist(config.maxDist()),
        sqrMaxDist(config.maxDist() * config.maxDist()),
        maxLength(config.maxLength()) {
    double const distance = config.maxDist(), angle = config.maxNormalAngle();
    if (angle < 3.01) {
      samplesPerLength = std::trunc(std::pow(2 - angle, 4) * 5 + 10);
    } else {
      double const byDistance =
          distance <= 0.5 ? 10 + std::trunc((0.5 - distance) / 0.49 * 10) : 10;
      double const byAngle = angle <= 20 ? 10 + std::trunc((17 - angle) / 17 * 10) : 10;
      samplesPerLength = std::max(byDistance, byAngle);
    }
  }
};

/// One knot span of a segment.
struct DenseSegmentSamples {
  Array<double> params;
  Array<Vec3<double>> points;
  Array<double> chordLengths;  // from each point to the next

  void fill(Segment const& segment, double start, double end, int count) {
    params.clear();
    points.clear();
    chordLengths.clear();
    for (int i = 0; i <= count; ++i) {
      params.push_back(i == count ? end : start + i * (end - start) / count);
      Vec2<double> uv;
      Vec3<double> point;
      segment.eval(uv, params.back());
      segment.surface()->eval(point, uv);
      if (i > 0) chordLengths.push_back((point - points.back()).length());
      points.push_back(point);
    }
  }

  /// Whether the points between two others lie close to the line through these.
  bool isChordWithinTolerance(int first, int last, double maxSqrDist) const {
    if (first == last) return false;
    Vec3<double> const direction =
        (points[last] - points[first]).normalized(std::numeric_limits<double>::epsilon());
    auto const isClose = [&](int k) {
      Vec3<double> const offset = points[k] - points[first];
      return !((offset - direction * offset.dot(direction)).squaredLength() > maxSqrDist);
    };
    int const middle = (first + last) / 2;
    for (int k = middle; k < last; ++k) {
      if (!isClose(k)) return false;
    }
    for (int k = middle - 1; k > first; --k) {
      if (!isClose(k)) return false;
    }
    return true;
  }

  /// Where to divide a chord that is not close enough.
  int splitOf(int first, int last, SegmentArcLengthSettings const& settings) const {
    int low = first, high = last, middle = (low + high + 1) / 2;
    while (high - low > 2) {
      bool const isClose = isChordWithinTolerance(first, middle, settings.sqrMaxDist);
      double length = 0;
      for (int k = first; k < middle; ++k) {
        length += chordLengths[k];
        if (length > settings.maxLength) return std::max(first + 1, k);
      }
      if (length < MIN_LENGTH) break;
      (isClose ? low : high) = middle;
      middle = (low + high + 1) / 2;
    }
    while (middle > first + 1 && !isChordWithinTolerance(first, middle, settings.sqrMaxDist)) {
      --middle;
    }
    return middle;
  }
};

/// Chooses the samples of a span: its start, and what keeps the chords close enough.
void reduceDenseSegmentSamples(Array<double>& selected, DenseSegmentSamples const& dense,
                               SegmentArcLengthSettings const& settings) {
  int const last = static_cast<int>(dense.points.size()) - 1;
  for (int a = 0; a < last;) {
    selected.push_back(dense.params[a]);
    bool const isClose = dense.isChordWithinTolerance(a, last, settings.sqrMaxDist);
    a = isClose ? last : std::min(dense.splitOf(a, last, settings), last);
  }
}

void computeSegmentArcLengthSamples(SegmentArcLengthSettings const& settings,
                                    Segment const& segment) {
  Array<double>& selected = segment.arcLengthSamples();
  selected.clear();
  if (segment.isEmpty() || segment.surface()->isEmpty()) return;
  double const length = segment.surface()->arcLength(segment, settings.maxDist);
  std::span<double const> const knots = segment.knots();
  double const most = MOST_DENSE_SAMPLES / static_cast<double>(knots.size());
  DenseSegmentSamples dense;
  for (std::size_t i = 0; i + 1 < knots.size(); ++i) {
    bool const isLast = i + 2 == knots.size();
    if (i > 0 && !isLast && length < MIN_LENGTH) continue;
    double const count = std::min(std::trunc(settings.samplesPerLength * length) + isLast, most);
    dense.fill(segment, knots[i], knots[i + 1], std::max(2, static_cast<int>(count)));
    reduceDenseSegmentSamples(selected, dense, settings);
  }
  selected.push_back(knots.back());
}

}  // namespace

bool BodyTessellator::arcLengthParametrization(ThreadPool* pool) {
  auto const numFaces = static_cast<std::size_t>(m_body->numFaces());
  if (numFaces == 0) return true;
  std::optional<ThreadPool> ownPool;
  if (m_multithreaded) pool = &ownPool.emplace(m_numThreads, 250u, m_reporter);
  Report const report(m_reporter, "Parametrize Body");
  PreparedEvaluation const prepared(
      *m_body, ParametricBase::EVAL_BEZIER | ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION);

  // A row is sampled as a whole, for the first of its surfaces that lacks samples.
  std::vector<RowRequest> rows;
  std::vector<bool> isCovered(2 * numFaces);
  for (std::size_t i = 0; i < numFaces; ++i) {
    Surface const* const surface = m_body->face(static_cast<int>(i))->surface();
    if (surface->isEmpty()) continue;
    for (bool const alongV : {false, true}) {
      bool const hasSamples =
          !(alongV ? surface->arcLengthSamplesV() : surface->arcLengthSamplesU()).empty();
      if (hasSamples || isCovered[2 * i + alongV]) continue;
      rows.push_back({surface, alongV, &m_config});
      for (auto const& member : rowThrough(surface, alongV)) {
        unsigned int const face = m_body->faceIdx(member.surface);
        if (face < numFaces) {
          isCovered[2 * face + (alongV != side::isCrossed(member.orientation))] = true;
        }
      }
    }
  }
  StageRunner stage(m_reporter, pool, m_multithreaded);
  stage.begin("Parametrize surfaces", rows.size() + numFaces);
  return sampleRows(stage, rows, ARC_LENGTH_SAMPLES, [](SurfaceArrayTessData const&) {}) &&
         stage.run(numFaces, [&](std::size_t i) {
           segmentArcLengthParametrization(m_body->face(static_cast<int>(i)));
         });
}

bool BodyTessellator::determineArcLengthParametrization(Body const& body,
                                                        double maxLengthOfArcLengthSamples,
                                                        ThreadPool* pool) {
  if (body.numFaces() == 0) return true;
  TessellatorConfig config;
  config.setMaxLengthOfArcLengthSamples(maxLengthOfArcLengthSamples);
  FaceConfigMap faceConfigs;
  BodyTessellator tessellator({}, config, body, faceConfigs, pool == nullptr, false, nullptr);
  return tessellator.arcLengthParametrization(pool);
}

void BodyTessellator::segmentArcLengthParametrization(Body::Face const* face) const {
  TessellatorConfig config;
  config.setMaxLength(m_config.maxLengthOfArcLengthSamples());
  SegmentArcLengthSettings const settings(config);
  forEachSegment(*face, [&](TrimLoopSegment const& segment) {
    computeSegmentArcLengthSamples(settings, segment);
  });
}

void BodyTessellator::surfaceArcLengthParametrization(Surface const* surface) const {
  for (bool const alongV : {false, true}) {
    bool const isMissing =
        (alongV ? surface->arcLengthSamplesV() : surface->arcLengthSamplesU()).empty();
    if (isMissing) getAdaptiveParamsOfSurface(surface, m_config, alongV, ARC_LENGTH_SAMPLES);
  }
}

}  // namespace pxg::geometry
