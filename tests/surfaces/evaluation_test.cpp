#include <gtest/gtest.h>

#include <limits>

#include "shapes.h"

using namespace pxg::geometry;

namespace {

using Vec = Vec3<double>;

/// The basis function by its recursive definition, for t inside the domain.
double basis(Array<double> const& knots, int i, int degree, double t) {
  if (degree == 0) return knots[i] <= t && t < knots[i + 1];
  double sum = 0;
  if (knots[i + degree] > knots[i]) {
    sum += (t - knots[i]) / (knots[i + degree] - knots[i]) * basis(knots, i, degree - 1, t);
  }
  if (knots[i + degree + 1] > knots[i + 1]) {
    sum += (knots[i + degree + 1] - t) / (knots[i + degree + 1] - knots[i + 1]) *
           basis(knots, i + 1, degree - 1, t);
  }
  return sum;
}

Vec pointByDefinition(NURBSSurface const& surface, double u, double v) {
  Array<double> knotsU, knotsV;
  surface.unrollKnotsU(knotsU);
  surface.unrollKnotsV(knotsV);
  Vec sum;
  double weight = 0;
  for (int i = 0; i < surface.numPointsU(); ++i) {
    for (int j = 0; j < surface.numPointsV(); ++j) {
      double const share = basis(knotsU, i, surface.degreeU(), u) *
                           basis(knotsV, j, surface.degreeV(), v) * surface.pointWeight(i, j);
      sum += share * surface.point(i, j);
      weight += share;
    }
  }
  return sum / weight;
}

struct Jet {
  Vec point, du, dv, duv, duu, dvv;
};

Jet evaluate(NURBSSurface const& s, double u, double v) {
  Jet j;
  s.evalD2(j.point, j.du, j.dv, j.duv, j.duu, j.dvv, u, v);
  return j;
}

void expectNear(Vec const& a, Vec const& b, double tolerance) {
  EXPECT_LE((a - b).length(), tolerance)
      << a.x << ' ' << a.y << ' ' << a.z << " != " << b.x << ' ' << b.y << ' ' << b.z;
}

Array<NURBSSurface> variedSheets() {
  Knots const few{{0, 1}, {4, 4}}, some{{-1, 0.5, 2, 2.5, 4}, {4, 1, 3, 2, 4}};
  Knots const quadratic{{0, 1, 3}, {3, 1, 3}}, torn{{0, 1, 2, 3}, {3, 3, 5, 3}};
  Knots const linear{{0, 2, 3}, {2, 1, 2}}, high{{0, 1, 2}, {8, 3, 8}};
  return {makeSheet(3, some, 3, few),          makeSheet(3, some, 3, some, false),
          makeSheet(2, quadratic, 3, some),    makeSheet(1, linear, 2, quadratic),
          makeSheet(3, few, 1, linear, false), makeSheet(7, high, 2, torn)};
}

}  // namespace

TEST(SurfaceEvaluation, MatchesTheDefinitionWithAndWithoutFeatures) {
  for (NURBSSurface const& surface : variedSheets()) {
    Vec2<double> const u = surface.domainRangeU(), v = surface.domainRangeV();
    for (int features : {0, ParametricBase::EVAL_NURBS, ParametricBase::EVAL_BEZIER}) {
      surface.enableEvaluation(features);
      for (double a : {0.0, 0.13, 0.5, 0.71, 0.99}) {
        for (double b : {0.0, 0.31, 0.66, 0.99}) {
          double const s = u.x + a * (u.y - u.x), t = v.x + b * (v.y - v.x);
          Vec point;
          surface.eval(point, s, t);
          expectNear(point, pointByDefinition(surface, s, t), 1e-12);
        }
      }
      surface.disableEvaluation(features);
    }
  }
}

TEST(SurfaceEvaluation, DerivativesAreTheSlopesOfThePoints) {
  for (NURBSSurface const& surface : variedSheets()) {
    double const h = 1e-5, u = 0.4 * surface.domainRangeU().y, v = 0.45 * surface.domainRangeV().y;
    for (int features : {0, ParametricBase::EVAL_BEZIER}) {
      surface.enableEvaluation(features);
      Jet const jet = evaluate(surface, u, v);
      Vec point, du, dv;
      surface.evalD1(point, du, dv, u, v);
      expectNear(jet.point, point, 1e-13);
      expectNear(jet.du, du, 1e-12);
      expectNear(jet.dv, dv, 1e-12);

      Jet const east = evaluate(surface, u + h, v), west = evaluate(surface, u - h, v);
      Jet const north = evaluate(surface, u, v + h), south = evaluate(surface, u, v - h);
      expectNear(du, (east.point - west.point) / (2 * h), 1e-7);
      expectNear(dv, (north.point - south.point) / (2 * h), 1e-7);
      expectNear(jet.duv, (north.du - south.du) / (2 * h), 1e-6);
      expectNear(jet.duu, surface.degreeU() == 1 ? Vec() : (east.du - west.du) / (2 * h), 1e-6);
      expectNear(jet.dvv, surface.degreeV() == 1 ? Vec() : (north.dv - south.dv) / (2 * h), 1e-6);
    }
  }
}
