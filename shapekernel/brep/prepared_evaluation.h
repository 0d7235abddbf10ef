// Evaluation features of the parts of faces, and a guard that keeps them enabled.

#pragma once

#include <set>
#include <vector>

#include "shapekernel/brep/body.h"

namespace pxg::geometry {

class StageRunner;

/// The features of a curve, or those of a surface that curves have too, as enableEvaluation takes
/// them.
template <typename Parametric>
int enabledFeatures(Parametric const& p) {
  return (p.isNurbsEvalEnabled() ? ParametricBase::EVAL_NURBS : 0) |
         (p.isBezierEvalEnabled() ? ParametricBase::EVAL_BEZIER : 0) |
         (p.isNumSamplesEstimationEnabled() ? ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION : 0);
}

/// Keeps the surfaces, segments and UV cuts of faces prepared for many evaluations, and then takes
/// from each what it hadn't had before. It may not outlive them.
class PreparedEvaluation {
 public:
  /// Features as enableEvaluation takes them. No faces stand for all.
  PreparedEvaluation(Body const& body, int features, std::set<unsigned int> const& faces = {});
  /// All faces, on the threads of a stage, which does the same in the end.
  PreparedEvaluation(Body const& body, int features, StageRunner& stage);
  ~PreparedEvaluation();
  PreparedEvaluation(PreparedEvaluation const&) = delete;
  PreparedEvaluation& operator=(PreparedEvaluation const&) = delete;

 private:
  struct Prepared {
    ParametricBase const* part;
    int features;  // enabled here
  };
  using Parts = std::vector<Prepared>;

  PreparedEvaluation() = default;
  static void prepare(Parts& parts, ParametricBase const& part, int features);
  static void release(Parts& parts);

  std::vector<Parts> m_faces;
  StageRunner* m_stage = nullptr;
};

}  // namespace pxg::geometry
