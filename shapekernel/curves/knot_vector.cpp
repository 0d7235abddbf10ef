/*
 * Checks and repairs knot data, then answers index questions about it. The domain limits come from
 * running sums of multiplicities alone, so numDefinedPoints can use them without knot values, and
 * findValidInterval clamps its search result to them. Unrolled positions count each knot as often
 * as its multiplicity.
 */
#include "shapekernel/curves/knot_vector.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "shapekernel/curves/binomials.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

int numDefinedPoints(int degree, std::span<int const> multiplicities) {
  if (degree < 0 || degree > BinomialFactors<double>::MAX_ROW || multiplicities.size() < 2) {
    return 0;
  }
  long long count = -degree - 1;
  for (int m : multiplicities) {
    if (m < 1) return 0;
    count += m;
  }
  // The upper bound keeps the unrolled knot count, count + degree + 1, within int; the sum itself
  // is long long so that it can't overflow first.
  if (count <= degree || count >= std::numeric_limits<int>::max() - degree) return 0;
  KnotVector const vector{degree, {}, multiplicities};
  return vector.firstValid() < vector.lastValid() ? int(count) : 0;
}

bool separateKnots(std::span<double> knots, double tolerance) {
  if (knots.empty() || !std::isfinite(knots[0])) return false;
  // The shift accumulates: with tolerance 1, the knots 0, 0, 5 become 0, 4, 9. On failure, knots
  // already moved stay moved.
  double shift = 0;
  for (std::size_t i = 1; i < knots.size(); ++i) {
    knots[i] += shift;
    if (std::abs(knots[i] - knots[i - 1]) <= tolerance) {
      shift += 4 * tolerance;
      knots[i] += 4 * tolerance;
    }
    // The negated comparison also rejects NaN.
    if (!(knots[i] > knots[i - 1]) || !std::isfinite(knots[i])) return false;
  }
  return true;
}

unsigned int findKnot(double t, std::span<double const> knots, double tolerance) {
  for (std::size_t i = 0; i < knots.size(); ++i) {
    if (std::abs(t - knots[i]) <= tolerance) return static_cast<unsigned int>(i);
  }
  return NO_ID;
}

int KnotVector::firstValid() const {
  int i = 0;
  // With degree 2 and single knots the sum exceeds 2 at index 2. If it never does, the result is
  // the number of knots, and lastValid gives -1.
  for (int sum = 0; i < int(multiplicities.size()) && (sum += multiplicities[i]) <= degree;) ++i;
  return i;
}

int KnotVector::lastValid() const {
  int i = int(multiplicities.size()) - 1;
  for (int sum = 0; i >= 0 && (sum += multiplicities[i]) <= degree;) --i;
  return i;
}

int KnotVector::maxMultiplicity(int knot) const {
  bool const isEnd = knot == 0 || knot == int(multiplicities.size()) - 1;
  return isEnd ? degree + 1 : std::max(degree, 1);
}

int KnotVector::findValidInterval(double t) const {
  int const first = firstValid(), last = lastValid();
  // The inner max keeps the clamp bounds in order when the domain is empty.
  return std::clamp<int>(findInterval(t, knots), first, std::max(first, last - 1));
}

int KnotVector::unrolledPosition(int knot) const {
  return std::accumulate(multiplicities.begin(), multiplicities.begin() + knot + 1, 0) - 1;
}

void KnotVector::unroll(int first, std::span<double> out) const {
  int position = 0;  // index of the first copy of knot i in the unrolled vector
  std::size_t filled = 0;
  for (std::size_t i = 0; i < knots.size() && filled < out.size(); ++i) {
    int const end = position + multiplicities[i];
    // Copies before `first` are skipped, even within a knot.
    for (int j = std::max(first, position); j < end && filled < out.size(); ++j) {
      out[filled++] = knots[i];
    }
    position = end;
  }
}

void KnotVector::unroll(Array<double>& out) const {
  out.clear();
  for (std::size_t i = 0; i < knots.size(); ++i) {
    // A negative multiplicity would otherwise turn into a huge unsigned count.
    out.insert(out.end(), std::max(0, multiplicities[i]), knots[i]);
  }
}

}  // namespace pxg::geometry
