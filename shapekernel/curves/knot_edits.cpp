#include "shapekernel/curves/knot_edits.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "shapekernel/curves/knot_vector.h"
#include "shapekernel/foundation/small_array.h"

namespace pxg::geometry {

namespace {

/// Computes a * point i + b * point j in each row of control points, and stores the result as point
/// `to` of the row. Does the same with the weights.
void blend(PointRows const& rows, std::ptrdiff_t to, double a, std::ptrdiff_t i, double b,
           std::ptrdiff_t j) {
  for (PointRows::Numbers const& numbers : {rows.points, rows.weights}) {
    for (int row = 0; row < rows.rows && numbers.width > 0; ++row) {
      double* const first = numbers.first + row * numbers.rowStep;
      double* const result = first + to * numbers.step;
      double const* const p = first + i * numbers.step;
      double const* const q = first + j * numbers.step;
      for (int c = 0; c < numbers.width; ++c) result[c] = a * p[c] + b * q[c];
    }
  }
}

void copyPoint(PointRows const& rows, std::ptrdiff_t to, std::ptrdiff_t from) {
  for (PointRows::Numbers const& numbers : {rows.points, rows.weights}) {
    for (int row = 0; row < rows.rows && numbers.width > 0; ++row) {
      double* const first = numbers.first + row * numbers.rowStep;
      std::copy_n(first + from * numbers.step, numbers.width, first + to * numbers.step);
    }
  }
}

/// The knots on the left and right of a position in the knot vector, nearest first. Each knot is
/// repeated as often as its multiplicity says. Beyond an end of the vector the end knot is
/// repeated.
class Neighbours {
 public:
  /// Collects `count` knots to the left, starting with knot `below`, and `count` knots to the
  /// right, starting with knot `above`.
  Neighbours(std::span<double const> knots, std::span<int const> multiplicities, int below,
             int above, int count)
      : m_count(std::max(count, 0)), m_values(2 * std::size_t(m_count)) {
    fill(m_values.data(), knots, multiplicities, below, -1);
    fill(m_values.data() + m_count, knots, multiplicities, above, 1);
  }

  double left(int i) const { return m_values[i]; }
  double right(int i) const { return m_values[m_count + i]; }

 private:
  void fill(double* out, std::span<double const> knots, std::span<int const> multiplicities, int k,
            int direction) const {
    int const last = static_cast<int>(knots.size()) - 1;
    for (int missing = m_count; missing > 0; k += direction) {
      bool const past = k < 0 || k > last;
      int const copies = past ? missing : std::min(missing, multiplicities[k]);
      out = std::fill_n(out, copies, knots[std::clamp(k, 0, last)]);
      missing -= copies;
    }
  }

  int m_count;
  SmallArray<double, 16> m_values;
};

/// When a copy of the knot t is inserted, each new control point is a weighted mean of two
/// neighbouring old points. Returns the factor of the right old point.
///
/// `blends` is the number of new points: the degree less the multiplicity that the knot had before.
/// `i` selects the new point: it is the number of new points to the right of it.
double factorOfRightPoint(Neighbours const& n, double t, int blends, int i) {
  return (t - n.left(i)) / (n.right(blends - 1 - i) - n.left(i));
}

/// Removes points from rows without moving all later points each time. The removed points leave a
/// gap of m_gap points behind the first m_numFinal points. Later points are moved across the gap
/// only when they are needed.
class ShrinkingRows {
 public:
  ShrinkingRows(PointRows const& points, int count) : m_points(points), m_count(count) {}

  int count() const { return m_count; }

  /// Moves points across the gap, so that each point with an index below `end` is stored at this
  /// index. Has to be called before these points are read or removed.
  void moveToFinalIndex(int end) {
    if (m_gap == 0) m_numFinal = std::max(m_numFinal, end);
    for (; m_numFinal < end; ++m_numFinal) copyPoint(m_points, m_numFinal, m_numFinal + m_gap);
  }

  /// Removes point i, which must be one of those that `moveToFinalIndex` has moved.
  void drop(int i) {
    for (; i + 1 < m_numFinal; ++i) copyPoint(m_points, i, i + 1);
    --m_numFinal;
    --m_count;
    ++m_gap;
  }

 private:
  PointRows const& m_points;
  int m_count;
  int m_numFinal = 0;
  int m_gap = 0;
};

/// Returns whether a knot copy may be removed. The error of the removal is the sum of factors[i] *
/// point (first + i). It must not be longer than the tolerance in any row of control points.
///
/// On a rational curve, the removal may create a control point with a negative weight. The function
/// returns false in this case, too. This weight is the sum of only the terms from the index `right`
/// on, with the opposite sign.
bool isWithinTolerance(PointRows const& rows, int first, std::span<double const> factors, int right,
                       double tolerance) {
  PointRows::Numbers const& last = rows.weights.width > 0 ? rows.weights : rows.points;
  for (int row = 0; row < rows.rows; ++row) {
    double squared = 0;
    for (PointRows::Numbers const& numbers : {rows.points, rows.weights}) {
      for (int c = 0; c < numbers.width; ++c) {
        double const* value = numbers.first + row * numbers.rowStep + first * numbers.step + c;
        double sum = 0;
        for (double factor : factors) {
          sum += factor * *value;
          value += numbers.step;
        }
        squared += sum * sum;
      }
    }
    if (!(std::sqrt(squared) <= tolerance)) return false;
    if (!rows.rational) continue;

    double weight = 0;
    for (int i = right; i < static_cast<int>(factors.size()); ++i) {
      weight -=
          factors[i] * last.first[row * last.rowStep + (first + i) * last.step + last.width - 1];
    }
    if (weight < 0) return false;
  }
  return true;
}

/// Removes one copy of an inner knot if the curve then moves by no more than the tolerance;
/// otherwise returns false and changes nothing. The last control point that the copy affects has
/// the index end - 2. The check also reads the point end - 1.
///
/// The insertion of a knot replaces some control points by weighted means of neighbouring ones.
/// This function reverses that: from the present points it computes the points before the
/// insertion, once from the left end and once from the right end. If the knot isn't needed, both
/// results agree in the middle. The difference between the two results is a weighted sum of the
/// present points, so it is checked before any point is changed.
bool removeCopy(int degree, double t, int multiplicity, Neighbours const& neighbours, int end,
                double tolerance, PointRows const& points, ShrinkingRows& rows) {
  int const blends = degree - multiplicity + 1;
  int const first = end - blends - 2;
  if (first < 0 || end > rows.count()) return false;
  rows.moveToFinalIndex(end);

  // When the knot was inserted, each of the points from first + 1 to first + blends was computed as
  // a weighted mean of two neighbouring points. rightFactors[i] is the factor of the right
  // neighbour for the point first + 1 + i.
  SmallArray<double, 8> rightFactors(blends);
  SmallArray<double, 8> factors(std::size_t(blends) + 2);
  for (int i = 0; i < blends; ++i) {
    rightFactors[i] = factorOfRightPoint(neighbours, t, blends, blends - 1 - i);
  }

  int const half = blends / 2;
  bool const odd = blends % 2 != 0;
  double factor = odd ? rightFactors[half] - 1 : 1;
  for (int i = half - 1; i >= 0; --i) {
    factors[i + 1] = factor / rightFactors[i];
    factor *= (rightFactors[i] - 1) / rightFactors[i];
  }
  factors[0] = factor;
  factor = odd ? -rightFactors[half] : -1;
  for (int i = blends - half; i < blends; ++i) {
    factors[i + 1] = factor / (1 - rightFactors[i]);
    factor *= rightFactors[i] / (rightFactors[i] - 1);
  }
  factors[blends + 1] = factor;
  if (odd) factors[half + 1] = 1;
  int const right = odd ? blends + 2 : half + 1;
  if (!isWithinTolerance(points, first, {factors.data(), factors.size()}, right, tolerance))
    return false;

  // Computes the control points that the curve has without the knot copy. Starts at both ends of
  // the affected points and proceeds towards the middle. One old point is left over where the two
  // sides meet, and is dropped.
  //
  // Each point is computed by a division: on the left side by its factor in rightFactors, on the
  // right side by 1 minus this factor. The two sides meet where the factors fall below 0.5, so that
  // no divisor is smaller than 0.5. Otherwise rounding errors would grow where knots lie close
  // together.
  auto const isLeft = [](double rightFactor) { return rightFactor >= 0.5; };
  int const numLeft = int(std::count_if(rightFactors.begin(), rightFactors.end(), isLeft));
  int const spare = std::max(numLeft - 1, std::min(0, blends - 1));
  int const firstBlend = first + 1;
  for (int i = 0; i < spare; ++i) {
    int const point = firstBlend + i;
    blend(points, point, 1 / rightFactors[i], point, 1 - 1 / rightFactors[i], point - 1);
  }
  for (int i = blends - 1; i > spare; --i) {
    int const point = firstBlend + i;
    double const inverse = 1 / (1 - rightFactors[i]);
    blend(points, point, inverse, point, 1 - inverse, point + 1);
  }
  rows.drop(firstBlend + spare);
  return true;
}

/// Removes one copy of the first or last knot, together with the control point next to the end
/// point, if these two points lie within the tolerance of each other. Returns false if they don't,
/// or if no knot interval would be left. `remaining` is the knot vector without the copy.
bool removeEndCopy(KnotVector const& remaining, bool atStart, double tolerance,
                   PointRows const& points, ShrinkingRows& rows) {
  static constexpr double DIFFERENCE[] = {1, -1};
  int const first = atStart ? 0 : rows.count() - 2;
  if (remaining.firstValid() >= remaining.lastValid()) return false;
  rows.moveToFinalIndex(first + 2);
  if (!isWithinTolerance(points, first, DIFFERENCE, 2, tolerance)) return false;
  rows.drop(atStart ? 1 : first);
  return true;
}

}  // namespace

Array<KnotCopies> copiesThatFit(KnotVector const& vector, std::span<int const> knots,
                                std::span<int const> counts) {
  Array<KnotCopies> added;
  if (knots.size() != counts.size()) return added;
  for (std::size_t i = 0; i < counts.size(); ++i) {
    int const k = knots[i];
    if (k < 0 || k >= int(vector.knots.size())) continue;
    int const copies = std::min(counts[i], vector.maxMultiplicity(k) - vector.multiplicities[k]);
    if (copies > 0) added.push_back({k, copies});
  }
  std::stable_sort(added.begin(), added.end(), [](auto& a, auto& b) { return a.knot < b.knot; });
  added.erase(
      std::unique(added.begin(), added.end(), [](auto& a, auto& b) { return a.knot == b.knot; }),
      added.end());
  return added;
}

void insertKnots(int degree, std::span<double const> knots, std::span<int> multiplicities,
                 std::span<KnotCopies const> added, PointRows const& points) {
  int missing = 0;
  for (KnotCopies const& entry : added) missing += entry.copies;

  // Adds the copies from right to left, so that the control points on the right are moved only
  // once. `missing` is the number of copies that are still to be added. The points from the index
  // `moved` on have already been moved up, which leaves `missing` free indices before them. Each
  // added copy fills one of these.
  int index = std::accumulate(multiplicities.begin(), multiplicities.end(), 0);
  int count = index - degree - 1;
  int moved = count;
  int k = static_cast<int>(knots.size());
  for (auto entry = added.rbegin(); entry != added.rend(); ++entry) {
    while (k > entry->knot) index -= multiplicities[--k];
    // Here `index` is the number of knots before knot k, counted with their multiplicities.
    double const t = knots[k];
    Neighbours const neighbours(knots, multiplicities, k - 1, k + 1, degree - multiplicities[k]);
    for (int copy = 0; copy < entry->copies; ++copy) {
      int const same = std::clamp(index + multiplicities[k] - 1 - degree, 0, count - 1);
      while (moved > same) {
        --moved;
        copyPoint(points, moved + missing, moved);
      }
      int const blends = degree - multiplicities[k];
      for (int i = moved; i <= std::max(same, std::min(index - 1, count - 1)); ++i) {
        int const newIndex = i + missing;
        if (i <= same) {
          copyPoint(points, newIndex - 1, newIndex);
        } else {
          double const a = factorOfRightPoint(neighbours, t, blends, index - 1 - i);
          blend(points, newIndex - 1, 1 - a, newIndex - 1, a, newIndex);
        }
      }
      ++multiplicities[k];
      ++count;
      --missing;
    }
  }
}

int removeKnots(int degree, std::span<double const> knots, std::span<int> multiplicities,
                std::span<KnotCopies const> surplus, double tolerance, PointRows const& points) {
  int const last = static_cast<int>(knots.size()) - 1;
  ShrinkingRows rows(points,
                     std::accumulate(multiplicities.begin(), multiplicities.end(), -degree - 1));
  int index = 0;  // the number of knots before knot k, counted with their multiplicities
  int k = 0;
  int vanished = -1;
  for (KnotCopies const& entry : surplus) {
    while (k < entry.knot) index += multiplicities[k++];
    if (vanished >= 0 && vanished == k - 1) continue;

    int& multiplicity = multiplicities[k];
    Neighbours const neighbours(knots, multiplicities, k - 1, k + 1, degree);
    for (int copy = std::min(entry.copies, multiplicity); copy > 0; --copy) {
      bool removed = true;
      if (multiplicity > degree + 1) {
        // Removes the knot copy without a check of the tolerance. With a multiplicity above degree
        // + 1, one of the control points doesn't affect the shape.
        rows.moveToFinalIndex(index + 1);
        rows.drop(index);
      } else if (k == 0 || k == last) {
        --multiplicity;
        removed = removeEndCopy({degree, knots, multiplicities}, k == 0, tolerance, points, rows);
        ++multiplicity;
      } else {
        removed = removeCopy(degree, knots[k], multiplicity, neighbours, index + 1, tolerance,
                             points, rows);
      }
      if (!removed) break;
      if (--multiplicity == 0) vanished = k;
    }
  }
  rows.moveToFinalIndex(rows.count());
  return rows.count();
}

void makeBezierSegment(int degree, std::span<double const> knots,
                       std::span<int const> multiplicities, int interval,
                       PointRows const& segment) {
  // Nothing to do if the interval is a Bezier segment already, as in most curves.
  if (std::min(multiplicities[interval], multiplicities[interval + 1]) >= degree) return;
  double const a = knots[interval], b = knots[interval + 1];
  Neighbours const neighbours(knots, multiplicities, interval, interval + 1, degree);

  // Repeats the first knot of the interval until its multiplicity is the degree, then does the same
  // with the second knot. The control points of the interval are its Bezier points then.
  for (int copy = 1; copy <= degree; ++copy) {
    for (int i = 0; i <= degree - copy; ++i) {
      double const below = neighbours.left(degree - copy - i), above = neighbours.right(i);
      if (below == a) continue;
      double const factor = (a - below) / (above - below);
      blend(segment, i, 1 - factor, i, factor, i + 1);
    }
  }
  for (int copy = 1; copy < degree; ++copy) {
    for (int i = degree; i > copy; --i) {
      double const above = neighbours.right(i - copy);
      if (above == b) continue;
      double const factor = (b - a) / (above - a);
      blend(segment, i, 1 - factor, i - 1, factor, i);
    }
  }
}

void elevateSegments(int degree, int by, int segments, PointRows const& points) {
  for (int s = segments - 1; s >= 0; --s) {
    int const start = s * (degree + by);
    for (int i = degree; i >= 0; --i) copyPoint(points, start + i, s * degree + i);
    for (int d = degree + 1; d <= degree + by; ++d) {
      copyPoint(points, start + d, start + d - 1);
      for (int i = d - 1; i > 0; --i) {
        double const factor = static_cast<double>(i) / d;
        blend(points, start + i, 1 - factor, start + i, factor, start + i - 1);
      }
    }
  }
}

}  // namespace pxg::geometry
