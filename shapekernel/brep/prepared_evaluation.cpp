#include "shapekernel/brep/prepared_evaluation.h"

#include <algorithm>
#include <unordered_set>

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/foundation/stage_runner.h"

namespace pxg::geometry {

namespace {

/// Calls visit(segment) for the trim segments of a face and for its UV cuts.
template <typename Visit>
void forEachCurve(Body::Face const& face, Visit const& visit) {
  forEachSegment(face, visit);
  Face::TrimLoop const& cuts = *face.uvCutSegments();
  for (int i = 0; i < cuts.numSegments(); ++i) visit(*cuts.segment(i));
}

}  // namespace

/// Delegates to the default constructor. The object then counts as constructed, so the destructor
/// disables the features again even if this constructor throws.
PreparedEvaluation::PreparedEvaluation(Body const& body, int features,
                                       std::set<unsigned int> const& faces)
    : PreparedEvaluation() {
  forEachFace(body, faces, [&](unsigned int f) {
    Body::Face const& face = *body.face(static_cast<int>(f));
    Objects& objects = m_faces.emplace_back();
    prepare(objects, *face.surface(), features);
    forEachCurve(face, [&](Face::TrimLoopSegment const& s) { prepare(objects, s, features); });
  });
}

PreparedEvaluation::PreparedEvaluation(Body const& body, int features, StageRunner& stage)
    : PreparedEvaluation() {
  m_stage = &stage;
  m_faces.resize(static_cast<std::size_t>(body.numFaces()));
  // Several faces may share a surface, but only one thread may prepare it. So one face is chosen
  // for each surface: the face that the surface belongs to, or else the first one that uses it.
  std::vector<unsigned char> isFirst(m_faces.size());
  stage.runSilently(m_faces.size(), [&](std::size_t f) {
    Body::Face const& face = *body.face(static_cast<int>(f));
    isFirst[f] = body.faceIdx(face.surface()) == f;
  });
  std::unordered_set<Face::Surface const*> others;
  for (std::size_t f = 0; f < isFirst.size(); ++f) {
    if (isFirst[f]) continue;
    Face::Surface const* const surface = body.face(static_cast<int>(f))->surface();
    unsigned int const owner = body.faceIdx(surface);
    bool const isOwned = owner != NO_ID && body.face(static_cast<int>(owner))->surface() == surface;
    isFirst[f] = !isOwned && others.insert(surface).second;
  }
  stage.runSilently(m_faces.size(), [&](std::size_t f) {
    Body::Face const& face = *body.face(static_cast<int>(f));
    if (isFirst[f]) prepare(m_faces[f], *face.surface(), features);
    forEachCurve(face, [&](Face::TrimLoopSegment const& s) { prepare(m_faces[f], s, features); });
  });
}

PreparedEvaluation::~PreparedEvaluation() {
  try {
    if (m_stage) m_stage->runSilently(m_faces.size(), [&](std::size_t f) { release(m_faces[f]); });
  } catch (...) {
    // There was no memory for the jobs of the other threads. The loop below does the remaining work
    // on this thread.
  }
  std::ranges::for_each(m_faces, release);
}

void PreparedEvaluation::prepare(Objects& objects, ParametricBase const& object, int features) {
  objects.push_back({&object, 0});
  objects.back().features = object.enableEvaluation(features);
  if (objects.back().features == 0) objects.pop_back();
}

void PreparedEvaluation::release(Objects& objects) {
  for (auto const& [object, features] : objects) object->disableEvaluation(features);
  objects.clear();
}

}  // namespace pxg::geometry
