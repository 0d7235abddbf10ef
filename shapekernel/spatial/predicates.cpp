// The exact parts of the predicates. They work in stages: each stage returns its result when its
// error bound guarantees the sign. Otherwise the next stage computes more digits. The last stage
// computes all digits.

#include "shapekernel/spatial/predicates.h"

namespace pxg::geometry {
namespace {

/// Returns true when p, q, r and s are the corners of a rectangle with sides along the axes, and q
/// is opposite to s.
bool formRectangle(double const* p, double const* q, double const* r, double const* s) {
  return (p[0] == s[0] && p[1] == q[1] && r[0] == q[0] && r[1] == s[1]) ||
         (p[1] == s[1] && p[0] == q[0] && r[1] == q[1] && r[0] == s[0]);
}

}  // namespace

double DelaunayPredicates::estimate(int elen, double const* e) {
  double sum = e[0];
  for (int i = 1; i < elen; ++i) sum += e[i];
  return sum;
}

int DelaunayPredicates::fast_expansion_sum_zeroelim(int elen, double const* e, int flen,
                                                    double const* f, double* h) {
  int ei = 0, fi = 0, length = 0;
  auto const next = [&] {
    if (fi == flen) return e[ei++];
    if (ei == elen) return f[fi++];
    // Takes the next number of e or the next one of f, whichever has the smaller absolute value.
    return (f[fi] > e[ei]) == (f[fi] > -e[ei]) ? e[ei++] : f[fi++];
  };
  double sum = next(), rest;
  if (ei < elen || fi < flen) {
    Fast_Two_Sum(next(), sum, sum, rest);
    if (rest != 0) h[length++] = rest;
  }
  while (ei < elen || fi < flen) {
    Two_Sum(sum, next(), sum, rest);
    if (rest != 0) h[length++] = rest;
  }
  if (sum != 0 || length == 0) h[length++] = sum;
  return length;
}

int DelaunayPredicates::scale_expansion_zeroelim(int elen, double const* e, double b, double* h) {
  double bhi, blo, sum, rest;
  Split(b, bhi, blo);
  Two_Product_Presplit(e[0], b, bhi, blo, sum, rest);
  int length = 0;
  if (rest != 0) h[length++] = rest;
  for (int i = 1; i < elen; ++i) {
    double high, low;
    Two_Product_Presplit(e[i], b, bhi, blo, high, low);
    Two_Sum(sum, low, sum, rest);
    if (rest != 0) h[length++] = rest;
    Fast_Two_Sum(high, sum, sum, rest);
    if (rest != 0) h[length++] = rest;
  }
  if (sum != 0 || length == 0) h[length++] = sum;
  return length;
}

/// Computes a b - c d exactly. The result h is an expansion of four numbers.
void DelaunayPredicates::productDifference(double a, double b, double c, double d, double* h) {
  double ab1, ab0, cd1, cd0;
  Two_Product(a, b, ab1, ab0);
  Two_Product(c, d, cd1, cd0);
  Two_Two_Diff(ab1, ab0, cd1, cd0, h[3], h[2], h[1], h[0]);
}

double DelaunayPredicates::counterclockwiseadapt(double const* pa, double const* pb,
                                                 double const* pc, double detsum) {
  double const acx = pa[0] - pc[0], acy = pa[1] - pc[1];
  double const bcx = pb[0] - pc[0], bcy = pb[1] - pc[1];
  double b[4];
  productDifference(acx, bcy, acy, bcx, b);
  double det = estimate(4, b);
  if (std::abs(det) >= ccwerrboundB * detsum) return det;

  double acxtail, acytail, bcxtail, bcytail;
  Two_Diff_Tail(pa[0], pc[0], acx, acxtail);
  Two_Diff_Tail(pa[1], pc[1], acy, acytail);
  Two_Diff_Tail(pb[0], pc[0], bcx, bcxtail);
  Two_Diff_Tail(pb[1], pc[1], bcy, bcytail);
  if (acxtail == 0 && acytail == 0 && bcxtail == 0 && bcytail == 0) return det;

  double const errbound = ccwerrboundC * detsum + resulterrbound * std::abs(det);
  det += (acx * bcytail + bcy * acxtail) - (acy * bcxtail + bcx * acytail);
  if (std::abs(det) >= errbound) return det;

  double u[4], c1[8], c2[12], d[16];
  productDifference(acxtail, bcy, acytail, bcx, u);
  int length = fast_expansion_sum_zeroelim(4, b, 4, u, c1);
  productDifference(acx, bcytail, acy, bcxtail, u);
  length = fast_expansion_sum_zeroelim(length, c1, 4, u, c2);
  productDifference(acxtail, bcytail, acytail, bcxtail, u);
  length = fast_expansion_sum_zeroelim(length, c2, 4, u, d);
  return d[length - 1];
}

double DelaunayPredicates::incircleadapt(double const* pa, double const* pb, double const* pc,
                                         double const* pd, double permanent) {
  // The corners of a rectangle lie on one circle. This case is tested first, because grids consist
  // of rectangles.
  if (formRectangle(pa, pb, pc, pd) || formRectangle(pb, pc, pa, pd) ||
      formRectangle(pc, pa, pb, pd)) {
    return 0;
  }
  double const* const points[] = {pa, pb, pc, pd};
  double x[3], y[3], xtail[3], ytail[3];
  bool isRounded = false;
  for (int i = 0; i < 3; ++i) {
    Two_Diff(points[i][0], pd[0], x[i], xtail[i]);
    Two_Diff(points[i][1], pd[1], y[i], ytail[i]);
    isRounded |= xtail[i] != 0 || ytail[i] != 0;
  }

  // Computes the exact determinant of the coordinate differences, which are rounded themselves.
  double terms[3][32];
  int lengths[3];
  for (int i = 0; i < 3; ++i) {
    int const j = (i + 1) % 3, k = (i + 2) % 3;
    double minor[4], once[8], twice[2][16];
    int length[2];
    productDifference(x[j], y[k], x[k], y[j], minor);
    for (int axis = 0; axis < 2; ++axis) {
      double const factor = axis == 0 ? x[i] : y[i];
      int const n = scale_expansion_zeroelim(4, minor, factor, once);
      length[axis] = scale_expansion_zeroelim(n, once, factor, twice[axis]);
    }
    lengths[i] = fast_expansion_sum_zeroelim(length[0], twice[0], length[1], twice[1], terms[i]);
  }
  double ab[64], sum[96];
  int length = fast_expansion_sum_zeroelim(lengths[0], terms[0], lengths[1], terms[1], ab);
  length = fast_expansion_sum_zeroelim(length, ab, lengths[2], terms[2], sum);
  double det = estimate(length, sum);
  if (std::abs(det) >= iccerrboundB * permanent || !isRounded) return det;

  // Corrects the determinant for the rounding of the differences, to first order.
  double const errbound = iccerrboundC * permanent + resulterrbound * std::abs(det);
  for (int i = 0; i < 3; ++i) {
    int const j = (i + 1) % 3, k = (i + 2) % 3;
    det += (x[i] * x[i] + y[i] * y[i]) *
               ((x[j] * ytail[k] + y[k] * xtail[j]) - (y[j] * xtail[k] + x[k] * ytail[j])) +
           2 * (x[i] * xtail[i] + y[i] * ytail[i]) * (x[j] * y[k] - y[j] * x[k]);
  }
  if (std::abs(det) >= errbound) return det;
  return incircleexact(points);
}

/// Computes the exact sum, over all four points, of the squared distance from the origin times the
/// area of the triangle of the other three points.
double DelaunayPredicates::incircleexact(double const* const* points) {
  double sum[384] = {0};
  int length = 1;
  for (int i = 0; i < 4; ++i) {
    // The area of the triangle of the other three points. Their order gives this area the sign that
    // the sum needs.
    double const* const p = points[(i + 1) % 4];
    double const* const q = points[i % 2 == 0 ? (i + 2) % 4 : (i + 3) % 4];
    double const* const r = points[i % 2 == 0 ? (i + 3) % 4 : (i + 2) % 4];
    double pq[4], qr[4], rp[4], two[8], area[12];
    productDifference(p[0], q[1], q[0], p[1], pq);
    productDifference(q[0], r[1], r[0], q[1], qr);
    productDifference(r[0], p[1], p[0], r[1], rp);
    int const n = fast_expansion_sum_zeroelim(4, pq, 4, qr, two);
    int const areaLength = fast_expansion_sum_zeroelim(n, two, 4, rp, area);
    for (int axis = 0; axis < 2; ++axis) {
      double once[24], twice[48], before[384];
      int const m = scale_expansion_zeroelim(areaLength, area, points[i][axis], once);
      int const k = scale_expansion_zeroelim(m, once, points[i][axis], twice);
      std::copy_n(sum, length, before);
      length = fast_expansion_sum_zeroelim(length, before, k, twice, sum);
    }
  }
  return sum[length - 1];
}

}  // namespace pxg::geometry
