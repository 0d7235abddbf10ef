// Tests angles between triangles, and sorting the triangles around a point into fans.

#include <gtest/gtest.h>

#include <random>

#include "shapekernel/mesh/raw_mesh_utils.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;
using RawMeshUtils::TriangleFan;

namespace {

constexpr float PI = std::numbers::pi_v<float>;

constexpr int WITH_NEIGHBORS = RawMesh::CREATE_POINTS | RawMesh::CREATE_NEIGHBORS;

std::vector<TriangleFan> fansAround(RawMesh const& mesh, unsigned int point) {
  // The list starts with five empty fans to check that getTriangleFans replaces the old content
  // instead of appending to it.
  std::list<TriangleFan> fans(5);
  RawMeshUtils::getTriangleFans(fans, mesh, point);
  return {fans.begin(), fans.end()};
}

// Returns one list per fan. An entry is the id of the edge that starts at the point, so edge / 3
// is the triangle.
std::vector<std::vector<unsigned int>> edgesAround(RawMesh const& mesh, unsigned int point) {
  std::vector<std::vector<unsigned int>> edges;
  for (TriangleFan const& fan : fansAround(mesh, point)) edges.push_back(fan.fanEdges());
  return edges;
}

using Fans = std::vector<std::vector<unsigned int>>;

}  // namespace

TEST(TriangleFan, AnglesDoNotDependOnTheUnitOfLength) {
  // Two triangles meet at the edge from 0 to 1. The third corner of the second one is raised by dz.
  for (float const s : {1.f, 1e-5f, 1e5f}) {
    struct Case {
      float dz, plain, withSign;
    };
    // The angle is the one between the normals. With dz = 1 they are (0, 0, 1) and (0, 1, 1) /
    // sqrt(2), so it is PI / 4. With dz = -1 the surface bends the other way, which only the
    // signed variant tells apart, by adding PI.
    for (Case const& c : {Case{0, 0, 0}, {1, PI / 4, PI / 4}, {-1, PI / 4, PI + PI / 4}}) {
      RawMesh const mesh =
          meshOf({{0, 0, 0}, {s, 0, 0}, {0, s, 0}, {0, -s, s * c.dz}}, {{0, 1, 2}, {1, 0, 3}});
      float angle;
      ASSERT_TRUE(RawMeshUtils::dihedralAngle(angle, mesh, 0, 3, 0, false));
      EXPECT_FLOAT_EQ(angle, c.plain);
      ASSERT_TRUE(RawMeshUtils::dihedralAngle(angle, mesh, 0, 3, 0, true));
      EXPECT_FLOAT_EQ(angle, c.withSign);
    }
  }
}

TEST(TriangleFan, HasNoAngleBetweenDistantEdgesOrWithoutANormal) {
  // Edge 3 runs from point 4 to point 0, and point 4 lies 0.1 away from point 1, where edge 0
  // ends. So the edges match with a tolerance of 0.2 but not with 0. Edges 6 and 9 do join points
  // 1 and 0, but a repeated or an invalid corner leaves their triangles without a normal.
  RawMesh const mesh = meshOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {1, 0.1f, 0}},
                              {{0, 1, 2}, {4, 0, 3}, {1, 0, 0}, {1, 0, NO_ID}});
  float angle = 0;
  EXPECT_FALSE(RawMeshUtils::dihedralAngle(angle, mesh, 0, 3, 0, false));
  EXPECT_EQ(angle, std::numeric_limits<float>::max());
  EXPECT_TRUE(RawMeshUtils::dihedralAngle(angle, mesh, 0, 3, 0.2f, false));
  for (unsigned int const other : {6u, 9u, NEIGHBOR_BOUNDARY}) {
    EXPECT_FALSE(RawMeshUtils::dihedralAngle(angle, mesh, 0, other, 0, false));
  }
}

TEST(TriangleFan, ListsTheTrianglesUntilItClosesOrEnds) {
  RawMesh const closed = torus(5, 5, WITH_NEIGHBORS);
  for (TriangleFan const& fan : fansAround(closed, 7)) {
    ASSERT_EQ(fan.size(), 6u);
    for (unsigned int i = 0; i < 6; ++i) {
      // The edge before a fan edge ends at the point, so its neighbour starts there and belongs to
      // the next triangle. The modulo checks that the last triangle leads back to the first.
      EXPECT_EQ(closed.neighbor(edge::prev(fan.fanEdges()[i])), fan.fanEdges()[(i + 1) % 6]);
    }
  }
  // Around point 0 there are two open fans. The second one is a single triangle, so it is neither
  // convex nor concave.
  std::vector<Vec3<float>> const points = {{0, 0, 0}, {1, 0, 0},  {1, 1, 0},
                                           {0, 1, 0}, {-1, 0, 0}, {-1, -1, 0}};
  RawMesh const open = meshOf(points, {{0, 2, 3}, {0, 1, 2}, {0, 4, 5}}, WITH_NEIGHBORS);
  // Edge 5 of triangle 1 runs from point 2 to point 0 and is the neighbour of edge 0. So the fan
  // starts with triangle 1, although triangle 0 has the lower id.
  EXPECT_EQ(edgesAround(open, 0), (Fans{{3, 0}, {6}}));
  EXPECT_EQ(fansAround(open, 0)[1].type(), 0);
  EXPECT_TRUE(fansAround(open, NO_ID).empty());
}

TEST(TriangleFan, TypeTellsWhetherItIsConvexOrConcave) {
  // A pyramid whose normals point outwards, and one whose normals point inwards.
  std::vector<Vec3<float>> const points = {{0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}};
  RawMesh const outside =
      meshOf(points, {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 1}}, WITH_NEIGHBORS);
  ASSERT_EQ(fansAround(outside, 0).size(), 1u);
  EXPECT_EQ(fansAround(outside, 0)[0].type(), TriangleFan::CONVEX);
  RawMesh const inside =
      meshOf(points, {{0, 2, 1}, {0, 3, 2}, {0, 4, 3}, {0, 1, 4}}, WITH_NEIGHBORS);
  EXPECT_EQ(fansAround(inside, 0)[0].type(), TriangleFan::CONCAVE);
  // Both fans have four triangles, so the convex one comes first because of its type.
  EXPECT_TRUE(fansAround(outside, 0)[0] < fansAround(inside, 0)[0]);
}

TEST(TriangleFan, ContinuesWithTheTriangleAtTheSmallestAngle) {
  // Beyond the edge from 0 to 1, one triangle continues the first triangle in its plane, and
  // another one rises steeply.
  std::vector<Vec3<float>> const points = {{0, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {1, 0, 1}, {1, 0, 0}};
  RawMesh const mesh = meshOf(points, {{0, 1, 2}, {1, 0, 3}, {1, 0, 4}}, WITH_NEIGHBORS);
  // Edge 0 could be joined to edge 6 at an angle of 0 or to edge 3 at PI / 4. It gets edge 6, so
  // triangle 2 leads the first fan with edge 7, and triangle 1 is left as a fan of its own.
  EXPECT_EQ(edgesAround(mesh, 0), (Fans{{7, 0}, {4}}));
}

TEST(TriangleFan, ContainsEachOfManyRandomTrianglesOnce) {
  std::minstd_rand random(4);
  for (int run = 0; run < 300; ++run) {
    unsigned int const numPoints = 4 + random() % 5;
    RawMesh const mesh = randomSoup(random, numPoints, 2 * numPoints);
    for (unsigned int p = 0; p < numPoints; ++p) {
      std::vector<unsigned int> edges;
      for (auto const& fan : edgesAround(mesh, p))
        edges.insert(edges.end(), fan.begin(), fan.end());
      // Fans list edges in the order around the point, so they are sorted before the comparison
      // with the back references. Duplicates are kept, so an edge that is in two fans fails the
      // test.
      std::ranges::sort(edges);
      auto const all = mesh.backRefs(p);
      ASSERT_EQ(edges, std::vector(all.begin(), all.end()));
    }
  }
}
