// Tests the iteration over the edges that start at a point.

#include "shapekernel/mesh/fan_iterator.h"

#include <gtest/gtest.h>

#include <random>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

std::vector<unsigned int> walk(RawMesh const& mesh, unsigned int point) {
  std::vector<unsigned int> edges;
  for (auto i = mesh.fanStart(point); !i->stop(); i = ++*i) edges.push_back(**i);
  return edges;
}

}  // namespace

TEST(FanIterator, VisitsTheTrianglesAroundAPointInTheirOrder) {
  RawMesh closed = torus(5, 5, RawMesh::CREATE_POINTS | RawMesh::CREATE_NEIGHBORS);
  std::vector<unsigned int> const edges = walk(closed, 12);
  ASSERT_EQ(edges.size(), 6u);
  for (unsigned int i = 0; i < 6; ++i) {
    EXPECT_EQ(closed.edgeStart(edges[i]), 12u);
    EXPECT_EQ(closed.edgeEnd(edges[(i + 1) % 6]), closed.edgeStart(edge::prev(edges[i])));
  }

  // Around a boundary point, the iteration begins at the boundary edge that starts there. Point 5
  // has no triangle.
  RawMesh const open = meshOf(6, {{0, 2, 3}, {0, 3, 4}, {0, 1, 2}}, RawMesh::CREATE_NEIGHBORS);
  EXPECT_EQ(walk(open, 0), (std::vector{6u, 0u, 3u}));
  EXPECT_TRUE(walk(open, 5).empty());
  EXPECT_TRUE(walk(open, NO_ID).empty());
}

TEST(FanIterator, EndsAroundAnyPoint) {
  std::minstd_rand random(3);
  for (int run = 0; run < 200; ++run) {
    unsigned int const numPoints = 3 + random() % 5;
    RawMesh mesh = randomSoup(random, numPoints, 2 * numPoints);
    // The copy takes over the state of point 0, but no edge starts there.
    unsigned int const copy = mesh.duplicatePoint(0);
    mesh.setTriangle(0, {2, 1, 0});
    for (unsigned int p = 0; p <= copy; ++p) {
      std::vector<unsigned int> edges = walk(mesh, p);
      std::ranges::sort(edges);
      EXPECT_LE(edges.size(), mesh.backRefs(p).size());
    }
  }
}

TEST(FanIterator, ReturnsTheNeighborConstantAtWhichItEnded) {
  RawMesh const mesh = meshOf(5, {{0, 1, 2}, {0, 2, 3}, {0, 2, 4}}, RawMesh::CREATE_NEIGHBORS);
  auto const i = mesh.fanStart(0);
  EXPECT_EQ(**i, 0u);
  ++*i;
  EXPECT_TRUE(i->stop());
  EXPECT_EQ(**i, NEIGHBOR_NONMANIFOLD);
  ++*i;
  EXPECT_EQ(**i, NEIGHBOR_NONMANIFOLD);

  RawMesh::FanIterator copy(mesh, 1);
  EXPECT_THROW(++copy, std::bad_weak_ptr);
}
