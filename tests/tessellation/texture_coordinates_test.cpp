// Tests the surface parameters that a mesh gets as texture coordinates.

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

TEST(BodyTessellator, FacesThatGoAllRoundKeepTheirTextureWhereverTheyBegin) {
  // Loops around the whole torus that begin at different positions. A coordinate of 1 is one turn
  // around a circle of the torus.
  std::vector<Vec2<double>> const loops[] = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}},
                                             {{0.2, 0.3}, {1.2, 0.3}, {1.2, 1.3}, {0.2, 1.3}},
                                             {{-0.2, 0}, {0.8, 0}, {0.8, 1}, {-0.2, 1}},
                                             {{0.2, 0}, {1.2, 0}, {1.5, 1}, {0.5, 1}}};
  for (std::vector<Vec2<double>> loop : loops) {
    SCOPED_TRACE(testing::Message() << "from " << loop[0].x << ", " << loop[0].y << " to "
                                    << loop[2].x << ", " << loop[2].y);
    NURBSSurface ring = NURBSSurface::createTorus({}, {20, 0, 0}, {0, 20, 0}, {0, 0, 5}, 0);
    ring.setPeriodicU(true);
    ring.setPeriodicV(true);
    Body body;
    Body::Face& face = *body.createFace(0);
    face.surface()->copy(ring);
    for (Vec2<double>& corner : loop) corner *= 2 * std::numbers::pi;
    addLoop(face, loop);

    TessellatorConfig config;
    config.setMaxDist(0.2);
    config.setApplySeamReduction(false);
    Tessellation const result = tessellate(body, config, 1, /*nurbsUVs*/ true);
    RawMesh const& mesh = *result.faces[0];
    EXPECT_GT(mesh.numTriangles(), 100u);
    double farthest = 0;
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      Vec2<float> uv[3];
      Vec3<float> corners[3];
      mesh.triangleTexCoords(t, uv[0], uv[1], uv[2], 4);
      mesh.trianglePoints(t, corners[0], corners[1], corners[2]);
      Vec3<double> onSurface;
      face.surface()->eval(onSurface, Vec2<double>(uv[0] + uv[1] + uv[2]) / 3.0);
      Vec3<double> const middle = Vec3<double>(corners[0] + corners[1] + corners[2]) / 3.0;
      farthest = std::max(farthest, (onSurface - middle).length());
    });
    EXPECT_LT(farthest, 0.3);
  }
}

}  // namespace
}  // namespace pxg::geometry
