// Edits of a knot vector that keep the shape: insertion, removal, Bezier segments, higher degrees.
//
// The new control points are blends of the old ones, and the factors depend on the knots and the
// degree alone. So x, y, z and the weight, points in the plane and in space, a curve and all rows
// of a surface's net go through the same code, as numbers with a distance from one to the next.
//
// Knots are distinct ascending values with a multiplicity each. A value of multiplicity 0 isn't a
// knot: that is how a new value comes in before its first copy, and what a removal may leave.

#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>

#include "shapekernel/curves/knot_vector.h"

namespace pxg::geometry {

/// The control points of a curve, or the rows of a surface's net along the edited direction.
struct PointRows {
  struct Numbers {
    double* first = nullptr;
    int width = 0;               ///< numbers of a point that stand side by side
    std::ptrdiff_t step = 0;     ///< from a point to the next one of its row
    std::ptrdiff_t rowStep = 0;  ///< from a row to the next
  };

  Numbers points;     ///< coordinates, multiplied by the weight
  Numbers weights{};  ///< empty without weights, and where they follow the coordinates in points
  int rows = 1;
  bool rational = false;  ///< the last number of each point is its weight
};

struct KnotCopies {
  int knot;
  int copies;
};

/// Sets k to the knot within the tolerance of t, or lets t in with multiplicity 0. False when t
/// lies outside of the knots; k is then the nearest one.
template <typename Knots, typename Multiplicities>
bool findOrAddKnot(double t, double tolerance, Knots& knots, Multiplicities& multiplicities,
                   int& k) {
  int const last = int(knots.size()) - 1;
  int const above = int(std::lower_bound(knots.begin(), knots.end(), t) - knots.begin());
  k = above > last || (above > 0 && t - knots[above - 1] <= knots[above] - t) ? above - 1 : above;
  if (std::abs(t - knots[k]) <= tolerance) return true;
  if (above == 0 || above > last) return false;
  k = above;
  knots.insert(knots.begin() + k, t);
  multiplicities.insert(multiplicities.begin() + k, 0);
  return true;
}

/// Removes the values of multiplicity 0.
template <typename Knots, typename Multiplicities>
void dropVanishedKnots(Knots& knots, Multiplicities& multiplicities) {
  std::size_t kept = 0;
  for (std::size_t i = 0; i < knots.size(); ++i) {
    if (multiplicities[i] == 0) continue;
    knots[kept] = knots[i];
    multiplicities[kept++] = multiplicities[i];
  }
  knots.resize(kept);
  multiplicities.resize(kept);
}

/// What an insertion of listed knots adds: the copies that fit, in ascending order. A knot that is
/// listed twice counts once. Empty when the lists differ in length.
Array<KnotCopies> copiesThatFit(KnotVector const& vector, std::span<int const> knots,
                                std::span<int const> counts);

/// Adds copies of knots, listed in ascending order. Each row needs room for the added points.
/// Where a knot vector isn't clamped, a copy of its first or last knot repeats the end point.
void insertKnots(int degree, std::span<double const> knots, std::span<int> multiplicities,
                 std::span<KnotCopies const> added, PointRows const& points);

/// Takes copies of knots away, listed in ascending order, and returns how many points of each row
/// are left. The copies of a knot go one by one until a row would move by more than the tolerance,
/// measured over the weighted coordinates and the weight; copies above degree + 1 move nothing.
/// A knot whose left neighbour vanished is left alone.
int removeKnots(int degree, std::span<double const> knots, std::span<int> multiplicities,
                std::span<KnotCopies const> surplus, double tolerance, PointRows const& points);

/// Turns the degree + 1 control points that shape one knot interval into its Bezier points.
/// The interval lies in the valid domain; its last control point has the index
/// (sum of the multiplicities up to the interval's first knot) - 1.
void makeBezierSegment(int degree, std::span<double const> knots,
                       std::span<int const> multiplicities, int interval, PointRows const& segment);

/// Raises the degree of Bezier segments that share their end points. Each row needs room for
/// (degree + by) * segments + 1 points.
void elevateSegments(int degree, int by, int segments, PointRows const& points);

}  // namespace pxg::geometry
