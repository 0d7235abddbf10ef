// Normals, tangents, fundamental forms and curvatures of a surface.
//
// All of them are computed from derivatives. If a side of the domain collapses to a point, one of
// the tangents is zero there. Then the derivatives are taken from a point a little inside the
// domain.

#include <cmath>
#include <limits>

#include "shapekernel/curves/unit.h"
#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/surface_caches.h"

namespace pxg::geometry {

namespace {

/// Returns the length below which a tangent counts as zero, in the unit of the surface.
double tangentEpsilon(NURBSSurface const& surface) {
  return surface.nurbsEpsilon() * unitOf(surface);
}

}  // namespace

template <int Order>
struct NURBSSurface::Local {
  Derivatives<Order> d;
  // Tangents up to this length count as zero.
  double epsilon = std::numeric_limits<double>::epsilon();
  bool isMoved = false;  // true if the derivatives belong to a point nearby

  Vec const& point() const { return d[0]; }
  Vec tangentU() const { return d[1].normalized(epsilon); }
  Vec tangentV() const { return d[2].normalized(epsilon); }
  Vec normal() const {
    return tangentU().cross(tangentV()).normalized(std::numeric_limits<double>::epsilon());
  }

  void getForms(double& E, double& F, double& G, double& L, double& M, double& N) const {
    Vec const n = normal();
    E = d[1].dot(d[1]), F = d[1].dot(d[2]), G = d[2].dot(d[2]);
    L = d[4].dot(n), M = d[3].dot(n), N = d[5].dot(n);
  }
  void getCurvatures(double& mean, double& gaussian) const {
    double E, F, G, L, M, N;
    getForms(E, F, G, L, M, N);
    double const determinant = E * G - F * F;
    mean = determinant > 0 ? (E * N - 2 * F * M + G * L) * 0.5 / determinant : 0;
    gaussian = determinant > 0 ? (L * N - M * M) / determinant : 0;
  }
  void getIsolineCurvatures(double& alongU, double& alongV, double minSpeed) const {
    auto const curvature = [&](Vec const& d1, Vec const& d2) {
      double const speed = d1.length();
      bool const isKnown = speed > minSpeed && !isMoved;
      return isKnown ? d1.cross(d2).length() / (speed * speed * speed) : -1;
    };
    alongU = curvature(d[1], d[4]);
    alongV = curvature(d[2], d[5]);
  }
};

template <int Order>
auto NURBSSurface::localAt(double u, double v) const -> Local<Order> {
  Local<Order> local{derivativesAt<Order>(u, v)};
  if (!hasDegeneratedSides()) return local;
  double at[2] = {u, v};
  int const sides = degeneratedSidesOfParams(at[0], at[1], m_nurbsEpsilon);
  if (sides == 0) return local;

  Vec const point = local.point();
  local.epsilon = tangentEpsilon(*this);
  local.isMoved = true;
  bool const isOnSideOfV = sides & (DEGENERATED_V_MIN | DEGENERATED_V_MAX);
  double distance[2] = {m_nurbsEpsilon, m_nurbsEpsilon};
  for (int evaluations = 1;; ++evaluations) {
    local.d = derivativesAt<Order>(at[0], at[1]);
    int axis;
    if (!isOnSideOfV && local.tangentV() == Vec()) {
      axis = 0;
    } else if (local.tangentU() == Vec()) {
      axis = 1;
    } else {
      break;
    }
    if (evaluations == 8) break;
    double const first = m_net.axes[axis].knots.front(), last = m_net.axes[axis].knots.back();
    at[axis] = (first + last) * 0.5 > at[axis] ? first + distance[axis] : last - distance[axis];
    distance[axis] *= 4;
  }
  local.d[0] = point;
  return local;
}

template <int Order>
auto NURBSSurface::localAlong(double t) const -> Local<Order> {
  Local<Order> const local{derivativesAlong<Order>(t), tangentEpsilon(*this)};
  bool const isRegular = !(local.tangentU() == Vec()) && !(local.tangentV() == Vec());
  if (isRegular || !isFixedParameterEvalEnabled()) return local;
  Isoline const& isoline = caches().isolines[caches().currentIsoline];
  if (isoline.numDerivatives < 0) return local;
  return isoline.fixedAxis == 0 ? localAt<Order>(isoline.value, t)
                                : localAt<Order>(t, isoline.value);
}

void NURBSSurface::evalNormal(Vec& point, Vec& normal, double u, double v) const {
  auto const local = localAt<1>(u, v);
  point = local.point(), normal = local.normal();
}

void NURBSSurface::evalNormal(Vec& normal, double u, double v) const {
  normal = localAt<1>(u, v).normal();
}

void NURBSSurface::evalNormalFixedU(Vec& point, Vec& normal, double v) const {
  auto const local = localAlong<1>(v);
  point = local.point(), normal = local.normal();
}

void NURBSSurface::evalTangentSpace(Vec& point, Vec& normal, Vec& tangentU, Vec& tangentV, double u,
                                    double v) const {
  auto const local = localAt<1>(u, v);
  point = local.point(), normal = local.normal();
  tangentU = local.tangentU(), tangentV = local.tangentV();
}

void NURBSSurface::evalTangentSpace(Vec& normal, Vec& tangentU, Vec& tangentV, double u,
                                    double v) const {
  Vec point;
  evalTangentSpace(point, normal, tangentU, tangentV, u, v);
}

void NURBSSurface::evalFundamentalForms(Vec& point, Vec& normal, double& E, double& F, double& G,
                                        double& L, double& M, double& N, double u, double v) const {
  auto const local = localAt<2>(u, v);
  point = local.point(), normal = local.normal();
  local.getForms(E, F, G, L, M, N);
}

void NURBSSurface::evalFundamentalFormsFixedU(Vec& point, Vec& normal, double& E, double& F,
                                              double& G, double& L, double& M, double& N,
                                              double v) const {
  auto const local = localAlong<2>(v);
  point = local.point(), normal = local.normal();
  local.getForms(E, F, G, L, M, N);
}

void NURBSSurface::evalIsolineCurvatures(Vec& point, Vec& normal, double& alongU, double& alongV,
                                         double u, double v) const {
  auto const local = localAt<2>(u, v);
  point = local.point(), normal = local.normal();
  local.getIsolineCurvatures(alongU, alongV, tangentEpsilon(*this));
}

void NURBSSurface::evalIsolineCurvaturesFixedU(Vec& point, Vec& normal, double& alongU,
                                               double& alongV, double v) const {
  auto const local = localAlong<2>(v);
  point = local.point(), normal = local.normal();
  local.getIsolineCurvatures(alongU, alongV, tangentEpsilon(*this));
}

void NURBSSurface::evalMeanAndGaussianCurvature(Vec& point, Vec& normal, double& mean,
                                                double& gaussian, double u, double v) const {
  auto const local = localAt<2>(u, v);
  point = local.point(), normal = local.normal();
  local.getCurvatures(mean, gaussian);
}

void NURBSSurface::evalMeanAndGaussianCurvatureFixedU(Vec& point, Vec& normal, double& mean,
                                                      double& gaussian, double v) const {
  auto const local = localAlong<2>(v);
  point = local.point(), normal = local.normal();
  local.getCurvatures(mean, gaussian);
}

// Variants of the functions above, with fewer results or other arguments.

void NURBSSurface::evalGaussianCurvature(Vec& point, Vec& normal, double& gaussian, double u,
                                         double v) const {
  double mean;
  evalMeanAndGaussianCurvature(point, normal, mean, gaussian, u, v);
}

void NURBSSurface::evalGaussianCurvature(Vec& point, Vec& normal, double& gaussian,
                                         Uv const& uv) const {
  evalGaussianCurvature(point, normal, gaussian, uv.x, uv.y);
}

void NURBSSurface::evalGaussianCurvatureFixedU(Vec& point, Vec& normal, double& gaussian,
                                               double v) const {
  double mean;
  evalMeanAndGaussianCurvatureFixedU(point, normal, mean, gaussian, v);
}

void NURBSSurface::evalGaussianCurvatureFixedV(Vec& point, Vec& normal, double& gaussian,
                                               double u) const {
  evalGaussianCurvatureFixedU(point, normal, gaussian, u);
}

void NURBSSurface::evalMeanCurvature(Vec& point, Vec& normal, double& mean, double u,
                                     double v) const {
  double gaussian;
  evalMeanAndGaussianCurvature(point, normal, mean, gaussian, u, v);
}

void NURBSSurface::evalMeanCurvature(Vec& point, Vec& normal, double& mean, Uv const& uv) const {
  evalMeanCurvature(point, normal, mean, uv.x, uv.y);
}

void NURBSSurface::evalMeanCurvatureFixedU(Vec& point, Vec& normal, double& mean, double v) const {
  double gaussian;
  evalMeanAndGaussianCurvatureFixedU(point, normal, mean, gaussian, v);
}

void NURBSSurface::evalMeanCurvatureFixedV(Vec& point, Vec& normal, double& mean, double u) const {
  evalMeanCurvatureFixedU(point, normal, mean, u);
}

}  // namespace pxg::geometry
