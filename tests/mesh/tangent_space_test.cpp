// Tests tangent frames, which are computed from texture coordinates and normals.

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

/// Returns a square in the xy plane. Its texture coordinates run from 0 to 1 along x and y.
RawMesh square(float scale = 1) {
  RawMesh mesh =
      meshOf({{0, 0, 0}, {scale, 0, 0}, {scale, scale, 0}, {0, scale, 0}}, {{0, 1, 2}, {0, 2, 3}});
  mesh.createNormals();
  mesh.createTexCoords(0);
  for (unsigned int p = 0; p < 4; ++p) {
    mesh.setNormal(p, {0, 0, 1});
    // p / 2 is an integer division, so points 0 to 3 get (0, 0), (1, 0), (1, 1) and (0, 1), in
    // step with their positions.
    mesh.setTexCoord(p, {p == 1 || p == 2 ? 1.f : 0.f, p / 2 ? 1.f : 0.f}, 0);
  }
  return mesh;
}

// Edge ids are 3 * triangle + corner, so this loop reaches every corner only while no triangle has
// been removed.
void expectFrames(RawMesh const& mesh, Vec3<float> const& tangent, Vec3<float> const& binormal) {
  for (unsigned int e = 0; e < 3 * mesh.numTriangles(); ++e) {
    EXPECT_TRUE(mesh.edgeStartTangent(e).isEqual(tangent, 1e-6f)) << mesh.edgeStartTangent(e);
    EXPECT_TRUE(mesh.edgeStartBinormal(e).isEqual(binormal, 1e-6f)) << mesh.edgeStartBinormal(e);
  }
}

}  // namespace

TEST(TangentSpace, PointsAlongTheTextureInMeshesOfAnySize) {
  for (float const scale : {1e-6f, 1.f, 1e6f}) {
    RawMesh mesh = square(scale);
    ASSERT_TRUE(mesh.calculateTangentSpace(0, false));
    expectFrames(mesh, {1, 0, 0}, {0, 1, 0});
    EXPECT_EQ(mesh.numTangentSpaces(), 6u);
    // Only the tangent frames get index triples; the triangles don't change.
    EXPECT_EQ(mesh.triangle(1), Triangle(0, 2, 3));

    // Frames for set 0 exist already, so they are only computed again when the flag is true. With
    // v negated both vectors turn round, which keeps the frame right-handed: (-1, 0, 0) x (0, -1,
    // 0) is still (0, 0, 1).
    EXPECT_FALSE(mesh.calculateTangentSpace(0, false));
    for (unsigned int p = 0; p < 4; ++p) mesh.texCoord(p, 0).y *= -1;
    EXPECT_TRUE(mesh.calculateTangentSpace(0, true));
    expectFrames(mesh, {-1, 0, 0}, {0, -1, 0});
  }
}

TEST(TangentSpace, IsRotatedWithTheNormalAtTheCorner) {
  struct Case {
    Vec3<float> normal, tangent, binormal;
  };
  // The normal (h, 0, h) leans by 45 degrees from z towards x. The same turn about y takes (1, 0,
  // 0) to (h, 0, -h) and leaves the binormal as it is.
  float const h = std::sqrt(0.5f);
  // The first normal is opposite to that of the triangles. There is no unique rotation, so the
  // frame stays.
  for (Case const& c : {Case{{0, 0, -1}, {1, 0, 0}, {0, 1, 0}},
                        {{0, -1, 0}, {1, 0, 0}, {0, 0, 1}},
                        {{h, 0, h}, {h, 0, -h}, {0, 1, 0}},
                        {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}}) {
    RawMesh mesh = square();
    for (unsigned int p = 0; p < 4; ++p) mesh.setNormal(p, c.normal);
    ASSERT_TRUE(mesh.calculateTangentSpace(0, false));
    expectFrames(mesh, c.tangent, c.binormal);
  }
}

TEST(TangentSpace, TrianglesWithoutADirectionShareAZeroFrame) {
  RawMesh mesh = square();
  // Triangle 0 now has the coordinates (0, 0), (1, 0), (1, 0), which span no area. Triangle 1
  // keeps three frames, which makes 4 with the shared zero frame.
  mesh.setTexCoord(2, {1, 0}, 0);
  mesh.addTriangle(1, 1, 3);
  mesh.addTriangle(0, 1, NO_ID);
  ASSERT_TRUE(mesh.calculateTangentSpace(0, false));
  EXPECT_EQ(mesh.numTangentSpaces(), 4u);
  for (unsigned int const t : {0u, 2u, 3u}) {
    EXPECT_EQ(mesh.tangentSpaceTriIndices(t), Triangle(0, 0, 0));
  }
  EXPECT_EQ(mesh.tangent(0), Vec3<float>());
}

TEST(TangentSpace, IsComputedForOneTextureCoordinateSetAtATime) {
  RawMesh mesh = square();
  EXPECT_FALSE(mesh.calculateTangentSpace(1, false));
  EXPECT_FALSE(mesh.calculateTangentSpace(8, false));
  mesh.generateTexCoords(1);
  // The coordinates span no area because u is 0 everywhere, but v still varies within both
  // triangles. That is enough for 6 frames.
  for (unsigned int p = 0; p < 4; ++p) mesh.setTexCoord(p, {0, mesh.point(p).x}, 1);
  // Returning to set 0 shows that a change of set replaces the frames even without the flag.
  for (unsigned int const set : {0u, 1u, 0u}) {
    ASSERT_TRUE(mesh.calculateTangentSpace(set, false));
    EXPECT_EQ(mesh.textureUnitForTangentSpace(), set);
    EXPECT_EQ(mesh.numTangentSpaces(), 6u);
  }
  expectFrames(mesh, {1, 0, 0}, {0, 1, 0});
}
