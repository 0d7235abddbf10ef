// Makes the arc-length samples of surfaces and trim segments: the parameters at which lengths are
// measured, in order to convert between parameters and fractions of the length.

#include <optional>

#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/brep/side.h"
#include "shapekernel/curves/unit.h"
#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/tessellation/segment_arc_lengths.h"
#include "shapekernel/tessellation/surface_rows.h"

namespace pxg::geometry {

// Samples first the surfaces that have no samples yet, then the trim segments of all faces.
// Returns false if either stage fails; a body without faces counts as done.
bool BodyTessellator::arcLengthParametrization(ThreadPool* pool) {
  auto const numFaces = static_cast<std::size_t>(m_body->numFaces());
  if (numFaces == 0) return true;
  std::optional<ThreadPool> ownPool;
  // A multithreaded tessellator replaces the pool it was passed with its own. The optional is
  // declared outside the condition so that this pool outlives both stages.
  if (m_multithreaded) pool = &ownPool.emplace(m_numThreads, 250u, m_reporter);
  Report const report(m_reporter, "Parametrize Body");
  // This needs a name: a temporary would be destroyed at the end of the statement, before any
  // sampling.
  PreparedEvaluation const prepared(
      *m_body, ParametricBase::EVAL_BEZIER | ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION);

  // Requests the surface rows that contain a surface without samples. Each row is requested only
  // once, because sampling it makes the samples of all its surfaces.
  std::vector<RowRequest> rows;
  // Two flags for each face, u at 2 * i and v at 2 * i + 1.
  std::vector<bool> isCovered(2 * numFaces);
  for (std::size_t i = 0; i < numFaces; ++i) {
    Surface const* const surface = m_body->face(static_cast<int>(i))->surface();
    if (surface->isEmpty()) continue;
    for (bool const alongV : {false, true}) {
      bool const hasSamples =
          !(alongV ? surface->arcLengthSamplesV() : surface->arcLengthSamplesU()).empty();
      if (hasSamples || isCovered[2 * i + alongV]) continue;
      rows.push_back({surface, alongV, &m_config, 0, rowThrough(surface, alongV)});
      for (auto const& member : rows.back().members) {
        // Members without a valid face index have no flag.
        if (member.face < numFaces) {
          // A crossed member has u and v exchanged relative to the row. If the row runs along v
          // and face 3 is crossed, flag 6 + 0 is set, which is its u direction.
          isCovered[2 * member.face + (alongV != side::isCrossed(member.orientation))] = true;
        }
      }
    }
  }
  StageRunner stage(m_reporter, pool, m_multithreaded);
  // The total covers both stages, which share one runner.
  stage.begin("Parametrize surfaces", rows.size() + numFaces);
  // The callback is empty because only the samples left in the surfaces are wanted. The && keeps
  // the segments from being started after a failure.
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
  // The settings are declared before the tessellator, so they are destroyed after it.
  FaceConfigMap faceConfigs;
  BodyTessellator tessellator({}, config, body, faceConfigs, pool == nullptr, false, nullptr);
  return tessellator.arcLengthParametrization(pool);
}

void BodyTessellator::segmentArcLengthParametrization(Body::Face const* face) const {
  SegmentArcLengthSettings settings;
  settings.unit = unitOf(*m_body);
  // Starts from default settings and takes only the maximum sample length from m_config. The
  // default distance tolerance is scaled by the unit of the body, the length is not.
  TessellatorConfig config;
  config.setMaxDist(config.maxDist() * settings.unit);
  config.setMaxLength(m_config.maxLengthOfArcLengthSamples());
  settings.setConfig(config);
  forEachSegment(*face, [&](TrimLoopSegment const& segment) {
    // The lines are a by-product and are dropped after each segment; the samples go into the
    // segment itself.
    LineSet lines;
    computeSegmentArcLengthSamples(settings, lines, nullptr, segment.arcLengthSamples(), &segment,
                                   face->surface());
  });
}

// Handles one surface on its own, without collecting its row, and leaves a direction that already
// has samples as it is.
void BodyTessellator::surfaceArcLengthParametrization(Surface const* surface) const {
  for (bool const alongV : {false, true}) {
    bool const isMissing =
        (alongV ? surface->arcLengthSamplesV() : surface->arcLengthSamplesU()).empty();
    if (isMissing) getAdaptiveParamsOfSurface(surface, m_config, alongV, ARC_LENGTH_SAMPLES);
  }
}

}  // namespace pxg::geometry
