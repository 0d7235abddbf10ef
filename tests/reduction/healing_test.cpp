/*
 * Heals small meshes whose correct topology is known and checks the points, triangles and open
 * edges that remain. Most tests build a shape, often break it into a soup of loose triangles with
 * tiny gaps, and pass it to heal() or to an operator they configure themselves. An operator is
 * bound to its mesh when it is constructed, has to be configured before apply(), and changes that
 * mesh in place. The number of open edges comes from count(), which works out the neighbours anew
 * and so does not depend on those stored in the mesh. Random generators start from constant seeds,
 * so failures can be repeated.
 */
#include <gtest/gtest.h>

#include <limits>

#include "shapekernel/reduction/healing_operator.h"
#include "shapekernel/serialization/container.h"
#include "tests/mesh/expected_topology.h"
#include "tests/reduction/shapes.h"

namespace pxg::geometry {
namespace {

using operators::mesh::HealingOperator;

constexpr float TOLERANCE = 1e-4f;

// Merges points within TOLERANCE, removes unused and replaced points and closes the gaps in the
// numbering. Degenerate triangles are not asked to be deleted; tests that need this set up their
// own operator.
bool heal(RawMesh& mesh, HealingOperator::MergeMethod method = HealingOperator::MERGE_TOPOLOGICAL) {
  HealingOperator healing(mesh);
  healing.configMergePoints(method, TOLERANCE, true, false, true);
  return healing.apply();
}

/// Returns the number of edges whose neighbour should have this value, for example
/// NEIGHBOR_BOUNDARY. The expected neighbours are computed from the triangles alone.
unsigned int count(unsigned int word, RawMesh const& mesh) {
  unsigned int result = 0;
  for (auto const& [edge, neighbor] :
       test::ExpectedTopology(*mesh.triangles(), *mesh.points()).neighbors) {
    result += neighbor == word;
  }
  return result;
}

// Takes the mesh by value, so the caller's mesh stays as it is.
RawMesh moved(RawMesh mesh, float x) {
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) {
    mesh.setPoint(p, mesh.point(p) + Vec3<float>(x, 0, 0));
  }
  return mesh;
}

TEST(HealingOperator, ASoupWithGapsBecomesClosed) {
  std::mt19937 random(1);
  RawMesh const cube = test::cube(6);
  RawMesh soup = test::soupOf({cube, moved(cube, 2)}, random);
  for (unsigned int p = 0; p < soup.numPoints(); ++p) {
    // Gaps run from 0 to 99 * TOLERANCE / 200, just below half the tolerance. Two copies of a
    // point are therefore always close enough to merge.
    float const gap = static_cast<float>(random() % 100) * TOLERANCE / 200;
    soup.setPoint(p, soup.point(p) + Vec3<float>(0, gap, 0));
  }
  EXPECT_TRUE(heal(soup));
  EXPECT_EQ(soup.numPoints(), 2 * cube.numPoints());
  EXPECT_EQ(soup.numTriangles(), 2 * cube.numTriangles());
  EXPECT_EQ(count(NEIGHBOR_BOUNDARY, soup), 0u);
  // The soup came without this information, and healing must not leave any of it behind.
  EXPECT_FALSE(soup.hasNeighbors() || soup.hasBackRefs() || soup.hasPointStates());
}

TEST(HealingOperator, TouchingSolidsStaySeparateExceptWithSimpleMerging) {
  RawMesh const cube = test::cube(6);
  RawMesh solids = cube;
  // The cubes have sides of length 1, so a shift by 1 makes two sides coincide. Their points are
  // still separate at this stage.
  solids.combine(moved(cube, 1));
  // The copy has to be taken before the first healing changes the mesh.
  RawMesh glued = solids;
  EXPECT_TRUE(heal(solids));
  EXPECT_EQ(solids.numPoints(), 2 * cube.numPoints());
  EXPECT_EQ(count(NEIGHBOR_BOUNDARY, solids), 0u);

  EXPECT_FALSE(heal(glued, HealingOperator::MERGE_SIMPLE));
  // The common side has 7 * 7 points, which simple merging joins: 2 * 218 - 49 = 387. Edges around
  // that side then belong to four triangles, and healing reports failure.
  EXPECT_EQ(glued.numPoints(), 2 * cube.numPoints() - 7 * 7);
}

TEST(HealingOperator, ASoupOfSolidsThatTouchBecomesTheSolidsAgain) {
  std::mt19937 random(1);
  RawMesh const cube = test::cube(4);
  // The same cube, but with the diagonals of all squares in the other direction.
  RawMesh mirrored = cube;
  for (unsigned int p = 0; p < cube.numPoints(); ++p) {
    Vec3<float> const& position = cube.point(p);
    mirrored.setPoint(p, {-position.x, position.y, position.z});
  }
  for (unsigned int t = 0; t < cube.numTriangles(); ++t) {
    Vec3<unsigned int> const& ids = cube.triangle(t);
    // Mirroring turns the triangles inside out; swapping two corners makes them face outwards
    // again.
    mirrored.setTriangle(t, {ids.x, ids.z, ids.y});
  }
  std::vector<RawMesh> block, meetingAtEdges;
  for (int i = 0; i < 27; ++i) {
    RawMesh movedCube = cube;
    // Counts through a block of 3 * 3 * 3 cubes. For example, i = 14 gives the offset (2, 1, 1).
    Vec3<float> const offset(Vec3<int>(i % 3, i / 3 % 3, i / 9));
    for (unsigned int p = 0; p < cube.numPoints(); ++p)
      movedCube.setPoint(p, cube.point(p) + offset);
    // As i = x + 3y + 9z, it is even exactly when x + y + z is even. The 14 cubes chosen this way
    // share edges but no sides. The copy must be made before movedCube is moved from below.
    if (i % 2 == 0) meetingAtEdges.push_back(movedCube);
    block.push_back(std::move(movedCube));
  }
  // The third case puts two cubes in the same place, so each triangle has an exact double and
  // positions alone cannot tell the solids apart.
  for (std::vector<RawMesh> const& solids :
       {{cube, moved(cube, 1)}, {cube, moved(mirrored, 1)}, {cube, cube}, block, meetingAtEdges}) {
    RawMesh soup = test::soupOf(solids, random);
    for (unsigned int p = 0; p < soup.numPoints(); ++p) {
      float const gap = static_cast<float>(random() % 100) * TOLERANCE / 200;
      soup.setPoint(p, soup.point(p) + Vec3<float>(gap, 0, 0));
    }
    EXPECT_TRUE(heal(soup));
    // A different grouping of the triangles into closed surfaces would have a different number of
    // points.
    EXPECT_EQ(soup.numPoints(), solids.size() * cube.numPoints());
    EXPECT_EQ(count(NEIGHBOR_BOUNDARY, soup), 0u);
  }
}

TEST(HealingOperator, AThinBodyBecomesAPlateWithTwoSides) {
  RawMesh mesh = test::cube(6);
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) {
    Vec3<float> const position = mesh.point(p);
    // The body becomes half a tolerance thick, so its top and bottom are within merging distance
    // of each other.
    mesh.setPoint(p, {position.x, position.y, position.z * TOLERANCE / 2});
  }
  HealingOperator healing(mesh);
  healing.configMergePoints(HealingOperator::MERGE_TOPOLOGICAL, TOLERANCE, true, false, true);
  healing.setDeleteDegeneratedTriangles(true);
  EXPECT_TRUE(healing.apply());
  // Of the 432 triangles, the 288 on the four narrow sides collapse and are deleted. Top and
  // bottom keep 6 * 6 squares of two triangles each.
  EXPECT_EQ(mesh.numTriangles(), 2u * 6 * 6 * 2);
  EXPECT_EQ(count(NEIGHBOR_BOUNDARY, mesh), 0u);
}

TEST(HealingOperator, ABorderThatTouchesItsOwnSurfaceStaysWhereItIs) {
  // A sheet bent into the shape of a P: its last row of points lies on its second row.
  RawMesh mesh = test::sheet(5, [](double, double) { return 0; });
  // Each entry places one row of six points. The second and the last entry are equal, but the
  // second row lies inside the sheet, where its edges already have two triangles. Merging the last
  // row into it would give them a third.
  std::array<Vec2<float>, 6> const profile = {{{0, 0}, {0, 1}, {0, 2}, {1, 2}, {1, 1}, {0, 1}}};
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) {
    mesh.setPoint(p, {profile[p / 6].x, profile[p / 6].y, static_cast<float>(p % 6)});
  }
  EXPECT_TRUE(heal(mesh));
  EXPECT_EQ(mesh.numPoints(), 36u);
  // All four borders of the sheet stay open, with 5 edges each.
  EXPECT_EQ(count(NEIGHBOR_BOUNDARY, mesh), 20u);
}

TEST(HealingOperator, TrianglesThatMeetInFoursBecomeManifoldWithoutComingLoose) {
  std::mt19937 random(1);
  unsigned int numTriangles = 0, numLoose = 0;
  // The number of edges without a neighbour: first in rounds that start with connected squares,
  // then in rounds that start with loose triangles.
  std::array<unsigned int, 2> numOpen = {};
  for (int round = 0; round < 300; ++round) {
    SCOPED_TRACE(round);
    RawMesh const voxels = test::voxels(3, 40, random);
    RawMesh mesh = round % 2 == 0 ? voxels : test::soupOf({voxels}, random);
    if (mesh.numTriangles() == 0) continue;
    // Healing changes the mesh in place, so the original corners are kept for the comparison
    // below.
    RawMesh const before = mesh;
    // Unlike a plain soup, this mesh enters the healing with neighbours, and the checks below read
    // the neighbours that it has afterwards.
    mesh.buildNeighborInfo(false, false);
    ASSERT_TRUE(heal(mesh));
    test::expectTrueTopology(mesh);
    // A fatal failure inside a helper only leaves that helper, so the test has to stop by itself.
    ASSERT_FALSE(HasFailure());
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      unsigned int numBorders = 0;
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        // The soup has no gaps, so corners must keep their exact positions even where points are
        // split or merged.
        ASSERT_EQ(mesh.edgeStartPoint(e), before.edgeStartPoint(e));
        numBorders += mesh.boundaryEdge(e);
        ASSERT_FALSE(mesh.nonmanifoldEdge(e, true));
      }
      ++numTriangles;
      // A triangle with three open edges is connected to nothing.
      numLoose += numBorders == 3;
      numOpen[round % 2] += numBorders;
    });
    ASSERT_TRUE(heal(mesh));  // healing a healed mesh changes nothing
  }
  // Splitting everything apart would also give a manifold mesh, so these limits make sure that few
  // connections are lost. Rounds that start from loose triangles may leave more edges open.
  EXPECT_LT(numLoose, numTriangles / 1000);
  EXPECT_LT(numOpen[0], numTriangles / 100);
  EXPECT_LT(numOpen[1], numTriangles / 10);
}

TEST(HealingOperator, PointsAreRemovedAsAskedFor) {
  struct Case {
    bool removesUnused, keepsReplaced, compacts;
    unsigned int numPoints, maxPointId;
  };
  // The mesh starts with 7 points: one unused, four distinct corners and two duplicates. Keeping
  // unused points leaves all 7; removing only the unused one leaves 6; removing the duplicates as
  // well leaves 4. The largest id drops from 6 to 3 only if the ids are compacted.
  for (Case const& c : {Case{false, false, true, 7, 6}, Case{true, true, false, 6, 6},
                        Case{true, false, false, 4, 6}, Case{true, false, true, 4, 3}}) {
    RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
    mesh.addPoint(5, 5, 5);  // a point that no triangle uses, even before the healing
    for (Vec3<float> const& p :
         {Vec3<float>(0, 0, 0), Vec3<float>(1, 0, 0), Vec3<float>(0, 1, 0), Vec3<float>(0, 1, 0),
          Vec3<float>(1, 0, 0), Vec3<float>(1, 1, 0)}) {
      mesh.addPoint(p);
    }
    mesh.addTriangle(1, 2, 3);
    mesh.addTriangle(4, 5, 6);
    HealingOperator healing(mesh);
    healing.configMergePoints(HealingOperator::MERGE_TOPOLOGICAL, TOLERANCE, c.removesUnused,
                              c.keepsReplaced, c.compacts);
    EXPECT_TRUE(healing.apply());
    EXPECT_EQ(mesh.numPoints(), c.numPoints);
    EXPECT_EQ(mesh.maxPointId(), c.maxPointId);
    // The two triangles share their diagonal in every case, which leaves the four sides of the
    // square open.
    EXPECT_EQ(count(NEIGHBOR_BOUNDARY, mesh), 4u);
  }
}

TEST(HealingOperator, SlotsOfRemovedTrianglesStayFree) {
  RawMesh mesh = test::cube(1), back;
  mesh.createNeighbors();
  // Leaves two holes in the numbering of the triangles, which the healing and the round trip below
  // have to cope with.
  mesh.removeTriangle(3);
  mesh.removeTriangle(7);
  EXPECT_TRUE(heal(mesh));
  serialization::OutputBuffer out;
  VrnUuid const id = mesh.serialize(out, false);
  serialization::InputBuffer in(out);
  EXPECT_TRUE(back.deserialize(in, id));
}

TEST(HealingOperator, ValuesAreRoundedToMultiplesOfTheirLastPlace) {
  float const step = 0x1p-23f;
  // The float 0.3f is exactly 2516582.5 steps, and the half is rounded up. From 1 on the grid is
  // twice as coarse, so 1 + step lies halfway between two multiples and also goes up. Values
  // already on the grid stay unchanged.
  for (auto const& [value, rounded] : {std::pair(0.3f, 2516583 * step),
                                       {-0.75f * step, -step},
                                       {-1.5f * step / 2, -step},
                                       {1 + step, 1 + 2 * step},
                                       {0.5f, 0.5f},
                                       {0x1p110f, 0x1p110f}}) {
    RawMesh mesh(RawMesh::CREATE_POINTS);
    mesh.addPoint(value, 0, 0);
    // Rounding needs no configuration and works on a mesh without triangles.
    EXPECT_TRUE(HealingOperator(mesh).apply());
    EXPECT_EQ(mesh.point(0).x, rounded);
  }
}

/// A square of four triangles that share a point in its interior. Each corner of each triangle has
/// a texture coordinate of its own.
RawMesh texturedSquare() {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  mesh.createTexCoords(0);
  mesh.createTexCoordIndices(0);
  for (Vec3<float> const& p : {Vec3<float>(0, 0, 0), Vec3<float>(1, 0, 0), Vec3<float>(1, 1, 0),
                               Vec3<float>(0, 1, 0), Vec3<float>(0.5f, 0.8f, 0)}) {
    mesh.addPoint(p);
  }
  for (unsigned int side = 0; side < 4; ++side) {
    // Triangle t owns the edges 3t to 3t + 2: the first runs along the side of the square, the
    // second to the interior point and the third back from it.
    unsigned int const t = mesh.addTriangle(side, (side + 1) % 4, 4);
    Vec3<unsigned int> ids;
    for (int c = 0; c < 3; ++c) {
      Vec3<float> const& p = mesh.point(mesh.triangle(t)[c]);
      ids[c] = mesh.addTexCoord({p.x, p.y}, 0);
    }
    mesh.setTexCoordIndices(t, ids, 0, false);
  }
  return mesh;
}

TEST(HealingOperator, TextureCoordinatesAreMergedUpToFeaturesAndOnlyAtTheSamePoint) {
  // Without features one coordinate per point remains, which makes 5. Feature edge 1 splits only
  // the coordinate at its corner, since the triangles around the interior point are still
  // connected the other way round: 6. Edges 1 and 7 split two corners and also divide the interior
  // point into two halves: 8. With all four edges nothing can merge, and the 12 coordinates stay.
  struct Case {
    std::vector<unsigned int> featureEdges;
    bool foldsOver;  // true when two corners of the square have the same texture coordinates
    unsigned int numTexCoords;
  };
  // Edges 1, 4, 7 and 10 lead to the point in the interior.
  for (Case const& c : {Case{{}, false, 5}, Case{{1}, false, 6}, Case{{1, 7}, false, 8},
                        Case{{1, 4, 7, 10}, false, 12}, Case{{}, true, 5}}) {
    RawMesh mesh = texturedSquare();
    mesh.createEdgeFeatures();
    for (unsigned int const e : c.featureEdges) mesh.setEdgeFeature(e, 4);
    if (c.foldsOver) {
      for (unsigned int i = 0; i < mesh.numTexCoords(0); ++i) {
        // The corner at (1, 1) gets the texture coordinates of the corner at (0, 0). They must not
        // merge, because they belong to different points.
        if (mesh.texCoord(i, 0) == Vec2<float>(1, 1)) mesh.setTexCoord(i, {0, 0}, 0);
      }
    }
    HealingOperator healing(mesh);
    healing.configMergeTexCoords(0, HealingOperator::MERGE_TOPOLOGICAL, 4, TOLERANCE, true, true);
    EXPECT_TRUE(healing.apply());
    EXPECT_EQ(mesh.numTexCoords(0), c.numTexCoords);
    std::map<unsigned int, unsigned int> pointOf;
    for (unsigned int e = 0; e < 12; ++e) {
      unsigned int const point = mesh.edgeStart(e);
      // Remembers the first point seen with each texture coordinate; any later corner with the
      // same coordinate must have the same point.
      EXPECT_EQ(pointOf.try_emplace(mesh.edgeStartTexCoordId(e, 0), point).first->second, point);
    }
  }
}

TEST(HealingOperator, TheTextureClosesOverTrianglesThatCollapse) {
  RawMesh mesh = texturedSquare();
  // Only the position changes. The texture coordinates of point 1 remain at (1, 0), a whole unit
  // away from those of point 0.
  mesh.setPoint(1, mesh.point(0) + Vec3<float>(TOLERANCE / 2, 0, 0));  // triangle 0 loses its area
  HealingOperator healing(mesh);
  healing.configMergePoints(HealingOperator::MERGE_TOPOLOGICAL, TOLERANCE, true, false, true);
  healing.configMergeTexCoords(0, HealingOperator::MERGE_TOPOLOGICAL, 0, TOLERANCE, true, true);
  EXPECT_TRUE(healing.apply());
  // Deletion of degenerate triangles is not switched on, so triangle 0 still exists and its
  // indices can be read.
  Vec3<unsigned int> const& collapsed = mesh.texCoordTriIndices(0, 0);
  EXPECT_TRUE(collapsed.x == collapsed.y && collapsed.y == collapsed.z);
  // The two triangles beside the collapsed one now meet in the texture.
  EXPECT_EQ(mesh.edgeStartTexCoord(10, 0), mesh.edgeStartTexCoord(3, 0));
}

TEST(HealingOperator, TrianglesWithInvalidPointsDoNotAffectTheOthers) {
  RawMesh mesh = test::cube(2);
  unsigned int const numTriangles = mesh.numTriangles();
  for (float const x : {std::numeric_limits<float>::quiet_NaN(), INFINITY}) {
    mesh.addTriangle(0, 1, mesh.addPoint(x, 0, 0));
  }
  // No point has the id 1000, so this triangle refers to nothing, unlike the two before it, whose
  // points exist but are not finite.
  mesh.addTriangle(0, 1, 1000);
  HealingOperator healing(mesh);
  healing.configMergePoints(HealingOperator::MERGE_TOPOLOGICAL, TOLERANCE, true, false, true);
  healing.setDeleteDegeneratedTriangles(true);
  EXPECT_TRUE(healing.apply());
  // The two triangles with NaN and infinity are deleted; the one with the unknown id stays.
  EXPECT_EQ(mesh.numTriangles(), numTriangles + 1);
  // Triangles keep their ids when others are deleted, and the unknown id is not renumbered along
  // with the points.
  EXPECT_EQ(mesh.triangle(numTriangles + 2).z, 1000u);
  // The corners of the cube are about 0.87 from the origin. NaN and infinity would fail this
  // check, so both points must be gone.
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) EXPECT_LT(mesh.point(p).length(), 1);
}

TEST(HealingOperator, ATriangleThatLacksAPointDoesNotClaimTheNeighbourOfAnother) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  // Points 3 and 4 repeat the positions of 0 and 1, while 2 and 5 are corners of their own.
  for (int p = 0; p < 6; ++p) mesh.addPoint(Vec3<float>(p % 3 == 1, p == 2, p == 5));
  mesh.addTriangle(0, 1, 1000);
  mesh.addTriangle(1, 0, 2);
  // This triangle has points of its own. Its edge from 3 to 4 lies on the common edge of the other
  // two triangles.
  mesh.addTriangle(3, 4, 5);
  // Neighbours are computed while triangle 2 is still separate. Once its points merge, triangles 0
  // and 2 both run from point 0 to point 1, and only triangle 1 runs the other way.
  mesh.buildNeighborInfo(false, false);
  EXPECT_TRUE(heal(mesh));
  test::expectTrueTopology(mesh);
}

TEST(HealingOperator, ReturnsFalseForAMeshThatCannotBeHealed) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  // Point 4 lies at the origin like point 0, but no merging is configured, so both remain separate
  // points.
  for (int p = 0; p < 5; ++p) mesh.addPoint(Vec3<float>(p == 1, p == 2, p == 3));
  // The last triangle uses point 0 twice. The other three all run along the edge from 0 to 1 in
  // the same direction, so they cannot be paired as neighbours.
  for (unsigned int third : {2, 3, 4, 0}) mesh.addTriangle(0, 1, third);
  HealingOperator healing(mesh);
  healing.setDeleteDegeneratedTriangles(true);
  EXPECT_FALSE(healing.apply());
  // Only the triangle with the repeated id is deleted. The one with point 4 has no area either but
  // stays, as its three ids differ. The deletion takes effect although apply() returns false.
  EXPECT_EQ(mesh.numTriangles(), 3u);
}

}  // namespace
}  // namespace pxg::geometry
