// Rational B-spline surfaces: the shape under every face.
//
// A surface evaluates without preparation, and faster with the features of ParametricBase switched
// on. Const operations may switch features on for as long as they run. Threads may share a surface
// as long as its Bezier patches and its sample estimation are on and nobody changes it: for points,
// derivatives, normals and curvatures, sample counts and domain tolerances, closest points, and
// lengths of domain curves that have the same features on. Isolines, closedness, corners, areas and
// the box in space belong to one thread at a time.
//
// Operations come in pairs, one for each parameter direction. The name ends in the direction that
// is edited or measured and, for isolines, in the one that is held fixed.

#pragma once

#include <algorithm>
#include <cmath>
#include <iosfwd>
#include <limits>
#include <memory>
#include <span>

#include "shapekernel/curves/bspline_bases.h"
#include "shapekernel/curves/nurbs_curve.h"
#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/matrix.h"
#include "shapekernel/foundation/ref_counted.h"
#include "shapekernel/surfaces/bezier_names.h"
#include "shapekernel/surfaces/control_net.h"
#include "shapekernel/surfaces/derivatives.h"

namespace pxg::geometry {

class SearchBounds;
struct Isoline;
struct PreparedParameters;
struct SampleEstimates;

class SHAPEKERNEL_EXPORT NURBSSurface : public ParametricSurface<Vec4<double>>,
                                        public BezierNames<NURBSSurface> {
 public:
  using Uv = Vec2<double>;
  using Vec = Vec3<double>;
  /// A curve in the parameter plane.
  using DomainCurve = NURBSCurve<Vec3<double>>;

  /// The side of a cut that is cut away.
  enum TrimSide { UMin = 0, UMax = 1, VMin = 2, VMax = 3 };

  /// Sides of the domain that collapse to a point in space, bits of a mask.
  enum DegeneratedSide {
    DEGENERATED_U_MIN = 1,
    DEGENERATED_U_MAX = 2,
    DEGENERATED_V_MAX = 4,
    DEGENERATED_V_MIN = 8,
  };

  /// An affine map that surfaces may share: every evaluation applies it to its results.
  class SHAPEKERNEL_EXPORT EvalTransform final : public Shared {
   public:
    EvalTransform(EvalTransform const&) = default;
    EvalTransform& operator=(EvalTransform const&) = default;

    math::Mat4<double> const& matrix() const { return m_matrix; }
    math::Mat4<double>& matrix() { return m_matrix; }

   private:
    friend class NURBSSurface;
    EvalTransform() = default;
    ~EvalTransform() override = default;

    math::Mat4<double> m_matrix;
  };

  /// The empty surface: no control points, no knots.
  NURBSSurface();
  NURBSSurface(NURBSSurface const& other);
  NURBSSurface(NURBSSurface&&) noexcept;
  NURBSSurface& operator=(NURBSSurface const& other);
  ~NURBSSurface() override;

  // Each takes what the setSurface of the same arguments takes.
  NURBSSurface(int degreeU, int degreeV, Array<Vec3<double>> const& points,
               Array<double> const& weights, Array<double> const& knotsU,
               Array<int> const& multiplicitiesU, Array<double> const& knotsV,
               Array<int> const& multiplicitiesV, unsigned int flags);
  NURBSSurface(int degreeU, int degreeV, Array<Vec4<double>> const& points,
               Array<double> const& knotsU, Array<int> const& multiplicitiesU,
               Array<double> const& knotsV, Array<int> const& multiplicitiesV, unsigned int flags);
  NURBSSurface(int degreeU, int degreeV, Vec3<double> const* points, double const* weights,
               int numKnotsU, double const* knotsU, int const* multiplicitiesU, int numKnotsV,
               double const* knotsV, int const* multiplicitiesV, unsigned int flags);
  NURBSSurface(int degreeU, int degreeV, Vec4<double> const* points, int numKnotsU,
               double const* knotsU, int const* multiplicitiesU, int numKnotsV,
               double const* knotsV, int const* multiplicitiesV, unsigned int flags);

  // definition.cpp

  // Definition. Points come row by row, u fastest; numDefinedPoints tells how many each direction
  // needs, and the pointer forms read that many. Vec4 points are multiplied by their weights, Vec3
  // points are not. Bits 1 and 2 of the flags make the surface periodic in u and v. A malformed
  // definition leaves the surface empty. No weights, or weights that are all 1, make a surface that
  // is not rational. Knots that coincide are pushed apart, and open ends are clamped.
  void setSurface(int degreeU, int degreeV, Array<Vec3<double>> const& points,
                  Array<double> const& weights, Array<double> const& knotsU,
                  Array<int> const& multiplicitiesU, Array<double> const& knotsV,
                  Array<int> const& multiplicitiesV, unsigned int flags);
  void setSurface(int degreeU, int degreeV, Array<Vec4<double>> const& points,
                  Array<double> const& knotsU, Array<int> const& multiplicitiesU,
                  Array<double> const& knotsV, Array<int> const& multiplicitiesV,
                  unsigned int flags);
  void setSurface(int degreeU, int degreeV, Vec3<double> const* points, double const* weights,
                  int numKnotsU, double const* knotsU, int const* multiplicitiesU, int numKnotsV,
                  double const* knotsV, int const* multiplicitiesV, unsigned int flags);
  void setSurface(int degreeU, int degreeV, Vec4<double> const* points, int numKnotsU,
                  double const* knotsU, int const* multiplicitiesU, int numKnotsV,
                  double const* knotsV, int const* multiplicitiesV, unsigned int flags);

  /// Takes over everything, with the features that are on. A transform of this surface gets the
  /// values of the other's, for all surfaces that share it.
  void copy(NURBSSurface const& other);
  /// The same, but no feature is on afterwards.
  void copyWithoutStuff(NURBSSurface const& other);
  /// Removes points and knots; degrees, periodicity, transforms and tolerances stay.
  void clear();
  virtual unsigned int sizeInMemory(bool withCaches) const;
  virtual void compactMemory();

  // Single values. Between beginEdit and endEdit they change without a rebuild of the features.
  void beginEdit() { m_edits.isEditing = true; }
  void endEdit();
  void setPoint(int i, int j, Vec const& point, double weight);
  void setKnotU(int i, double value);
  void setKnotV(int i, double value);
  void setPeriodicU(bool on);
  void setPeriodicV(bool on);
  void setPeriodicU(bool on, double period);
  void setPeriodicV(bool on, double period);

  /// Brackets an edit of several steps: the features are dropped when the outermost one begins.
  /// When it ends they are built again, and all that was known about the surface is outdated.
  class SHAPEKERNEL_EXPORT CompoundEdit {
   public:
    explicit CompoundEdit(NURBSSurface& surface);
    ~CompoundEdit();
    CompoundEdit(CompoundEdit const&) = delete;
    CompoundEdit& operator=(CompoundEdit const&) = delete;

   private:
    NURBSSurface& m_surface;
    unsigned int m_features;
  };

  // No accessor checks its index.
  int degreeU() const { return m_net.axes[0].degree; }
  int degreeV() const { return m_net.axes[1].degree; }
  void degrees(int& u, int& v) const { u = degreeU(), v = degreeV(); }
  int numPointsU() const { return isEmpty() ? 0 : m_net.axes[0].numPoints; }
  int numPointsV() const { return isEmpty() ? 0 : m_net.axes[1].numPoints; }
  void numPoints(int& u, int& v) const { u = numPointsU(), v = numPointsV(); }
  int numKnotsU() const { return int(m_net.axes[0].knots.size()); }
  int numKnotsV() const { return int(m_net.axes[1].knots.size()); }
  void numKnots(int& u, int& v) const { u = numKnotsU(), v = numKnotsV(); }
  int numKnotIntervalsU() const { return numKnotsU() - 1; }
  int numKnotIntervalsV() const { return numKnotsV() - 1; }
  void numKnotIntervals(int& u, int& v) const { u = numKnotsU() - 1, v = numKnotsV() - 1; }
  bool isEmpty() const { return m_net.points.empty(); }
  bool isRational() const { return m_net.isRational(); }
  bool isPeriodic() const { return isPeriodicU() || isPeriodicV(); }
  bool isPeriodicU() const { return m_periodic[0]; }
  bool isPeriodicV() const { return m_periodic[1]; }
  double periodU() const { return m_net.axes[0].period; }
  double periodV() const { return m_net.axes[1].period; }

  double const& knotU(int i) const { return m_net.axes[0].knots[i]; }
  double const& knotV(int i) const { return m_net.axes[1].knots[i]; }
  int knotUMultiplicity(int i) const { return m_net.axes[0].multiplicities[i]; }
  int knotVMultiplicity(int i) const { return m_net.axes[1].multiplicities[i]; }
  // Of the first knot within the tolerance of t; 0, and the index 0xFFFFFFFF, when there is none.
  int knotUMultiplicity(double t, unsigned int& index, double tolerance) const;
  int knotVMultiplicity(double t, unsigned int& index, double tolerance) const;
  int knotUMultiplicity(double t, double tolerance) const;
  int knotVMultiplicity(double t, double tolerance) const;

  Vec point(int i, int j) const { return m_net.point(m_net.index(i, j)); }
  double pointWeight(int i, int j) const { return m_net.weight(m_net.index(i, j)); }
  Vec4<double> homogeneousPoint(int i, int j) const;
  double homogeneousPointOrd(int i, int j, int coordinate) const;

  // The stored arrays: control points times their weights, row by row with u fastest; weights only
  // while the surface is rational; distinct knots.
  std::span<Vec const> points() const { return m_net.points; }
  std::span<double const> weights() const { return m_net.weights; }
  std::span<double const> knotsU() const { return m_net.axes[0].knots; }
  std::span<double const> knotsV() const { return m_net.axes[1].knots; }
  std::span<int const> knotMultiplicitiesU() const { return m_net.axes[0].multiplicities; }
  std::span<int const> knotMultiplicitiesV() const { return m_net.axes[1].multiplicities; }
  void unrollKnotsU(Array<double>& out) const { m_net.axes[0].vector().unroll(out); }
  void unrollKnotsV(Array<double>& out) const { m_net.axes[1].vector().unroll(out); }

  /// Compares degrees, points and knots; not the weights themselves, nor the multiplicities.
  bool isEqual(NURBSSurface const& other, double tolerance) const;
  bool isNotEqual(NURBSSurface const& other, double tolerance) const {
    return !isEqual(other, tolerance);
  }
  // Every knot has the degree as multiplicity or more, the first and last one more than that.
  bool isBezierSplineU() const { return m_net.axes[0].isBezierSpline(); }
  bool isBezierSplineV() const { return m_net.axes[1].isBezierSpline(); }
  bool isBezierSpline() const { return isBezierSplineU() && isBezierSplineV(); }
  bool isInterpolatingEndPointsU() const { return m_net.axes[0].isClamped(); }
  bool isInterpolatingEndPointsV() const { return m_net.axes[1].isClamped(); }
  bool isInterpolatingEndPoints() const {
    return isInterpolatingEndPointsU() && isInterpolatingEndPointsV();
  }

  // Domain and knot intervals. A parameter outside the knots belongs to the nearest interval.
  int firstValidKnotU() const { return m_net.axes[0].vector().firstValid(); }
  int firstValidKnotV() const { return m_net.axes[1].vector().firstValid(); }
  int lastValidKnotU() const { return m_net.axes[0].vector().lastValid(); }
  int lastValidKnotV() const { return m_net.axes[1].vector().lastValid(); }
  Vec2<double> domainRangeU() const { return m_net.axes[0].domain(); }
  Vec2<double> domainRangeV() const { return m_net.axes[1].domain(); }
  void domainRangeU(Vec2<double>& range) const { range = domainRangeU(); }
  void domainRangeV(Vec2<double>& range) const { range = domainRangeV(); }
  void domainRangeU(double& start, double& end) const;
  void domainRangeV(double& start, double& end) const;
  void domainRanges(Vec2<double>& u, Vec2<double>& v) const;
  void domainRanges(double& startU, double& endU, double& startV, double& endV) const;
  unsigned int findIntervalU(double u) const { return findInterval(u, knotsU()); }
  unsigned int findIntervalV(double v) const { return findInterval(v, knotsV()); }
  // The first knot within the tolerance of t, 0xFFFFFFFF when there is none.
  unsigned int findKnotUIdx(double t, double tolerance) const {
    return findKnot(t, knotsU(), tolerance);
  }
  unsigned int findKnotVIdx(double t, double tolerance) const {
    return findKnot(t, knotsV(), tolerance);
  }

  // shape_properties.cpp
  /// The domain in the parameter plane.
  BoundingBox<Uv> const& boundingBox2D() const;
  void computeBoundingBox2D() const;

  // The surface's own tolerances: parameters and weights, distances, angles in degrees.
  double nurbsEpsilon() const { return m_nurbsEpsilon; }
  double nurbsPointEpsilon() const { return m_nurbsPointEpsilon; }
  double nurbsG1MaxAngle() const { return m_nurbsG1MaxAngle; }
  /// What is below 0 or no number counts as 0.
  void setNurbsEpsilon(double epsilon) const { m_nurbsEpsilon = std::max(0.0, epsilon); }
  void setNurbsPointEpsilon(double epsilon) const { m_nurbsPointEpsilon = epsilon; }
  void setNurbsG1MaxAngle(double degrees) const;

  // Transforms, not part of the definition: the surface's own applies first, then the one that its
  // shell shares. Setting one leaves the known box in space as it is.
  static SmartPtr<EvalTransform> createEvalTransform() { return new EvalTransform; }
  SmartPtr<EvalTransform> evalTransform() const { return m_evalTransform; }
  SmartPtr<EvalTransform> shellEvalTransform() const { return m_shellEvalTransform; }
  void setEvalTransform(SmartPtr<EvalTransform> t) { m_evalTransform = t; }
  void setShellEvalTransform(SmartPtr<EvalTransform> t) { m_shellEvalTransform = t; }

  // features.cpp

  // Evaluation features, kept up to date by every edit.
  int enableEvaluation(int features) const override;
  void disableEvaluation(int features) const override;
  void enableNurbsEval() const;
  void disableNurbsEval() const;
  bool isNurbsEvalEnabled() const;
  void enableBezierEval() const;
  void disableBezierEval() const;
  bool isBezierEvalEnabled() const;
  void enableNumSamplesEstimation() const;
  void disableNumSamplesEstimation(bool freeMemory) const;
  bool isNumSamplesEstimationEnabled() const;
  /// Builds the enabled features anew, unless an edit is running. Isolines have to be set again.
  void updateStuff() const;
  /// Bit 1 marks the box of the domain as outdated, bit 2 the box in space.
  virtual void invalidateBoundingBox(int flags) const;

  // evaluation.cpp

  // Points and partial derivatives. Outside the domain the outermost patch goes on; a periodic
  // parameter is wrapped. On a knot, derivatives are those of the patch before it while the Bezier
  // patches are on, else of the one after it. Along a direction of degree 1 the second derivative
  // is 0, on a rational surface too.
  void eval(Vec& point, double u, double v) const;
  void eval(Vec& point, Uv const& uv) const { eval(point, uv.x, uv.y); }
  void evalD1(Vec& point, Vec& du, Vec& dv, double u, double v) const;
  void evalD1(Vec& point, Vec& du, Vec& dv, Uv const& uv) const {
    evalD1(point, du, dv, uv.x, uv.y);
  }
  void evalD2(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv, double u, double v) const;
  void evalD2(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv, Uv const& uv) const {
    evalD2(point, du, dv, duv, duu, dvv, uv.x, uv.y);
  }

  // isolines.cpp

  // Many points of one isoline, far faster than one by one. Threads may share the surface as for
  // single points.
  void evalPointsFixedU(std::span<Vec> points, double u, std::span<double const> v) const {
    evalIsoline(0, u, v, points);
  }
  void evalPointsFixedV(std::span<Vec> points, std::span<double const> u, double v) const {
    evalIsoline(1, v, u, points);
  }

  // Isolines. setFixedU stores the curve u = const in the current slot; evaluations along it then
  // cost no more than those of a curve. Mode 0 prepares for points, bits 1 and 4 for derivatives
  // and normals, bit 2 for second derivatives; what wasn't prepared is found the slow way.
  void enableFixedParameterEval(int numSlots) const;
  void disableFixedParameterEval() const;
  bool isFixedParameterEvalEnabled() const { return numFixedParameterSlots() > 0; }
  int numFixedParameterSlots() const;
  int currentFixedParameterSlot() const;
  /// Ignores a slot that doesn't exist.
  void setFixedParameterSlot(int slot) const;
  void setFixedU(double u, int mode) const { setFixed(0, u, mode); }
  void setFixedV(double v, int mode) const { setFixed(1, v, mode); }
  void evalFixedU(Vec& point, double v) const;
  void evalFixedV(Vec& point, double u) const { evalFixedU(point, u); }
  void evalD1FixedU(Vec& point, Vec& du, Vec& dv, double v) const;
  void evalD1FixedV(Vec& point, Vec& du, Vec& dv, double u) const {
    evalD1FixedU(point, du, dv, u);
  }
  void evalD2FixedU(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv, double v) const;
  void evalD2FixedV(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv, double u) const {
    evalD2FixedU(point, du, dv, duv, duu, dvv, u);
  }

  // normals.cpp

  // Unit normals, on the side of du x dv, and unit tangents; zero where there is none. On a
  // collapsed side they are those of a point close by.
  void evalNormal(Vec& point, Vec& normal, double u, double v) const;
  void evalNormal(Vec& point, Vec& normal, Uv const& uv) const {
    evalNormal(point, normal, uv.x, uv.y);
  }
  void evalNormal(Vec& normal, double u, double v) const;
  void evalNormal(Vec& normal, Uv const& uv) const { evalNormal(normal, uv.x, uv.y); }
  void evalNormalFixedU(Vec& point, Vec& normal, double v) const;
  void evalNormalFixedV(Vec& point, Vec& normal, double u) const {
    evalNormalFixedU(point, normal, u);
  }
  void evalTangentSpace(Vec& point, Vec& normal, Vec& tangentU, Vec& tangentV, double u,
                        double v) const;
  void evalTangentSpace(Vec& point, Vec& normal, Vec& tangentU, Vec& tangentV, Uv const& uv) const {
    evalTangentSpace(point, normal, tangentU, tangentV, uv.x, uv.y);
  }
  void evalTangentSpace(Vec& normal, Vec& tangentU, Vec& tangentV, double u, double v) const;
  void evalTangentSpace(Vec& normal, Vec& tangentU, Vec& tangentV, Uv const& uv) const {
    evalTangentSpace(normal, tangentU, tangentV, uv.x, uv.y);
  }

  // E, F, G of the first fundamental form and L, M, N of the second.
  void evalFundamentalForms(Vec& point, Vec& normal, double& E, double& F, double& G, double& L,
                            double& M, double& N, double u, double v) const;
  void evalFundamentalForms(Vec& point, Vec& normal, double& E, double& F, double& G, double& L,
                            double& M, double& N, Uv const& uv) const {
    evalFundamentalForms(point, normal, E, F, G, L, M, N, uv.x, uv.y);
  }
  void evalFundamentalFormsFixedU(Vec& point, Vec& normal, double& E, double& F, double& G,
                                  double& L, double& M, double& N, double v) const;
  void evalFundamentalFormsFixedV(Vec& point, Vec& normal, double& E, double& F, double& G,
                                  double& L, double& M, double& N, double u) const {
    evalFundamentalFormsFixedU(point, normal, E, F, G, L, M, N, u);
  }

  // How strongly the isolines through a point bend: the one along u and the one along v. -1 where
  // one has no tangent.
  void evalIsolineCurvatures(Vec& point, Vec& normal, double& alongU, double& alongV, double u,
                             double v) const;
  void evalIsolineCurvatures(Vec& point, Vec& normal, double& alongU, double& alongV,
                             Uv const& uv) const {
    evalIsolineCurvatures(point, normal, alongU, alongV, uv.x, uv.y);
  }
  void evalIsolineCurvaturesFixedU(Vec& point, Vec& normal, double& alongU, double& alongV,
                                   double v) const;
  void evalIsolineCurvaturesFixedV(Vec& point, Vec& normal, double& alongU, double& alongV,
                                   double u) const {
    evalIsolineCurvaturesFixedU(point, normal, alongU, alongV, u);
  }

  // Gaussian and mean curvature, 0 where the surface has no tangent plane. A ball whose normals
  // point outward has a negative mean curvature.
  void evalGaussianCurvature(Vec& point, Vec& normal, double& gaussian, double u, double v) const;
  void evalGaussianCurvature(Vec& point, Vec& normal, double& gaussian, Uv const& uv) const;
  void evalGaussianCurvatureFixedU(Vec& point, Vec& normal, double& gaussian, double v) const;
  void evalGaussianCurvatureFixedV(Vec& point, Vec& normal, double& gaussian, double u) const;
  void evalMeanCurvature(Vec& point, Vec& normal, double& mean, double u, double v) const;
  void evalMeanCurvature(Vec& point, Vec& normal, double& mean, Uv const& uv) const;
  void evalMeanCurvatureFixedU(Vec& point, Vec& normal, double& mean, double v) const;
  void evalMeanCurvatureFixedV(Vec& point, Vec& normal, double& mean, double u) const;
  void evalMeanAndGaussianCurvature(Vec& point, Vec& normal, double& mean, double& gaussian,
                                    double u, double v) const;
  void evalMeanAndGaussianCurvature(Vec& point, Vec& normal, double& mean, double& gaussian,
                                    Uv const& uv) const {
    evalMeanAndGaussianCurvature(point, normal, mean, gaussian, uv.x, uv.y);
  }
  void evalMeanAndGaussianCurvatureFixedU(Vec& point, Vec& normal, double& mean, double& gaussian,
                                          double v) const;
  void evalMeanAndGaussianCurvatureFixedV(Vec& point, Vec& normal, double& mean, double& gaussian,
                                          double u) const {
    evalMeanAndGaussianCurvatureFixedU(point, normal, mean, gaussian, u);
  }

  // Properties of the shape, found on demand and kept until the surface changes.

  // shape_properties.cpp
  void checkAndSetDegeneratedSides() const;
  bool hasDegeneratedSides() const { return degeneratedSides() != 0; }
  bool isDegeneratedSide(int sides) const { return (degeneratedSides() & sides) != 0; }
  /// The collapsed sides within the tolerance of a parameter pair.
  unsigned int isOnDegeneratedSide(double u, double v, double tolerance) const;
  unsigned int isOnDegeneratedSide(Uv const& uv, double tolerance) const {
    return isOnDegeneratedSide(uv.x, uv.y, tolerance);
  }
  /// Moves the parameters onto the collapsed sides closer than the tolerance and returns these.
  int degeneratedSidesOfParams(double& u, double& v, double tolerance) const;

  // Whether opposite sides coincide. The first tolerance asked with decides until the surface
  // changes or the answer is reset.
  void checkAndSetClosed(double tolerance) const;
  bool isClosed(double tolerance) const { return isClosedU(tolerance) || isClosedV(tolerance); }
  bool isClosedU(double tolerance) const { return isClosedAlong(0, tolerance); }
  bool isClosedV(double tolerance) const { return isClosedAlong(1, tolerance); }
  void resetClosedU() const;
  void resetClosedV() const;

  /// Whether the control points lie in a plane.
  bool isPlanar() const { return planarity() != Planarity::CURVED; }
  /// Whether the surface has degree 1, one patch and a right angle at its first corner, too.
  bool isSimplePlane() const { return planarity() == Planarity::SIMPLE_PLANE; }
  void computePlanarFlags() const;
  void resetPlanarFlags() const;

  // Unit directions of a row of control points before and after a knot, once the row is in Bezier
  // form; zero where there is none.
  void knotTangentsU(Vec& before, Vec& after, int knot, int row) const;
  void knotTangentsV(Vec& before, Vec& after, int column, int knot) const;
  // The inner knots at which these directions turn by more than nurbsG1MaxAngle. As many rows are
  // looked at as the other direction has knots.
  Array<double> const& g1DiscontinuitiesU() const;
  Array<double> const& g1DiscontinuitiesV() const;

  // sampling.cpp

  // Sampling: how many chords keep within a distance of the surface, and where they begin and end.
  int numSamplesForIntervalU(int interval, double tolerance) const;
  int numSamplesForIntervalV(int interval, double tolerance) const;
  void numSamplesForPatch(Vec2<int>& counts, int intervalU, int intervalV, double tolerance) const;
  int numSamplesU(double tolerance) const;
  int numSamplesV(double tolerance) const;
  int numSamplesU(double start, double end, double tolerance) const;
  int numSamplesV(double start, double end, double tolerance) const;
  void parametrizationU(Array<double>& parameters, double tolerance) const;
  void parametrizationV(Array<double>& parameters, double tolerance) const;
  void parametrizationU(Array<double>& parameters, double start, double end, double tolerance,
                        bool clearFirst) const;
  void parametrizationV(Array<double>& parameters, double start, double end, double tolerance,
                        bool clearFirst) const;
  // Parameters of a domain curve, dense enough for its image on the surface.
  void curveParametrization(Array<double>& parameters, DomainCurve const& curve,
                            double tolerance) const;
  void curveParametrization(Array<double>& parameters, DomainCurve const& curve, double start,
                            double end, double tolerance) const;

  // What a distance on the surface amounts to in the parameter plane: within a box, near a curve,
  // anywhere, on one patch.
  double domainEpsilon(BoundingBox<Uv> const& box, double distance) const;
  double domainEpsilon(DomainCurve const& curve, double distance) const;
  double domainEpsilon(double distance) const;
  double domainEpsilon(int intervalU, int intervalV, double, double, double, double,
                       double distance) const;
  /// The texels that a part of the domain needs.
  Vec2<int> textureSize(BoundingBox<Uv> const& box, double texelSize) const;

  /// The box of points sampled with the tolerance of the first query since the surface changed.
  BoundingBox<Vec> const& boundingBox3D(double tolerance) const;
  void computeBoundingBox3D(double tolerance) const;

  // Adds to a rising list of curve parameters those at which the curve first crosses each iso value
  // between two of them. An empty list stands for the whole curve. uvs gets the curve's points.
  void insertSurfaceParamsU(Array<double>& parameters, Array<Uv>& uvs,
                            Array<double> const& isoValues, DomainCurve const& curve,
                            double tolerance) const;
  void insertSurfaceParamsV(Array<double>& parameters, Array<Uv>& uvs,
                            Array<double> const& isoValues, DomainCurve const& curve,
                            double tolerance) const;
  void insertSurfaceParamsU(Array<double>& parameters, Array<double> const& isoValues,
                            DomainCurve const& curve, double tolerance) const;
  void insertSurfaceParamsV(Array<double>& parameters, Array<double> const& isoValues,
                            DomainCurve const& curve, double tolerance) const;

  // Closest points. The search starts from the given parameters, or else from the best of samples
  // as dense as the sample tolerance asks. It ends within the point tolerance of the target, or
  // where nothing around is closer: in rare cases, in another valley than the closest point of all.

  // projection.cpp
  /// On the surface, within the bounds, which may lie beyond the seam of a periodic surface. With
  /// seedFromUV, the samples around uv are looked at first.
  void findParameter(Uv& uv, Vec& point, Vec const& target, double pointTolerance,
                     double sampleTolerance, bool startGiven, double uMin, double uMax, double vMin,
                     double vMax, bool seedFromUV) const;
  /// On the image of a domain curve.
  void findParameter(double& t, Uv& uv, Vec& point, Vec const& target, DomainCurve const& curve,
                     double pointTolerance, double sampleTolerance, bool startGiven) const;
  // On the isoline of the current slot. On a simple plane, the point may leave the isoline.
  void findParameterFixedU(double& v, Vec& point, Vec const& target, double pointTolerance,
                           double sampleTolerance, bool startGiven) const;
  void findParameterFixedV(double& u, Vec& point, Vec const& target, double pointTolerance,
                           double sampleTolerance, bool startGiven) const;
  // The best samples alone.
  void findInitialParameter(Uv& uv, Vec const& target, double tolerance, double uMin, double uMax,
                            double vMin, double vMax) const;
  void findInitialParameterFromUV(Uv& uv, Vec const& target, double tolerance, double uMin,
                                  double uMax, double vMin, double vMax) const;
  double findInitialParameter(Vec const& target, DomainCurve const& curve, double tolerance,
                              int firstKnot, int lastKnot) const;
  double findInitialParameterFixedU(Vec const& target, double tolerance) const;
  double findInitialParameterFixedV(Vec const& target, double tolerance) const;

  // measures.cpp

  // The length of a domain curve's image, over a range of its parameters or all of them. The longer
  // forms return the samples: parameters, points, and normals or the longest chord.
  double arcLength(Array<double>& parameters, Array<Vec>& points, Array<Vec>& normals,
                   DomainCurve const& curve, double start, double end, double tolerance) const;
  double arcLength(Array<double>& parameters, Array<Vec>& points, double& longestChord,
                   DomainCurve const& curve, double start, double end, double tolerance) const;
  double arcLength(Array<double>& parameters, Array<Vec>& points, DomainCurve const& curve,
                   double start, double end, double tolerance) const;
  double arcLength(DomainCurve const& curve, double start, double end, double tolerance) const;
  double arcLength(Array<double>& parameters, Array<Vec>& points, Array<Vec>& normals,
                   DomainCurve const& curve, double tolerance) const;
  double arcLength(Array<double>& parameters, Array<Vec>& points, double& longestChord,
                   DomainCurve const& curve, double tolerance) const;
  double arcLength(Array<double>& parameters, Array<Vec>& points, DomainCurve const& curve,
                   double tolerance) const;
  double arcLength(DomainCurve const& curve, double tolerance) const;
  // The length of the current slot's isoline.
  double arcLengthFixedU(double startV, double endV, double tolerance) const;
  double arcLengthFixedV(double startU, double endU, double tolerance) const;

  /// From samples as dense as the tolerance asks.
  double surfaceArea(double tolerance) const;
  /// Whether the surface is empty or has less than this area.
  bool isDegenerated(double minArea) const;
  /// The mean direction of sampled normals, and the largest angle between it and one of them.
  void normalCone(Vec& axis, double& angle, double tolerance) const;

  // knot_editing.cpp

  // Knots. Insertion keeps the shape; no multiplicity exceeds the degree, at the ends the order.
  // The knot that was used comes back: t, or the one that t lies on.
  double insertKnotU(double t, int count);
  double insertKnotV(double t, int count);
  double insertKnotU(int knotIndex, int count);
  double insertKnotV(int knotIndex, int count);
  void insertKnotsU(Array<int> const& knotIndices, Array<int> const& counts);
  void insertKnotsV(Array<int> const& knotIndices, Array<int> const& counts);
  // Removes copies of an inner knot while no row of control points moves by more than the
  // tolerance. The largest tolerance removes them all.
  void removeKnotU(int knotIndex, int count, double tolerance);
  void removeKnotV(int knotIndex, int count, double tolerance);
  // Removes the knots that the surface doesn't need.
  void minimizeKnots(double tolerance);
  void minimizeKnotsU(double tolerance);
  void minimizeKnotsV(double tolerance);
  // Brings the multiplicities of inner knots down to the degree.
  void limitKnotMultiplicity(double tolerance);
  void limitKnotUMultiplicity(double tolerance);
  void limitKnotVMultiplicity(double tolerance);

  // definition.cpp

  // Normal forms of the same shape.
  NURBSSurface& makeEndPointInterpolation();
  NURBSSurface& makeEndPointInterpolationU();
  NURBSSurface& makeEndPointInterpolationV();

  // knot_editing.cpp
  NURBSSurface& makeBezierSpline();
  NURBSSurface& makeBezierSplineU();
  NURBSSurface& makeBezierSplineV();
  /// The other direction ends as a Bezier spline.
  void increaseDegree(int byU, int byV);
  void increaseDegreeU(int by);
  void increaseDegreeV(int by);
  /// Maps the domain, and the period, to another range. Nothing happens unless that rises.
  void reparametrize(double startU, double endU, double startV, double endV);
  void reparametrizeU(double start, double end);
  void reparametrizeV(double start, double end);

  // trimming.cpp

  // Cuts. What remains keeps its parameters; a surface of which nothing remains is cleared.
  void trimU(double u, TrimSide side);
  void trimV(double v, TrimSide side);
  void trimSide(double t, TrimSide side);
  // On a periodic surface that is whole and closed, a range may cross the seam. The result starts
  // up to a period before the old domain then, and isn't periodic in that direction.
  void trimRange(double startU, double endU, double startV, double endV);
  void trimRange(Vec2<double> const& u, Vec2<double> const& v);
  void trimRangeU(double start, double end);
  void trimRangeV(double start, double end);
  void trimRangeU(Vec2<double> const& range);
  void trimRangeV(Vec2<double> const& range);
  /// The quarters before u and v, after u, after v and after both.
  void split(NURBSSurface& s1, NURBSSurface& s2, NURBSSurface& s3, NURBSSurface& s4, double u,
             double v) const;
  void split(NURBSSurface& s1, NURBSSurface& s2, NURBSSurface& s3, NURBSSurface& s4,
             Uv const& uv) const;
  void splitU(NURBSSurface& first, NURBSSurface& second, double u) const;
  void splitV(NURBSSurface& first, NURBSSurface& second, double v) const;
  /// Removes tiny strips along a side, a TrimSide. The side itself stays where it is.
  void fixTrimming(int side);

  // joining.cpp

  // Reverses directions: a domain [a, b] becomes [-b, -a].
  void swapDirection();
  void swapDirectionU();
  void swapDirectionV();
  // Joins two surfaces whose domains and sides meet; empty when they don't. The result has the
  // parameters of the first one, but neither its transforms, its tolerances nor its periods.
  static NURBSSurface concatU(NURBSSurface const& first, NURBSSurface const& second,
                              bool skipBoundaryTest);
  static NURBSSurface concatV(NURBSSurface const& first, NURBSSurface const& second,
                              bool skipBoundaryTest);

  // primitives.cpp

  // Factories. Unusable arguments give the empty surface.
  /// The points origin + u directionU + v directionV.
  static NURBSSurface createPlane(Vec const& origin, Vec const& directionU, Vec const& directionV,
                                  double uMin, double uMax, double vMin, double vMax);
  /// Circles around axisA x axisB. Their radius grows from radius0 and radius1, which belong to the
  /// two heights, by the height times the tangent of the angle.
  static NURBSSurface createCone(Vec const& origin, Vec const& axisA, Vec const& axisB,
                                 double radius0, double radius1, double angle, double height0,
                                 double height1);
  /// Turns a profile in the half plane of directionA around the axis A x B, towards directionB.
  static NURBSSurface createRevolutionSurface(Vec const& origin, Vec directionA, Vec directionB,
                                              NURBSCurve<Vec4<double>> const& profile);
  static NURBSSurface createEllipsoid(Vec const& centre, Vec const& toEquator, Vec const& direction,
                                      Vec const& toPole);
  /// toTube leads to the middle of the tube, radius from there to its wall, along the axis.
  static NURBSSurface createTorus(Vec const& centre, Vec const& toTube, Vec const& direction,
                                  Vec const& radius, double startAngle);

 protected:
  // features.cpp
  void enableStuff(unsigned int features) const;
  void disableStuff(unsigned int features) const;
  unsigned int getEnabledStuff() const;
  /// To be called after every change outside of a CompoundEdit.
  void updateCommon(bool invalidateBoxes);
  /// The same after a change of weights: if all of them are 1, the surface is no longer rational.
  void checkWeights();
  /// Whether there are as many control points as the knots ask for.
  bool checkConsistency() const;
  /// The same tolerance, or the least one that samples the whole surface with a bearable number of
  /// points.
  double toleranceForGrid(double tolerance) const;

  // The values at t of the basis functions that are not 0 on a knot interval, then a row for each
  // derivative. knot points to the interval's start in the unrolled knots.
  static void computeBSplineBases(double t, int degree, double const* knot, double* rows) {
    computeBSplineBasesDN(t, degree, knot, rows, 0);
  }
  static void computeBSplineBasesD1(double t, int degree, double const* knot, double* rows) {
    computeBSplineBasesDN(t, degree, knot, rows, 1);
  }
  static void computeBSplineBasesD2(double t, int degree, double const* knot, double* rows) {
    computeBSplineBasesDN(t, degree, knot, rows, 2);
  }
  static void computeBSplineBasesDN(double t, int degree, double const* knot, double* rows,
                                    int numDerivatives) {
    geometry::computeBSplineBases(t, degree, knot, numDerivatives, rows);
  }

  Vec2<unsigned int> findIntervalsU(double t0, double t1) const {
    return {findIntervalU(t0), findIntervalU(t1)};
  }
  Vec2<unsigned int> findIntervalsV(double t0, double t1) const {
    return {findIntervalV(t0), findIntervalV(t1)};
  }
  /// Whether two parameters differ by rounding alone.
  static bool equalPredicate(double a, double b) {
    return std::abs(b - a) <= std::numeric_limits<double>::epsilon();
  }

  void removeKnotUToMultiplicity(int knotIndex, int multiplicity, double tolerance) {
    removeKnotU(knotIndex, knotUMultiplicity(knotIndex) - multiplicity, tolerance);
  }
  void removeKnotVToMultiplicity(int knotIndex, int multiplicity, double tolerance) {
    removeKnotV(knotIndex, knotVMultiplicity(knotIndex) - multiplicity, tolerance);
  }
  /// Reverses a direction: knots [a, b] become [-b, -a].
  static void swapKnots(Array<double>& knots, Array<int>& multiplicities);

  // insertSurfaceParamsU (axis 0) and V (axis 1).
  void insertSurfaceParams(Array<double>& parameters, Array<Uv>& uvs,
                           Array<double> const& isoValues, DomainCurve const& curve,
                           double tolerance, int axis) const;
  void insertSurfaceParams(Array<double>& parameters, Array<double> const& isoValues,
                           DomainCurve const& curve, double tolerance, int axis) const;

  // On a rectangle the closest point follows from the corners; on other surfaces they return false.
  // It may lie outside of the domain, but not of a given part of the parameter plane.
  bool findParameterForPlane(Uv& uv, Vec& point, Vec const& target) const {
    constexpr double MOST = std::numeric_limits<double>::max();
    return findParameterForPlane(uv, point, target, {{-MOST, -MOST}, {MOST, MOST}});
  }
  bool findParameterForPlane(Uv& uv, Vec& point, Vec const& target,
                             BoundingBox<Uv> const& within) const;

 private:
  enum class Planarity { UNKNOWN, CURVED, PLANAR, SIMPLE_PLANE };
  /// What was found out about the present shape, and what the features prepared.
  struct Caches;
  Caches& caches() const {
    if (!m_caches) createCaches();  // the empty surface, or one whose contents went elsewhere
    return *m_caches;
  }
  void createCaches() const;
  struct Known;
  Known& known() const;

  void setNet(ControlNet&& net, unsigned int flags);
  void setKnot(int axis, int i, double value);
  void setPeriodic(int axis, bool on, double period);
  NURBSSurface& clamp(int axis);

  /// Returns the index of the knot that was used.
  int insertKnotAt(int axis, double t, int count);
  double insertKnot(int axis, double t, int count);
  void insertKnots(int axis, Array<int> const& knotIndices, Array<int> const& counts);
  void removeKnot(int axis, int knotIndex, int count, double tolerance);
  void minimizeKnots(int axis, double tolerance);
  void limitKnotMultiplicity(int axis, double tolerance);
  NURBSSurface& makeBezierSpline(int axis);
  void raiseDegree(int axis, int by);
  void reparametrize(int axis, double start, double end);
  void trim(int axis, double t, bool atStart);
  void trimRange(int axis, double start, double end);
  void split(int axis, NURBSSurface& first, NURBSSurface& second, double t) const;
  void swapDirection(int axis);
  static NURBSSurface concat(int axis, NURBSSurface const& first, NURBSSurface const& second,
                             bool skipBoundaryTest);

  template <int Order>
  Derivatives<Order> derivativesAt(double u, double v) const {
    Derivatives<Order> d;
    if constexpr (Order == 0) eval(d[0], u, v);
    if constexpr (Order == 1) evalD1(d[0], d[1], d[2], u, v);
    if constexpr (Order == 2) evalD2(d[0], d[1], d[2], d[3], d[4], d[5], u, v);
    return d;
  }
  /// The same before any transform.
  template <int Order>
  Derivatives<Order> unmovedDerivativesAt(double u, double v) const;
  /// Those on the current isoline.
  template <int Order>
  Derivatives<Order> derivativesAlong(double t) const;
  /// Derivatives at a place where they tell the tangent plane.
  template <int Order>
  struct Local;
  template <int Order>
  Local<Order> localAt(double u, double v) const;
  template <int Order>
  Local<Order> localAlong(double t) const;
  /// What every evaluation does to a point and its derivatives at the end.
  void finish(std::span<Vec> values) const;
  /// A box that holds what the transforms make of another one.
  BoundingBox<Vec> moved(BoundingBox<Vec> const& box) const;
  void setFixed(int axis, double t, int mode) const;
  /// Finds the control points of an isoline and of its derivatives.
  void makeIsoline(Isoline& isoline, int fixedAxis, double value, int numDerivatives) const;
  void evalIsoline(int fixedAxis, double value, std::span<double const> parameters,
                   std::span<Vec> points) const;
  /// Points of the current isoline, which comes from Bezier patches, at some of the parameters.
  void evalIsoline(PreparedParameters const& parameters, std::size_t first,
                   std::span<Vec> points) const;
  void findSharedProperties() const;
  int degeneratedSides() const;
  bool isClosedAlong(int axis, double tolerance) const;
  void resetClosed(int axis) const;
  Planarity planarity() const;
  Array<double> const& g1Discontinuities(int axis) const;
  void checkAndSetG1Discontinuities() const;

  SampleEstimates const& estimates() const;
  int numSamplesForInterval(int axis, int interval, double tolerance) const;
  int numSamples(int axis, double tolerance) const;
  int numSamples(int axis, double start, double end, double tolerance) const;
  void parametrization(int axis, Array<double>& parameters, double tolerance) const;
  void parametrization(int axis, Array<double>& parameters, double start, double end,
                       double tolerance, bool clearFirst) const;
  /// The first and the last knot interval that a box touches.
  Vec2<int> intervalsWithin(int axis, BoundingBox<Uv> const& box) const;

  void findInitialParameter(Uv& uv, Vec const& target, double tolerance,
                            BoundingBox<Uv> const& within, bool isNear) const;
  class StartSearch;
  /// In the parameters of the bounds: the best sample, or the best place in the cells around them.
  void findStart(Uv& uv, Vec const& target, double tolerance, SearchBounds const& u,
                 SearchBounds const& v, bool isNear, bool isInCells) const;
  void findOnIsoline(int axis, double& t, Vec& point, Vec const& target, double pointTolerance,
                     double sampleTolerance, bool startGiven) const;
  double findStartOnIsoline(int axis, Vec const& target, double tolerance) const;

  double measure(Array<double>& parameters, Array<Vec>& points, Array<Vec>* normals,
                 DomainCurve const& curve, Vec2<double> const& range, double tolerance) const;
  double isolineLength(int axis, double start, double end, double tolerance) const;
  /// The surface's area, or some part of it that is enough.
  double area(double tolerance, double enough) const;

  ControlNet m_net;
  bool m_periodic[2] = {};
  EditState m_edits;
  SmartPtr<EvalTransform> m_evalTransform;
  SmartPtr<EvalTransform> m_shellEvalTransform;

  mutable std::unique_ptr<Caches> m_caches;

  mutable double m_nurbsEpsilon = m_doubleEpsilon;
  mutable double m_nurbsPointEpsilon = m_doublePointEpsilon;
  mutable double m_nurbsG1MaxAngle = m_g1MaxAngle;
};

SHAPEKERNEL_EXPORT std::ostream& operator<<(std::ostream& out, NURBSSurface const& surface);

}  // namespace pxg::geometry
