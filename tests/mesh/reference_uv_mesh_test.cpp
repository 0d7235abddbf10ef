// Tests the mesh with an additional chart index for each triangle.

#include "shapekernel/mesh/reference_uv_mesh.h"

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

TEST(ReferenceUVMesh, HasAnAdditionalChartIndexForEachTriangle) {
  ReferenceUVMesh mesh(meshOf(3, {{0, 1, 2}, {0, 2, 1}}));
  EXPECT_FALSE(mesh.hasChartIdxArray());
  EXPECT_FALSE(mesh.deleteChartIdxArray());
  // Without the array the maximum is 0, but with a new one it is NO_ID until the triangles have
  // their indices.
  EXPECT_EQ(mesh.maxChartId(), 0u);
  ASSERT_TRUE(mesh.createChartIdxArray());
  EXPECT_EQ(mesh.maxChartId(), NO_ID);
  mesh.setChartIdx(0, 4);
  mesh.setChartIdx(1, 7);
  EXPECT_EQ(mesh.maxChartId(), 7u);

  ReferenceUVMesh copy = mesh, assigned(0);
  assigned = mesh;
  // A copy made through the base class takes the chart indices along too. The source gets its 9
  // only after all three copies exist, so their maximum of 7 shows that they don't share its
  // array.
  ReferenceUVMesh fromRaw(static_cast<RawMesh const&>(mesh));
  mesh.setChartIdx(1, 9);
  mesh.addTriangle(0, 1, 1);
  EXPECT_EQ(mesh.chartIdx(2), NO_ID);
  for (ReferenceUVMesh const* m : {&copy, &assigned, &fromRaw}) {
    EXPECT_EQ(m->maxChartId(), 7u);
  }

  // Clearing drops the array as well, so it can be created anew.
  copy.clear();
  EXPECT_FALSE(copy.hasChartIdxArray());
  EXPECT_TRUE(copy.createChartIdxArray());
  EXPECT_TRUE(assigned.deleteChartIdxArray());
  EXPECT_FALSE(assigned.hasChartIdxArray());
  // Creating chart indices for a texture-coordinate set doesn't create the additional ones.
  EXPECT_TRUE(assigned.createChartIdxArray(0));
  EXPECT_FALSE(assigned.hasChartIdxArray());
}
