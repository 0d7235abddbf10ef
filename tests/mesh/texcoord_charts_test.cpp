// Tests neighbours and charts in the texture plane.

#include <gtest/gtest.h>

#include "expected_topology.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

using Chart = std::set<unsigned int>;

/// Returns a strip of triangles with the given texture coordinates in set 0.
RawMesh strip(std::vector<Triangle> const& texCoordIds) {
  unsigned int const count = static_cast<unsigned int>(texCoordIds.size());
  RawMesh mesh = meshOf(count + 2, {});
  for (unsigned int t = 0; t < count; ++t) mesh.addTriangle(t + t % 2, t + 1 - t % 2, t + 2);
  mesh.createTexCoordIndices(0);
  for (unsigned int i = mesh.numTexCoords(0); i < 3 * count; ++i) mesh.addTexCoord(0, 0, 0);
  for (unsigned int t = 0; t < count; ++t) mesh.setTexCoordIndices(t, texCoordIds[t], 0, false);
  return mesh;
}

}  // namespace

TEST(TexCoordCharts, AreCutAtSeamsAndNumberedByTheirLowestTriangle) {
  // Triangles 0 and 1 are connected in the texture plane. Triangle 2 is a single point there, and
  // triangle 3 is not connected with any other.
  RawMesh mesh = strip({{0, 1, 2}, {2, 1, 3}, {4, 4, 4}, {5, 6, 7}});
  ASSERT_TRUE(mesh.buildTexCoordChartInfo(0));
  expectTrueTexCoordTopology(mesh, 0);
  EXPECT_EQ(mesh.texCoordNeighbor(1, 0), 3u);
  EXPECT_EQ(mesh.texCoordNeighbor(9, 0), NEIGHBOR_BOUNDARY);
  EXPECT_EQ(mesh.numCharts(0), 2u);
  EXPECT_EQ(mesh.texCoordChart(0, 0), (Chart{0, 1, 2}));
  EXPECT_EQ(mesh.texCoordChart(2, 0), (Chart{3}));
  EXPECT_EQ(mesh.getChartIdx(3, 0), 2u);
  EXPECT_TRUE(mesh.unusedTexCoord(8, 0));

  // Neighbours that are marked as valid are not searched again. So a host can add a texture seam,
  // as here.
  mesh.setTexCoordNeighbor(0, 1, NEIGHBOR_BOUNDARY);
  mesh.setTexCoordNeighbor(0, 3, NEIGHBOR_BOUNDARY);
  mesh.buildTexCoordChartInfo(0);
  EXPECT_EQ(mesh.texCoordChart(1, 0), (Chart{1}));
  EXPECT_TRUE(mesh.buildTexCoordNeighborInfo(0, true, false));
  mesh.buildTexCoordChartInfo(0);
  EXPECT_EQ(mesh.numCharts(0), 2u);
  EXPECT_THROW(mesh.texCoordChart(1, 0), std::out_of_range);

  EXPECT_FALSE(mesh.buildTexCoordChartInfo(8));
  RawMesh empty;
  EXPECT_TRUE(empty.buildTexCoordChartInfo(3));
  EXPECT_EQ(empty.numCharts(3), 0u);
}

TEST(TexCoordCharts, ListTheTrianglesThatAHostAssignsToThem) {
  RawMesh mesh = strip({{0, 1, 2}, {2, 1, 3}});
  mesh.createChartIdxArray(0);
  EXPECT_EQ(mesh.createTexCoordChart(0), 1u);
  mesh.setChartIdx(0, 0, 3);
  mesh.setChartIdx(1, 0, 3);
  mesh.setChartIdx(0, 0, 5);
  EXPECT_EQ(mesh.getMaxChartId(0), 5u);
  EXPECT_EQ(mesh.texCoordChart(3, 0), (Chart{1}));
  EXPECT_FALSE(mesh.deleteTexCoordChart(3, 0));
  mesh.setChartIdx(1, 0, NO_ID);
  EXPECT_EQ(mesh.numCharts(0), 2u);
  EXPECT_TRUE(mesh.deleteTexCoordChart(1, 0));
  EXPECT_EQ(mesh.numCharts(0), 1u);
  EXPECT_EQ(mesh.createTexCoordChart(0), 6u);
}

TEST(TexCoordCharts, CoordinatesAreScaledIntoTheUnitSquare) {
  RawMesh mesh = strip({{0, 1, 2}, {3, 3, 4}});
  mesh.setTexCoord(0, {2, 1}, 0);
  mesh.setTexCoord(1, {6, 1}, 0);
  mesh.setTexCoord(2, {2, 3}, 0);
  mesh.setTexCoord(3, {10, 1}, 0);
  mesh.setTexCoord(4, {2, 1}, 0);
  mesh.setTexCoord(5, {2, 1}, 0);
  // Coordinates that only a degenerated triangle uses are moved as well, but don't influence the
  // scale.
  mesh.normalizeTexCoords(0, false);
  EXPECT_EQ(mesh.texCoord(1, 0), Vec2<float>(1, 0));
  EXPECT_EQ(mesh.texCoord(2, 0), Vec2<float>(0, 0.5f));
  EXPECT_EQ(mesh.texCoord(3, 0), Vec2<float>(2, 0));
  mesh.normalizeTexCoords(0, true);
  EXPECT_EQ(mesh.texCoord(2, 0), Vec2<float>(0, 0.25f));
  EXPECT_EQ(mesh.texCoordBoundingBox(0, false).max, Vec2<float>(1, 0.25f));

  // Coordinates that are all equal can't be scaled.
  mesh.setTexCoordIndices(0, {5, 5, 5}, 0, false);
  mesh.normalizeTexCoords(0, false);
  EXPECT_EQ(mesh.texCoord(2, 0), Vec2<float>(0, 0.25f));
}
