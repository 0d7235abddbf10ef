#include "shapekernel/reduction/mesh_curvature.h"

#include <gtest/gtest.h>

#include "tests/reduction/shapes.h"

namespace pxg::geometry {
namespace {

TEST(MeshCurvature, OfABallIsOneOverItsRadius) {
  for (double const radius : {1e-3, 2., -2., 1e4}) {
    SCOPED_TRACE(radius);
    // With a negative radius, the triangles and normals face inwards.
    RawMesh ball = test::ball(12, radius);
    ball.createNormals();
    for (unsigned int p = 0; p < ball.numPoints(); ++p) {
      ball.setNormal(p, Vec3<float>(Vec3<double>(ball.point(p)) / radius));
    }
    for (bool const usesNormals : {false, true}) {
      // Normals computed from the triangles are less exact than the true normals of the ball.
      double const tolerance = usesNormals ? 1e-3 : 0.2;
      MeshCurvature curvature(ball);
      curvature.compute(usesNormals, false, false);
      EXPECT_FALSE(curvature.hasComputedEigenVectors());
      for (unsigned int p = 0; p < ball.numPoints(); ++p) {
        ASSERT_NEAR(curvature.mean(p) * radius, 1, tolerance);
        ASSERT_NEAR(curvature.gaussian(p) * radius * radius, 1, 2 * tolerance);
      }
    }
  }
}

TEST(MeshCurvature, OfARollFollowsItsAxis) {
  // About a quarter of a cylinder of radius 1 around the y axis.
  RawMesh roll = test::sheet(20, [](double, double) { return 0; });
  for (unsigned int p = 0; p < roll.numPoints(); ++p) {
    float const angle = roll.point(p).x * 1.5f;
    roll.setPoint(p, {std::sin(angle), roll.point(p).y, std::cos(angle)});
  }
  MeshCurvature curvature(roll);
  curvature.compute(false, true, false);
  for (unsigned int p = 0; p < roll.numPoints(); ++p) {
    Vec3<float> const& at = roll.point(p);
    if (at.x < 0.2f || at.x > 0.95f || at.y < 0.1f || at.y > 0.9f) continue;
    EXPECT_NEAR(curvature.mean(p), 0.5, 0.01);
    EXPECT_NEAR(curvature.gaussian(p), 0, 0.01);
    EXPECT_NEAR(std::abs(curvature.minDirection(p).y), 1, 0.01);
    EXPECT_NEAR(curvature.maxDirection(p).y, 0, 0.1);
  }
}

}  // namespace
}  // namespace pxg::geometry
