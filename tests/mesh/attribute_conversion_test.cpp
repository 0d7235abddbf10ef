// Tests operations on whole attributes: creating them, giving them index triples, and transforming
// them.

#include <gtest/gtest.h>

#include "shapekernel/foundation/matrix.h"
#include "shapekernel/mesh/corner_attribute.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

// Checks calls that change a whole attribute at once: promotion to index triples, generation of a
// zeroed set, and transformation by a matrix. The tests build small meshes with meshOf, write
// values they can recognise and read them back after the call. Two of them also ask for a bounding
// box before the change, so that the second request shows whether the box follows the new data.
TEST(AttributeConversion, PromotedAttributesGetThePointIdsOfTheTriangles) {
  RawMesh mesh = meshOf(4, {{0, 1, 2}, {2, 1, 3}});
  mesh.createNormals();
  mesh.createColors(2);
  mesh.createTexCoords(0);
  mesh.createTangentSpaces(0);
  mesh.setNormal(3, {0, 0, 1});
  for (int i = 0; i < 2; ++i) {
    mesh.promoteNormalsToIndexed();
    mesh.promoteColorsToIndexed(2);
    mesh.promoteTexCoordsToIndexed(0);
    mesh.promoteTangentSpacesToIndexed();
    int numAttributes = 0;
    mesh.forEachAttribute([&](auto& attribute) {
      ++numAttributes;
      EXPECT_TRUE(attribute.isIndexed());
      EXPECT_EQ(attribute.indices()[1], Triangle(2, 1, 3));
      attribute.indices()[1] = {};  // the second round must restore these indices
    });
    EXPECT_EQ(numAttributes, 4);
  }
  EXPECT_EQ(mesh.normal(3), Vec3<float>(0, 0, 1));

  // A mesh without points must accept these calls too, and generateColors must not leave a colour
  // set behind.
  RawMesh empty;
  empty.promoteTexCoordsToIndexed(8);
  empty.promoteTangentSpacesToIndexed();
  empty.generateColors(0);
  EXPECT_EQ(empty.numColorSets(), 0u);
}

TEST(AttributeConversion, GeneratedSetsAreZero) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}});
  mesh.createTexCoords(1);
  mesh.setTexCoord(1, {2, 3}, 1);
  mesh.texCoordBoundingBox(1, false);
  mesh.generateTexCoords(1);
  mesh.generateColors(0);
  mesh.generateColors(8);
  EXPECT_EQ(mesh.texCoordBoundingBox(1, false).max, Vec2<float>());
  EXPECT_EQ(mesh.color(2, 0), Vec4<float>());
}

TEST(AttributeConversion, NormalsStayPerpendicularToATransformedSurface) {
  using Matrix = pxg::math::Mat4<float>;
  Matrix sheared = Matrix().setEulerXYZ(0.3f, 0.5f, 0.7f) * Matrix().setScale({2, 0.5f, 3});
  sheared.setTranslationalPart({1, 2, 3});
  // With the scale of 1e-15, the cross product of two edges has a length near 1e-30. Its square,
  // about 1e-60, is too small for a float, so this matrix tests normals whose squared length would
  // become zero.
  for (Matrix const& matrix :
       {Matrix().setTranslation({1, 2, 3}), sheared, Matrix().setScale({1e-15f, 1e-15f, 1e-15f}),
        sheared * Matrix().setScale({-1, 1, 1})}) {
    RawMesh mesh = meshOf({{0, 0, 0}, {1, 0, 0.25f}, {0, 1, 0.5f}}, {{0, 1, 2}});
    mesh.createNormals();
    mesh.setNormal(0, mesh.triangleNormal(0, true));
    mesh.boundingBox();
    mesh.transform(matrix);
    EXPECT_EQ(mesh.point(2), matrix.multAffineMatPoint({0, 1, 0.5f}));
    EXPECT_TRUE(mesh.boundingBox().contains(mesh.point(2)));
    // The normal must stay perpendicular even after a reflection, which reverses the orientation of
    // the triangle.
    EXPECT_TRUE(mesh.normal(0).isEqual(mesh.triangleNormal(0, true), 1e-5f));
  }
  // Scaling z by 0 gives a matrix without an inverse. The expected normal is then the zero vector,
  // not infinity or NaN.
  RawMesh flat = meshOf(3, {{0, 1, 2}});
  flat.createNormals();
  flat.setNormal(0, {0, 0, 1});
  flat.transform(Matrix().setScale({1, 1, 0}));
  EXPECT_EQ(flat.normal(0), Vec3<float>());
}
