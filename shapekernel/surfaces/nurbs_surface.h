// Rational B-spline surfaces: the geometry of the faces of a body.
//
// A surface can be evaluated without preparation. The features of ParametricBase make it faster.
//
// Threads may share a surface only while the features EVAL_BEZIER and EVAL_NUM_SAMPLES_ESTIMATION
// are on and no thread changes the surface. Otherwise even a const operation may switch features
// on, and so change data that another thread reads. Under these conditions, threads may compute at
// the same time:
//   - points, derivatives, normals and curvatures
//   - numbers of samples, domain tolerances and closest points
//   - lengths of domain curves that have the same two features on
//
// Only one thread at a time may use stored isolines, closedness, corners, areas and the bounding
// box in space.
//
// Most operations exist twice, once for each parameter direction. The name ends with the direction
// that is edited or measured. Names with "Fixed" end with the parameter that is constant.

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
  /// A curve in the domain of the surface.
  using DomainCurve = NURBSCurve<Vec3<double>>;

  /// Selects which side of a cut is removed: the part with the smaller (Min) or larger (Max)
  /// parameters.
  enum TrimSide { UMin = 0, UMax = 1, VMin = 2, VMax = 3 };

  /// Bits for the sides of the domain that collapse to a single point in space.
  enum DegeneratedSide {
    DEGENERATED_U_MIN = 1,
    DEGENERATED_U_MAX = 2,
    DEGENERATED_V_MAX = 4,
    DEGENERATED_V_MIN = 8,
  };

  /// An affine transform that is applied to every evaluated point and derivative. Several surfaces
  /// may share one.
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

  /// The default constructor creates an empty surface, without control points and knots.
  NURBSSurface();
  NURBSSurface(NURBSSurface const& other);
  NURBSSurface(NURBSSurface&&) noexcept;
  NURBSSurface& operator=(NURBSSurface const& other);
  ~NURBSSurface() override;

  // These constructors take the same arguments as the setSurface functions below.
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

  // Defined in definition.cpp:

  // Set the degrees, control points, weights and knots. If the arguments are invalid, the surface
  // becomes empty.
  //
  // The control points form a grid of numU columns and numV rows: point i along u and j along v is
  // points[j * numU + i]. Both numbers follow from the degrees and the multiplicities of the knots;
  // numDefinedPoints(degree, multiplicities) computes them. The functions that take pointers read
  // numU * numV points, and as many weights, without further checks. Vec4 points must be multiplied
  // by their weights already, Vec3 points must not.
  //
  // Flag 1 makes the surface periodic in u, flag 2 in v. Without weights, or if all weights are 1,
  // the surface is not rational. Knots that coincide are moved apart, and the ends of the knot
  // vectors are clamped.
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

  /// Copies the whole surface, including the evaluation features that are on. Stored isolines
  /// aren't copied. If both surfaces have a transform object, the values of this surface's object
  /// are overwritten, so all surfaces that share the object change.
  void copy(NURBSSurface const& other);
  /// Copies the surface without the data that speeds up evaluation. All evaluation features of this
  /// surface are off afterwards.
  void copyWithoutStuff(NURBSSurface const& other);
  /// Removes all points and knots. The degrees, the periodicity, the transforms and the tolerances
  /// stay.
  void clear();

  virtual unsigned int sizeInMemory(bool withCaches) const;
  virtual void compactMemory();

  // Change single values. Between beginEdit and endEdit, data that was computed in advance to speed
  // up evaluation isn't updated after each change.
  void beginEdit() { m_edits.isEditing = true; }
  void endEdit();
  void setPoint(int i, int j, Vec const& point, double weight);
  void setKnotU(int i, double value);
  void setKnotV(int i, double value);
  void setPeriodicU(bool on);
  void setPeriodicV(bool on);
  void setPeriodicU(bool on, double period);
  void setPeriodicV(bool on, double period);

  /// Makes several changes count as one edit while it exists. The data that speeds up evaluation is
  /// removed when the outermost CompoundEdit is created. When this object is destroyed, the data is
  /// computed again, and all properties that were computed for the old shape are discarded.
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

  // Accessors. None of them checks its index.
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
  // Return the multiplicity of the first knot within the tolerance of t. If there is none, they
  // return 0, and `index` becomes 0xFFFFFFFF.
  int knotUMultiplicity(double t, unsigned int& index, double tolerance) const;
  int knotVMultiplicity(double t, unsigned int& index, double tolerance) const;
  int knotUMultiplicity(double t, double tolerance) const;
  int knotVMultiplicity(double t, double tolerance) const;

  Vec point(int i, int j) const { return m_net.point(m_net.index(i, j)); }
  double pointWeight(int i, int j) const { return m_net.weight(m_net.index(i, j)); }
  Vec4<double> homogeneousPoint(int i, int j) const;
  double homogeneousPointOrd(int i, int j, int coordinate) const;

  // Views of the stored arrays. `points` holds the control points multiplied by their weights, row
  // by row; u changes fastest. `weights` is empty if the surface isn't rational. The knots are
  // distinct.
  std::span<Vec const> points() const { return m_net.points; }
  std::span<double const> weights() const { return m_net.weights; }
  std::span<double const> knotsU() const { return m_net.axes[0].knots; }
  std::span<double const> knotsV() const { return m_net.axes[1].knots; }
  std::span<int const> knotMultiplicitiesU() const { return m_net.axes[0].multiplicities; }
  std::span<int const> knotMultiplicitiesV() const { return m_net.axes[1].multiplicities; }
  void unrollKnotsU(Array<double>& out) const { m_net.axes[0].vector().unroll(out); }
  void unrollKnotsV(Array<double>& out) const { m_net.axes[1].vector().unroll(out); }

  /// Returns whether both surfaces have the same degrees, control points and knots, within the
  /// tolerance. The weights and the multiplicities are not compared, but a rational surface never
  /// equals one that isn't rational.
  bool isEqual(NURBSSurface const& other, double tolerance) const;
  bool isNotEqual(NURBSSurface const& other, double tolerance) const {
    return !isEqual(other, tolerance);
  }
  // Return whether each knot has at least the degree as its multiplicity, and the first and last
  // knot at least degree + 1. The surface then consists of Bezier patches.
  bool isBezierSplineU() const { return m_net.axes[0].isBezierSpline(); }
  bool isBezierSplineV() const { return m_net.axes[1].isBezierSpline(); }
  bool isBezierSpline() const { return isBezierSplineU() && isBezierSplineV(); }
  bool isInterpolatingEndPointsU() const { return m_net.axes[0].isClamped(); }
  bool isInterpolatingEndPointsV() const { return m_net.axes[1].isClamped(); }
  bool isInterpolatingEndPoints() const {
    return isInterpolatingEndPointsU() && isInterpolatingEndPointsV();
  }

  // The domain, and the search for knot intervals. For a parameter outside the knots, the nearest
  // interval is returned.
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
  // Return the index of the first knot within the tolerance of t, or 0xFFFFFFFF if there is none.
  unsigned int findKnotUIdx(double t, double tolerance) const {
    return findKnot(t, knotsU(), tolerance);
  }
  unsigned int findKnotVIdx(double t, double tolerance) const {
    return findKnot(t, knotsV(), tolerance);
  }

  // Defined in shape_properties.cpp:
  /// Returns the domain as a box with the corners (uMin, vMin) and (uMax, vMax).
  BoundingBox<Uv> const& boundingBox2D() const;
  void computeBoundingBox2D() const;

  // The tolerances of this surface: for parameters and weights, for distances, and for angles in
  // degrees.
  double nurbsEpsilon() const { return m_nurbsEpsilon; }
  double nurbsPointEpsilon() const { return m_nurbsPointEpsilon; }
  double nurbsG1MaxAngle() const { return m_nurbsG1MaxAngle; }
  /// Sets the tolerance for parameters and weights. A negative value or NaN counts as 0.
  void setNurbsEpsilon(double epsilon) const { m_nurbsEpsilon = std::max(0.0, epsilon); }

  void setNurbsPointEpsilon(double epsilon) const { m_nurbsPointEpsilon = epsilon; }
  void setNurbsG1MaxAngle(double degrees) const;

  // Transforms. They are not part of the definition, but are applied to every evaluated point:
  // first the transform of the surface, then the one shared by all surfaces of its shell. Setting a
  // transform doesn't update a bounding box in space that was computed before.
  static SmartPtr<EvalTransform> createEvalTransform() { return new EvalTransform; }
  SmartPtr<EvalTransform> evalTransform() const { return m_evalTransform; }
  SmartPtr<EvalTransform> shellEvalTransform() const { return m_shellEvalTransform; }
  void setEvalTransform(SmartPtr<EvalTransform> t) { m_evalTransform = t; }
  void setShellEvalTransform(SmartPtr<EvalTransform> t) { m_shellEvalTransform = t; }

  // Defined in features.cpp:

  // Evaluation features: data computed in advance that makes evaluation faster. Every edit updates
  // the features that are on.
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
  /// Recomputes the data of all evaluation features that are on. Does nothing between beginEdit and
  /// endEdit. Isolines that setFixedU and setFixedV have stored are lost, and only one empty slot
  /// is left for new ones.
  void updateStuff() const;
  /// Marks bounding boxes as outdated: flag 1 means the box of the domain, flag 2 the box in space.
  virtual void invalidateBoundingBox(int flags) const;

  // Defined in evaluation.cpp:

  // Compute the point at (u, v), and its partial derivatives. In a periodic direction, the
  // parameter is first moved into the domain by whole periods. In other directions, a parameter
  // outside the domain continues the polynomials of the outermost patch.
  //
  // Derivatives may jump at a knot. There, the functions return those of the patch before the knot
  // if the feature EVAL_BEZIER is on, otherwise those of the patch after it. In a direction of
  // degree 1 the second derivative is always 0, even on a rational surface.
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

  // Defined in isolines.cpp:

  // Compute many points of one isoline, much faster than one by one. Threads may do this at the
  // same time if the features EVAL_BEZIER and EVAL_NUM_SAMPLES_ESTIMATION are on and no thread
  // changes the surface.
  void evalPointsFixedU(std::span<Vec> points, double u, std::span<double const> v) const {
    evalIsoline(0, u, v, points);
  }
  void evalPointsFixedV(std::span<Vec> points, std::span<double const> u, double v) const {
    evalIsoline(1, v, u, points);
  }

  // Isolines: curves on the surface on which one parameter is constant. setFixedU computes the
  // isoline with the given u and stores it in the current slot. Evaluations on it then cost no more
  // than those of a curve. Call enableFixedParameterEval first: without a slot, setFixedU does
  // nothing, and all results are zero.
  //
  // `mode` tells what to prepare: 0 for points only, flag 1 or 4 for first derivatives and normals,
  // flag 2 for second derivatives. What wasn't prepared can still be evaluated, but more slowly.
  void enableFixedParameterEval(int numSlots) const;
  void disableFixedParameterEval() const;
  bool isFixedParameterEvalEnabled() const { return numFixedParameterSlots() > 0; }
  int numFixedParameterSlots() const;
  int currentFixedParameterSlot() const;
  /// Selects the slot in which setFixedU and setFixedV store their isoline, and from which the
  /// functions below read it. Does nothing if the slot doesn't exist.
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

  // Defined in normals.cpp:

  // Compute the unit normal, which has the direction of du x dv, and unit tangents. A vector is
  // zero if it isn't defined. If a side of the domain collapses to a point, the vectors there are
  // taken from a point nearby.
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

  // Compute the coefficients E, F, G of the first fundamental form and L, M, N of the second.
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

  // Compute the curvatures of the two isolines through a point: the one along u and the one along
  // v. The curvature is -1 if the isoline has no tangent there. On a side that collapses to a
  // point, both curvatures are -1.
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

  // Compute the Gaussian and the mean curvature. They are 0 if the surface has no tangent plane at
  // the point. The mean curvature of a sphere is negative if its normals point outward.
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

  // Properties of the shape. They are computed at the first call and kept until the surface
  // changes.

  // Defined in shape_properties.cpp:
  void checkAndSetDegeneratedSides() const;
  bool hasDegeneratedSides() const { return degeneratedSides() != 0; }
  bool isDegeneratedSide(int sides) const { return (degeneratedSides() & sides) != 0; }
  /// Returns the sides of the domain that collapse to a point in space and lie within the tolerance
  /// of the parameters (u, v). The result combines bits of DegeneratedSide.
  unsigned int isOnDegeneratedSide(double u, double v, double tolerance) const;
  unsigned int isOnDegeneratedSide(Uv const& uv, double tolerance) const {
    return isOnDegeneratedSide(uv.x, uv.y, tolerance);
  }
  /// Moves the parameters (u, v) onto each side of the domain that collapses to a point in space
  /// and is closer than the tolerance. Parameters outside the domain, beyond such a side, are moved
  /// from any distance. Returns the sides as bits of DegeneratedSide.
  int degeneratedSidesOfParams(double& u, double& v, double tolerance) const;

  // Return whether opposite sides of the domain coincide in space. Sides that collapse to a point
  // don't count. The result is kept until the surface changes, or until resetClosed or
  // checkAndSetClosed is called. Until then, another tolerance has no effect.
  void checkAndSetClosed(double tolerance) const;
  bool isClosed(double tolerance) const { return isClosedU(tolerance) || isClosedV(tolerance); }
  bool isClosedU(double tolerance) const { return isClosedAlong(0, tolerance); }
  bool isClosedV(double tolerance) const { return isClosedAlong(1, tolerance); }
  void resetClosedU() const;
  void resetClosedV() const;

  /// Returns whether all control points lie in one plane. A single patch of degree 1 must also have
  /// a right angle at its first corner. Otherwise the result is false, even if the patch is flat.
  bool isPlanar() const { return planarity() != Planarity::CURVED; }
  /// Returns whether the surface is a planar patch of degree 1 with a right angle at its first
  /// corner.
  bool isSimplePlane() const { return planarity() == Planarity::SIMPLE_PLANE; }

  void computePlanarFlags() const;
  void resetPlanarFlags() const;

  // Compute the unit directions of a row of control points just before and just after a knot, after
  // the row has been converted to Bezier segments. A direction is zero if there is none.
  void knotTangentsU(Vec& before, Vec& after, int knot, int row) const;
  void knotTangentsV(Vec& before, Vec& after, int column, int knot) const;
  // Return the inner knots at which the direction of a row of control points jumps by more than
  // nurbsG1MaxAngle.
  Array<double> const& g1DiscontinuitiesU() const;
  Array<double> const& g1DiscontinuitiesV() const;

  // Defined in sampling.cpp:

  // Sampling. These functions tell how many chords are needed to stay within `tolerance` of the
  // surface, and at which parameters the chords begin and end. But for a range from `start` to
  // `end`, numSamplesU and numSamplesV count one chord too few for each knot interval except the
  // last.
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
  // Compute parameters of a domain curve at which chords on the surface stay within the tolerance.
  void curveParametrization(Array<double>& parameters, DomainCurve const& curve,
                            double tolerance) const;
  void curveParametrization(Array<double>& parameters, DomainCurve const& curve, double start,
                            double end, double tolerance) const;

  // Convert a distance on the surface to a distance in the domain. The result is valid within a box
  // of the domain, near a domain curve, in the whole domain, or on one patch.
  double domainEpsilon(BoundingBox<Uv> const& box, double distance) const;
  double domainEpsilon(DomainCurve const& curve, double distance) const;
  double domainEpsilon(double distance) const;
  double domainEpsilon(int intervalU, int intervalV, double, double, double, double,
                       double distance) const;
  /// Returns how many texels of the given size are needed along u and v for a part of the domain.
  Vec2<int> textureSize(BoundingBox<Uv> const& box, double texelSize) const;

  /// Returns the bounding box in space of points sampled on the surface. The box is kept until the
  /// surface changes. Until then, another tolerance has no effect.
  BoundingBox<Vec> const& boundingBox3D(double tolerance) const;
  void computeBoundingBox3D(double tolerance) const;

  // Add the parameters at which a domain curve crosses given values of u (or v).
  //
  // `parameters` is a rising list of curve parameters. Between every two of them, the first
  // crossing with each value is added. An empty list stands for the whole curve. `uvs` receives the
  // points of the curve at all parameters.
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

  // Closest points. The search starts from the given parameters, or from a point near the query
  // point that is found by sampling. sampleTolerance sets the density of the samples. The search
  // ends at a point within pointTolerance of the query point, or where no point around is closer.
  // In rare cases the result is only a local minimum.

  // Defined in projection.cpp:
  /// Finds the closest point of the surface within bounds of u and v. On a periodic surface, the
  /// bounds may extend beyond the domain. With seedFromUV, the samples around `uv` are checked
  /// first.
  void findParameter(Uv& uv, Vec& point, Vec const& queryPoint, double pointTolerance,
                     double sampleTolerance, bool startGiven, double uMin, double uMax, double vMin,
                     double vMax, bool seedFromUV) const;
  /// Finds the closest point on the image of a domain curve.
  void findParameter(double& t, Uv& uv, Vec& point, Vec const& queryPoint, DomainCurve const& curve,
                     double pointTolerance, double sampleTolerance, bool startGiven) const;
  // Find the closest point on the isoline that is stored in the current slot. If the surface is a
  // rectangle, the isoline is ignored, and the result is the closest point of the whole plane.
  void findParameterFixedU(double& v, Vec& point, Vec const& queryPoint, double pointTolerance,
                           double sampleTolerance, bool startGiven) const;
  void findParameterFixedV(double& u, Vec& point, Vec const& queryPoint, double pointTolerance,
                           double sampleTolerance, bool startGiven) const;
  // Find only the start of a search for the closest point: the parameters of a point near the query
  // point, found by sampling the surface or the curve.
  void findInitialParameter(Uv& uv, Vec const& queryPoint, double tolerance, double uMin,
                            double uMax, double vMin, double vMax) const;
  void findInitialParameterFromUV(Uv& uv, Vec const& queryPoint, double tolerance, double uMin,
                                  double uMax, double vMin, double vMax) const;
  double findInitialParameter(Vec const& queryPoint, DomainCurve const& curve, double tolerance,
                              int firstKnot, int lastKnot) const;
  double findInitialParameterFixedU(Vec const& queryPoint, double tolerance) const;
  double findInitialParameterFixedV(Vec const& queryPoint, double tolerance) const;

  // Defined in measures.cpp:

  // Return the length of a domain curve on the surface, over a range of its parameters or over the
  // whole curve. Some functions also return the samples: their parameters, points, and either
  // normals or the longest chord.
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
  // Return the length of the isoline that setFixedU or setFixedV has stored in the current slot.
  double arcLengthFixedU(double startV, double endV, double tolerance) const;
  double arcLengthFixedV(double startU, double endU, double tolerance) const;

  /// Returns the area of the surface, approximated by samples. A smaller tolerance gives more
  /// samples.
  double surfaceArea(double tolerance) const;
  /// Returns whether the surface is empty or its area is smaller than minArea.
  bool isDegenerated(double minArea) const;
  /// Computes the mean direction of sampled normals, and the largest angle between it and a normal,
  /// in radians.
  void normalCone(Vec& axis, double& angle, double tolerance) const;

  // Defined in knot_editing.cpp:

  // Insert copies of knots. The shape stays. No multiplicity is raised above the degree, or above
  // degree + 1 at the end knots. The functions return t, or the existing knot if t lies within the
  // tolerance of one. If t lies outside the knots, they add nothing and return the nearest knot.
  double insertKnotU(double t, int count);
  double insertKnotV(double t, int count);
  double insertKnotU(int knotIndex, int count);
  double insertKnotV(int knotIndex, int count);
  void insertKnotsU(Array<int> const& knotIndices, Array<int> const& counts);
  void insertKnotsV(Array<int> const& knotIndices, Array<int> const& counts);
  // Remove copies of an inner knot, as long as no row of control points moves by more than the
  // tolerance. With the largest double as tolerance, all copies are removed, unless a weight would
  // become negative.
  void removeKnotU(int knotIndex, int count, double tolerance);
  void removeKnotV(int knotIndex, int count, double tolerance);
  // Remove inner knots whose removal moves the surface by no more than the tolerance. When a knot
  // has been removed, the next one stays. To remove all such knots, repeat the call until none is
  // removed.
  void minimizeKnots(double tolerance);
  void minimizeKnotsU(double tolerance);
  void minimizeKnotsV(double tolerance);
  // Reduce the multiplicities of inner knots to the degree, as long as the surface moves by no more
  // than the tolerance.
  void limitKnotMultiplicity(double tolerance);
  void limitKnotUMultiplicity(double tolerance);
  void limitKnotVMultiplicity(double tolerance);

  // Defined in definition.cpp:

  // Clamp the knot vectors, so that the surface passes through its outermost control points. The
  // shape stays.
  NURBSSurface& makeEndPointInterpolation();
  NURBSSurface& makeEndPointInterpolationU();
  NURBSSurface& makeEndPointInterpolationV();

  // Defined in knot_editing.cpp:

  // Convert the surface to Bezier patches, along one parameter direction or along both. The shape
  // stays.
  NURBSSurface& makeBezierSpline();
  NURBSSurface& makeBezierSplineU();
  NURBSSurface& makeBezierSplineV();
  /// Raises the degrees. When the degree rises in one direction, the other direction is converted
  /// to Bezier segments.
  void increaseDegree(int byU, int byV);
  void increaseDegreeU(int by);
  void increaseDegreeV(int by);
  /// Map the domain and the period linearly to another range. Nothing happens if the new range is
  /// empty or reversed.
  void reparametrize(double startU, double endU, double startV, double endV);
  void reparametrizeU(double start, double end);
  void reparametrizeV(double start, double end);

  // Defined in trimming.cpp:

  // Remove the part of the surface on one side of an isoline. `side` selects the part that is
  // removed. The remaining part keeps its parameters. If nothing remains, the surface becomes
  // empty.
  void trimU(double u, TrimSide side);
  void trimV(double v, TrimSide side);
  void trimSide(double t, TrimSide side);
  // Cut the surface to a range of parameters. If the surface is periodic and covers its whole
  // period, the range may extend across the seam. The domain of the result then starts up to one
  // period before the old domain, and the result isn't periodic in that direction.
  void trimRange(double startU, double endU, double startV, double endV);
  void trimRange(Vec2<double> const& u, Vec2<double> const& v);
  void trimRangeU(double start, double end);
  void trimRangeV(double start, double end);
  void trimRangeU(Vec2<double> const& range);
  void trimRangeV(Vec2<double> const& range);
  /// Splits the surface at u and v into four parts: s1 before both, s2 after u and before v, s3
  /// before u and after v, s4 after both.
  void split(NURBSSurface& s1, NURBSSurface& s2, NURBSSurface& s3, NURBSSurface& s4, double u,
             double v) const;
  void split(NURBSSurface& s1, NURBSSurface& s2, NURBSSurface& s3, NURBSSurface& s4,
             Uv const& uv) const;
  void splitU(NURBSSurface& first, NURBSSurface& second, double u) const;
  void splitV(NURBSSurface& first, NURBSSurface& second, double v) const;
  /// Removes very narrow knot intervals along one side, which is given as a TrimSide. The next
  /// interval is extended over them, so the boundary of the surface stays where it is.
  void fixTrimming(int side);

  // Defined in joining.cpp:

  // Reverse the parameter directions. A domain [a, b] becomes [-b, -a].
  void swapDirection();
  void swapDirectionU();
  void swapDirectionV();
  // Join two surfaces. The second domain must begin where the first one ends, and the sides must
  // coincide unless skipBoundaryTest is set. Return an empty surface if these conditions don't
  // hold. If one of the surfaces is empty, return a copy of the other one.
  //
  // The result has the parameters of the first surface, but default tolerances and no transforms.
  // It isn't marked as periodic, although periodU and periodV keep the values of the first surface.
  static NURBSSurface concatU(NURBSSurface const& first, NURBSSurface const& second,
                              bool skipBoundaryTest);
  static NURBSSurface concatV(NURBSSurface const& first, NURBSSurface const& second,
                              bool skipBoundaryTest);

  // Defined in primitives.cpp:

  // Create a surface. If the arguments are invalid, the result is empty.

  /// Creates a plane with the points origin + u * directionU + v * directionV.
  static NURBSSurface createPlane(Vec const& origin, Vec const& directionU, Vec const& directionV,
                                  double uMin, double uMax, double vMin, double vMax);
  /// Creates a cone or cylinder around the axis axisA x axisB, from height0 to height1. Its radius
  /// is radius0 + height0 * tan(angle) at the first height, and radius1 + height1 * tan(angle) at
  /// the second.
  static NURBSSurface createCone(Vec const& origin, Vec const& axisA, Vec const& axisB,
                                 double radius0, double radius1, double angle, double height0,
                                 double height1);
  /// Rotates a profile curve around the axis directionA x directionB. The profile lies in the half
  /// plane of directionA, and the rotation starts towards directionB.
  static NURBSSurface createRevolutionSurface(Vec const& origin, Vec directionA, Vec directionB,
                                              NURBSCurve<Vec4<double>> const& profile);

  static NURBSSurface createEllipsoid(Vec const& centre, Vec const& toEquator, Vec const& direction,
                                      Vec const& toPole);
  /// Creates a torus. toTube is the vector from its centre to the middle of the tube at u = 0. From
  /// there, u runs towards `direction`. `radius` is parallel to the axis and as long as the radius
  /// of the tube. v runs around the tube, from the outermost line towards `radius`. startAngle
  /// moves the line v = 0 in this direction, in radians.
  static NURBSSurface createTorus(Vec const& centre, Vec const& toTube, Vec const& direction,
                                  Vec const& radius, double startAngle);

 protected:
  // Defined in features.cpp:

  // Switch evaluation features on or off, or return those that are on. `features` combines bits
  // such as EVAL_BEZIER; see ParametricBase.
  void enableStuff(unsigned int features) const;
  void disableStuff(unsigned int features) const;
  unsigned int getEnabledStuff() const;

  // Defined in definition.cpp:
  /// Discards data that depends on the definition, and rebuilds the evaluation features that are
  /// on. Must be called after every change outside of a CompoundEdit.
  void updateCommon(bool invalidateBoxes);
  /// Must be called after a change of weights. Makes the surface non-rational if all weights are 1,
  /// and calls updateCommon.
  void checkWeights();
  /// Returns whether the number of control points fits the knots.
  bool checkConsistency() const;

  // Defined in sampling.cpp:
  /// Returns the given tolerance, or a larger one if sampling the whole surface with it would need
  /// too many points.
  double toleranceForGrid(double tolerance) const;

  // Compute the basis functions that are not 0 on a knot interval at the parameter t, then one row
  // for each derivative. `knot` points to the last copy of the interval's first knot in an array in
  // which each knot is repeated as often as its multiplicity says.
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
  /// Returns whether two parameters are equal except for rounding errors.
  static bool equalPredicate(double a, double b) {
    return std::abs(b - a) <= std::numeric_limits<double>::epsilon();
  }

  void removeKnotUToMultiplicity(int knotIndex, int multiplicity, double tolerance) {
    removeKnotU(knotIndex, knotUMultiplicity(knotIndex) - multiplicity, tolerance);
  }
  void removeKnotVToMultiplicity(int knotIndex, int multiplicity, double tolerance) {
    removeKnotV(knotIndex, knotVMultiplicity(knotIndex) - multiplicity, tolerance);
  }

  // Defined in joining.cpp:
  /// Reverses a knot vector. Knots from a to b become knots from -b to -a.
  static void swapKnots(Array<double>& knots, Array<int>& multiplicities);

  // Defined in sampling.cpp:

  // Implement insertSurfaceParamsU and insertSurfaceParamsV. `axis` is 0 for u and 1 for v.
  void insertSurfaceParams(Array<double>& parameters, Array<Uv>& uvs,
                           Array<double> const& isoValues, DomainCurve const& curve,
                           double tolerance, int axis) const;
  void insertSurfaceParams(Array<double>& parameters, Array<double> const& isoValues,
                           DomainCurve const& curve, double tolerance, int axis) const;

  // Defined in projection.cpp:

  // Compute the closest point directly from the corners if the surface is a rectangle. Return false
  // for all other surfaces. The parameters of the point may lie outside the domain. They are
  // limited only by the box `within`, if one is given.
  bool findParameterForPlane(Uv& uv, Vec& point, Vec const& queryPoint) const {
    constexpr double MOST = std::numeric_limits<double>::max();
    return findParameterForPlane(uv, point, queryPoint, {{-MOST, -MOST}, {MOST, MOST}});
  }
  bool findParameterForPlane(Uv& uv, Vec& point, Vec const& queryPoint,
                             BoundingBox<Uv> const& within) const;

 private:
  enum class Planarity { UNKNOWN, CURVED, PLANAR, SIMPLE_PLANE };
  /// Data about the present shape, and data of the evaluation features.
  struct Caches;
  Caches& caches() const {
    if (!m_caches) createCaches();  // A surface has no caches if it is new or was moved from.
    return *m_caches;
  }
  void createCaches() const;
  struct Known;
  Known& known() const;

  void setNet(ControlNet&& net, unsigned int flags);
  void setKnot(int axis, int i, double value);
  void setPeriodic(int axis, bool on, double period);
  NURBSSurface& clamp(int axis);

  /// Adds up to `count` copies of the knot t and returns the index of the knot.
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
  /// Returns the point and its derivatives at (u, v) before any transform is applied.
  template <int Order>
  Derivatives<Order> untransformedDerivativesAt(double u, double v) const;
  /// Returns the point and its derivatives at the parameter t of the isoline in the current slot.
  template <int Order>
  Derivatives<Order> derivativesAlong(double t) const;
  /// The derivatives that determine the tangent plane at a point. On a side of the domain that
  /// collapses to a point, they are taken from a point nearby.
  template <int Order>
  struct TangentData;
  template <int Order>
  TangentData<Order> tangentDataAt(double u, double v) const;
  template <int Order>
  TangentData<Order> tangentDataAlong(double t) const;
  /// Applies the transforms to an evaluated point and its derivatives. In a direction of degree 1,
  /// sets the second derivative to 0.
  void applyTransforms(std::span<Vec> values) const;
  /// Applies the transforms to a box in space, and returns a box that contains the result.
  BoundingBox<Vec> transformedBox(BoundingBox<Vec> const& box) const;

  void setFixed(int axis, double t, int mode) const;
  /// Computes the control points of an isoline, and those of the derivatives with respect to the
  /// fixed parameter.
  void makeIsoline(Isoline& isoline, int fixedAxis, double value, int numDerivatives) const;
  void evalIsoline(int fixedAxis, double value, std::span<double const> parameters,
                   std::span<Vec> points) const;
  /// Computes points of the isoline in the current slot, for the prepared parameters from the index
  /// `first` on. The feature EVAL_BEZIER must have been on when the isoline was set.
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
  /// Returns the index of the first and of the last knot interval that a box of the domain touches.
  Vec2<int> intervalsWithin(int axis, BoundingBox<Uv> const& box) const;

  void findInitialParameter(Uv& uv, Vec const& queryPoint, double tolerance,
                            BoundingBox<Uv> const& within, bool isNear) const;
  class StartSearch;
  /// Finds the start of a search for a closest point within the bounds u and v. Sets `uv` to the
  /// closest sample, or to the first one within the tolerance of the query point. With
  /// comparesCells, sets it to the closest point of the flat cells around the samples.
  ///
  /// With isNear, first checks the samples around the parameters that `uv` has before the call, and
  /// stops when those farther away are clearly worse. The parameters in `uv` are those of the
  /// search, as SearchBounds::toSearch returns them.
  void findStart(Uv& uv, Vec const& queryPoint, double tolerance, SearchBounds const& u,
                 SearchBounds const& v, bool isNear, bool comparesCells) const;

  void findOnIsoline(int axis, double& t, Vec& point, Vec const& queryPoint, double pointTolerance,
                     double sampleTolerance, bool startGiven) const;
  double findStartOnIsoline(int axis, Vec const& queryPoint, double tolerance) const;

  double measure(Array<double>& parameters, Array<Vec>& points, Array<Vec>* normals,
                 DomainCurve const& curve, Vec2<double> const& range, double tolerance) const;
  double isolineLength(int axis, double start, double end, double tolerance) const;
  /// Returns the area of the surface. Stops early when the sum reaches `enough`.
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
