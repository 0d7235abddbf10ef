/*
 * Builds surfaces of grid cells that may touch at single points or edges, and checks that
 * separating them gives a closed manifold while the look of the mesh stays the same.
 */
#include <gtest/gtest.h>

#include <random>

#include "expected_topology.h"
#include "look.h"
#include "shapekernel/mesh/raw_mesh_utils.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

TEST(SimpleNonmanifolds, AreSeparatedWhereTwoCellsTouch) {
  struct Case {
    std::vector<Triangle> cells;
    unsigned int numCopies;
  };
  // A lone cell needs no copy, cells that meet at a corner need one, and cells that share an edge
  // need one for each of its ends.
  for (Case const& c :
       {Case{{{1, 1, 1}}, 0}, {{{1, 1, 1}, {2, 2, 2}}, 1}, {{{1, 1, 1}, {2, 2, 1}}, 2}}) {
    RawMesh mesh = surfaceOf(c.cells, 0.01f);
    unsigned int const numPoints = mesh.numPoints();
    auto const look = lookOf(mesh);
    EXPECT_EQ(RawMeshUtils::resolveSimpleNonManifolds(mesh), 0);
    EXPECT_EQ(mesh.numPoints(), numPoints + c.numCopies);
    EXPECT_TRUE(lookOf(mesh) == look);
    expectClosedManifold(mesh);
  }
}

TEST(SimpleNonmanifolds, AreSeparatedInRandomBlocksOfCells) {
  std::minstd_rand random(1);
  // The grid size cycles through 5 to 8, and the odd runs, with sizes 6 and 8, use the small
  // cells.
  for (int run = 0; run < 60; ++run) {
    RawMesh mesh = surfaceOf(randomCells(random, 5 + run % 4), run % 2 ? 0.01f : 1);
    auto const look = lookOf(mesh);
    EXPECT_EQ(RawMeshUtils::resolveSimpleNonManifolds(mesh), 0) << "run " << run;
    EXPECT_TRUE(lookOf(mesh) == look);
    expectClosedManifold(mesh);
  }
}
