#include "same_shape.h"

using namespace pxg::geometry;

namespace {

using Vec = Vec3<double>;
using SpaceCurve = NURBSCurve<Vec4<double>>;

constexpr double PI = std::numbers::pi;
Vec const O(1, 2, 3), X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1);

Vec at(NURBSSurface const& surface, double u, double v) {
  Vec point;
  surface.eval(point, u, v);
  return point;
}

void expectNear(Vec const& a, Vec const& b) { EXPECT_LE((a - b).length(), 1e-13); }

/// Calls the function with points that are distributed over the whole surface, relative to O.
template <typename Function>
void forPoints(NURBSSurface const& surface, Function function) {
  ASSERT_FALSE(surface.isEmpty());
  Vec2<double> const u = surface.domainRangeU(), v = surface.domainRangeV();
  for (int i = 0; i <= 20; ++i) {
    for (int j = 0; j <= 10; ++j) {
      double const s = u.x + i * (u.y - u.x) / 20, t = v.x + j * (v.y - v.x) / 10;
      function(at(surface, s, t) - O, t);
    }
  }
}

}  // namespace

TEST(SurfacePrimitives, APlaneHasItsDirectionsForParameters) {
  NURBSSurface const plane = NURBSSurface::createPlane(O, 2.0 * X, Y + Z, -1, 3, 0, 0.5);
  expectNear(at(plane, 0.75, 0.25), O + 1.5 * X + 0.25 * (Y + Z));
  EXPECT_EQ(plane.domainRangeU(), Vec2<double>(-1, 3));
  EXPECT_FALSE(plane.isPeriodic());
  EXPECT_TRUE(NURBSSurface::createPlane(O, X, Y, 1, 0, 0, 1).isEmpty());
}

TEST(SurfacePrimitives, AConeGrowsWithItsHeight) {
  for (auto [r0, r1, angle] : {std::array{2.0, 2.0, 0.0}, {0.0, 0.0, PI / 4}, {1.0, 3.0, -0.1}}) {
    double const start = r0, end = r1, slope = std::tan(angle);
    NURBSSurface const cone = NURBSSurface::createCone(O, X, Y, r0, r1, angle, 0, 2);
    forPoints(cone, [&](Vec const& p, double height) {
      EXPECT_NEAR(p.z, height, 1e-13);
      double const radius = (start * (2 - height) + (end + 2 * slope) * height) / 2;
      EXPECT_NEAR(std::hypot(p.x, p.y), radius, 1e-13);
    });
    EXPECT_EQ(cone.periodU(), 2 * PI);
    expectNear(at(cone, 0, 0), O + r0 * X);
    EXPECT_NEAR(at(cone, 2 * PI / 3, 2).y - O.y, (r1 + 2 * slope) * std::sqrt(0.75), 1e-13);
  }
  EXPECT_TRUE(NURBSSurface::createCone(O, X, Y, 1, 1, 0, 2, 0).isEmpty());
}

TEST(SurfacePrimitives, ARevolutionTurnsItsProfile) {
  SpaceCurve const profile = SpaceCurve::createLine(O + Z, O + 3.0 * X, 5, 6);
  NURBSSurface const surface = NURBSSurface::createRevolutionSurface(O, 7.0 * X, Y, profile);
  forPoints(surface, [](Vec const& p, double v) {
    EXPECT_NEAR(std::hypot(p.x, p.y), 3 * (v - 5), 1e-13);
    EXPECT_NEAR(p.z, 6 - v, 1e-13);
  });
  EXPECT_EQ(surface.numPointsU(), 9);
  EXPECT_EQ(surface.degreeV(), 1);
  for (int i = 0; i < 9; ++i) expectNear(surface.point(i, 0), O + Z);
  expectNear(at(surface, PI / 2, 6), O + 3.0 * Y);
  EXPECT_TRUE(NURBSSurface::createRevolutionSurface(O, X, Y, SpaceCurve()).isEmpty());
}

TEST(SurfacePrimitives, AnEllipsoidRunsFromPoleToPole) {
  NURBSSurface const ellipsoid = NURBSSurface::createEllipsoid(O, 2.0 * X, Y, 3.0 * Z);
  forPoints(ellipsoid, [](Vec const& p, double) {
    EXPECT_NEAR((p.x * p.x + p.y * p.y) / 4 + p.z * p.z / 9, 1, 1e-13);
  });
  expectNear(at(ellipsoid, 1, -PI / 2), O - 3.0 * Z);
  expectNear(at(ellipsoid, 0, 0), O + 2.0 * X);
  EXPECT_TRUE(ellipsoid.isPeriodicU());
  EXPECT_FALSE(ellipsoid.isPeriodicV());
}

TEST(SurfacePrimitives, ATorusStartsWhereItsAngleSays) {
  for (double angle : {0.0, PI / 2}) {
    NURBSSurface const torus = NURBSSurface::createTorus(O, 5.0 * X, Y, 2.0 * Z, angle);
    forPoints(torus, [](Vec const& p, double) {
      EXPECT_NEAR(std::hypot(std::hypot(p.x, p.y) - 5, p.z), 2, 1e-13);
    });
    EXPECT_EQ(torus.domainRangeV(), Vec2<double>(-PI, PI));
    EXPECT_EQ(torus.periodU(), 2 * PI);
    EXPECT_EQ(torus.periodV(), 2 * PI);
    // The parameter v starts at the point of the tube that is nearest to the axis, rotated about -Y
    // by the start angle.
    expectNear(at(torus, 0, -PI), O + 5.0 * X - 2 * std::cos(angle) * X - 2 * std::sin(angle) * Z);
    EXPECT_TRUE(torus.isClosedU(1e-9) && torus.isClosedV(1e-9));
  }
}
