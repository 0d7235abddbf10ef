// Tests that a reduction keeps creases, texture seams and borders.

#include <gtest/gtest.h>

#include "shapekernel/reduction/reducer.h"
#include "tests/reduction/shapes.h"

namespace pxg::geometry {
namespace {

/// Returns the end points of the feature edges that a reducer finds.
Array<unsigned int> featureEdges(RawMesh& mesh, ReduceData const& data) {
  Reducer reducer({&mesh}, {}, data);
  Array<Array<unsigned int>> edges;
  EXPECT_TRUE(reducer.prepareReduction(edges));
  return edges[0];
}

Array<RemovalData> reduce(RawMesh& mesh, ReduceData const& data) {
  Reducer reducer({&mesh}, {}, data);
  Array<Array<unsigned int>> edges;
  Array<RemovalData> removals;
  EXPECT_TRUE(reducer.prepareReduction(edges));
  EXPECT_TRUE(reducer.reduce(removals));
  return removals;
}

/// Returns the number of cube sides on which the point lies: 1 inside of a side, 2 on an edge, 3 at
/// a corner. The cube is a unit cube around the origin.
int numSides(RawMesh const& mesh, unsigned int point) {
  int count = 0;
  for (int c = 0; c < 3; ++c) count += std::abs(mesh.point(point)[c]) > 0.4999f;
  return count;
}

TEST(KeptFeatures, TheEdgesOfACubeAreFound) {
  RawMesh mesh = test::cube(6);
  ReduceData data;
  data.setFeatureAngle(0.5f);
  Array<unsigned int> const ends = featureEdges(mesh, data);
  EXPECT_EQ(ends.size(), 2u * 12 * 6);
  for (unsigned int const p : ends) EXPECT_GE(numSides(mesh, p), 2);

  // A second run with a larger angle removes the old marks from edges and points.
  data.setFeatureAngle(2);
  EXPECT_TRUE(featureEdges(mesh, data).empty());
  for (unsigned int p = 0; p < mesh.numPoints(); ++p) EXPECT_EQ(mesh.pointFeature(p), 0u);
}

TEST(KeptFeatures, CreasesAreFoundOnTinyMeshes) {
  RawMesh mesh = test::cube(4, 1e-5);
  ReduceData data;
  data.setFeatureAngle(0.5f);
  EXPECT_EQ(featureEdges(mesh, data).size(), 2u * 12 * 4);
}

TEST(KeptFeatures, PointsOnSeamsOfTheTextureStay) {
  for (bool const hasFreeSlot : {false, true}) {
    SCOPED_TRACE(hasFreeSlot);
    RawMesh mesh = test::cube(8);
    test::layOutSides(mesh, 8);
    if (hasFreeSlot) mesh.removeTexCoord(mesh.addTexCoord(0, 0, 0), 0);
    ReduceData data;
    data.setPercentage(0);
    data.setFeatureAngle(0);
    data.setConsideredUVSets(1);
    data.allowBoundaryUVsRemoval(false);
    Array<RemovalData> const removals = reduce(mesh, data);
    EXPECT_GT(removals.size(), 6u * 45);
    for (RemovalData const& r : removals) EXPECT_EQ(numSides(mesh, r.removedPoint), 1);
  }
}

TEST(KeptFeatures, TexturesStayWhereTheyAreBesideCreasesThatReachABorder) {
  for (bool const isSeam : {false, true}) {
    for (int i = 0; i < 10; ++i) {
      SCOPED_TRACE(i);
      double const slope = 0.2 * i - 1;
      auto const side = [&](double x, double y) { return x - 0.5 + slope * (y - 0.4); };
      RawMesh mesh = test::sheet(12, [&](double x, double y) { return std::abs(side(x, y)) / 2; });
      // Each corner gets its position as its texture coordinate. With a texture seam, 2 is added on
      // one side of the crease.
      mesh.createTexCoords(0);
      mesh.createTexCoordIndices(0);
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        Vec3<unsigned int> const& points = mesh.triangle(t);
        Vec3<float> const sum = mesh.point(points.x) + mesh.point(points.y) + mesh.point(points.z);
        float const shift = isSeam && side(sum.x / 3, sum.y / 3) > 0 ? 2 : 0;
        Vec3<unsigned int> ids;
        for (int c = 0; c < 3; ++c) {
          Vec3<float> const& position = mesh.point(points[c]);
          ids[c] = mesh.addTexCoord(position.x + shift, position.y, 0);
        }
        mesh.setTexCoordIndices(t, ids, 0, false);
      });
      ReduceData data;
      data.setPercentage(0);
      data.setFeatureAngle(0.5f);
      data.setMaxDistance(0.02f);
      data.setMaxBoundaryDistance(0.02f);
      data.setMaxFeatureDistance(0.02f);
      EXPECT_GT(reduce(mesh, data).size(), 100u);
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
          Vec3<float> const position = mesh.edgeStartPoint(e);
          Vec2<float> const shown = mesh.edgeStartTexCoord(e, 0);
          EXPECT_NEAR(shown.x > 1.5f ? shown.x - 2 : shown.x, position.x, 1e-5);
          EXPECT_EQ(shown.y, position.y);
        }
      });
    }
  }
}

TEST(KeptFeatures, TrianglesNeverReachOverSeamsOfTheTexture) {
  // A flat sheet that is divided into several regions. Each function returns the number of the
  // region at a position; the regions are apart in the texture.
  std::function<int(double, double)> const regions[] = {
      [](double x, double) { return x > 0.5; },
      [](double x, double y) { return (x > 0.25) + (x > 0.5 && y > 0.5); },
      [](double x, double y) { return std::abs(x - 0.5) < 0.25 && std::abs(y - 0.5) < 0.25; },
  };
  for (auto const& region : regions) {
    // If `meet` is true, the regions touch each other in the texture along the lower border of the
    // sheet.
    for (bool const meet : {false, true}) {
      SCOPED_TRACE(2 * (&region - regions) + meet);
      RawMesh mesh = test::sheet(16, [](double, double) { return 0; });
      auto const shownAt = [&](unsigned int edge) {
        Vec3<unsigned int> const& ids = mesh.triangle(edge / 3);
        Vec3<float> const sum = mesh.point(ids.x) + mesh.point(ids.y) + mesh.point(ids.z);
        Vec3<float> const& position = mesh.edgeStartPoint(edge);
        int const shift = 2 * region(sum.x / 3, sum.y / 3);
        return Vec2<float>(position.x,
                           position.y + static_cast<float>(shift) * (meet ? position.y : 1));
      };
      mesh.createTexCoords(0);
      mesh.createTexCoordIndices(0);
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        unsigned int const first = mesh.addTexCoord(shownAt(3 * t), 0);
        mesh.addTexCoord(shownAt(3 * t + 1), 0);
        mesh.addTexCoord(shownAt(3 * t + 2), 0);
        mesh.setTexCoordIndices(t, first, first + 1, first + 2, 0, false);
      });
      ReduceData data;
      data.setPercentage(0);
      data.setMaxDistance(0.02f);
      EXPECT_GT(reduce(mesh, data).size(), 200u);
      mesh.triangles()->forEachUsed([&](unsigned int t) {
        for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
          EXPECT_EQ(mesh.edgeStartTexCoord(e, 0), shownAt(e));
        }
      });
    }
  }
}

TEST(KeptFeatures, APoleIsReducedEvenIfEachTriangleHasItsOwnPartOfTheTexture) {
  // A flat disc: two rings of points around a point in the middle. The cylinder is flattened, and
  // the triangles of its bottom are removed.
  RawMesh mesh = test::cylinder(32, 1);
  unsigned int const pole = mesh.maxPointId();
  for (unsigned int p = 0; p <= pole; ++p) {
    Vec3<float> const& position = mesh.point(p);
    float const radius = 2 - position.z;
    mesh.setPoint(p, Vec3<float>(position.x * radius, position.y * radius, 0));
  }
  for (unsigned int t = 0; t < 4 * 32; t += 4) mesh.removeTriangle(t);
  mesh.createTexCoords(0);
  mesh.createTexCoordIndices(0);
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> ids;
    for (int c = 0; c < 3; ++c) {
      unsigned int const p = mesh.triangle(t)[c];
      Vec3<float> const& position = mesh.point(p == pole ? mesh.triangle(t)[(c + 1) % 3] : p);
      ids[c] = mesh.addTexCoord(position.x, p == pole ? 9 + position.y : position.y, 0);
    }
    mesh.setTexCoordIndices(t, ids, 0, false);
  });
  ReduceData data;
  data.setPercentage(0);
  data.setMaxDistance(0.05f);
  reduce(mesh, data);
  EXPECT_LT(mesh.backRefs(pole).size(), 8u);
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (mesh.edgeStart(e) == pole) continue;
      Vec3<float> const& position = mesh.edgeStartPoint(e);
      EXPECT_EQ(mesh.edgeStartTexCoord(e, 0), Vec2<float>(position.x, position.y));
    }
  });
}

TEST(KeptFeatures, SidesKeepTheirNormalsWhereCreasesReachABorder) {
  RawMesh mesh = test::cylinder(10, 5);
  // Removes the triangles at both ends of the cylinder.
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    if (t % 4 == 0 || t % 4 == 3) mesh.removeTriangle(t);
  });
  mesh.generateNormals(30, false);
  ReduceData data;
  data.setPercentage(0);
  data.setFeatureAngle(0.5f);
  data.setMaxDistance(0.5f);
  reduce(mesh, data);
  EXPECT_GT(mesh.numTriangles(), 0u);
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    Vec3<float> const normal = mesh.triangleNormal(t, true);
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      EXPECT_GT(mesh.edgeStartNormal(e).dot(normal), 0.99f);
    }
  });
}

TEST(KeptFeatures, PointsThatMayNotBeRemovedStay) {
  struct Case {
    void (*forbid)(ReduceData&);
    // true when points on the border, on the crease or elsewhere are removed
    bool border, crease, inside;
  };
  Case const cases[] = {
      {[](ReduceData&) {}, true, true, true},
      {[](ReduceData& d) { d.allowBoundaryVertexRemoval(false); }, false, true, true},
      {[](ReduceData& d) { d.allowBoundaryEdgeCollapse(false); }, false, true, true},
      {[](ReduceData& d) { d.allowFeatureVertexRemoval(false); }, true, false, true},
      {[](ReduceData& d) { d.allowFeatureEdgeCollapse(false); }, true, false, true},
      {[](ReduceData& d) { d.allowRegularVertexRemoval(false); }, true, true, false},
      {[](ReduceData& d) { d.allowRegularEdgeCollapse(false); }, true, true, false},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(&c - cases);
    // A roof with a crease at x = 0.5.
    RawMesh mesh = test::sheet(8, [](double x, double) { return 0.5 - std::abs(x - 0.5); });
    ReduceData data;
    data.setPercentage(0);
    data.setMaxDistance(0.01f);
    data.setMaxBoundaryDistance(0.01f);
    data.setFeatureAngle(0.5f);
    c.forbid(data);
    bool border = false, crease = false, inside = false;
    for (RemovalData const& r : reduce(mesh, data)) {
      Vec3<float> const& p = mesh.point(r.removedPoint);
      bool const isBorder = p.x == 0 || p.x == 1 || p.y == 0 || p.y == 1;
      (isBorder ? border : p.x == 0.5f ? crease : inside) = true;
    }
    EXPECT_EQ(border, c.border);
    EXPECT_EQ(crease, c.crease);
    EXPECT_EQ(inside, c.inside);
  }
}

}  // namespace
}  // namespace pxg::geometry
