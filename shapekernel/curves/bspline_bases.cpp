#include "shapekernel/curves/bspline_bases.h"

#include <algorithm>

namespace pxg::geometry {

namespace {

/// Computes derivatives of the basis functions of the given degree from those of the next lower
/// degree. `row` holds the k-th derivatives for degree - 1, and receives the (k + 1)-th derivatives
/// for the given degree. With k = 0, `row` holds the values of the functions.
void differentiate(double* row, int degree, double const* knot) {
  double previous = 0;
  for (int i = 0; i < degree; ++i) {
    double const term = degree * row[i] / (knot[i + 1] - knot[i + 1 - degree]);
    row[i] = previous - term;
    previous = term;
  }
  row[degree] = previous;
}

}  // namespace

void computeBSplineBases(double t, int degree, double const* knot, int numDerivatives,
                         double* rows) {
  double* const values = rows;
  // The loop below computes the basis values for one degree after the other, each time in the same
  // array. The n-th derivatives are computed from the values for degree - n, so a copy of these
  // values is kept.
  auto const keepForDerivatives = [&](int reached) {
    int const n = degree - reached;
    if (n > 0 && n <= numDerivatives) {
      std::copy_n(values, reached + 1, rows + n * (degree + 1));
    }
  };

  values[0] = 1;
  for (int d = 1; d <= degree; ++d) {
    keepForDerivatives(d - 1);
    double saved = 0;
    for (int i = 0; i < d; ++i) {
      double const left = knot[i + 1 - d], right = knot[i + 1];
      double const term = values[i] / (right - left);
      values[i] = saved + (right - t) * term;
      saved = (t - left) * term;
    }
    values[d] = saved;
  }

  for (int n = 1; n <= numDerivatives; ++n) {
    double* const row = rows + n * (degree + 1);
    if (n > degree) {
      std::fill_n(row, degree + 1, 0.0);
    } else {
      for (int d = degree - n + 1; d <= degree; ++d) differentiate(row, d, knot);
    }
  }
}

}  // namespace pxg::geometry
