#include <gtest/gtest.h>

#include <random>

#include "expected_topology.h"
#include "look.h"
#include "shapekernel/mesh/raw_mesh_utils.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

/// The surface of the full cells of a grid with edges of this size.
RawMesh surfaceOf(std::vector<Triangle> const& cells, float size) {
  std::set<std::array<unsigned int, 3>> full;
  for (Triangle const& c : cells) full.insert({c.x, c.y, c.z});
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  std::map<std::array<unsigned int, 3>, unsigned int> points;
  auto const pointAt = [&](Triangle const& p) {
    auto const [found, isNew] = points.try_emplace({p.x, p.y, p.z}, 0);
    if (isNew) found->second = mesh.addPoint(Vec3<float>(p) * size);
    return found->second;
  };
  for (Triangle const& cell : cells) {
    for (unsigned int axis = 0; axis < 3; ++axis) {
      Triangle u, v, w;
      u[(axis + 1) % 3] = v[(axis + 2) % 3] = w[axis] = 1;
      for (bool const above : {false, true}) {
        Triangle const next = above ? cell + w : cell - w;
        if (full.contains({next.x, next.y, next.z})) continue;
        Triangle const corner = above ? next : cell;
        unsigned int const a = pointAt(corner), c = pointAt(corner + u + v);
        unsigned int b = pointAt(corner + u), d = pointAt(corner + v);
        if (!above) std::swap(b, d);
        mesh.addTriangle(a, b, c);
        mesh.addTriangle(a, c, d);
      }
    }
  }
  return mesh;
}

bool isClosed(RawMesh const& mesh) {
  Topology const topology = mesh.topology();
  return std::find(topology.neighbors, topology.neighbors + topology.numEdges, NEIGHBOR_BOUNDARY) ==
         topology.neighbors + topology.numEdges;
}

}  // namespace

TEST(SimpleNonmanifolds, ArePartedWhereCellsTouch) {
  struct Case {
    std::vector<Triangle> cells;
    unsigned int numCopies;
  };
  for (Case const& c :
       {Case{{{1, 1, 1}}, 0}, {{{1, 1, 1}, {2, 2, 2}}, 1}, {{{1, 1, 1}, {2, 2, 1}}, 2}}) {
    RawMesh mesh = surfaceOf(c.cells, 0.01f);
    unsigned int const numPoints = mesh.numPoints();
    auto const look = lookOf(mesh);
    EXPECT_EQ(RawMeshUtils::resolveSimpleNonManifolds(mesh), 0);
    EXPECT_EQ(mesh.numPoints(), numPoints + c.numCopies);
    EXPECT_TRUE(lookOf(mesh) == look);
    mesh.points()->forEachUsed(
        [&](unsigned int p) { EXPECT_EQ(mesh.topology().states[p], POINT_REGULAR); });
    expectTrueTopology(mesh);
  }
}

TEST(SimpleNonmanifolds, LeaveNoHolesWhenTheyAreParted) {
  std::minstd_rand random(1);
  for (int run = 0; run < 40; ++run) {
    std::vector<Triangle> cells;
    for (unsigned int i = 0; i < 6 * 6 * 6; ++i) {
      if (random() % 2) cells.push_back({1 + i % 6, 1 + i / 6 % 6, 1 + i / 36});
    }
    std::ranges::shuffle(cells, random);
    RawMesh mesh = surfaceOf(cells, run % 2 ? 0.01f : 1);
    auto const look = lookOf(mesh);
    EXPECT_GE(RawMeshUtils::resolveSimpleNonManifolds(mesh), 0);
    EXPECT_TRUE(isClosed(mesh)) << "run " << run;
    EXPECT_TRUE(lookOf(mesh) == look);
    expectTrueTopology(mesh);
  }
}
