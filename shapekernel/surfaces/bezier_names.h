#pragma once

namespace pxg::geometry {

/// Names by which callers ask for evaluation through the Bezier patches. Surface evaluates that way
/// on its own while the patches are there, so these are its ordinary operations.
template <typename Surface>
class BezierNames {
 public:
  void bezierEval(auto&&... args) const { surface().eval(args...); }
  void bezierEvalD1(auto&&... args) const { surface().evalD1(args...); }
  void bezierEvalD2(auto&&... args) const { surface().evalD2(args...); }
  void bezierSetFixedU(auto&&... args) const { surface().setFixedU(args...); }
  void bezierSetFixedV(auto&&... args) const { surface().setFixedV(args...); }
  void bezierEvalFixedU(auto&&... args) const { surface().evalFixedU(args...); }
  void bezierEvalFixedV(auto&&... args) const { surface().evalFixedV(args...); }
  void bezierEvalD1FixedU(auto&&... args) const { surface().evalD1FixedU(args...); }
  void bezierEvalD1FixedV(auto&&... args) const { surface().evalD1FixedV(args...); }
  void bezierEvalD2FixedU(auto&&... args) const { surface().evalD2FixedU(args...); }
  void bezierEvalD2FixedV(auto&&... args) const { surface().evalD2FixedV(args...); }
  void bezierEvalNormal(auto&&... args) const { surface().evalNormal(args...); }
  void bezierEvalNormalFixedU(auto&&... args) const { surface().evalNormalFixedU(args...); }
  void bezierEvalNormalFixedV(auto&&... args) const { surface().evalNormalFixedV(args...); }
  void bezierEvalTangentSpace(auto&&... args) const { surface().evalTangentSpace(args...); }
  void bezierEvalFundamentalForms(auto&&... args) const { surface().evalFundamentalForms(args...); }
  void bezierEvalFundamentalFormsFixedU(auto&&... args) const {
    surface().evalFundamentalFormsFixedU(args...);
  }
  void bezierEvalFundamentalFormsFixedV(auto&&... args) const {
    surface().evalFundamentalFormsFixedV(args...);
  }
  void bezierEvalIsolineCurvatures(auto&&... args) const {
    surface().evalIsolineCurvatures(args...);
  }
  void bezierEvalIsolineCurvaturesFixedU(auto&&... args) const {
    surface().evalIsolineCurvaturesFixedU(args...);
  }
  void bezierEvalIsolineCurvaturesFixedV(auto&&... args) const {
    surface().evalIsolineCurvaturesFixedV(args...);
  }
  void bezierEvalGaussianCurvature(auto&&... args) const {
    surface().evalGaussianCurvature(args...);
  }
  void bezierEvalGaussianCurvatureFixedU(auto&&... args) const {
    surface().evalGaussianCurvatureFixedU(args...);
  }
  void bezierEvalGaussianCurvatureFixedV(auto&&... args) const {
    surface().evalGaussianCurvatureFixedV(args...);
  }
  void bezierEvalMeanCurvature(auto&&... args) const { surface().evalMeanCurvature(args...); }
  void bezierEvalMeanCurvatureFixedU(auto&&... args) const {
    surface().evalMeanCurvatureFixedU(args...);
  }
  void bezierEvalMeanCurvatureFixedV(auto&&... args) const {
    surface().evalMeanCurvatureFixedV(args...);
  }
  void bezierEvalMeanAndGaussianCurvature(auto&&... args) const {
    surface().evalMeanAndGaussianCurvature(args...);
  }
  void bezierEvalMeanAndGaussianCurvatureFixedU(auto&&... args) const {
    surface().evalMeanAndGaussianCurvatureFixedU(args...);
  }
  void bezierEvalMeanAndGaussianCurvatureFixedV(auto&&... args) const {
    surface().evalMeanAndGaussianCurvatureFixedV(args...);
  }
  void bezierInsertSurfaceParamsU(auto&&... args) const { surface().insertSurfaceParamsU(args...); }
  void bezierInsertSurfaceParamsV(auto&&... args) const { surface().insertSurfaceParamsV(args...); }
  void bezierFindParameter(auto&&... args) const { surface().findParameter(args...); }
  void bezierFindParameterFixedU(auto&&... args) const { surface().findParameterFixedU(args...); }
  void bezierFindParameterFixedV(auto&&... args) const { surface().findParameterFixedV(args...); }
  auto bezierFindInitialParameter(auto&&... args) const {
    return surface().findInitialParameter(args...);
  }
  void bezierFindInitialParameterFromUV(auto&&... args) const {
    surface().findInitialParameterFromUV(args...);
  }
  auto bezierFindInitialParameterFixedU(auto&&... args) const {
    return surface().findInitialParameterFixedU(args...);
  }
  auto bezierFindInitialParameterFixedV(auto&&... args) const {
    return surface().findInitialParameterFixedV(args...);
  }
  auto bezierArcLength(auto&&... args) const { return surface().arcLength(args...); }
  auto bezierArcLengthFixedU(auto&&... args) const { return surface().arcLengthFixedU(args...); }
  auto bezierArcLengthFixedV(auto&&... args) const { return surface().arcLengthFixedV(args...); }

 private:
  Surface const& surface() const { return static_cast<Surface const&>(*this); }
};

}  // namespace pxg::geometry
