// Arc lengths, and division of a curve into pieces of equal length.
//
// The length of a curve is measured on a polyline. Each knot interval first gets the number of
// samples that it needs for the tolerance. Then the samples are doubled until the length hardly
// changes.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/interval_samples.h"
#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

/// Fills the lists with the parameters and points of a polyline from t0 to t1, and returns its
/// length.
template <typename V>
template <typename Parameters, typename Points>
double NURBSCurve<V>::measure(Parameters& parameters, Points& points, double t0, double t1,
                              double tolerance) const {
  parameters.clear();
  points.clear();
  if (isEmpty() || !(t0 <= t1)) return 0;

  ManyPoints const manyPoints(*this);
  double length = 0;
  auto const add = [&](double t) {
    Point point;
    eval(point, t);
    if (!points.empty()) length += (point - points.back()).length();
    parameters.push_back(t);
    points.push_back(point);
  };
  auto const countOf = [&](int i) { return numSamplesForInterval(i, tolerance); };
  sampleIntervals(knots(), t0, t1, countOf, add);

  // Inserts a new sample between every two neighbouring samples. The loop works in place from the
  // back: sample i moves to index 2 i, and the new sample before it gets index 2 i - 1.
  for (;;) {
    std::size_t const n = points.size();
    parameters.resize(2 * n - 1);
    points.resize(2 * n - 1);
    double refined = 0;
    for (std::size_t i = n - 1; i > 0; --i) {
      double const t = (parameters[i - 1] + parameters[i]) * 0.5;
      Point middle;
      eval(middle, t);
      refined += (middle - points[i - 1]).length() + (points[i] - middle).length();
      parameters[2 * i] = parameters[i];
      points[2 * i] = points[i];
      parameters[2 * i - 1] = t;
      points[2 * i - 1] = middle;
    }
    double const change = std::abs(refined - length);
    double const noise = 4 * std::numeric_limits<double>::epsilon() * refined;
    length = refined;
    if (!(change > tolerance && change > noise) || points.size() > MOST_SAMPLES) {
      return length;
    }
  }
}

template <typename V>
double NURBSCurve<V>::arcLength(Array<double>& parameters, Array<Point>& points, double t0,
                                double t1, double tolerance) const {
  return measure(parameters, points, t0, t1, tolerance);
}

template <typename V>
double NURBSCurve<V>::arcLength(Array<double>& parameters, Array<Point>& points,
                                double tolerance) const {
  Vec2<double> const domain = domainRange();
  return measure(parameters, points, domain.x, domain.y, tolerance);
}

template <typename V>
double NURBSCurve<V>::arcLength(double t0, double t1, double tolerance) const {
  SmallArray<double, 64> parameters;
  SmallArray<Point, 64> points;
  return measure(parameters, points, t0, t1, tolerance);
}

template <typename V>
double NURBSCurve<V>::arcLength(double tolerance) const {
  Vec2<double> const domain = domainRange();
  return arcLength(domain.x, domain.y, tolerance);
}

template <typename V>
void NURBSCurve<V>::arcLengthParametrizationCommon(Array<double>& breaks, double t0, double t1,
                                                   bool cutAtCorners) const {
  breaks.push_back(t0);
  if (cutAtCorners) {
    double const a = wrapped(t0) + m_nurbsEpsilon, b = wrapped(t1) - m_nurbsEpsilon;
    for (double corner : g1Discontinuities()) {
      if (a < corner && corner < b) breaks.push_back(corner);
    }
  }
  breaks.push_back(t1);
}

template <typename V>
void NURBSCurve<V>::arcLengthParametrization(Array<double>& parameters, Array<int>& pieceStarts,
                                             double step, double tolerance, double t0, double t1,
                                             bool cutAtCorners) const {
  if (isEmpty() || !(step > 0) || !(t0 <= t1)) return;
  ManyPoints const manyPoints(*this);
  Array<double> breaks, samples;
  Array<Point> points;
  arcLengthParametrizationCommon(breaks, t0, t1, cutAtCorners);
  parameters.reserve(128);
  int left = MOST_SAMPLES;
  for (std::size_t piece = 1; piece < breaks.size(); ++piece) {
    double const length = measure(samples, points, breaks[piece - 1], breaks[piece], tolerance);
    double const count = std::min<double>(length / step + 0.5, left);
    int const n = count >= 1 ? int(count) : 0;
    left -= n;
    pieceStarts.push_back(int(parameters.size()));
    parameters.push_back(breaks[piece - 1]);

    double const pieceLength = length / n;
    double ahead = pieceLength;  // distance from the start of the chord to the next division point
    int divided = 1;
    for (std::size_t i = 1; i < points.size() && divided < n; ++i) {
      double const chord = (points[i] - points[i - 1]).length();
      for (; chord > ahead && divided < n; ahead += pieceLength, ++divided) {
        double const f = ahead / chord;
        double t = (1 - f) * samples[i - 1] + f * samples[i];
        Point point;
        findParameter(t, point, (1 - f) * points[i - 1] + f * points[i], tolerance, tolerance,
                      true);
        parameters.push_back(t);
      }
      ahead -= chord;
    }
    if (n > 0) parameters.push_back(breaks[piece]);
  }
  pieceStarts.push_back(int(parameters.size()) - 1);
  parameters.back() = t1;
}

template <typename V>
void NURBSCurve<V>::arcLengthParametrization(Array<double>& parameters, Array<int>& pieceStarts,
                                             double step, double tolerance,
                                             bool cutAtCorners) const {
  Vec2<double> const domain = domainRange();
  arcLengthParametrization(parameters, pieceStarts, step, tolerance, domain.x, domain.y,
                           cutAtCorners);
}

}  // namespace pxg::geometry
