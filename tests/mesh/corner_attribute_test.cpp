// Tests CornerAttribute, which gives access to normals, texture coordinates and colours in the same
// way.

#include "shapekernel/mesh/corner_attribute.h"

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

TEST(CornerAttribute, AllAttributesAreReadAndExtendedInTheSameWay) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}});
  mesh.createNormals();
  mesh.setNormal(0, {2, 0, 0});
  mesh.setNormal(1, {0, 2, 0});
  mesh.createTexCoordIndices(1);
  mesh.setTexCoord(1, {4, 8}, 1);
  mesh.createColors(0);
  mesh.setColor(2, {3, 0, 0, 3}, 0);
  EXPECT_EQ(mesh.texCoordBoundingBox(1, false).max, Vec2<float>(4, 8));

  // Gives a new point the values at a quarter of the distance from corner 0 to corner 1.
  unsigned int const point = mesh.addPoint(0, 0, 0);
  std::vector<MeshArray> visited;
  mesh.forEachAttribute([&](auto& attribute) {
    visited.push_back(attribute.kind());
    unsigned int const id = attribute.put(point, attribute.at(0, 0.25f));
    EXPECT_EQ(id, 3u);
    EXPECT_EQ(attribute.id(1), 1u);
  });
  EXPECT_EQ(visited, (std::vector{MeshArray::NORMALS, MeshArray::TEXCOORDS, MeshArray::COLORS}));
  // the interpolated normal has length 1
  EXPECT_TRUE(mesh.normal(3).isEqual({0.948683f, 0.316228f, 0}, 1e-6f));
  EXPECT_EQ(mesh.texCoord(3, 1), Vec2<float>(1, 2));
  EXPECT_EQ(mesh.color(3, 0), Vec4<float>());
  EXPECT_EQ(mesh.numNormals(), 4u);

  // Interpolates inside the triangle. Writing a value must also update the bounding box.
  mesh.forEachAttribute([&](auto& attribute) {
    if (attribute.kind() == MeshArray::TEXCOORDS) {
      attribute.values()[0] = attribute.values()[0] - attribute.at(0u, Vec3<float>(0, 0.5f, 0.5f));
    }
  });
  EXPECT_EQ(mesh.texCoordBoundingBox(1, false).min, Vec2<float>(-2, -4));
}
