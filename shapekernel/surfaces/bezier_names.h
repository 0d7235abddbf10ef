/*
 * Passes calls under "bezier" names on to a class that derives from this template, to its function
 * of the same name without the prefix. Each call goes through surface(), which casts the object to
 * the derived class, and hands over the arguments in unchanged order; results come back through
 * references or the return value. The template holds no data, so anything a surface remembers
 * between calls, such as a fixed parameter, is shared by both sets of names. A wrapper's body is
 * normally compiled only where it is called, so a signature that no longer matches the surface can
 * stay unnoticed until then.
 */
#pragma once

#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

/// Functions whose names begin with "bezier", for callers that ask explicitly for evaluation with
/// Bezier patches. They call the ordinary functions of Surface, which use the Bezier patches anyway
/// if the feature EVAL_BEZIER is on.
template <typename Surface>
class BezierNames {
  using Uv = Vec2<double>;
  using Vec = Vec3<double>;
  using DomainCurve = NURBSCurve<Vec3<double>>;

 public:
  // The prefix also keeps the two sets of names apart. A derived class that declares a function
  // with one of the names used here hides all overloads of that name in this base, unless it
  // brings them in with a using declaration.
  void bezierEval(Vec& point, double u, double v) const { surface().eval(point, u, v); }
  void bezierEval(Vec& point, Uv const& uv) const { surface().eval(point, uv); }
  // Takes only the parameter that still varies. The value of u has to be set beforehand with
  // bezierSetFixedU or setFixedU: after bezierSetFixedU(0.25, mode), a call with v = 0.5 asks for
  // the point at (0.25, 0.5).
  void bezierEvalFixedU(Vec& point, double v) const { surface().evalFixedU(point, v); }
  void bezierEvalFixedV(Vec& point, double u) const { surface().evalFixedV(point, u); }
  void bezierEvalD1(Vec& point, Vec& du, Vec& dv, double u, double v) const {
    surface().evalD1(point, du, dv, u, v);
  }
  void bezierEvalD1(Vec& point, Vec& du, Vec& dv, Uv const& uv) const {
    surface().evalD1(point, du, dv, uv);
  }
  // Fixing u removes only the argument u, not the result du. Both first derivatives are still
  // requested, so the mode chosen when u was fixed has to suit this call.
  void bezierEvalD1FixedU(Vec& point, Vec& du, Vec& dv, double v) const {
    surface().evalD1FixedU(point, du, dv, v);
  }
  void bezierEvalD1FixedV(Vec& point, Vec& du, Vec& dv, double u) const {
    surface().evalD1FixedV(point, du, dv, u);
  }
  // The mixed derivative duv comes before duu and dvv, the same order in which sumRows lists its
  // sums for Order 2. All six results have the same type, so exchanged arguments compile without a
  // warning and give wrong derivatives.
  void bezierEvalD2(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv, double u,
                    double v) const {
    surface().evalD2(point, du, dv, duv, duu, dvv, u, v);
  }
  void bezierEvalD2(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv,
                    Uv const& uv) const {
    surface().evalD2(point, du, dv, duv, duu, dvv, uv);
  }
  void bezierEvalD2FixedU(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv,
                          double v) const {
    surface().evalD2FixedU(point, du, dv, duv, duu, dvv, v);
  }
  void bezierEvalD2FixedV(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv,
                          double u) const {
    surface().evalD2FixedV(point, du, dv, duv, duu, dvv, u);
  }
  // Has to run before the functions ending in FixedU, and again whenever u changes. It is const
  // like the other wrappers, so it can be called on a const surface, yet it affects what later
  // calls return. Code that shares one surface must therefore not assume that the fixed parameter
  // is still its own. The mode is passed on unchecked.
  void bezierSetFixedU(double u, int mode) const { surface().setFixedU(u, mode); }
  void bezierSetFixedV(double v, int mode) const { surface().setFixedV(v, mode); }

  void bezierEvalNormal(Vec& point, Vec& normal, double u, double v) const {
    surface().evalNormal(point, normal, u, v);
  }
  void bezierEvalNormal(Vec& point, Vec& normal, Uv const& uv) const {
    surface().evalNormal(point, normal, uv);
  }
  void bezierEvalNormalFixedU(Vec& point, Vec& normal, double v) const {
    surface().evalNormalFixedU(point, normal, v);
  }
  void bezierEvalNormalFixedV(Vec& point, Vec& normal, double u) const {
    surface().evalNormalFixedV(point, normal, u);
  }
  // Overload for callers that don't need the point. The overload with a point and a Uv also has
  // three arguments, so the types alone decide between the two: a Vec in second place selects the
  // other one, a number this one.
  void bezierEvalNormal(Vec& normal, double u, double v) const {
    surface().evalNormal(normal, u, v);
  }
  void bezierEvalNormal(Vec& normal, Uv const& uv) const { surface().evalNormal(normal, uv); }
  // The results are ordered point, normal, tangents, so the normal stands before the tangents
  // here, whereas evalD1 has the derivatives directly after the point.
  void bezierEvalTangentSpace(Vec& point, Vec& normal, Vec& tangentU, Vec& tangentV, double u,
                              double v) const {
    surface().evalTangentSpace(point, normal, tangentU, tangentV, u, v);
  }
  void bezierEvalTangentSpace(Vec& point, Vec& normal, Vec& tangentU, Vec& tangentV,
                              Uv const& uv) const {
    surface().evalTangentSpace(point, normal, tangentU, tangentV, uv);
  }
  void bezierEvalTangentSpace(Vec& normal, Vec& tangentU, Vec& tangentV, double u, double v) const {
    surface().evalTangentSpace(normal, tangentU, tangentV, u, v);
  }
  void bezierEvalTangentSpace(Vec& normal, Vec& tangentU, Vec& tangentV, Uv const& uv) const {
    surface().evalTangentSpace(normal, tangentU, tangentV, uv);
  }
  // Six results of type double& are followed by two parameters of type double. The compiler can't
  // detect a wrong order among them, so keep the sequence E, F, G, L, M, N here and in the
  // forwarded call.
  void bezierEvalFundamentalForms(Vec& point, Vec& normal, double& E, double& F, double& G,
                                  double& L, double& M, double& N, double u, double v) const {
    surface().evalFundamentalForms(point, normal, E, F, G, L, M, N, u, v);
  }
  void bezierEvalFundamentalForms(Vec& point, Vec& normal, double& E, double& F, double& G,
                                  double& L, double& M, double& N, Uv const& uv) const {
    surface().evalFundamentalForms(point, normal, E, F, G, L, M, N, uv);
  }
  void bezierEvalFundamentalFormsFixedU(Vec& point, Vec& normal, double& E, double& F, double& G,
                                        double& L, double& M, double& N, double v) const {
    surface().evalFundamentalFormsFixedU(point, normal, E, F, G, L, M, N, v);
  }
  void bezierEvalFundamentalFormsFixedV(Vec& point, Vec& normal, double& E, double& F, double& G,
                                        double& L, double& M, double& N, double u) const {
    surface().evalFundamentalFormsFixedV(point, normal, E, F, G, L, M, N, u);
  }
  // Yields two curvatures, the one along u first. The variants with a fixed parameter keep both
  // results, and in the same order.
  void bezierEvalIsolineCurvatures(Vec& point, Vec& normal, double& alongU, double& alongV,
                                   double u, double v) const {
    surface().evalIsolineCurvatures(point, normal, alongU, alongV, u, v);
  }
  void bezierEvalIsolineCurvatures(Vec& point, Vec& normal, double& alongU, double& alongV,
                                   Uv const& uv) const {
    surface().evalIsolineCurvatures(point, normal, alongU, alongV, uv);
  }
  void bezierEvalIsolineCurvaturesFixedU(Vec& point, Vec& normal, double& alongU, double& alongV,
                                         double v) const {
    surface().evalIsolineCurvaturesFixedU(point, normal, alongU, alongV, v);
  }
  void bezierEvalIsolineCurvaturesFixedV(Vec& point, Vec& normal, double& alongU, double& alongV,
                                         double u) const {
    surface().evalIsolineCurvaturesFixedV(point, normal, alongU, alongV, u);
  }
  void bezierEvalGaussianCurvature(Vec& point, Vec& normal, double& gaussian, double u,
                                   double v) const {
    surface().evalGaussianCurvature(point, normal, gaussian, u, v);
  }
  void bezierEvalGaussianCurvature(Vec& point, Vec& normal, double& gaussian, Uv const& uv) const {
    surface().evalGaussianCurvature(point, normal, gaussian, uv);
  }
  void bezierEvalGaussianCurvatureFixedU(Vec& point, Vec& normal, double& gaussian,
                                         double v) const {
    surface().evalGaussianCurvatureFixedU(point, normal, gaussian, v);
  }
  void bezierEvalGaussianCurvatureFixedV(Vec& point, Vec& normal, double& gaussian,
                                         double u) const {
    surface().evalGaussianCurvatureFixedV(point, normal, gaussian, u);
  }
  void bezierEvalMeanCurvature(Vec& point, Vec& normal, double& mean, double u, double v) const {
    surface().evalMeanCurvature(point, normal, mean, u, v);
  }
  void bezierEvalMeanCurvature(Vec& point, Vec& normal, double& mean, Uv const& uv) const {
    surface().evalMeanCurvature(point, normal, mean, uv);
  }
  void bezierEvalMeanCurvatureFixedU(Vec& point, Vec& normal, double& mean, double v) const {
    surface().evalMeanCurvatureFixedU(point, normal, mean, v);
  }
  void bezierEvalMeanCurvatureFixedV(Vec& point, Vec& normal, double& mean, double u) const {
    surface().evalMeanCurvatureFixedV(point, normal, mean, u);
  }
  // The mean curvature comes first, as in the function's name. Both are double&, so swapping them
  // would go unnoticed by the compiler.
  void bezierEvalMeanAndGaussianCurvature(Vec& point, Vec& normal, double& mean, double& gaussian,
                                          double u, double v) const {
    surface().evalMeanAndGaussianCurvature(point, normal, mean, gaussian, u, v);
  }
  void bezierEvalMeanAndGaussianCurvature(Vec& point, Vec& normal, double& mean, double& gaussian,
                                          Uv const& uv) const {
    surface().evalMeanAndGaussianCurvature(point, normal, mean, gaussian, uv);
  }
  void bezierEvalMeanAndGaussianCurvatureFixedU(Vec& point, Vec& normal, double& mean,
                                                double& gaussian, double v) const {
    surface().evalMeanAndGaussianCurvatureFixedU(point, normal, mean, gaussian, v);
  }
  void bezierEvalMeanAndGaussianCurvatureFixedV(Vec& point, Vec& normal, double& mean,
                                                double& gaussian, double u) const {
    surface().evalMeanAndGaussianCurvatureFixedV(point, normal, mean, gaussian, u);
  }

  // The variants for U and V have identical signatures, so only the name tells which parameter the
  // isoValues refer to. The overload without uvs is for callers that need just the curve
  // parameters.
  void bezierInsertSurfaceParamsU(Array<double>& parameters, Array<Uv>& uvs,
                                  Array<double> const& isoValues, DomainCurve const& curve,
                                  double tolerance) const {
    surface().insertSurfaceParamsU(parameters, uvs, isoValues, curve, tolerance);
  }
  void bezierInsertSurfaceParamsU(Array<double>& parameters, Array<double> const& isoValues,
                                  DomainCurve const& curve, double tolerance) const {
    surface().insertSurfaceParamsU(parameters, isoValues, curve, tolerance);
  }
  void bezierInsertSurfaceParamsV(Array<double>& parameters, Array<Uv>& uvs,
                                  Array<double> const& isoValues, DomainCurve const& curve,
                                  double tolerance) const {
    surface().insertSurfaceParamsV(parameters, uvs, isoValues, curve, tolerance);
  }
  void bezierInsertSurfaceParamsV(Array<double>& parameters, Array<double> const& isoValues,
                                  DomainCurve const& curve, double tolerance) const {
    surface().insertSurfaceParamsV(parameters, isoValues, curve, tolerance);
  }

  // Here startGiven stands before the four bounds and seedFromUV after them. Because bool and
  // double convert into each other implicitly, a misplaced flag still compiles. The bounds are
  // ordered by axis: both for u, then both for v. Nothing is returned, so a caller has to compare
  // point with queryPoint to judge the result.
  void bezierFindParameter(Uv& uv, Vec& point, Vec const& queryPoint, double pointTolerance,
                           double sampleTolerance, bool startGiven, double uMin, double uMax,
                           double vMin, double vMax, bool seedFromUV) const {
    surface().findParameter(uv, point, queryPoint, pointTolerance, sampleTolerance, startGiven,
                            uMin, uMax, vMin, vMax, seedFromUV);
  }
  // Searches along a curve in the domain instead of an area. The additional result t is the
  // parameter on that curve, which is why there are no bounds for u and v.
  void bezierFindParameter(double& t, Uv& uv, Vec& point, Vec const& queryPoint,
                           DomainCurve const& curve, double pointTolerance, double sampleTolerance,
                           bool startGiven) const {
    surface().findParameter(t, uv, point, queryPoint, curve, pointTolerance, sampleTolerance,
                            startGiven);
  }
  // With u fixed, the unknown is v, so that is the parameter handed back. As for evaluation, u
  // must have been set before.
  void bezierFindParameterFixedU(double& v, Vec& point, Vec const& queryPoint,
                                 double pointTolerance, double sampleTolerance,
                                 bool startGiven) const {
    surface().findParameterFixedU(v, point, queryPoint, pointTolerance, sampleTolerance,
                                  startGiven);
  }
  void bezierFindParameterFixedV(double& u, Vec& point, Vec const& queryPoint,
                                 double pointTolerance, double sampleTolerance,
                                 bool startGiven) const {
    surface().findParameterFixedV(u, point, queryPoint, pointTolerance, sampleTolerance,
                                  startGiven);
  }
  // Has the same parameter list as bezierFindInitialParameterFromUV. Mixing up the two names
  // compiles, but calls a different search of the surface.
  void bezierFindInitialParameter(Uv& uv, Vec const& queryPoint, double tolerance, double uMin,
                                  double uMax, double vMin, double vMax) const {
    surface().findInitialParameter(uv, queryPoint, tolerance, uMin, uMax, vMin, vMax);
  }
  void bezierFindInitialParameterFromUV(Uv& uv, Vec const& queryPoint, double tolerance,
                                        double uMin, double uMax, double vMin, double vMax) const {
    surface().findInitialParameterFromUV(uv, queryPoint, tolerance, uMin, uMax, vMin, vMax);
  }
  // Unlike the overload for an area, this one returns the curve parameter rather than writing it
  // to a reference. The limits are int, so passing curve parameters by mistake would silently cut
  // off their fractions.
  double bezierFindInitialParameter(Vec const& queryPoint, DomainCurve const& curve,
                                    double tolerance, int firstKnot, int lastKnot) const {
    return surface().findInitialParameter(queryPoint, curve, tolerance, firstKnot, lastKnot);
  }
  double bezierFindInitialParameterFixedU(Vec const& queryPoint, double tolerance) const {
    return surface().findInitialParameterFixedU(queryPoint, tolerance);
  }
  double bezierFindInitialParameterFixedV(Vec const& queryPoint, double tolerance) const {
    return surface().findInitialParameterFixedV(queryPoint, tolerance);
  }

  // The overloads differ in what they report besides the length: the third argument may be an
  // array of normals, the longest chord, or absent. Those without start and end leave the range to
  // the surface.
  double bezierArcLength(Array<double>& parameters, Array<Vec>& points, Array<Vec>& normals,
                         DomainCurve const& curve, double start, double end,
                         double tolerance) const {
    return surface().arcLength(parameters, points, normals, curve, start, end, tolerance);
  }
  double bezierArcLength(Array<double>& parameters, Array<Vec>& points, Array<Vec>& normals,
                         DomainCurve const& curve, double tolerance) const {
    return surface().arcLength(parameters, points, normals, curve, tolerance);
  }
  double bezierArcLength(Array<double>& parameters, Array<Vec>& points, double& longestChord,
                         DomainCurve const& curve, double start, double end,
                         double tolerance) const {
    return surface().arcLength(parameters, points, longestChord, curve, start, end, tolerance);
  }
  double bezierArcLength(Array<double>& parameters, Array<Vec>& points, double& longestChord,
                         DomainCurve const& curve, double tolerance) const {
    return surface().arcLength(parameters, points, longestChord, curve, tolerance);
  }
  double bezierArcLength(Array<double>& parameters, Array<Vec>& points, DomainCurve const& curve,
                         double start, double end, double tolerance) const {
    return surface().arcLength(parameters, points, curve, start, end, tolerance);
  }
  double bezierArcLength(Array<double>& parameters, Array<Vec>& points, DomainCurve const& curve,
                         double tolerance) const {
    return surface().arcLength(parameters, points, curve, tolerance);
  }
  // Only the length is wanted here, so no samples are handed out. With four arguments it is told
  // apart from the overload with parameters and points by its first argument, the curve.
  double bezierArcLength(DomainCurve const& curve, double start, double end,
                         double tolerance) const {
    return surface().arcLength(curve, start, end, tolerance);
  }
  double bezierArcLength(DomainCurve const& curve, double tolerance) const {
    return surface().arcLength(curve, tolerance);
  }
  // The limits are values of v, because v is what varies along an isoline of fixed u. In the
  // counterpart for a fixed v they are values of u.
  double bezierArcLengthFixedU(double startV, double endV, double tolerance) const {
    return surface().arcLengthFixedU(startV, endV, tolerance);
  }
  double bezierArcLengthFixedV(double startU, double endU, double tolerance) const {
    return surface().arcLengthFixedV(startU, endU, tolerance);
  }

 private:
  // Valid only if the object really is a Surface that derives from BezierNames<Surface>, as in
  // struct S : BezierNames<S>. The static_cast does no check at run time; with any other object
  // the behavior is undefined.
  Surface const& surface() const { return static_cast<Surface const&>(*this); }
};

}  // namespace pxg::geometry
