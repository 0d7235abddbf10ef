/*
 * Runs whole reductions on simple shapes and checks what is left of them. A Reducer changes the
 * given meshes in place: prepareReduction() comes first, then reduce() removes points and reports
 * each removal, and cleanUpReduction() ends the work where a test goes on with the mesh. Many
 * tests set the percentage to 0, so that the limits for distance and angle decide when to stop.
 * The results are judged by triangle counts, volume, topology and the distance to a copy of the
 * original mesh.
 */
#include "shapekernel/reduction/reducer.h"

#include <gtest/gtest.h>

#include <map>

#include "shapekernel/serialization/container.h"
#include "tests/mesh/expected_topology.h"
#include "tests/reduction/mesh_distance.h"
#include "tests/reduction/shapes.h"

namespace pxg::geometry {
namespace {

// Runs a reduction without a restriction and returns its removals in the order in which they were
// made. The checks use EXPECT because ASSERT can't be used in a function that returns a value.
Array<RemovalData> reduce(Array<RawMesh*> const& meshes, ReduceData const& data) {
  Reducer reducer(meshes, {}, data);
  Array<Array<unsigned int>> featureEdges;
  Array<RemovalData> removals;
  EXPECT_TRUE(reducer.prepareReduction(featureEdges));
  EXPECT_TRUE(reducer.reduce(removals));
  return removals;
}

// Adds up the signed volumes of the tetrahedra between the origin and each triangle. What lies
// outside the mesh cancels out, so the result is right only for closed meshes with triangles that
// all face the same way. It is positive if they face outwards.
double volume(RawMesh const& mesh) {
  double sum = 0;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> const& p = mesh.triangle(t);
    Vec3<double> const a(mesh.point(p.x)), b(mesh.point(p.y)), c(mesh.point(p.z));
    sum += a.dot(b.cross(c)) / 6;
  });
  return sum;
}

TEST(Reducer, OnlyTheCornersOfACubeRemainWhateverItsSize) {
  for (double const length : {1e-4, 1., 1e5}) {
    SCOPED_TRACE(length);
    RawMesh mesh = test::cube(12, length);
    ReduceData data;
    data.setPercentage(0);
    data.setMaxDistance(static_cast<float>(1e-3 * length));
    data.setFeatureAngle(0.5f);
    reduce({&mesh}, data);
    // Two triangles remain on each of the six sides.
    EXPECT_EQ(mesh.numTriangles(), 12u);
    // The volume is compared relative to that of the cube. For the smallest cube, which has a
    // volume of 1e-12, an absolute tolerance would accept anything.
    EXPECT_NEAR(volume(mesh) / (length * length * length), 1, 1e-6);
    test::expectTrueTopology(mesh);
  }
}

TEST(Reducer, AReducedMeshCanBeStoredAndGrowsAgain) {
  RawMesh mesh = test::cube(2), back;
  ReduceData data;
  data.setFeatureAngle(0.5f);
  Reducer reducer({&mesh}, {}, data);
  Array<Array<unsigned int>> featureEdges;
  Array<RemovalData> removals;
  ASSERT_TRUE(reducer.prepareReduction(featureEdges) && reducer.reduce(removals));
  reducer.cleanUpReduction();
  // The cube starts with 6 * 2 * 2 * 2 = 48 triangles, so 36 slots are free now.
  ASSERT_EQ(mesh.numTriangles(), 12u);
  serialization::OutputBuffer out;
  VrnUuid const id = mesh.serialize(out, false);
  serialization::InputBuffer in(out);
  EXPECT_TRUE(back.deserialize(in, id));
  // Adds as many triangles as there are free slots, and one more.
  for (int i = 0; i < 37; ++i) mesh.addTriangle(0, 1, 2);
  // The first 36 new triangles fill the free slots among the ids 0 to 47. The last one needs a new
  // slot and gets the id 48.
  EXPECT_EQ(mesh.maxTriangleId(), 48u);
}

TEST(Reducer, ABallStaysWithinTheDistanceWhateverItsSize) {
  for (double const radius : {1e-3, 1., 1e4}) {
    SCOPED_TRACE(radius);
    RawMesh const original = test::ball(20, radius);
    RawMesh mesh = original;
    ReduceData data;
    data.setPercentage(0);
    data.setMaxDistance(static_cast<float>(0.01 * radius));
    reduce({&mesh}, data);
    EXPECT_LT(mesh.numTriangles(), 1000u);
    // The limit is one percent above the allowed distance, to leave room for rounding.
    EXPECT_LT(test::distanceBetween(original, mesh).largest, 0.0101 * radius);
  }
}

TEST(Reducer, ACylinderLosesOnlyThePointsInsideItsFlatEnds) {
  // The number of triangles at the flat ends must not matter.
  for (unsigned int const numSides : {5u, 12u, 33u, 100u, 600u}) {
    SCOPED_TRACE(numSides);
    RawMesh mesh = test::cylinder(numSides, 2);
    double const before = volume(mesh);
    ReduceData data;
    data.setPercentage(0);
    data.setMaxDistance(1e-5f);
    reduce({&mesh}, data);
    // The sides keep two triangles each, and each end becomes a polygon of numSides - 2 triangles.
    // With 5 sides, that makes 2 * 5 + 2 * 3 = 16, which is 4 * 5 - 4.
    EXPECT_EQ(mesh.numTriangles(), 4 * numSides - 4);
    EXPECT_NEAR(volume(mesh), before, 1e-5);
    test::expectTrueTopology(mesh);
  }
}

TEST(Reducer, BordersThatMeshesShareStayClosed) {
  RawMesh const ball = test::ball(10);
  std::vector<RawMesh> sides;
  Array<RawMesh*> meshes;
  for (unsigned int side = 0; side < 6; ++side) sides.push_back(test::sideOf(ball, side));
  // The pointers are taken in a second loop, because a growing vector moves its elements and would
  // leave earlier pointers dangling.
  for (RawMesh& side : sides) meshes.push_back(&side);
  ReduceData data;
  data.setPercentage(60);
  // Each side is an open mesh, so its border counts as a boundary. Keeping the boundary points is
  // what lets the sides still fit together afterwards.
  data.allowBoundaryVertexRemoval(false);
  reduce(meshes, data);

  // Points have the same ids in all sides, so edges of different sides can be compared.
  std::map<std::pair<unsigned int, unsigned int>, int> edges;
  unsigned int numTriangles = 0;
  for (RawMesh const& side : sides) {
    numTriangles += side.numTriangles();
    side.triangles()->forEachUsed([&](unsigned int t) {
      for (int c = 0; c < 3; ++c) {
        unsigned int const a = side.triangle(t)[c], b = side.triangle(t)[(c + 1) % 3];
        // Counts an edge up if it runs from the lower to the higher id and down otherwise. In a
        // closed surface, the two triangles at an edge run along it in opposite directions: one
        // adds 1 for the edge from 3 to 7, the other subtracts 1 for 7 to 3. Any other sum than 0
        // means a gap.
        edges[std::minmax(a, b)] += a < b ? 1 : -1;
      }
    });
  }
  // The limit is 60 percent of the 1200 triangles of all six sides together. The reduction stops
  // as soon as it is below, and one removal takes at most two triangles.
  EXPECT_LT(numTriangles, 720u);
  EXPECT_GE(numTriangles, 718u);
  for (auto const& [ends, sum] : edges) EXPECT_EQ(sum, 0) << ends.first << " " << ends.second;
}

TEST(Reducer, ReplayingTheReportedRemovalsGivesTheSameMesh) {
  RawMesh const original = test::ball(10);
  RawMesh mesh = original, replayed = original;
  ReduceData data;
  data.setPercentage(20);
  Array<RemovalData> const removals = reduce({&mesh}, data);
  for (RemovalData const& removal : removals) {
    // The loop runs over a copy, because it changes and removes triangles of `replayed` on the
    // way.
    RawMesh::Triples const triangles = *replayed.triangles();
    triangles.forEachUsed([&](unsigned int t) {
      Vec3<unsigned int> corners = triangles[t];
      for (int c = 0; c < 3; ++c) {
        // Moves the removed point into its target. If 7 moves into 9, the triangle (4, 7, 9)
        // becomes (4, 9, 9), which has no area left and is removed below.
        if (corners[c] == removal.removedPoint) corners[c] = removal.targetPoint;
      }
      if (RawMesh::degeneratedTriangle(corners)) {
        replayed.removeTriangle(t);
      } else {
        replayed.setTriangle(t, corners);
      }
    });
  }
  ASSERT_EQ(replayed.numTriangles(), mesh.numTriangles());
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    ASSERT_TRUE(replayed.triangleValid(t));
    // The ids and the order of the corners have to agree too, not just the shape.
    EXPECT_EQ(mesh.triangle(t), replayed.triangle(t));
  });
}

TEST(Reducer, ACancelledReductionLeavesAValidMesh) {
  struct Progress : ReduceData::ProgressData {
    unsigned int left = 0;
  };
  // Agrees to go on until the call that uses up the counter. With `left` at 3, the answers are
  // yes, yes and no.
  auto const countDown = [](ReduceData::ProgressData* data) {
    return static_cast<Progress*>(data)->left-- > 1;
  };
  RawMesh const original = test::ball(5);
  unsigned int const numPoints = original.numPoints();
  for (unsigned int const numCalls : {1u, numPoints, numPoints + 1, numPoints + 40}) {
    SCOPED_TRACE(numCalls);
    RawMesh mesh = original;
    Progress progress;
    progress.left = numCalls;
    ReduceData data;
    data.setProgressCallback(countDown, &progress);
    Reducer reducer({&mesh}, {}, data);
    Array<Array<unsigned int>> featureEdges;
    Array<RemovalData> removals;
    // Preparing asks once per point, so it succeeds only if the first refusal comes later than
    // that.
    EXPECT_EQ(reducer.prepareReduction(featureEdges), numCalls > numPoints);
    EXPECT_FALSE(reducer.reduce(removals));
    reducer.cleanUpReduction();
    // The calls left after preparing go to the reduction, one per removal, and the removal at
    // which the callback refuses still counts. With numPoints + 40 calls, there are 40 removals,
    // which take 80 triangles from the closed ball.
    unsigned int const numRemoved = numCalls - std::min(numCalls, numPoints);
    EXPECT_EQ(removals.size(), numRemoved);
    EXPECT_EQ(mesh.numTriangles(), original.numTriangles() - 2 * numRemoved);
    test::expectTrueTopology(mesh);
  }
}

TEST(Reducer, ARestrictedReductionRemovesOnlyTheGivenTriangles) {
  RawMesh mesh = test::ball(6);
  std::set<unsigned int> allowed;
  for (unsigned int t = 0; t < mesh.numTriangles() / 3; ++t) allowed.insert(t);
  ReduceData data;
  data.setPercentage(0);
  Reducer reducer({&mesh}, {}, data);
  // The restriction has to be known before the reduction is prepared.
  reducer.restrictReduction(&mesh, allowed);
  Array<Array<unsigned int>> featureEdges;
  Array<RemovalData> removals;
  ASSERT_TRUE(reducer.prepareReduction(featureEdges));
  EXPECT_TRUE(reducer.reduce(removals));
  EXPECT_GT(removals.size(), 20u);
  // Goes through all slots and not just up to the number of triangles, since removed triangles
  // leave gaps between the ids.
  for (unsigned int t = 0; t < mesh.triangles()->numSlots(); ++t) {
    EXPECT_TRUE(mesh.triangleValid(t) || allowed.contains(t)) << t;
  }
}

TEST(Reducer, BordersStayWithinTheDistanceEvenIfItHasNoWeight) {
  RawMesh const original = test::sheet(10, [](double x, double) { return 0.1 * std::sin(9 * x); });
  RawMesh mesh = original;
  ReduceData data;
  data.setPercentage(0);
  data.setMaxDistance(0.01f);
  // The distance no longer adds to the costs, so cheap removals may be far off. It still has to
  // work as a limit.
  data.setDistanceWeight(0);
  Array<RemovalData> const removals = reduce({&mesh}, data);
  EXPECT_FALSE(removals.empty());
  test::Surface reduced(mesh);
  // Looks up the removed points in the original, where they still have the positions that the
  // reduced surface has to stay close to.
  for (RemovalData const& r : removals) {
    EXPECT_LT(reduced.distanceTo(original.point(r.removedPoint)), 0.0101);
  }
}

TEST(Reducer, PointsOfGivenFeaturesStayWithinTheDistance) {
  // A cylinder whose sides become wider and wider around the circle.
  constexpr unsigned int NUM_SIDES = 200;
  RawMesh mesh = test::cylinder(NUM_SIDES, 2);
  for (unsigned int p = 0; p < 2 * NUM_SIDES; ++p) {
    double const fraction = double(p % NUM_SIDES) / NUM_SIDES;
    // Squaring the fraction makes the steps grow. The first side covers 0.000025 of the circle and
    // the last one 0.009975, which is 399 times as much.
    double const angle = 2 * std::numbers::pi * fraction * fraction;
    mesh.setPoint(p, Vec3<float>(Vec3<double>(std::cos(angle), std::sin(angle), mesh.point(p).z)));
  }
  ReduceData data;
  data.setPercentage(0);
  data.setMaxDistance(0.01f);
  data.setFeatureAngle(0.5f);
  // Preparing a reduction marks the creases of the cylinder as features. The marks stay in the
  // mesh, so the reduction below starts with a mesh that already has features.
  Array<Array<unsigned int>> featureEdges;
  ASSERT_TRUE(Reducer({&mesh}, {}, data).prepareReduction(featureEdges));
  // Copied only now, so that the original has the moved points and the marked features as well.
  RawMesh const original = mesh;
  Array<RemovalData> const removals = reduce({&mesh}, data);
  EXPECT_LT(mesh.numTriangles(), original.numTriangles() / 3);
  test::Surface reduced(mesh);
  for (RemovalData const& r : removals) {
    EXPECT_LT(reduced.distanceTo(original.point(r.removedPoint)), 0.0101);
  }
}

TEST(Reducer, TrianglesWithoutNormalsStayAmongOthersThatHaveSome) {
  for (bool const othersHaveSome : {true, false}) {
    SCOPED_TRACE(othersHaveSome);
    RawMesh mesh = test::ball(5);
    mesh.createNormals();
    // The points of this ball lie around the origin at a distance of 1, so each position is also
    // the normal there.
    for (unsigned int p = 0; p < mesh.numPoints(); ++p) mesh.setNormal(p, mesh.point(p));
    mesh.createNormalIndices();
    // Replaces some triangles by new ones, which have no normals.
    unsigned int const numAdded = othersHaveSome ? 1 : mesh.numTriangles();
    for (unsigned int t = 0; t < numAdded; ++t) {
      Vec3<unsigned int> const corners = mesh.triangle(t);
      mesh.removeTriangle(t);
      // The new triangle has to land in the slot that was just freed, because the checks below
      // look at triangle 0.
      ASSERT_EQ(mesh.addTriangle(corners), t);
    }
    Vec3<unsigned int> const corners = mesh.triangle(0);
    ReduceData data;
    data.setFeatureAngle(1);
    EXPECT_FALSE(reduce({&mesh}, data).empty());
    // As the only triangle without normals, triangle 0 has to stay as it is. If no triangle has
    // normals, there is nothing to protect and the reduction may change it.
    EXPECT_EQ(mesh.triangleValid(0) && mesh.triangle(0) == corners, othersHaveSome);
  }
}

/// Returns settings with this distance as the only limit, for the surface, borders and features.
ReduceData within(float distance) {
  ReduceData data;
  data.setPercentage(0);
  data.setMaxDistance(distance);
  data.setMaxBoundaryDistance(distance);
  data.setMaxFeatureDistance(distance);
  return data;
}

TEST(Reducer, TheSurfaceStaysWithinTheDistanceBesideBordersAndCreases) {
  auto const bumps = [](double x, double y) { return 0.05 * std::sin(20 * x) * std::sin(17 * y); };
  auto const isBorder = [](double x) { return x == 0 || x == 1; };
  // The first sheet is bumpy with flat borders. The second has a crease along x = 0.5, which is
  // straight because the bumps are 0 there. The third is a smooth dome that falls to 0 at its
  // borders.
  std::function<double(double, double)> const heights[] = {
      [&](double x, double y) { return isBorder(x) || isBorder(y) ? 0 : bumps(x, y); },
      [&](double x, double y) { return std::abs(x - 0.5) + bumps(x - 0.5, y); },
      [](double x, double y) { return 4 * x * (1 - x) * y * (1 - y); },
  };
  for (auto const& height : heights) {
    SCOPED_TRACE(&height - heights);
    RawMesh const original = test::sheet(40, height);
    RawMesh mesh = original;
    ReduceData data = within(0.002f);
    data.setFeatureAngle(0.5f);
    reduce({&mesh}, data);
    EXPECT_LT(mesh.numTriangles(), original.numTriangles() * 9 / 10);
    EXPECT_LT(test::distanceBetween(original, mesh).largest, 1.3 * 0.002);
  }
}

TEST(Reducer, StraightCreasesOfAnyAngleLoseTheirPoints) {
  for (double const slant : {-1., 0.6}) {
    SCOPED_TRACE(slant);
    RawMesh mesh = test::cube(12);
    for (unsigned int p = 0; p < mesh.numPoints(); ++p) {
      Vec3<double> const position(mesh.point(p));
      // Shifts each point sideways in proportion to its height. This changes the angles at the
      // creases, but keeps them straight and the volume at 1.
      mesh.setPoint(p, Vec3<float>(position + Vec3<double>(slant * position.y, 0, 0)));
    }
    ReduceData data = within(0.01f);
    data.setFeatureAngle(0.5f);
    data.setMaxDihedralAngle(3);
    reduce({&mesh}, data);
    // Eight corners alone give 12 triangles, and each further point of a closed mesh adds two. So
    // at most two points may be left over.
    EXPECT_LE(mesh.numTriangles(), 16u);
    EXPECT_NEAR(volume(mesh), 1, 1e-4);
  }
}

TEST(Reducer, APipeLosesItsSidesHoweverLongItIs) {
  for (double const length : {1., 100., 1000.}) {
    SCOPED_TRACE(length);
    RawMesh mesh = test::cylinder(200, length);
    reduce({&mesh}, within(0.02f));
    // A cylinder with n sides has 4 * n - 4 triangles once its ends are reduced, so at most 28 of
    // the 200 sides may remain. Long, thin triangles must not prevent that.
    EXPECT_LT(mesh.numTriangles(), 110u);
  }
}

TEST(Reducer, ALoneTriangleVanishesOnlyIfAllOfItIsWithinTheDistance) {
  // The strip is 0.2 wide and the allowed distance is 1. The short strip has a diagonal of about
  // 0.92, so all of it may vanish. The long one has to leave a triangle.
  for (auto const& [length, remains] : {std::pair(77.f, 1u), {0.9f, 0u}}) {
    RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
    for (int i = 0; i <= 10; ++i) {
      mesh.addPoint(length * i / 10, 0, 0);
      mesh.addPoint(length * i / 10, 0.2f, 0);
    }
    // Even points lie on one long side of the strip and odd ones on the other. Each step covers a
    // rectangle with two triangles, and the last step, at 18, ends at point 21.
    for (unsigned int p = 0; p < 20; p += 2) {
      mesh.addTriangle(p, p + 2, p + 3);
      mesh.addTriangle(p, p + 3, p + 1);
    }
    reduce({&mesh}, within(1));
    EXPECT_EQ(mesh.numTriangles(), remains);
  }
}

TEST(Reducer, SurfacesDontFoldAwayFromWhereTheyWere) {
  // The first point lies on a line between two others. It could move into either of them and would
  // still lie on the surface. But another edge of this point runs along a fold. This edge would
  // vanish, and the surface would move there.
  RawMesh const original = [] {
    RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
    for (Vec3<float> const& position : std::initializer_list<Vec3<float>>{
             {0, 0, 0}, {0, 2, 0}, {0, 2, 2}, {-8, 0, 0}, {-8, -1, 0}, {0, -1, 0}}) {
      mesh.addPoint(position);
    }
    // The triangles form a ring around the first point. The last one, (0, 5, 1), has all its
    // corners on one line and no area, but it closes the ring, so that the first point isn't on a
    // border.
    for (unsigned int p = 1; p <= 5; ++p) mesh.addTriangle(0, p, p % 5 + 1);
    return mesh;
  }();
  RawMesh mesh = original;
  reduce({&mesh}, within(0.05f));
  EXPECT_LT(test::distanceBetween(original, mesh).largest, 0.05);
}

/// Adds triangles between random points, some with points that don't exist, and moves a point to a
/// position that is not a number.
TEST(Reducer, DamagedMeshesAreReducedWhereTheyCanBe) {
  std::minstd_rand random(1);
  auto const below = [&](unsigned int n) { return static_cast<unsigned int>(random() % n); };
  std::size_t numRemoved = 0;
  for (int round = 0; round < 300; ++round) {
    SCOPED_TRACE(round);
    RawMesh mesh = test::ball(3);
    // Decided once per mesh, so that about half of the meshes have no stray corners and their
    // topology can be checked in full.
    bool const hasStrayCorners = below(2) == 0;
    for (unsigned int i = below(6); i > 0; --i) {
      // Either no id at all or one that lies up to 8 past the last point.
      unsigned int const stray = below(2) ? NO_ID : mesh.numPoints() + below(9);
      mesh.addTriangle(hasStrayCorners ? stray : below(50), below(50), below(50));
    }
    for (unsigned int i = below(4); i > 0; --i) mesh.removeTriangle(below(100));
    // Puts a point where another one is, so that edges and triangles without length or area can
    // appear.
    for (unsigned int i = below(4); i > 0; --i) mesh.setPoint(below(50), mesh.point(below(50)));
    if (below(4) == 0) mesh.setPoint(below(50), {std::numeric_limits<float>::quiet_NaN(), 0, 0});
    auto const numNonmanifold = [&] {
      unsigned int count = 0;
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) count += mesh.nonmanifoldEdge(e, true);
      });
      return count;
    };
    mesh.buildNeighborInfo(false, false);
    unsigned int const before = numNonmanifold();
    ReduceData data;
    data.setPercentage(0);
    data.setFeatureAngle(below(2) ? 0 : 0.5f);
    data.allowClosingHoles(below(2));
    numRemoved += reduce({&mesh}, data).size();
    // The random triangles can give an edge more than two triangles from the start. The reduction
    // doesn't have to repair that, but it must not add to it.
    EXPECT_LE(numNonmanifold(), before);
    if (!hasStrayCorners) test::expectTrueTopology(mesh);
    // Stops at the first bad mesh, whose round is in the trace.
    if (HasFailure()) return;
  }
  // Without this check, a reducer that refuses all damaged meshes would pass. On average, more
  // than 20 points per mesh have to go.
  EXPECT_GT(numRemoved, 300u * 20);
}

/// The sheets have holes that can touch each other at a point. After a reduction, no edge may have
/// more than two triangles.
TEST(Reducer, SheetsWithHolesAreNeverTorn) {
  std::minstd_rand random(1);
  auto const isChosen = [&](unsigned int oneIn) { return random() % oneIn == 0; };
  for (int round = 0; round < 300; ++round) {
    SCOPED_TRACE(round);
    std::set<unsigned int> holes;
    for (unsigned int square = 0; square < 64; ++square) {
      // About one in five of the 64 squares becomes a hole, so neighbouring holes often share just
      // a corner.
      if (isChosen(5)) holes.insert(square);
    }
    RawMesh mesh = test::sheet(
        8, [&](double, double) { return random() % 100 * 0.001; }, holes);
    ReduceData data;
    data.setPercentage(0);
    // The settings are drawn anew for each sheet, so that many combinations of them meet many
    // patterns of holes.
    data.setMaxDihedralAngle(isChosen(2) ? 3 : 1);
    data.allowClosingHoles(isChosen(2));
    data.allowWeightCosts(isChosen(2));
    data.setFeatureAngle(isChosen(2) ? 0 : 0.3f);
    data.allowFeatureVertexMoveToRegular(isChosen(2));
    // The first check for edges with too many triangles runs before the reduction and needs the
    // neighbours.
    mesh.buildNeighborInfo(false, false);
    unsigned int const before = mesh.numTriangles();
    auto const hasNonmanifold = [&] {
      bool result = false;
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) result |= mesh.nonmanifoldEdge(e, true);
      });
      return result;
    };
    // Holes that touch at a point don't give any edge a third triangle. The sheet starts without
    // such edges, so a later one can only come from the reduction.
    EXPECT_FALSE(hasNonmanifold());
    reduce({&mesh}, data);
    EXPECT_LT(mesh.numTriangles(), before);
    EXPECT_FALSE(hasNonmanifold());
    test::expectTrueTopology(mesh);
    if (HasFailure()) return;
  }
}

}  // namespace
}  // namespace pxg::geometry
