// Edits of a knot vector that keep the shape of the curve or surface: knots are inserted or
// removed, intervals become Bezier segments, the degree rises.
//
// Each new control point is a weighted sum of old ones, and the factors depend only on the knots
// and the degree. So the same code handles curves and surfaces, in the plane and in space, with and
// without weights: it sees control points as plain numbers at regular distances in memory
// (PointRows).
//
// Knots are stored as distinct ascending values, each with its multiplicity. A value with
// multiplicity 0 has no effect. It occurs between two steps: a new knot gets its value first and
// its copies later, and a removed knot keeps its value until dropVanishedKnots is called.

#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>

#include "shapekernel/curves/knot_vector.h"

namespace pxg::geometry {

/// The location in memory of the control points that an edit of the knots changes. A curve has one
/// row of points. A surface has one row for each control point in the direction that isn't edited.
struct PointRows {
  struct Numbers {
    double* first = nullptr;
    int width = 0;  ///< how many adjacent numbers belong to one point
    /// Distance in memory from a point to the next one in its row, counted in doubles.
    std::ptrdiff_t step = 0;
    std::ptrdiff_t rowStep = 0;  ///< distance in memory from a row to the next, counted in doubles
  };

  Numbers points;  ///< the coordinates, multiplied by the weight
  /// The weights, if they are stored apart from the coordinates; otherwise empty.
  Numbers weights{};
  int rows = 1;
  /// True if points have weights: in `weights`, or as the last number of each point.
  bool rational = false;
};

/// A number of copies to add to the knot with the index `knot`, or to remove from it.
struct KnotCopies {
  int knot;
  int copies;
};

/// Finds the knot within the tolerance of t and sets k to its index. If there is none, inserts t as
/// a new knot with multiplicity 0.
///
/// Returns false if t lies outside the knots. Then k is the index of the nearest knot.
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

/// Removes the knots that have multiplicity 0.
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

/// Returns the knot copies that insertKnots may add when counts[i] copies are wanted of the knot
/// with the index knots[i]. Copies beyond the maximum multiplicity of a knot are left out.
///
/// The result is in ascending order. If a knot is listed twice, only the first entry counts. The
/// result is empty if the lists differ in length.
Array<KnotCopies> copiesThatFit(KnotVector const& vector, std::span<int const> knots,
                                std::span<int const> counts);

/// Adds the copies in `added` to existing knots, and computes the new control points. `added` must
/// be in ascending order of the knots. Each row of control points needs room for the added points.
/// If the knot vector isn't clamped, a new copy of its first or last knot only duplicates the first
/// or last control point.
void insertKnots(int degree, std::span<double const> knots, std::span<int> multiplicities,
                 std::span<KnotCopies const> added, PointRows const& points);

/// Removes the copies in `surplus` from their knots, and returns how many control points each row
/// still has. `surplus` must be in ascending order of the knots.
///
/// Copies of a knot are removed one at a time. No copy is removed if a row of control points would
/// move by more than the tolerance, measured over the weighted coordinates and the weight. Copies
/// above degree + 1 don't affect the shape and are always removed.
///
/// When a knot has lost all its copies, the next knot is skipped, even if `surplus` lists it. A
/// further call can remove it.
int removeKnots(int degree, std::span<double const> knots, std::span<int> multiplicities,
                std::span<KnotCopies const> surplus, double tolerance, PointRows const& points);

/// Replaces the degree + 1 control points of one knot interval by the Bezier points of the
/// interval. `segment` holds only these points. The interval must lie in the domain.
///
/// The last of the control points has the index n - 1, where n is the sum of the multiplicities of
/// all knots up to the first knot of the interval.
void makeBezierSegment(int degree, std::span<double const> knots,
                       std::span<int const> multiplicities, int interval, PointRows const& segment);

/// Raises the degree of adjacent Bezier segments by `by`. Neighbouring segments share their end
/// point. Each row of control points needs room for (degree + by) * segments + 1 points.
void elevateSegments(int degree, int by, int segments, PointRows const& points);

}  // namespace pxg::geometry
