// Points and partial derivatives of a surface.
//
// A point is a sum of weighted control points. They come from the Bezier patches if the feature
// EVAL_BEZIER is on, otherwise from the control net. The two cases differ only in the factors and
// in the index of the first point.

#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/surface_caches.h"

namespace pxg::geometry {

namespace {

/// Sums the control points from the index `start` on, multiplied by the factors for u and v.
template <int Order, typename Net, typename DegreeU, typename DegreeV>
inline DerivativeSums<Order> sumPoints(Net const& net, DegreeU degreeU, DegreeV degreeV,
                                       std::size_t start, double const* factorsU,
                                       double const* factorsV) {
  auto rows = makeRows<WeightedPoint, Order>(degreeV);
  for (int j = 0; j <= degreeV; ++j, start += net.step(1)) {
    for (int n = 0; n <= Order; ++n) {
      double const* const rowFactors = factorsU + n * (degreeU + 1);
      WeightedPoint sum = rowFactors[0] * weightedPoint(net, start);
      for (int i = 1; i <= degreeU; ++i) sum += rowFactors[i] * weightedPoint(net, start + i);
      rows[n * (degreeV + 1) + j] = sum;
    }
  }
  return sumRows<Order>(degreeV, rows.data(), degreeV + 1, factorsV);
}

template <int Order>
DerivativeSums<Order> sumNet(ControlNet const& net, Array<double> const* unrolled, double u,
                             double v) {
  int const degreeU = net.axes[0].degree, degreeV = net.axes[1].degree;
  auto factorsU = makeRows<double, Order>(degreeU), factorsV = makeRows<double, Order>(degreeV);
  int const i = net.axes[0].computeFactors(u, Order, unrolled[0], factorsU.data());
  int const j = net.axes[1].computeFactors(v, Order, unrolled[1], factorsV.data());
  return sumPoints<Order>(net, degreeU, degreeV, net.index(i, j), factorsU.data(), factorsV.data());
}

template <int Order>
DerivativeSums<Order> sumPatch(ControlNet const& net, BezierPatches const& patches, double u,
                               double v) {
  auto const sum = [&](auto degreeU, auto degreeV) {
    auto factorsU = makeRows<double, Order>(degreeU);
    auto factorsV = makeRows<double, Order>(degreeV);
    int const i = computeBezierFactors<Order>(net.axes[0], u, degreeU, factorsU.data());
    int const j = computeBezierFactors<Order>(net.axes[1], v, degreeV, factorsV.data());
    return sumPoints<Order>(patches, degreeU, degreeV, i + j * patches.step(1), factorsU.data(),
                            factorsV.data());
  };
  return withKnownDegree(net.axes[0].degree, [&](auto degreeU) {
    return withKnownDegree(net.axes[1].degree, [&](auto degreeV) { return sum(degreeU, degreeV); });
  });
}

/// Evaluates a surface at (u, v). The attribute makes the compiler inline all calls, which makes
/// second derivatives about a tenth faster.
template <int Order>
[[gnu::flatten]] Derivatives<Order> evaluate(ControlNet const& net, BezierPatches const& patches,
                                             Array<double> const* unrolled, double u, double v) {
  if (net.isEmpty()) return {};
  u = net.axes[0].wrapped(u);
  v = net.axes[1].wrapped(v);
  return divideByWeight<Order>(
      patches.isEmpty() ? sumNet<Order>(net, unrolled, u, v) : sumPatch<Order>(net, patches, u, v),
      net.isRational());
}

}  // namespace

void NURBSSurface::applyTransforms(std::span<Vec> values) const {
  // In a direction of degree 1 the second derivative is defined as 0, although on a rational
  // surface its exact value may differ.
  if (values.size() > 4 && degreeU() == 1) values[4] = {};
  if (values.size() > 5 && degreeV() == 1) values[5] = {};
  for (EvalTransform const* transform : {m_evalTransform.get(), m_shellEvalTransform.get()}) {
    if (!transform) continue;
    values[0] = transform->matrix().multAffineMatPoint(values[0]);
    for (Vec& d : values.subspan(1)) d = transform->matrix().multAffineMatDir(d);
  }
}

template <int Order>
Derivatives<Order> NURBSSurface::untransformedDerivativesAt(double u, double v) const {
  return evaluate<Order>(m_net, caches().patches, caches().unrolledKnots, u, v);
}
template Derivatives<0> NURBSSurface::untransformedDerivativesAt<0>(double, double) const;
template Derivatives<1> NURBSSurface::untransformedDerivativesAt<1>(double, double) const;

void NURBSSurface::eval(Vec& point, double u, double v) const {
  point = untransformedDerivativesAt<0>(u, v)[0];
  applyTransforms({&point, 1});
}

void NURBSSurface::evalD1(Vec& point, Vec& du, Vec& dv, double u, double v) const {
  auto d = untransformedDerivativesAt<1>(u, v);
  applyTransforms(d);
  point = d[0], du = d[1], dv = d[2];
}

void NURBSSurface::evalD2(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv, double u,
                          double v) const {
  auto d = untransformedDerivativesAt<2>(u, v);
  applyTransforms(d);
  point = d[0], du = d[1], dv = d[2], duv = d[3], duu = d[4], dvv = d[5];
}

}  // namespace pxg::geometry
