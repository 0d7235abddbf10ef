#include "shapekernel/brep/prepared_evaluation.h"

#include <unordered_set>

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/foundation/stage_runner.h"

namespace pxg::geometry {

namespace {

/// The trim segments of a face and its UV cuts.
template <typename Visit>
void forEachCurve(Body::Face const& face, Visit const& visit) {
  forEachSegment(face, visit);
  Face::TrimLoop const& cuts = *face.uvCutSegments();
  for (int i = 0; i < cuts.numSegments(); ++i) visit(*cuts.segment(i));
}

}  // namespace

/// Complete before it prepares anything: when that fails, the destructor still runs.
PreparedEvaluation::PreparedEvaluation(Body const& body, int features,
                                       std::set<unsigned int> const& faces)
    : PreparedEvaluation() {
  forEachFace(body, faces, [&](unsigned int f) {
    Body::Face const& face = *body.face(static_cast<int>(f));
    prepare(*face.surface(), features);
    forEachCurve(face, [&](Face::TrimLoopSegment const& s) { prepare(s, features); });
  });
}

PreparedEvaluation::PreparedEvaluation(Body const& body, int features, StageRunner& stage)
    : PreparedEvaluation() {
  // Faces may share a surface, which only one thread may prepare.
  std::unordered_set<Face::Surface const*> surfaces;
  auto const add = [&](ParametricBase const& part) { m_prepared.push_back({&part, 0}); };
  for (int f = 0; f < body.numFaces(); ++f) {
    Body::Face const& face = *body.face(f);
    if (surfaces.insert(face.surface()).second) add(*face.surface());
    forEachCurve(face, add);
  }
  stage.runSilently(m_prepared.size(), [&](std::size_t i) {
    m_prepared[i].features = m_prepared[i].part->enableEvaluation(features);
  });
}

PreparedEvaluation::~PreparedEvaluation() {
  for (auto const& [part, features] : m_prepared) part->disableEvaluation(features);
}

void PreparedEvaluation::prepare(ParametricBase const& part, int features) {
  m_prepared.push_back({&part, 0});
  m_prepared.back().features = part.enableEvaluation(features);
  if (m_prepared.back().features == 0) m_prepared.pop_back();
}

}  // namespace pxg::geometry
