// Keeps the evaluation features of faces enabled for as long as an object exists.
//
// Surfaces and curves evaluate much faster after features such as their Bezier form have been
// prepared; see ParametricBase.

#pragma once

#include <set>
#include <vector>

#include "shapekernel/brep/body.h"

namespace pxg::geometry {

class StageRunner;

/// Returns the enabled evaluation features of a curve or surface, as bits for enableEvaluation. For
/// a surface, only features that curves have as well are reported.
template <typename Parametric>
int enabledFeatures(Parametric const& p) {
  return (p.isNurbsEvalEnabled() ? ParametricBase::EVAL_NURBS : 0) |
         (p.isBezierEvalEnabled() ? ParametricBase::EVAL_BEZIER : 0) |
         (p.isNumSamplesEstimationEnabled() ? ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION : 0);
}

/// Enables evaluation features for the surfaces, trim segments and UV cuts of faces. The destructor
/// disables the features that weren't enabled before, so the body and its faces must outlive this
/// object.
class PreparedEvaluation {
 public:
  /// Prepares the listed faces, or all faces when the list is empty. `features` are bits for
  /// enableEvaluation.
  PreparedEvaluation(Body const& body, int features, std::set<unsigned int> const& faces = {});
  /// Prepares all faces, on the threads of a stage. The destructor uses the same threads.
  PreparedEvaluation(Body const& body, int features, StageRunner& stage);
  ~PreparedEvaluation();
  PreparedEvaluation(PreparedEvaluation const&) = delete;
  PreparedEvaluation& operator=(PreparedEvaluation const&) = delete;

 private:
  struct Prepared {
    ParametricBase const* object;
    int features;  // features that PreparedEvaluation has enabled for `object`
  };
  using Objects = std::vector<Prepared>;

  PreparedEvaluation() = default;
  static void prepare(Objects& objects, ParametricBase const& object, int features);
  static void release(Objects& objects);

  std::vector<Objects> m_faces;
  StageRunner* m_stage = nullptr;
};

}  // namespace pxg::geometry
