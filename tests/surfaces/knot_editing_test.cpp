#include <functional>
#include <limits>

#include "same_shape.h"

using namespace pxg::geometry;

namespace {

using Surface = NURBSSurface;

double inside(Vec2<double> const& range, double share) {
  return range.x + share * (range.y - range.x);
}

}  // namespace

TEST(SurfaceEditing, EveryEditKeepsTheShape) {
  std::pair<char const*, std::function<void(Surface&)>> const edits[] = {
      {"one knot",
       [](Surface& s) {
         s.insertKnotU(inside(s.domainRangeU(), 0.4), 1);
         s.insertKnotV(inside(s.domainRangeV(), 0.7), 9);
       }},
      {"copies of listed knots",
       [](Surface& s) {
         s.insertKnotsU({s.numKnotsU() - 2, 0, 99}, {9, 1, 1});
         s.insertKnotsV({1}, {1});
       }},
      {"Bezier form",
       [](Surface& s) {
         s.makeBezierSpline();
         EXPECT_TRUE(s.isBezierSpline());
       }},
      {"higher degree",
       [](Surface& s) {
         s.increaseDegreeV(1);
         EXPECT_TRUE(s.isBezierSplineU());
         s.increaseDegree(2, 0);
       }},
      {"refined, then reduced",
       [](Surface& s) {
         std::size_t const before = s.points().size();
         s.insertKnotU(inside(s.domainRangeU(), 0.41), 3);
         s.insertKnotV(inside(s.domainRangeV(), 0.41), 1);
         s.minimizeKnots(1e-9);
         EXPECT_LE(s.points().size(), before);
       }},
      {"within the limits", [](Surface& s) { s.limitKnotMultiplicity(1e-9); }},
  };
  Array<Surface> surfaces = variedSheets();
  surfaces.push_back(makeBall(100));
  for (std::size_t i = 0; i < surfaces.size(); ++i) {
    for (auto const& [name, edit] : edits) {
      SCOPED_TRACE(std::string(name) + " of surface " + std::to_string(i));
      Surface edited = surfaces[i];
      edited.enableEvaluation(Surface::EVAL_BEZIER);
      edit(edited);
      EXPECT_TRUE(edited.isBezierEvalEnabled());
      EXPECT_EQ(int(edited.points().size()), edited.numPointsU() * edited.numPointsV());
      expectSameShape(surfaces[i], edited);
      edited.disableEvaluation(Surface::EVAL_BEZIER);
      expectSameShape(surfaces[i], edited);
    }
  }
}

TEST(SurfaceEditing, AnInsertedKnotCanBeRemovedAgain) {
  Knots const knots{{0, 1, 2}, {4, 1, 4}};
  Surface const surface = makeSheet(3, knots, 3, knots);
  Surface edited = surface;
  // The existing knot 1 is used, because it lies within the tolerance.
  EXPECT_EQ(edited.insertKnotU(1 + 1e-8, 1), 1);
  EXPECT_EQ(edited.insertKnotU(1, 9), 1);
  EXPECT_EQ(edited.knotUMultiplicity(1), 3);
  EXPECT_EQ(edited.insertKnotV(0.5, 1), 0.5);
  edited.removeKnotU(1, 0, 1);
  edited.removeKnotU(0, 1, 1);
  EXPECT_EQ(edited.numPointsU(), 7);
  edited.removeKnotU(1, 9, 1e-9);
  edited.removeKnotV(1, 1, 1e-9);
  EXPECT_EQ(edited.knotUMultiplicity(1), 1);
  EXPECT_TRUE(edited.isEqual(surface, 1e-12));

  // A value within the tolerance of a knot counts as that knot. It must not become a second knot
  // next to it.
  edited.setNurbsEpsilon(1e-3);
  EXPECT_EQ(edited.insertKnotU(0.9995, 1), 1);
  edited.setNurbsEpsilon(1e-12);
  EXPECT_EQ(edited.insertKnotU(1 - 1e-9, 1), 1 - 1e-9);
  EXPECT_EQ(edited.knotUMultiplicity(1), 1);
  expectSameShape(surface, edited);

  edited.minimizeKnotsU(std::numeric_limits<double>::max());
  edited.minimizeKnotsU(std::numeric_limits<double>::max());
  EXPECT_EQ(edited.numKnotsU(), 2);
}

TEST(SurfaceEditing, SurplusKnotCopiesAreRemovedWhereTheShapeAllowsIt) {
  Surface const torn = variedSheets().back();
  Surface edited = torn;
  edited.limitKnotMultiplicity(1e-9);
  // The knot has the multiplicity 5 at a tear of a surface of degree 2. Three copies are enough to
  // keep the tear.
  EXPECT_EQ(edited.knotVMultiplicity(2), 3);
  expectSameShape(torn, edited);
  edited.limitKnotMultiplicity(std::numeric_limits<double>::max());
  EXPECT_EQ(edited.knotVMultiplicity(1), 2);
  EXPECT_EQ(edited.knotVMultiplicity(2), 2);
}

TEST(SurfaceEditing, HigherDegreesKeepTheWeightsOfACylinder) {
  // If the weights were ignored, the knots between the arcs could be removed, which would change
  // the shape.
  Surface ball = makeBall(100);
  ball.increaseDegreeU(1);
  EXPECT_EQ(ball.degreeU(), 3);
  Vec3<double> point;
  for (double u = 0.05; u < 4; u += 0.1) {
    ball.eval(point, u, 1);
    EXPECT_NEAR(std::hypot(point.x, point.y), 100, 1e-9);
  }
}

TEST(SurfaceEditing, ReparametrizationMapsDomainAndPeriod) {
  Surface const ball = makeBall(1);
  Surface mapped = ball;
  mapped.reparametrize(2, 4, -1, 0);
  EXPECT_EQ(mapped.domainRangeU(), Vec2<double>(2, 4));
  EXPECT_EQ(mapped.domainRangeV(), Vec2<double>(-1, 0));
  EXPECT_EQ(mapped.periodU(), 2);
  expectSameShape(ball, mapped, 1e-12, {2, 2}, {-4, 2});
  for (auto [a, b] : {std::pair{5.0, 5.0}, {5.0, 4.0}, {0.0, std::nan("")}, {-1e308, 1e308}}) {
    mapped.reparametrizeU(a, b);
    EXPECT_EQ(mapped.domainRangeU(), Vec2<double>(2, 4));
  }
}
