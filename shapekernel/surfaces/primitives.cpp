// Planes, cones, surfaces of revolution, ellipsoids and tori. All shapes are exact. On the round
// ones, u runs around the axis from 0 to 2 pi. It isn't exactly the angle: a point moves faster in
// the middle of each piece than at its ends.

#include <cmath>
#include <limits>
#include <numbers>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

namespace {

using Vec = Vec3<double>;
using SpaceCurve = NURBSCurve<Vec4<double>>;

constexpr double EPSILON = std::numeric_limits<double>::epsilon();
constexpr double PI = std::numbers::pi;

/// The control points of a surface, built from closed curves that all have the same knots. Each
/// curve gives one row of control points.
struct Rings {
  Array<Vec> points;
  Array<double> weights;

  void add(SpaceCurve const& ring, double weight) {
    for (int i = 0; i < ring.numPoints(); ++i) {
      points.push_back(ring.point(i));
      weights.push_back(ring.pointWeight(i) * weight);
    }
  }
};

Array<double> knotsOf(SpaceCurve const& curve) {
  return {curve.knots().begin(), curve.knots().end()};
}
Array<int> multiplicitiesOf(SpaceCurve const& curve) {
  return {curve.knotMultiplicities().begin(), curve.knotMultiplicities().end()};
}

}  // namespace

NURBSSurface NURBSSurface::createPlane(Vec const& origin, Vec const& directionU,
                                       Vec const& directionV, double uMin, double uMax, double vMin,
                                       double vMax) {
  auto const at = [&](double u, double v) { return origin + u * directionU + v * directionV; };
  Array<Vec> const points{at(uMin, vMin), at(uMax, vMin), at(uMin, vMax), at(uMax, vMax)};
  return {1, 1, points, {}, {uMin, uMax}, {2, 2}, {vMin, vMax}, {2, 2}, 0};
}

NURBSSurface NURBSSurface::createCone(Vec const& origin, Vec const& axisA, Vec const& axisB,
                                      double radius0, double radius1, double angle, double height0,
                                      double height1) {
  Vec const axis = axisA.cross(axisB).normalized(EPSILON);
  auto const circleAt = [&](double height, double radius) {
    radius += std::tan(angle) * height;
    return SpaceCurve::createCircle(origin + height * axis, radius * axisA, radius * axisB, 0,
                                    2 * PI);
  };
  SpaceCurve const circle = circleAt(height0, radius0);
  Rings rings;
  rings.add(circle, 1);
  rings.add(circleAt(height1, radius1), 1);
  return {2,
          1,
          rings.points,
          rings.weights,
          knotsOf(circle),
          multiplicitiesOf(circle),
          {height0, height1},
          {2, 2},
          1};
}

// The result is exact if directionA and directionB are perpendicular and the profile lies in the
// half plane of directionA.
NURBSSurface NURBSSurface::createRevolutionSurface(Vec const& origin, Vec directionA,
                                                   Vec directionB, SpaceCurve const& profile) {
  directionA.normalize(EPSILON);
  directionB.normalize(EPSILON);
  Vec const axis = directionA.cross(directionB).normalized(EPSILON);
  Rings rings;
  for (int i = 0; i < profile.numPoints(); ++i) {
    Vec const arm = profile.point(i) - origin, centre = origin + arm.dot(axis) * axis;
    rings.add(SpaceCurve::createEllipse(centre, profile.point(i) - centre,
                                        arm.dot(directionA) * directionB, 0, 1),
              profile.pointWeight(i));
  }
  return {2,
          profile.degree(),
          rings.points,
          rings.weights,
          {0, PI / 2, PI, 3 * PI / 2, 2 * PI},
          {3, 2, 2, 2, 3},
          knotsOf(profile),
          multiplicitiesOf(profile),
          1};
}

NURBSSurface NURBSSurface::createEllipsoid(Vec const& centre, Vec const& toEquator,
                                           Vec const& direction, Vec const& toPole) {
  constexpr double S = 1 / std::numbers::sqrt2;
  Vec const equator = centre + toEquator;
  Array<Vec> const points{centre - toPole, equator - toPole, equator, equator + toPole,
                          centre + toPole};
  SpaceCurve const profile(2, points, {1, S, 1, S, 1}, {-PI / 2, 0, PI / 2}, {3, 2, 3});
  return createRevolutionSurface(centre, toEquator, direction, profile);
}

NURBSSurface NURBSSurface::createTorus(Vec const& centre, Vec const& toTube, Vec const& direction,
                                       Vec const& radius, double startAngle) {
  Vec axisA = -radius.length() * toTube.normalized(EPSILON), axisB = -radius;
  if (std::abs(startAngle) > EPSILON) {
    math::Mat4<double> rotation;
    rotation.setAxisRotation((-direction).normalized(EPSILON), startAngle);
    axisA = rotation.multAffineMatDir(axisA);
    axisB = rotation.multAffineMatDir(axisB);
  }
  SpaceCurve const tube = SpaceCurve::createCircle(centre + toTube, axisA, axisB, -PI, PI);
  NURBSSurface torus = createRevolutionSurface(centre, toTube, direction, tube);
  torus.setPeriodicV(!torus.isEmpty());
  return torus;
}

}  // namespace pxg::geometry
