#pragma once

namespace pxg::geometry {

/// Computes the B-spline basis functions that are not 0 on one knot interval, at the parameter t.
///
/// `rows` receives the degree + 1 values, then one row of degree + 1 numbers for each derivative.
/// `knot` points to the last copy of the interval's first knot in an array in which each knot is
/// repeated as often as its multiplicity says. The function reads the degree - 1 knots before it
/// and the degree knots after it. A parameter outside the interval is allowed: the polynomials of
/// the interval continue there.
void computeBSplineBases(double t, int degree, double const* knot, int numDerivatives,
                         double* rows);

}  // namespace pxg::geometry
