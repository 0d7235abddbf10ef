// Tests neighbours, back references and point states: when they are built for a whole mesh, and
// when they are kept up to date while triangles are added and removed.

#include <gtest/gtest.h>

#include <random>

#include "expected_topology.h"
#include "shapekernel/foundation/thread_pool.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

constexpr unsigned int B = NEIGHBOR_BOUNDARY, N = NEIGHBOR_NONMANIFOLD, D = NEIGHBOR_DEGENERATED;

std::vector<unsigned int> neighborWords(RawMesh const& mesh) {
  std::vector<unsigned int> words;
  for (auto t = mesh.triangleStart(); !t.stop(); ++t) {
    for (int c = 0; c < 3; ++c) words.push_back(mesh.triangleNeighbors(t.index())[c]);
  }
  return words;
}

std::vector<unsigned int> pointStates(RawMesh const& mesh) {
  std::vector<unsigned int> states;
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) {
    states.push_back(mesh.topology().states[p] & POINT_STATE_BITS);
  }
  return states;
}

Triangle randomTriangle(std::minstd_rand& random, unsigned int numPoints) {
  auto const point = [&] { return static_cast<unsigned int>(random() % numPoints); };
  return {point(), point(), point()};
}

}  // namespace

TEST(Topology, TwoOppositeEdgesBetweenTwoPointsAreNeighbours) {
  struct Case {
    std::vector<Triangle> triangles;
    std::vector<unsigned int> words;
    std::vector<unsigned int> states;
  };
  constexpr unsigned int REGULAR = 0, BOUNDARY = 0x02000000, NONMANIFOLD = 0x04000000,
                         BOTH = 0x06000000;
  for (Case const& c : std::vector<Case>{
           // Two edges in opposite directions.
           {{{0, 1, 2}, {1, 0, 3}}, {3, B, B, 0, B, B}, std::vector(4, BOUNDARY)},
           // Two edges in the same direction, first alone and then with a third one in the opposite
           // direction.
           {{{0, 1, 2}, {0, 1, 3}}, {N, B, B, N, B, B}, {BOTH, BOTH, BOUNDARY, BOUNDARY}},
           {{{0, 1, 2}, {1, 0, 3}, {1, 0, 4}},
            {N, B, B, N, B, B, N, B, B},
            {BOTH, BOTH, BOUNDARY, BOUNDARY, BOUNDARY}},
           // A closed surface and an unused point.
           {tetrahedron(),
            {9, 6, 3, 2, 8, 10, 1, 11, 4, 0, 5, 7},
            {REGULAR, REGULAR, REGULAR, REGULAR, POINT_UNUSED}},
           // Two fans that have only a point in common.
           {{{0, 1, 2}, {0, 3, 4}},
            {B, B, B, B, B, B},
            {BOTH, BOUNDARY, BOUNDARY, BOUNDARY, BOUNDARY}},
           // A triangle with the same point at two corners, and one with the same point at all
           // three.
           {{{0, 0, 1}}, {D, 2, 1}, {NONMANIFOLD | POINT_DEGENERATED, REGULAR}},
           {{{1, 1, 1}},
            {D, D, D},
            {POINT_UNUSED, NONMANIFOLD | POINT_DEGENERATED | POINT_SINGULARITY}},
       }) {
    RawMesh mesh = meshOf(static_cast<unsigned int>(c.states.size()), c.triangles);
    ASSERT_TRUE(mesh.buildNeighborInfo(false, false));
    EXPECT_TRUE(mesh.validNeighborInfo());
    EXPECT_EQ(neighborWords(mesh), c.words);
    EXPECT_EQ(pointStates(mesh), c.states);
  }
}

TEST(Topology, IsTheSameOnManyThreads) {
  constexpr unsigned int NUM_POINTS = 30000;
  std::minstd_rand random(2);
  RawMesh alone = meshOf(NUM_POINTS, {});
  for (int i = 0; i < 60000; ++i) {
    unsigned int const first = random() % NUM_POINTS;
    auto const near = [&] { return (first + random() % 8 * 9973) % NUM_POINTS; };
    alone.addTriangle(first, near(), near());
  }
  RawMesh shared(alone);
  ThreadPool pool(4, 100u, nullptr);
  ASSERT_TRUE(alone.buildNeighborInfo(false, false) && shared.buildNeighborInfo(&pool));
  EXPECT_TRUE(neighborWords(shared) == neighborWords(alone));
  EXPECT_TRUE(pointStates(shared) == pointStates(alone));
}

TEST(Topology, IsCorrectForRandomTriangles) {
  std::minstd_rand random(1);
  for (int run = 0; run < 300; ++run) {
    unsigned int const numPoints = 2 + random() % 12;
    RawMesh mesh = meshOf(numPoints, {});
    for (int i = 0; i < run % 40; ++i) mesh.addTriangle(randomTriangle(random, numPoints));
    if (run % 3 == 1 && mesh.triangleValid(3)) mesh.removeTriangle(3);
    // Adds triangles that name a removed point, or ids that have never been points.
    if (run % 3 == 2) {
      mesh.removePoint(random() % numPoints);
      mesh.addTriangle(0, 1, NO_ID);
      mesh.addTriangle(numPoints + 5, numPoints + 5, 1);
    }
    ASSERT_TRUE(mesh.buildNeighborInfo(true, false));
    expectTrueTopology(mesh);
    if (HasFatalFailure()) return;
    if (run % 3 == 2) continue;
    // searchNeighborInBackRefs must find the same neighbour. It is called for both directions of
    // the edge.
    auto const* const backRefs = mesh.findMultiArray<unsigned int>(RawMesh::ID_BACK_REFS);
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        unsigned int const start = mesh.edgeStart(e), end = mesh.edgeEnd(e);
        unsigned int found = B;
        RawMesh::searchNeighborInBackRefs(mesh.triangles(), backRefs, end, e, start, true, found);
        RawMesh::searchNeighborInBackRefs(mesh.triangles(), backRefs, start, e, end, false, found);
        EXPECT_EQ(found, mesh.neighbor(e));
      }
    });
  }
}

TEST(Topology, IsCorrectAtAPointWithManyTriangles) {
  // A double cone: every triangle has its tip at the first or at the last point.
  constexpr unsigned int COUNT = 200;
  RawMesh mesh = meshOf(COUNT + 2, {});
  for (unsigned int i = 0; i < COUNT; ++i) {
    unsigned int const a = 1 + i, b = 1 + (i + 1) % COUNT;
    mesh.addTriangle(0, a, b);
    mesh.addTriangle(COUNT + 1, b, a);
  }
  mesh.buildNeighborInfo(false, false);
  expectTrueTopology(mesh);
  EXPECT_EQ(mesh.topology().states[0], POINT_REGULAR);
}

TEST(Topology, CanKeepNeighboursThatStillJoinTheSamePoints) {
  // Four edges join the points 0 and 1. Only their existing links show which of them are
  // neighbours.
  RawMesh mesh = meshOf(8, {{0, 1, 2}, {1, 0, 3}, {4, 5, 6}, {5, 4, 7}});
  mesh.buildNeighborInfo(false, false);
  mesh.setTriangle(2, {0, 1, 6});
  mesh.setTriangle(3, {1, 0, 7});
  EXPECT_FALSE(mesh.validNeighborInfo());
  mesh.buildNeighborInfo(false, true);
  EXPECT_EQ(neighborWords(mesh), (std::vector<unsigned int>{3, B, B, 0, B, B, 9, B, B, 6, B, B}));

  // A link to a removed triangle is not kept.
  mesh.setTriangle(3, {1, 5, 7});
  mesh.removeTriangle(0);
  mesh.buildNeighborInfo(true, true);
  EXPECT_EQ(neighborWords(mesh), (std::vector<unsigned int>{6, B, B, 3, B, B, B, B, B}));

  mesh.buildNeighborInfo(true, false);
  expectTrueTopology(mesh);
}

TEST(Topology, StaysCorrectWhileTrianglesAreAddedAndRemoved) {
  std::minstd_rand random(2);
  auto const properTriangle = [&](unsigned int numPoints) {
    for (;;) {
      Triangle const t = randomTriangle(random, numPoints);
      if (!RawMesh::degeneratedTriangle(t)) return t;
    }
  };
  for (int run = 0; run < 100; ++run) {
    unsigned int const numPoints = 4 + random() % 8;
    RawMesh mesh = meshOf(numPoints, {}, RawMesh::CREATE_POINTS | RawMesh::CREATE_NEIGHBORS);
    mesh.createTexCoordNeighbors(0);
    for (unsigned int& state : *mesh.findArray<unsigned int>(RawMesh::ID_TEXCOORD_STATES[0])) {
      // the state of points without triangles, which building the neighbours would set, too
      state = POINT_UNUSED;
    }
    // These bits are not part of the state, so they must not change.
    constexpr unsigned int PINNED_WITH_FEATURE = POINT_PINNED | 5;
    (*mesh.findArray<unsigned int>(RawMesh::ID_POINT_STATE))[1] |= PINNED_WITH_FEATURE;
    for (int edit = 0; edit < 60; ++edit) {
      if (mesh.numTriangles() > 0 && random() % 5 < 2) {
        mesh.removeTriangle(mesh.triangles()->nextUsed(random() % mesh.triangles()->numSlots()));
      } else {
        unsigned int const t = mesh.addTriangle(properTriangle(numPoints));
        for (unsigned int times = 1 + random() % 2; times; --times) {
          mesh.setTexCoordIndices(t, properTriangle(numPoints), 0, true);
        }
      }
      expectTrueTopology(mesh);
      expectTrueTexCoordTopology(mesh, 0);
      if (HasFatalFailure()) return;
    }
    EXPECT_EQ(mesh.topology().states[1] & ~POINT_STATE_BITS, PINNED_WITH_FEATURE);
  }
}

TEST(Topology, IsBuiltAgainWhenOneOfItsArraysWasDeleted) {
  for (bool (RawMesh::*const remove)() :
       {&RawMesh::deletePointStateFeatures, &RawMesh::deleteBackRefs, &RawMesh::deleteNeighbors}) {
    RawMesh mesh = meshOf(4, tetrahedron());
    mesh.buildNeighborInfo(false, false);
    EXPECT_TRUE((mesh.*remove)());
    EXPECT_TRUE(mesh.buildNeighborInfo(false, false));
    expectTrueTopology(mesh);
  }
}

TEST(Topology, IgnoresRemovedTrianglesInListsThatAreOutOfDate) {
  RawMesh mesh = meshOf(4, {{0, 1, 2}, {1, 0, 3}}, 7);
  mesh.setTriangle(1, {3, 2, 1});
  mesh.removeTriangle(1);
  mesh.compact();
  mesh.addPoint(0, 0, 0);
  mesh.addTriangle(0, 1, 4);
  mesh.removeTriangle(0);
  mesh.buildNeighborInfo(false, true);
  expectTrueTopology(mesh);
}
