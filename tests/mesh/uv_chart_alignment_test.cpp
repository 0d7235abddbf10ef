// Tests rotating charts so that they are aligned with a direction on the surface.

#include "shapekernel/mesh/uv_chart_alignment.h"

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;
using namespace UVChartAlignmentOperator;

namespace {

constexpr float PI = std::numbers::pi_v<float>;

Vec2<float> turned(Vec2<float> const& v, float angle) {
  return {v.x * std::cos(angle) - v.y * std::sin(angle),
          v.x * std::sin(angle) + v.y * std::cos(angle)};
}

/// Returns a rectangle in the xy plane, rotated by `angle`, of 2 * columns * rows triangles. The
/// texture coordinates are the positions on the unrotated rectangle, rotated by texCoordAngle.
RawMesh plate(Vec2<float> const& size, float angle, float texCoordAngle, int columns = 6,
              int rows = 4) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  mesh.createTexCoords(0);
  for (int i = 0; i <= columns; ++i) {
    for (int j = 0; j <= rows; ++j) {
      Vec2<float> const uv(size.x * static_cast<float>(i) / static_cast<float>(columns),
                           size.y * static_cast<float>(j) / static_cast<float>(rows));
      Vec2<float> const p = turned(uv, angle);
      unsigned int const id = mesh.addPoint(p.x, p.y, 0);
      mesh.setTexCoord(id, turned(uv, texCoordAngle), 0);
      if (i == 0 || j == 0) continue;
      unsigned int const left = id - static_cast<unsigned int>(rows) - 1;
      mesh.addTriangle(left - 1, id - 1, id);
      mesh.addTriangle(left - 1, id, left);
    }
  }
  return mesh;
}

Vec2<float> extent(RawMesh const& mesh) {
  auto const& box = mesh.texCoordBoundingBox(0, true);
  return box.max - box.min;
}

/// Returns a plate whose last triangle is a chart of its own, with the texture coordinates (0, 0),
/// (5, 0) and (5, 1).
RawMesh plateOfTwoCharts(unsigned int& ownTexCoord) {
  RawMesh mesh = plate({3, 1}, 0, 0);
  mesh.createTexCoordIndices(0);
  unsigned int const first = mesh.addTexCoord(0, 0, 0);
  ownTexCoord = mesh.addTexCoord(5, 0, 0);
  mesh.addTexCoord(5, 1, 0);
  mesh.setTexCoordIndices(47, first, first + 1, first + 2, 0, false);
  return mesh;
}

}  // namespace

TEST(ChartAlignment, KeepsTheShapeOfChartsThatShareCoordinates) {
  // Both plates use the same texture coordinates.
  RawMesh mesh = plate({3, 1}, 0, 0.3f);
  mesh.combine(plate({3, 1}, 1, 0.3f));
  mesh.mergePoints(0, 4, false, false, 1e-5f, 0, false, true, {});
  ASSERT_EQ(mesh.numTexCoords(0), 35u);

  auto const lengths = [&] {
    std::vector<float> all;
    for (unsigned int e = 0; e <= mesh.maxEdgeId(); ++e) {
      all.push_back((mesh.edgeEndTexCoord(e, 0) - mesh.edgeStartTexCoord(e, 0)).length());
    }
    return all;
  };
  std::vector<float> const before = lengths();
  std::map<unsigned int, Vec3<float>> directions;
  EXPECT_TRUE(alignUVChartsToPrincipleDirections(mesh, directions, BitField(), 0, false));
  EXPECT_GT(mesh.numTexCoords(0), 35u);
  std::vector<float> const after = lengths();
  for (std::size_t e = 0; e < before.size(); ++e) EXPECT_NEAR(after[e], before[e], 1e-5f);
}

TEST(ChartAlignment, ThePrincipalDirectionIsThatOfTheLargestExtent) {
  for (float const scale : {1e-4f, 1.f, 1e4f}) {
    for (Vec2<float> const& size : {Vec2<float>(3, 1), {1, 0.9999f}, {5, 0.01f}}) {
      for (float const angle : {0.f, 0.4f, 2.f}) {
        RawMesh mesh = plate(size * scale, angle, 0);
        std::map<unsigned int, Vec3<float>> directions = {{7, {}}};
        ASSERT_TRUE(computeChartPrincipleDirection(mesh, directions, BitField(), 0, false));
        ASSERT_EQ(directions.size(), 1u);
        float const along = directions[0].dot({std::cos(angle), std::sin(angle), 0});
        EXPECT_NEAR(std::abs(along), 1, 1e-4f) << size.x << ' ' << size.y << ' ' << angle;
      }
    }
  }
  // A square extends equally far in all directions of its plane, so any of them is correct.
  RawMesh square = plate({1, 1}, 0, 0, 1, 1);
  std::vector<unsigned int> triangles = {0, 1};
  Vec3<float> direction;
  ASSERT_TRUE(computeChartPrincipleDirection(square, triangles, direction, 0, false));
  EXPECT_NEAR(direction.length(), 1, 1e-6f);
  EXPECT_NEAR(direction.z, 0, 1e-6f);
}

TEST(ChartAlignment, AGivenDirectionStaysUnlessAllChartsGetTheSameOne) {
  RawMesh mesh = plate({3, 1}, 0, 0);
  std::vector<unsigned int> triangles = {0, 1, 999};
  Vec3<float> direction(0, 2, 0);
  EXPECT_TRUE(computeChartPrincipleDirection(mesh, triangles, direction, 0, false));
  EXPECT_EQ(direction, Vec3<float>(0, 2, 0));
  EXPECT_FALSE(computeChartPrincipleDirection(mesh, triangles, direction, 0, true));
  EXPECT_EQ(direction, Vec3<float>());
  EXPECT_TRUE(computeChartPrincipleDirection(mesh, triangles, direction, 0, true));
  EXPECT_NEAR(std::abs(direction.x), 1, 1e-5f);  // the principal direction of the whole plate
  EXPECT_FALSE(computeChartPrincipleDirection(mesh, triangles, direction, 8, false));
}

TEST(ChartAlignment, ChartsAreUprightAfterwards) {
  for (float const scale : {1e-4f, 1.f, 1e4f}) {
    for (float const angle : {0.f, 0.1f, PI / 6, PI / 4, PI / 2, 2.f, 3.f, -1.f}) {
      RawMesh mesh = plate(Vec2<float>(3, 1) * scale, 0.3f, angle);
      std::map<unsigned int, Vec3<float>> directions;
      ASSERT_TRUE(alignUVChartsToPrincipleDirections(mesh, directions, BitField(), 0, false));
      EXPECT_TRUE(extent(mesh).isEqual(Vec2<float>(1, 3) * scale, 1e-4f * scale)) << angle;
      EXPECT_TRUE(directions.empty());
    }
  }
  // A chart that is upright already must not change at all.
  RawMesh upright = plate({1, 3}, 0, 0);
  RawMesh const before = upright;
  std::vector<unsigned int> all(upright.numTriangles());
  std::iota(all.begin(), all.end(), 0u);
  ASSERT_TRUE(alignUVChartsToPrincipleDirections(upright, all, {}, 0, false));
  for (unsigned int i = 0; i < upright.numPoints(); ++i) {
    EXPECT_EQ(upright.texCoord(i, 0), before.texCoord(i, 0));
  }
  // The plate is perpendicular to z, so it can't be aligned with this direction.
  EXPECT_FALSE(alignUVChartsToPrincipleDirections(upright, all, {0, 0, 1}, 0, false));
}

TEST(ChartAlignment, SkippedChartsStayAsTheyAre) {
  unsigned int ownTexCoord;
  RawMesh mesh = plateOfTwoCharts(ownTexCoord);
  BitField skipCharts(2);
  skipCharts.set(1);
  std::map<unsigned int, Vec3<float>> directions;
  ASSERT_TRUE(alignUVChartsToPrincipleDirections(mesh, directions, skipCharts, 0, false));
  EXPECT_EQ(mesh.numCharts(0), 2u);
  EXPECT_EQ(mesh.texCoord(ownTexCoord, 0), Vec2<float>(5, 0));
  EXPECT_NEAR(std::abs(mesh.texCoord(30, 0).y), 3, 1e-3f);  // the coordinate was (3, 0) before
}

TEST(ChartAlignment, AChartWithoutADirectionIsNotAligned) {
  // With a common direction for all charts, none may be given. So the chart without a given
  // direction gets none.
  unsigned int ownTexCoord;
  RawMesh mesh = plateOfTwoCharts(ownTexCoord);
  std::map<unsigned int, Vec3<float>> directions = {{0, {1, 0, 0}}};
  EXPECT_FALSE(alignUVChartsToPrincipleDirections(mesh, directions, BitField(), 0, true));
  EXPECT_EQ(mesh.texCoord(ownTexCoord, 0), Vec2<float>(5, 0));
  EXPECT_NEAR(std::abs(mesh.texCoord(30, 0).y), 3, 1e-3f);
}
