// Tests computing normals from triangles, and reversing normals that point to the back.

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "look.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

/// Returns a cube with sides of length 2 around the origin.
RawMesh cube() {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (unsigned int i = 0; i < 8; ++i) {
    auto const side = [&](int bit) { return i >> bit & 1 ? 1.f : -1.f; };
    mesh.addPoint(side(0), side(1), side(2));
  }
  for (auto const& [a, b, c, d] : std::vector<std::array<unsigned int, 4>>{
           {0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}}) {
    mesh.addTriangle(a, b, c);
    mesh.addTriangle(a, c, d);
  }
  return mesh;
}

/// Computes the expected normal of a corner by visiting all other corners at the same point, or at
/// the same position.
Vec3<float> expectedNormal(RawMesh const& mesh, unsigned int edge, float angle, bool coincident) {
  Vec3<float> const own = mesh.triangleNormal(edge / 3, true);
  Vec3<float> sum = own;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      bool const isHere = coincident ? mesh.edgeStartPoint(e) == mesh.edgeStartPoint(edge)
                                     : mesh.edgeStart(e) == mesh.edgeStart(edge);
      Vec3<float> const n = mesh.triangleNormal(t, true);
      if (isHere && (own == Vec3<float>() || n.dot(own) > std::cos(angle * std::numbers::pi / 180)))
        sum += n;
    }
  });
  return sum.normalized(0x1p-23f);
}

}  // namespace

TEST(GeneratedNormals, OfACubeAreThoseOfItsFacesOrItsCorners) {
  RawMesh mesh = cube();
  mesh.removeTriangle(5);
  mesh.addTriangle(0, 5, 4);
  mesh.generateNormals(180, false);
  EXPECT_FALSE(mesh.hasExplicitNormalIndices());
  EXPECT_EQ(mesh.numNormals(), 8u);
  EXPECT_GT(mesh.normal(7).dot({1, 1, 1}), 1.6f);

  mesh.generateNormals(89.9f, false);
  EXPECT_EQ(mesh.numNormals(), 6u);
  EXPECT_EQ(mesh.normal(0), Vec3<float>(0, 0, -1));
  for (unsigned int e = 0; e < 36; ++e) {
    EXPECT_EQ(mesh.edgeStartNormal(e), mesh.triangleNormal(e / 3, true));
  }

  // The mesh now has index triples, so smooth normals use them, too.
  mesh.removePoint(mesh.addPoint(0, 0, 0));
  mesh.generateNormals(180, false);
  EXPECT_TRUE(mesh.hasExplicitNormalIndices());
  EXPECT_EQ(mesh.numNormals(), 8u);
  EXPECT_EQ(mesh.normalTriIndices(3), mesh.triangle(3));
}

TEST(GeneratedNormals, WithCreasesAreSumsOfTheNormalsWithinTheAngle) {
  std::minstd_rand random(3);
  for (float const angle : {0.f, 30.f, 100.f, 179.9f}) {
    for (bool const coincident : {false, true}) {
      // Creates random triangles. Some of them have no normal, and some points have the same
      // position.
      RawMesh mesh = meshOf(0, {});
      for (int i = 0; i < 12; ++i) {
        auto const coordinate = [&] { return static_cast<float>(random() % 3) / 100; };
        float const x = coordinate(), y = coordinate();
        mesh.addPoint(x, y, coordinate());
      }
      auto const point = [&] { return static_cast<unsigned int>(random() % 12); };
      for (int i = 0; i < 400; ++i) {
        unsigned int const a = point(), b = point();
        mesh.addTriangle(a, b, point());
      }
      mesh.removeTriangle(7);
      mesh.generateNormals(angle, coincident);
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
          Vec3<float> const expected = expectedNormal(mesh, e, angle, coincident);
          EXPECT_TRUE(mesh.edgeStartNormal(e).isEqual(expected, 1e-5f)) << angle << ' ' << e;
        }
      });
    }
  }
}

TEST(GeneratedNormals, AreTheSameForPointsAtTheSamePositionIfRequested) {
  // The two triangles have points at the same positions, but no point in common.
  RawMesh mesh(3);
  for (float const z : {0.f, 1.f}) {
    mesh.addPoint(0, 0, 0);
    mesh.addPoint(1, 0, 0);
    mesh.addPoint(0, 1 - z, z);
  }
  mesh.addTriangle(0, 1, 2);
  mesh.addTriangle(4, 3, 5);
  mesh.generateNormals(180, true);
  EXPECT_EQ(mesh.normal(0), mesh.normal(3));
  EXPECT_EQ(mesh.normal(2), Vec3<float>(0, 0, 1));
  mesh.generateNormals(180, false);
  EXPECT_EQ(mesh.normal(0), Vec3<float>(0, 0, 1));
  EXPECT_EQ(mesh.normal(3), Vec3<float>(0, 1, 0));
}

TEST(GeneratedNormals, IgnoreInvalidTriangles) {
  RawMesh empty(3);
  empty.addPoint(0, 0, 0);
  empty.generateNormals(30, true);
  EXPECT_FALSE(empty.hasNormals());

  RawMesh mesh = meshOf(4, {{0, 1, 2}, {0, 3, 77}, {0, 0, 1}, {NO_ID, 1, 2}});
  mesh.removePoint(3);
  float const nan = std::numeric_limits<float>::quiet_NaN();
  mesh.addTriangle(0, 1, mesh.addPoint(nan, 0, 0));
  for (float const angle : {180.f, 30.f, nan}) {
    mesh.generateNormals(angle, true);
    EXPECT_EQ(mesh.edgeStartNormal(0), mesh.triangleNormal(0, true));
  }
  EXPECT_EQ(mesh.normalTriIndices(1).z, NO_ID);
}

TEST(FixedNormals, PointToTheFrontOfTrianglesThatAreNotTooFlat) {
  auto const square = [](float size) {
    RawMesh mesh(3);
    for (float const x : {0.f, size}) {
      mesh.addPoint(x, 0, 0);
      mesh.addPoint(x, size, 0);
    }
    mesh.addTriangle(0, 2, 3);
    mesh.addTriangle(0, 3, 1);
    mesh.createNormals();
    for (unsigned int p = 0; p < 4; ++p) mesh.setNormal(p, {0.5f, 0, -2});
    return mesh;
  };
  RawMesh mesh = square(1);
  mesh.fixNormals();
  for (unsigned int p = 0; p < 4; ++p) EXPECT_EQ(mesh.normal(p), Vec3<float>(-0.5f, 0, 2));

  mesh = square(0.1f);
  mesh.fixNormals();
  EXPECT_EQ(mesh.normal(0), Vec3<float>(0.5f, 0, -2));

  // Normals with index triples can be shared, so reversed ones are added as new normals.
  mesh = square(1);
  mesh.createNormalIndices();
  mesh.setNormalIndices(0, 0, 0, 1);
  mesh.setNormalIndices(1, 1, NO_ID, 2);
  mesh.setNormal(2, {0, 0, 1});
  mesh.fixNormals();
  EXPECT_EQ(mesh.numNormals(), 8u);
  EXPECT_EQ(mesh.normal(1), Vec3<float>(0.5f, 0, -2));
  EXPECT_EQ(mesh.normalTriIndices(0), Triangle(4, 5, 6));
  EXPECT_EQ(mesh.normalTriIndices(1), Triangle(7, NO_ID, 2));
  EXPECT_EQ(mesh.normal(7), Vec3<float>(-0.5f, 0, 2));
}
