// Exact tests on which side of a line a point lies, and whether it lies inside a circle. Rounding
// errors can't change the answers.

#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// The functions take points as two doubles, x and y. The sign of a result is exact if the product
/// of any four differences between coordinates is in the range of doubles. This holds for
/// differences between about 1e-65 and 1e76.
class SHAPEKERNEL_EXPORT DelaunayPredicates {
 public:
  static constexpr double epsilon = 0x1p-53;
  static constexpr double splitter = 0x1p27 + 1;
  static constexpr double resulterrbound = (3 + 8 * epsilon) * epsilon;
  static constexpr double ccwerrboundA = (3 + 16 * epsilon) * epsilon;
  static constexpr double ccwerrboundB = (2 + 12 * epsilon) * epsilon;
  static constexpr double ccwerrboundC = (9 + 64 * epsilon) * epsilon * epsilon;
  static constexpr double iccerrboundA = (10 + 96 * epsilon) * epsilon;
  static constexpr double iccerrboundB = (4 + 48 * epsilon) * epsilon;
  static constexpr double iccerrboundC = (44 + 576 * epsilon) * epsilon * epsilon;

  /// Returns a positive number when the points run counterclockwise, a negative one when they run
  /// clockwise, 0 when they lie on a line. The result is about twice the area of their triangle.
  static double counterclockwise(double const* pa, double const* pb, double const* pc) {
    double const detleft = (pa[0] - pc[0]) * (pb[1] - pc[1]);
    double const detright = (pa[1] - pc[1]) * (pb[0] - pc[0]);
    double const det = detleft - detright;
    double const detsum = std::abs(detleft) + std::abs(detright);
    // Returns the plain result when rounding errors can't have changed its sign. This is always so
    // when detleft and detright have opposite signs or one of them is 0, because then no digits
    // cancel out.
    if (std::abs(det) >= ccwerrboundA * detsum) return det;
    return counterclockwiseadapt(pa, pb, pc, detsum);
  }
  static double counterclockwiseadapt(double const* pa, double const* pb, double const* pc,
                                      double detsum);

  /// Returns a positive number when pd lies inside the circle through the other three points, which
  /// must run counterclockwise.
  static double incircle(double const* pa, double const* pb, double const* pc, double const* pd) {
    double const adx = pa[0] - pd[0], ady = pa[1] - pd[1];
    double const bdx = pb[0] - pd[0], bdy = pb[1] - pd[1];
    double const cdx = pc[0] - pd[0], cdy = pc[1] - pd[1];
    double const bdxcdy = bdx * cdy, cdxbdy = cdx * bdy;
    double const cdxady = cdx * ady, adxcdy = adx * cdy;
    double const adxbdy = adx * bdy, bdxady = bdx * ady;
    double const alift = adx * adx + ady * ady;
    double const blift = bdx * bdx + bdy * bdy;
    double const clift = cdx * cdx + cdy * cdy;
    double const det =
        alift * (bdxcdy - cdxbdy) + blift * (cdxady - adxcdy) + clift * (adxbdy - bdxady);
    double const permanent = (std::abs(bdxcdy) + std::abs(cdxbdy)) * alift +
                             (std::abs(cdxady) + std::abs(adxcdy)) * blift +
                             (std::abs(adxbdy) + std::abs(bdxady)) * clift;
    if (std::abs(det) > iccerrboundA * permanent) return det;
    return incircleadapt(pa, pb, pc, pd, permanent);
  }
  static double incircleadapt(double const* pa, double const* pb, double const* pc,
                              double const* pd, double permanent);

  static double Absolute(double const& a) { return a >= 0 ? a : -a; }

 protected:
  // Arithmetic without rounding errors. The functions Two_Sum, Two_Product and so on give the
  // rounded result x and its exact error y. An expansion is an array of numbers of growing size
  // whose bits don't overlap. Its value is the exact sum of these numbers.

  /// Returns the value of an expansion as a rounded double.
  static double estimate(int elen, double const* e);
  /// Adds two expansions: h = e + f. The array h must have room for elen + flen numbers. Returns
  /// the length of h.
  static int fast_expansion_sum_zeroelim(int elen, double const* e, int flen, double const* f,
                                         double* h);
  /// Multiplies an expansion by a number: h = b e. The array h must have room for 2 elen numbers.
  /// Returns the length of h.
  static int scale_expansion_zeroelim(int elen, double const* e, double b, double* h);

  static void Fast_Two_Sum_Tail(double const& a, double const& b, double const& x, double& y) {
    double const bvirt = x - a;
    y = b - bvirt;
  }
  /// Computes the sum x and its error y. The error is exact if the absolute value of a is not
  /// smaller than that of b.
  static void Fast_Two_Sum(double const& a, double const& b, double& x, double& y) {
    double const sum = a + b;
    Fast_Two_Sum_Tail(a, b, sum, y);
    x = sum;
  }
  static void Two_Sum_Tail(double const& a, double const& b, double const& x, double& y) {
    double const bvirt = x - a, avirt = x - bvirt;
    double const bround = b - bvirt, around = a - avirt;
    y = around + bround;
  }
  static void Two_Sum(double const& a, double const& b, double& x, double& y) {
    double const sum = a + b;
    Two_Sum_Tail(a, b, sum, y);
    x = sum;
  }
  static void Two_Diff_Tail(double const& a, double const& b, double const& x, double& y) {
    double const bvirt = a - x, avirt = x + bvirt;
    double const bround = bvirt - b, around = a - avirt;
    y = around + bround;
  }
  static void Two_Diff(double const& a, double const& b, double& x, double& y) {
    double const difference = a - b;
    Two_Diff_Tail(a, b, difference, y);
    x = difference;
  }

  /// Splits a number into two halves of at most 26 bits. Products of such halves are exact.
  static void Split(double const& a, double& hi, double& lo) {
    double const c = splitter * a, abig = c - a;
    hi = c - abig;
    lo = a - hi;
  }
  static void Two_Product_Presplit(double const& a, double const& b, double const& bhi,
                                   double const& blo, double& x, double& y) {
    double const product = a * b;
    double ahi, alo;
    Split(a, ahi, alo);
    double const err1 = product - ahi * bhi, err2 = err1 - alo * bhi, err3 = err2 - ahi * blo;
    y = alo * blo - err3;
    x = product;
  }
  static void Two_Product_Tail(double const& a, double const& b, double const& x, double& y) {
    double ahi, alo, bhi, blo;
    Split(a, ahi, alo);
    Split(b, bhi, blo);
    double const err1 = x - ahi * bhi, err2 = err1 - alo * bhi, err3 = err2 - ahi * blo;
    y = alo * blo - err3;
  }
  static void Two_Product(double const& a, double const& b, double& x, double& y) {
    double const product = a * b;
    Two_Product_Tail(a, b, product, y);
    x = product;
  }
  static void Square_Tail(double const& a, double const& x, double& y) {
    double ahi, alo;
    Split(a, ahi, alo);
    double const err1 = x - ahi * ahi, err3 = err1 - (ahi + ahi) * alo;
    y = alo * alo - err3;
  }
  static void Square(double const& a, double& x, double& y) {
    double const square = a * a;
    Square_Tail(a, square, y);
    x = square;
  }

  // Arithmetic with numbers that are the sum of two doubles, such as a1 + a0. The larger one comes
  // first.

  static void Two_One_Sum(double const& a1, double const& a0, double const& b, double& x2,
                          double& x1, double& x0) {
    double i;
    Two_Sum(a0, b, i, x0);
    Two_Sum(a1, i, x2, x1);
  }
  static void Two_One_Diff(double const& a1, double const& a0, double const& b, double& x2,
                           double& x1, double& x0) {
    double i;
    Two_Diff(a0, b, i, x0);
    Two_Sum(a1, i, x2, x1);
  }
  static void Two_Two_Sum(double const& a1, double const& a0, double const& b1, double const& b0,
                          double& x3, double& x2, double& x1, double& x0) {
    double j, k;
    Two_One_Sum(a1, a0, b0, j, k, x0);
    Two_One_Sum(j, k, b1, x3, x2, x1);
  }
  static void Two_Two_Diff(double const& a1, double const& a0, double const& b1, double const& b0,
                           double& x3, double& x2, double& x1, double& x0) {
    double j, k;
    Two_One_Diff(a1, a0, b0, j, k, x0);
    Two_One_Diff(j, k, b1, x3, x2, x1);
  }
  static void Two_One_Product(double const& a1, double const& a0, double const& b, double& x3,
                              double& x2, double& x1, double& x0) {
    double bhi, blo, i, j, k, low;
    Split(b, bhi, blo);
    Two_Product_Presplit(a0, b, bhi, blo, i, x0);
    Two_Product_Presplit(a1, b, bhi, blo, j, low);
    Two_Sum(i, low, k, x1);
    Fast_Two_Sum(j, k, x3, x2);
  }

 private:
  static void productDifference(double a, double b, double c, double d, double* h);
  static double incircleexact(double const* const* points);
};

}  // namespace pxg::geometry
