// Tests that undoing refinements restores the mesh exactly.

#include <gtest/gtest.h>

#include "tests/subdivision/meshes.h"

namespace pxg::geometry::test {
namespace {

bool undoAll(Sqrt3Mesh& mesh) {
  bool isUndone = true;
  while (mesh.hasSqrt3SubdivisionRollbackData()) isUndone &= mesh.rollbackSqrt3Subdivision();
  return isUndone;
}

unsigned int randomTriangle(Sqrt3Mesh const& mesh, std::minstd_rand& random) {
  for (;;) {
    unsigned int const t = random() % mesh.triangles()->numSlots();
    if (mesh.triangleValid(t)) return t;
  }
}

/// Does the checks of consistencyCheck except for the levels around a point: where many triangles
/// meet, these can differ by more than it allows.
bool isSound(Sqrt3Mesh const& mesh) {
  struct Checks : Sqrt3Mesh {
    static bool areGood(Sqrt3Mesh const& mesh, unsigned int t) {
      return (mesh.*&Checks::consistencyCheckTri)(t);
    }
  };
  bool isSound = mesh.numOrphanedPoints() == 0;
  mesh.triangles()->forEachUsed([&](unsigned int t) { isSound &= Checks::areGood(mesh, t); });
  return isSound;
}

TEST(Undo, EachStepBackRestoresTheFormerMesh) {
  std::minstd_rand random(1);
  Sqrt3Mesh const starts[] = {octahedron(),
                              torus(5, 4),
                              meshOf(latticePoints(3), latticeTriangles(3)),
                              meshOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}),
                              fan(3, true),
                              fan(70, true),
                              fan(5, false)};
  for (int run = 0; run < 70; ++run) {
    SCOPED_TRACE(run);
    Sqrt3Mesh const& start = starts[run % std::size(starts)];
    Sqrt3Mesh mesh = start;
    std::vector<std::string> states;
    for (int step = 0; step < 16; ++step) {
      unsigned int const choice = random() % 8;
      if (choice == 0 && states.empty() && mesh.numTriangles() < 100) {
        ASSERT_TRUE(mesh.subdivide());
      } else if (choice < 3 && !states.empty()) {
        ASSERT_TRUE(mesh.rollbackSqrt3Subdivision());
        ASSERT_EQ(stateOf(mesh), states.back());
        states.pop_back();
      } else {
        states.push_back(stateOf(mesh));
        ASSERT_TRUE(mesh.subdivide(randomTriangle(mesh, random)));
      }
      ASSERT_TRUE(isSound(mesh));
    }
    ASSERT_TRUE(undoAll(mesh));
    ASSERT_EQ(stateOf(mesh), stateOf(start));
  }
}

TEST(Undo, RecordsTellWhatARefinementDid) {
  Sqrt3Mesh mesh = torus(5, 4);
  unsigned int const center = mesh.triSplitVertex(7), corner = mesh.triangle(7).x;
  ASSERT_TRUE(mesh.subdivide(7));
  Sqrt3Mesh::Sqrt3RollbackData const record = mesh.lastSqrt3SubdivisionRollbackData();
  EXPECT_EQ(record.changedTriangles, (std::vector<unsigned int>{7, 40, 41}));
  EXPECT_TRUE(record.splitPointTriangles.empty());  // all three triangles have an odd level
  ASSERT_EQ(record.insertedVertices.size(), 1u);
  EXPECT_EQ(record.insertedVertices[0], Vec2<unsigned int>(center, corner));

  mesh.clearSqrt3SubdivisionRollbackData();
  EXPECT_FALSE(mesh.rollbackSqrt3Subdivision());
  EXPECT_EQ(mesh.numTriangles(), 42u);
  EXPECT_TRUE(mesh.lastSqrt3SubdivisionRollbackData().insertedVertices.empty());
}

/// Returns a mesh with random damage: triangles are removed, reversed, detached or duplicated, or
/// points are merged.
Sqrt3Mesh damagedMesh(std::minstd_rand& random) {
  Sqrt3Mesh const whole = random() % 2 ? torus(3 + random() % 4, 3 + random() % 3)
                                       : meshOf(latticePoints(3), latticeTriangles(3));
  std::vector<Vec3<float>> points;
  std::vector<Triangle> triangles;
  whole.points()->forEachUsed([&](unsigned int p) { points.push_back(whole.point(p)); });
  whole.triangles()->forEachUsed([&](unsigned int t) { triangles.push_back(whole.triangle(t)); });
  for (unsigned int i = random() % 6; i > 0; --i) {
    Triangle& t = triangles[random() % triangles.size()];
    switch (random() % 5) {
      case 0:
        t = triangles.back();
        triangles.pop_back();
        break;
      case 1:
        std::swap(t.x, t.y);
        break;
      case 2:
        t[static_cast<int>(random() % 3)] = static_cast<unsigned int>(random() % points.size());
        break;
      case 3:
        triangles.push_back({t.y, t.x, static_cast<unsigned int>(random() % points.size())});
        break;
      default:
        unsigned int const from = t.x, to = triangles[random() % triangles.size()].y;
        for (Triangle& other : triangles) {
          for (int c = 0; c < 3; ++c) other[c] = other[c] == from ? to : other[c];
        }
    }
  }
  return meshOf(points, triangles);
}

TEST(Undo, ADamagedMeshIsRefinedOrRefusedUnchanged) {
  std::minstd_rand random(1);
  unsigned int numRefined = 0, numRefused = 0;
  for (int run = 0; run < 300; ++run) {
    SCOPED_TRACE(run);
    Sqrt3Mesh mesh = damagedMesh(random);
    std::string const start = stateOf(mesh);
    unsigned int const numTriangles = mesh.numTriangles();
    if (mesh.subdivide()) {
      ++numRefined;
      ASSERT_GE(mesh.numTriangles(), 3 * numTriangles);
      mesh.subdivide();
      while (mesh.hasSqrt3SubdivisionRollbackData()) ASSERT_TRUE(mesh.rollbackSqrt3Subdivision());
    } else {
      ++numRefused;
      ASSERT_FALSE(mesh.hasSqrt3SubdivisionRollbackData());
    }
    ASSERT_EQ(stateOf(mesh), start);
  }
  EXPECT_GT(numRefined, 50u);
  EXPECT_GT(numRefused, 50u);
}

}  // namespace
}  // namespace pxg::geometry::test
