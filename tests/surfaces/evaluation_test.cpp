#include <gtest/gtest.h>

#include <limits>

#include "shapes.h"

using namespace pxg::geometry;

namespace {

using Vec = Vec3<double>;

/// The i-th basis function, computed by its recursive definition. t must lie inside the domain.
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
      double const factor = basis(knotsU, i, surface.degreeU(), u) *
                            basis(knotsV, j, surface.degreeV(), v) * surface.pointWeight(i, j);
      sum += factor * surface.point(i, j);
      weight += factor;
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

TEST(SurfaceEvaluation, IsolinesGiveWhatTheSurfaceGives) {
  for (NURBSSurface const& surface : variedSheets()) {
    double const u = 0.37 * surface.domainRangeU().y, v = 0.58 * surface.domainRangeV().y;
    for (int features : {0, ParametricBase::EVAL_NURBS, ParametricBase::EVAL_BEZIER}) {
      surface.enableEvaluation(features);
      Jet const expected = evaluate(surface, u, v);
      surface.enableFixedParameterEval(4);
      // Derivatives that the mode doesn't prepare must be correct, too.
      for (int mode : {0, 5, 7}) {
        surface.setFixedParameterSlot(1);
        surface.setFixedU(u, mode);
        surface.setFixedParameterSlot(3);
        surface.setFixedV(v, mode);
        for (int slot : {1, 3}) {
          surface.setFixedParameterSlot(slot);
          double const t = slot == 1 ? v : u;
          Jet jet;
          surface.evalFixedU(jet.point, t);
          expectNear(jet.point, expected.point, 1e-13);
          surface.evalD1FixedV(jet.point, jet.du, jet.dv, t);
          expectNear(jet.du, expected.du, 1e-12);
          surface.evalD2FixedU(jet.point, jet.du, jet.dv, jet.duv, jet.duu, jet.dvv, t);
          expectNear(jet.point, expected.point, 1e-13);
          expectNear(jet.dv, expected.dv, 1e-12);
          expectNear(jet.duv, expected.duv, 1e-11);
          expectNear(jet.duu, expected.duu, 1e-11);
          expectNear(jet.dvv, expected.dvv, 1e-11);
        }
      }
      surface.disableEvaluation(features);
    }
  }
}

TEST(SurfaceEvaluation, ManyPointsOfAnIsolineAreThoseOfTheSurface) {
  Array<NURBSSurface> surfaces = variedSheets();
  surfaces.push_back(makeBall(2));
  auto const transform = NURBSSurface::createEvalTransform();
  transform->matrix().setTranslation({10, 0, 0});
  surfaces.back().setEvalTransform(transform);
  for (NURBSSurface const& surface : surfaces) {
    // Parameters on knots, between knots and outside the domain, in no particular order.
    Array<double> const at = {0, 0.5, 1, 1, 1.2, 2, 0.7, -0.1, 2.2, 4.1, 0.3};
    for (int features : {0, ParametricBase::EVAL_NURBS, ParametricBase::EVAL_BEZIER}) {
      surface.enableEvaluation(features);
      Array<Vec> alongU(at.size()), alongV(at.size());
      surface.evalPointsFixedV(alongU, at, 0.8);
      surface.evalPointsFixedU(alongV, 0.8, at);
      for (std::size_t i = 0; i < at.size(); ++i) {
        Vec point;
        surface.eval(point, at[i], 0.8);
        expectNear(alongU[i], point, 1e-11);
        surface.eval(point, 0.8, at[i]);
        expectNear(alongV[i], point, 1e-11);
      }
      surface.disableEvaluation(features);
    }
  }
  Array<Vec> none = {{1, 1, 1}};
  NURBSSurface().evalPointsFixedU(none, 0, Array<double>{0});
  EXPECT_EQ(none[0], Vec());
}

TEST(SurfaceEvaluation, ParametersOutsideTheDomainAreContinuedOrWrapped) {
  constexpr double INFINITE = std::numeric_limits<double>::infinity();
  NURBSSurface surface = makePatch({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0});
  Vec point;
  surface.eval(point, 1.5, -0.25);
  expectNear(point, {1.5, -0.25, 0}, 1e-15);
  surface.setPeriodicU(true);
  for (auto [u, x] : {std::pair{-0.25, 0.75}, {2.5, 0.5}, {1.0, 1.0}, {-1e6 - 0.5, 0.5}}) {
    surface.eval(point, u, 0);
    expectNear(point, {x, 0, 0}, 1e-9);
  }
  // A part of a periodic surface is continued beyond the end that is nearer to the parameter.
  surface.setPeriodicU(true, 4);
  for (auto [u, x] :
       {std::pair{1.5, 1.5}, {-0.25, -0.25}, {2.75, -1.25}, {5.25, 1.25}, {4.5, 0.5}}) {
    surface.eval(point, u, 0);
    expectNear(point, {x, 0, 0}, 1e-15);
  }
  // Evaluation must end for any period and any parameter, even for infinity and NaN.
  for (double period : {0.0, -1.0, 1e-300, INFINITE, std::nan("")}) {
    surface.setPeriodicU(true, period);
    for (double u : {1e300, -INFINITE, std::nan("")}) surface.eval(point, u, 0);
  }
}

TEST(SurfaceEvaluation, TheTransformOfTheSurfaceIsAppliedBeforeThatOfTheShell) {
  NURBSSurface surface = makeBall(2);
  auto const own = NURBSSurface::createEvalTransform(), shell = NURBSSurface::createEvalTransform();
  own->matrix().setAxisRotation({0, 0, 1}, 90, true);
  shell->matrix().setTranslation({10, 0, 0});
  surface.setEvalTransform(own);
  surface.setShellEvalTransform(shell);
  for (int features : {0, ParametricBase::EVAL_BEZIER}) {
    surface.enableEvaluation(features);
    Vec point, du, dv;
    // The point is (2, 0, 0) before the transforms, and u leads in the direction of y.
    surface.evalD1(point, du, dv, 0, 1);
    expectNear(point, {10, 2, 0}, 1e-14);
    expectNear(du.normalized(0), {-1, 0, 0}, 1e-14);
  }

  // A copied surface gets its own transform objects. An assignment overwrites the values of the
  // existing objects, which other surfaces may share.
  NURBSSurface copy = surface;
  EXPECT_FALSE(copy.evalTransform() == surface.evalTransform());
  shell->matrix().setTranslation({20, 0, 0});
  copy = surface;
  EXPECT_EQ(copy.shellEvalTransform()->matrix(), shell->matrix());
  copy = makeBall(1);
  EXPECT_FALSE(copy.evalTransform());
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

TEST(SurfaceNormals, ABallHasOutwardNormalsAndItsCurvaturesUpToThePoles) {
  double const r = 2;
  NURBSSurface const ball = makeBall(r);
  for (int features : {0, ParametricBase::EVAL_BEZIER}) {
    ball.enableEvaluation(features);
    ball.enableFixedParameterEval(1);
    Vec point, normal, other;
    double mean, gaussian, alongU, alongV;
    for (double u : {0.0, 0.3, 1.0, 3.9}) {
      for (double v : {0.1, 1.0, 1.7}) {
        ball.evalMeanAndGaussianCurvature(point, normal, mean, gaussian, u, v);
        expectNear(normal, point / r, 1e-9);
        EXPECT_NEAR(mean, -1 / r, 1e-9);
        EXPECT_NEAR(gaussian, 1 / (r * r), 1e-9);
        ball.evalIsolineCurvatures(point, normal, alongU, alongV, u, v);
        EXPECT_NEAR(alongU, 1 / std::hypot(point.x, point.y), 1e-9);
        EXPECT_NEAR(alongV, 1 / r, 1e-9);
      }
      for (double v : {0.0, 2.0}) {  // v = 0 and v = 2 are the poles
        ball.evalNormal(point, normal, u, v);
        expectNear(point, {0, 0, v == 0 ? -r : r}, 1e-15);
        expectNear(normal, point / r, 1e-5);
        ball.setFixedV(v, 5);
        ball.evalNormalFixedV(point, other, u);
        expectNear(normal, other, 1e-15);
        ball.evalIsolineCurvatures(point, normal, alongU, alongV, u, v);
        EXPECT_EQ(alongU, -1);
        EXPECT_EQ(alongV, -1);
      }
    }
  }
}

TEST(SurfaceNormals, PolesHaveNormalsHoweverWideTheDomainIs) {
  NURBSSurface ball = makeBall(2);
  for (double const width : {1e-3, 1.0, 1e3, 1e6}) {
    ball.reparametrize(0, width, 0, width);
    for (double const v : {0.0, width}) {
      Vec normal;
      ball.evalNormal(normal, 0.3 * width, v);
      expectNear(normal, {0, 0, v == 0 ? -1.0 : 1.0}, 0.01);
    }
  }
}
