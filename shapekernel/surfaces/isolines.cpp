// Isolines of a surface. The sums of control points along the fixed direction are computed once and
// stored. Each evaluation then needs only the sums along the other direction.

#include <algorithm>

#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/surface_caches.h"

namespace pxg::geometry {

namespace {

/// Computes the control points of an isoline. Each is a weighted sum of degree + 1 neighbouring
/// points of the control net, along the axis whose parameter is fixed. `start` is the index of the
/// first of these points on that axis.
///
/// `factors` holds the weights. The first degree + 1 of them give the control points of the isoline
/// itself. The next ones give those of its derivatives with respect to the fixed parameter.
template <typename Net>
void contract(Net const& net, int degree, std::size_t start, double const* factors,
              Isoline& isoline) {
  std::size_t const step = net.step(isoline.fixedAxis), next = net.step(1 - isoline.fixedAxis);
  int const numRows = isoline.numDerivatives + 1;
  isoline.points.assign(numRows * isoline.numPoints, {});
  for (std::size_t i = 0; i < isoline.numPoints; ++i) {
    for (int k = 0; k <= degree; ++k) {
      WeightedPoint const p = weightedPoint(net, (start + k) * step + i * next);
      for (int n = 0; n < numRows; ++n) {
        isoline.points[n * isoline.numPoints + i] += factors[n * (degree + 1) + k] * p;
      }
    }
  }
}

template <int Order>
DerivativeSums<Order> sumPoints(Isoline const& isoline, Axis const& along,
                                Array<double> const& unrolledKnots, double t) {
  auto const sum = [&](auto degree) {
    auto factors = makeRows<double, Order>(degree);
    int const start = isoline.isBezier
                          ? computeBezierFactors<Order>(along, t, degree, factors.data())
                          : along.computeFactors(t, Order, unrolledKnots, factors.data());
    return sumRows<Order>(degree, &isoline.points[start], isoline.numPoints, factors.data());
  };
  return withKnownDegree(along.degree, sum);
}

/// Computes points on the Bezier segments of an isoline. Remembers the segment of the last
/// parameter, because the next parameter usually lies on the same one.
template <typename D>
void evalSegments(D degree, Axis const& along, WeightedPoint const* curve, bool isRational,
                  std::span<double const> parameters, std::span<math::Vec3<double>> points) {
  auto factors = makeRows<double, 0>(degree);
  double start = 0, end = 0;
  WeightedPoint const* segment = curve;
  for (std::size_t i = 0; i < parameters.size(); ++i) {
    double const t = along.wrapped(parameters[i]);
    if (!(start < t && t <= end)) {
      int const interval = findIntervalBefore(t, along.knots);
      start = along.knots[interval], end = along.knots[interval + 1];
      segment = curve + interval * (degree + 1);
    }
    computeBernsteinFactors<0>(degree, (t - start) / (end - start), 0, factors.data());
    points[i] =
        divideByWeight<0>(sumRows<0>(degree, segment, 0, factors.data()), isRational).front();
  }
}

/// Computes points on the Bezier segments of an isoline if the degree is above 3. The polynomials
/// take most of the time then. So they are computed for up to four parameters at once, if these lie
/// on the same segment.
void evalSegments(int degree, Axis const& along, WeightedPoint const* curve, bool isRational,
                  std::span<double const> parameters, std::span<math::Vec3<double>> points) {
  constexpr std::size_t MOST = 4;
  using Four = double __attribute__((vector_size(MOST * sizeof(double))));
  auto factors = makeRows<Four, 0>(degree);
  double start = 0, end = 0;
  WeightedPoint const* segment = curve;
  for (std::size_t i = 0; i < parameters.size();) {
    Four fractions{};
    std::size_t count = 0;
    for (; count < MOST && i + count < parameters.size(); ++count) {
      double const t = along.wrapped(parameters[i + count]);
      if (!(start < t && t <= end)) {
        if (count > 0) break;
        int const interval = findIntervalBefore(t, along.knots);
        start = along.knots[interval], end = along.knots[interval + 1];
        segment = curve + interval * (degree + 1);
      }
      fractions[count] = (t - start) / (end - start);
    }
    computeBernsteinPolynomials(degree, fractions, factors.data());
    for (std::size_t k = 0; k < count; ++k, ++i) {
      WeightedPoint sum = factors[0][k] * segment[0];
      for (int j = 1; j <= degree; ++j) sum += factors[j][k] * segment[j];
      points[i] = divideByWeight<0>({sum}, isRational).front();
    }
  }
}

}  // namespace

PreparedParameters::PreparedParameters(Axis const& axis, std::span<double const> parameters)
    : length(axis.degree + 1),
      starts(parameters.size()),
      factors(parameters.size() * std::size_t(length)) {
  for (std::size_t i = 0; i < parameters.size(); ++i) {
    starts[i] = computeBezierFactors<0>(axis, parameters[i], axis.degree, &factors[i * length]);
  }
}

void NURBSSurface::evalIsoline(PreparedParameters const& parameters, std::size_t first,
                               std::span<Vec> points) const {
  WeightedPoint const* const curve = caches().isolines[caches().currentIsoline].points.data();
  for (std::size_t i = 0; i < points.size(); ++i) {
    points[i] =
        divideByWeight<0>(sumRows<0>(parameters.length - 1, curve + parameters.starts[first + i], 0,
                                     &parameters.factors[(first + i) * parameters.length]),
                          isRational())[0];
    applyTransforms({&points[i], 1});
  }
}

void NURBSSurface::enableFixedParameterEval(int numSlots) const {
  if (isEmpty()) return;
  caches().isolines.assign(std::max(numSlots, 1), {});
  caches().currentIsoline = 0;
}

void NURBSSurface::disableFixedParameterEval() const {
  caches().isolines.fullClear();
  caches().currentIsoline = 0;
}

int NURBSSurface::numFixedParameterSlots() const { return int(caches().isolines.size()); }
int NURBSSurface::currentFixedParameterSlot() const { return caches().currentIsoline; }

void NURBSSurface::setFixedParameterSlot(int slot) const {
  if (0 <= slot && slot < numFixedParameterSlots()) caches().currentIsoline = slot;
}

void NURBSSurface::setFixed(int axis, double t, int mode) const {
  if (!isFixedParameterEvalEnabled()) return;
  makeIsoline(caches().isolines[caches().currentIsoline], axis, t, mode & 2 ? 2 : mode != 0);
}

void NURBSSurface::makeIsoline(Isoline& isoline, int fixedAxis, double value,
                               int numDerivatives) const {
  Axis const& across = m_net.axes[fixedAxis];
  isoline.fixedAxis = fixedAxis;
  isoline.value = value;
  isoline.numDerivatives = numDerivatives;
  isoline.isBezier = isBezierEvalEnabled();
  double const t = across.wrapped(value);

  auto factors = makeRows<double, 2>(across.degree);
  if (isoline.isBezier) {
    BezierPatches const& patches = caches().patches;
    int const start = computeBezierFactors<2>(across, t, across.degree, factors.data());
    isoline.numPoints =
        fixedAxis == 0 ? patches.points.size() / patches.rowLength : patches.rowLength;
    contract(patches, across.degree, start, factors.data(), isoline);
  } else {
    Array<double> const& knots = caches().unrolledKnots[fixedAxis];
    int const start = across.computeFactors(t, 2, knots, factors.data());
    isoline.numPoints = m_net.axes[1 - fixedAxis].numPoints;
    contract(m_net, across.degree, start, factors.data(), isoline);
  }
}

void NURBSSurface::evalIsoline(int fixedAxis, double value, std::span<double const> parameters,
                               std::span<Vec> points) const {
  if (isEmpty()) {
    std::ranges::fill(points, Vec());
    return;
  }
  Isoline isoline;
  makeIsoline(isoline, fixedAxis, value, 0);
  Axis const& along = m_net.axes[1 - fixedAxis];
  if (isoline.isBezier) {
    withKnownDegree(along.degree, [&](auto degree) {
      evalSegments(degree, along, isoline.points.data(), isRational(), parameters, points);
    });
  } else {
    Array<double> const& knots = caches().unrolledKnots[1 - fixedAxis];
    for (std::size_t i = 0; i < parameters.size(); ++i) {
      double const t = along.wrapped(parameters[i]);
      points[i] = divideByWeight<0>(sumPoints<0>(isoline, along, knots, t), isRational()).front();
    }
  }
  if (!m_evalTransform && !m_shellEvalTransform) return;
  for (Vec& point : points) applyTransforms({&point, 1});
}

template <int Order>
Derivatives<Order> NURBSSurface::derivativesAlong(double t) const {
  if (!isFixedParameterEvalEnabled()) return {};
  Isoline const& isoline = caches().isolines[caches().currentIsoline];
  if (isoline.numDerivatives < 0) return {};
  int const axis = 1 - isoline.fixedAxis;
  if (isoline.numDerivatives < Order) {
    return axis == 1 ? derivativesAt<Order>(isoline.value, t)
                     : derivativesAt<Order>(t, isoline.value);
  }
  Axis const& along = m_net.axes[axis];
  Derivatives<Order> d = divideByWeight<Order>(
      sumPoints<Order>(isoline, along, caches().unrolledKnots[axis], along.wrapped(t)),
      isRational());
  // The derivatives with respect to the fixed parameter come first here. The result must begin with
  // those with respect to u, so the order is swapped if v is fixed.
  if (isoline.fixedAxis == 1) {
    if constexpr (Order >= 1) std::swap(d[1], d[2]);
    if constexpr (Order >= 2) std::swap(d[4], d[5]);
  }
  applyTransforms(d);
  return d;
}

template Derivatives<1> NURBSSurface::derivativesAlong<1>(double) const;
template Derivatives<2> NURBSSurface::derivativesAlong<2>(double) const;

void NURBSSurface::evalFixedU(Vec& point, double v) const { point = derivativesAlong<0>(v)[0]; }

void NURBSSurface::evalD1FixedU(Vec& point, Vec& du, Vec& dv, double v) const {
  auto const d = derivativesAlong<1>(v);
  point = d[0], du = d[1], dv = d[2];
}

void NURBSSurface::evalD2FixedU(Vec& point, Vec& du, Vec& dv, Vec& duv, Vec& duu, Vec& dvv,
                                double v) const {
  auto const d = derivativesAlong<2>(v);
  point = d[0], du = d[1], dv = d[2], duv = d[3], duu = d[4], dvv = d[5];
}

}  // namespace pxg::geometry
