#pragma once

namespace pxg::geometry {

/// The values at t of the degree + 1 basis functions that are not 0 on a knot interval, then one
/// row for each derivative. knot points to the interval's start in the unrolled knots; the degree -
/// 1 knots before it and the degree knots after it are read. Outside the interval the functions
/// continue its polynomials.
void computeBSplineBases(double t, int degree, double const* knot, int numDerivatives,
                         double* rows);

}  // namespace pxg::geometry
