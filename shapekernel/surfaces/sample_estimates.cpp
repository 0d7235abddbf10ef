#include "shapekernel/surfaces/sample_estimates.h"

#include <algorithm>
#include <cmath>

namespace pxg::geometry {

namespace {

using Vec = math::Vec3<double>;

SampleEstimates::Patch estimate(Vec const* points, int degreeU, int degreeV) {
  auto const at = [&](int i, int j) { return points[i + j * (degreeU + 1)]; };
  double slopeU = 0, slopeV = 0, bendU = 0, bendV = 0, twist = 0;  // squared
  auto const raise = [](double& largest, Vec const& difference) {
    largest = std::max(largest, difference.squaredLength());
  };
  for (int i = 0; i < degreeU; ++i) {
    for (int j = 0; j < degreeV; ++j) {
      Vec const p = at(i, j), nextU = at(i + 1, j), nextV = at(i, j + 1);
      raise(slopeU, nextU - p);
      raise(slopeV, nextV - p);
      raise(twist, at(i + 1, j + 1) - nextV - nextU + p);
      if (i + 2 <= degreeU) raise(bendU, at(i + 2, j) - 2.0 * nextU + p);
      if (j + 2 <= degreeV) raise(bendV, at(i, j + 2) - 2.0 * nextV + p);
    }
  }
  // The largest error of a chord is an eighth of the second derivative.
  double const mixed = double(degreeU) * degreeV * std::sqrt(twist);
  return {{(double(degreeU) * (degreeU - 1) * std::sqrt(bendU) + mixed) * 0.125,
           (double(degreeV) * (degreeV - 1) * std::sqrt(bendV) + mixed) * 0.125},
          {degreeU * std::sqrt(slopeU), degreeV * std::sqrt(slopeV)}};
}

}  // namespace

SampleEstimates::SampleEstimates(ControlNet const& net, BezierPatches const& bezierPatches) {
  if (net.isEmpty()) return;
  Axis const &u = net.axes[0], &v = net.axes[1];
  intervals[0].resize(u.numIntervals());
  intervals[1].resize(v.numIntervals());
  Array<Vec> points((u.degree + 1) * (v.degree + 1));
  for (int j = 0; j < v.numIntervals(); ++j) {
    for (int i = 0; i < u.numIntervals(); ++i) {
      Vec* out = points.data();
      for (int l = 0; l <= v.degree; ++l) {
        WeightedPoint const* const row =
            &bezierPatches.points[(j * (v.degree + 1) + l) * bezierPatches.rowLength];
        for (int k = 0; k <= u.degree; ++k) *out++ = row[i * (u.degree + 1) + k].euclidean();
      }
      Patch const patch = estimate(points.data(), u.degree, v.degree);
      patches.push_back(patch);
      intervals[0][i] = std::max(intervals[0][i], patch.bend[0]);
      intervals[1][j] = std::max(intervals[1][j], patch.bend[1]);
    }
  }
}

}  // namespace pxg::geometry
