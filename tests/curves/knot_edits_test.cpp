#include "shapekernel/curves/knot_edits.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <vector>

namespace pxg::geometry {
namespace {

/// A B-spline whose control points have three numbers each. It is evaluated by the definition of
/// the basis functions.
struct Spline {
  int degree;
  std::vector<double> knots;
  std::vector<int> multiplicities;
  std::vector<double> points;

  int numPoints() const {
    return std::accumulate(multiplicities.begin(), multiplicities.end(), -degree - 1);
  }
  /// Adds room for more points. It is filled with NaN, so that any use of it would be noticed in
  /// the result.
  PointRows rows(int more = 0) {
    points.resize(3 * std::size_t(numPoints() + more), std::nan(""));
    return {{points.data(), 3, 3, 0}};
  }
  std::vector<double> unrolled() const {
    std::vector<double> u;
    for (std::size_t i = 0; i < knots.size(); ++i) u.insert(u.end(), multiplicities[i], knots[i]);
    return u;
  }
  static double basis(std::vector<double> const& u, int i, int p, double t) {
    if (p == 0) return u[i] <= t && t < u[i + 1];
    double value = 0;
    if (u[i + p] > u[i]) value += (t - u[i]) / (u[i + p] - u[i]) * basis(u, i, p - 1, t);
    if (u[i + p + 1] > u[i + 1]) {
      value += (u[i + p + 1] - t) / (u[i + p + 1] - u[i + 1]) * basis(u, i + 1, p - 1, t);
    }
    return value;
  }
  std::vector<double> at(double t) const {
    std::vector<double> const u = unrolled();
    std::vector<double> sum(3);
    for (int i = 0; i < numPoints(); ++i) {
      double const b = basis(u, i, degree, t);
      for (int c = 0; b != 0 && c < 3; ++c) sum[c] += b * points[3 * i + c];
    }
    return sum;
  }
};

Spline makeSpline(int degree, std::vector<double> knots, std::vector<int> multiplicities) {
  Spline spline{degree, std::move(knots), std::move(multiplicities), {}};
  for (int i = 0; i < spline.numPoints(); ++i) {
    spline.points.insert(spline.points.end(), {i + 0.3 * (i % 3), (i * i) % 7 - 2.0, 1.0 + i % 2});
  }
  return spline;
}

void expectSameShape(Spline const& a, Spline const& b, double start, double end) {
  for (int i = 0; i < 50; ++i) {
    double const t = start + (end - start) * i / 50;
    std::vector<double> const p = a.at(t), q = b.at(t);
    for (int c = 0; c < 3; ++c) ASSERT_NEAR(p[c], q[c], 1e-11) << "at " << t;
  }
}

std::vector<Spline> const SPLINES = {
    makeSpline(1, {0, 1, 2.5, 3}, {2, 1, 1, 2}),
    makeSpline(2, {0, 0.25, 0.5, 1}, {3, 1, 2, 3}),
    makeSpline(3, {0, 1, 1.5, 3, 4}, {4, 1, 2, 3, 4}),
    makeSpline(3, {0, 1, 2, 3, 4, 5.5, 6, 7}, {1, 1, 1, 1, 1, 1, 1, 1}),
    makeSpline(5, {0, 1, 2, 3}, {6, 2, 5, 6}),
    makeSpline(3, {0, 1, 2}, {5, 6, 6}),  // more copies of each knot than a cubic curve needs
    makeSpline(9, {0, 1, 2}, {10, 3, 10}),
};

/// Returns the domain. It lies between the first and the last knot at which the number of copies,
/// counted from either end, exceeds the degree.
std::pair<double, double> domain(Spline const& s) {
  std::vector<double> const u = s.unrolled();
  return {u[s.degree], u[u.size() - 1 - s.degree]};
}

TEST(KnotEdits, InsertedKnotsKeepTheShapeAndCanBeRemovedAgain) {
  for (Spline const& original : SPLINES) {
    auto const [start, end] = domain(original);
    // Adds one copy of every inner knot whose multiplicity allows it, and two copies of a new knot
    // in each interval.
    Spline refined = original;
    std::vector<KnotCopies> added;
    int total = 0;
    for (int i = int(refined.knots.size()) - 1; i > 0; --i) {
      refined.knots.insert(refined.knots.begin() + i,
                           0.3 * refined.knots[i] + 0.7 * refined.knots[i - 1]);
      refined.multiplicities.insert(refined.multiplicities.begin() + i, 0);
    }
    for (int i = 1; i + 1 < int(refined.knots.size()); ++i) {
      int const copies = std::clamp(original.degree - refined.multiplicities[i], 0, i % 2 ? 2 : 1);
      if (copies > 0) added.push_back({i, copies});
      total += copies;
    }
    PointRows const rows = refined.rows(total);
    insertKnots(refined.degree, refined.knots, refined.multiplicities, added, rows);
    ASSERT_EQ(refined.points.size(), 3 * std::size_t(refined.numPoints()));
    expectSameShape(original, refined, start, end);

    // The original points can't be restored outside the domain, so curves that aren't clamped are
    // skipped.
    if (original.multiplicities[0] <= original.degree) continue;
    // A knot isn't removed if the knot before it was removed completely in the same call. So a
    // second call is needed.
    for (int call = 0; call < 2; ++call) {
      removeKnots(refined.degree, refined.knots, refined.multiplicities, added, 1e-9,
                  refined.rows());
    }
    int const left = refined.numPoints();
    EXPECT_EQ(left, original.numPoints());
    expectSameShape(original, refined, start, end);
    for (int i = 0; i < 3 * left; ++i) {
      EXPECT_NEAR(refined.points[i], original.points[i], 1e-9);
    }
  }
}

TEST(KnotEdits, AKnotThatTheShapeNeedsStays) {
  for (Spline const& original : SPLINES) {
    Spline edited = original;
    for (int k = 1; k + 1 < int(edited.knots.size()); ++k) {
      KnotCopies const all{k, std::min(edited.multiplicities[k], edited.degree + 1)};
      int const expected = std::min(edited.multiplicities[k], edited.degree + 1);
      removeKnots(edited.degree, edited.knots, edited.multiplicities, {&all, 1}, 1e-9,
                  edited.rows());
      EXPECT_EQ(edited.multiplicities[k], expected);
    }
    expectSameShape(original, edited, domain(original).first, domain(original).second);
  }
}

TEST(KnotEdits, RemovalStopsWhereOneRowWouldMove) {
  // Three rows of points, stored as columns. Two rows are straight and don't need the middle knot,
  // but the third one does.
  double const straight[] = {0, 1, 2}, bent[] = {0, 1, 5};
  std::vector<double> net;
  for (int i = 0; i < 3; ++i) net.insert(net.end(), {straight[i], 2 * straight[i], bent[i]});
  std::vector<double> const before = net;
  std::vector<double> const knots = {0, 1, 2};
  std::vector<int> multiplicities = {2, 1, 2};
  KnotCopies const middle{1, 1};
  PointRows rows{{net.data(), 1, 3, 1}, {}, 3};
  EXPECT_EQ(removeKnots(1, knots, multiplicities, {&middle, 1}, 1.4, rows), 3);
  EXPECT_EQ(net, before);
  EXPECT_EQ(removeKnots(1, knots, multiplicities, {&middle, 1}, 1.6, rows), 2);
  EXPECT_EQ(multiplicities, (std::vector<int>{2, 0, 2}));
  EXPECT_EQ(std::vector<double>(net.begin(), net.begin() + 6),
            (std::vector<double>{0, 0, 0, 2, 4, 5}));
}

TEST(KnotEdits, BezierSegmentsHaveTheShapeOfTheirInterval) {
  for (Spline const& spline : SPLINES) {
    auto const [start, end] = domain(spline);
    int last = -1;
    for (int k = 0; k + 1 < int(spline.knots.size()); ++k) {
      last += spline.multiplicities[k];
      if (spline.knots[k] < start || spline.knots[k + 1] > end) continue;
      Spline segment{spline.degree,
                     {spline.knots[k], spline.knots[k + 1]},
                     {spline.degree + 1, spline.degree + 1},
                     {spline.points.begin() + 3 * (last - spline.degree),
                      spline.points.begin() + 3 * (last + 1)}};
      makeBezierSegment(spline.degree, spline.knots, spline.multiplicities, k, segment.rows());
      expectSameShape(spline, segment, spline.knots[k], spline.knots[k + 1]);
    }
  }
}

TEST(KnotEdits, ElevatedSegmentsKeepTheirShape) {
  for (int by : {1, 2, 5}) {
    Spline const original = makeSpline(2, {0, 1, 2, 4}, {3, 2, 2, 3});
    Spline elevated = original;
    PointRows const rows = elevated.rows(3 * by);
    elevateSegments(2, by, 3, rows);
    elevated.degree += by;
    elevated.multiplicities = {3 + by, 2 + by, 2 + by, 3 + by};
    expectSameShape(original, elevated, 0, 4);
  }
}

}  // namespace
}  // namespace pxg::geometry
