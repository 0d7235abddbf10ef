#include <gtest/gtest.h>

#include <random>
#include <set>

#include "expected_topology.h"
#include "look.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

constexpr float EPSILON = 0x1p-23f;
constexpr float MAX = std::numeric_limits<float>::max();

/// Calls mergePoints. Tests set only the arguments that matter to them.
struct Merge {
  float distance = EPSILON;
  unsigned int flags = 1;
  bool compact = false;
  bool removeDegenerated = false;
  float texCoordDistance = EPSILON;
  unsigned int texCoordSet = NO_ID;
  bool keepNonCoincident = false;
  bool keepUnused = false;
  std::function<bool()> cancel = {};

  void operator()(RawMesh& mesh) const {
    mesh.mergePoints(distance, flags, compact, removeDegenerated, texCoordDistance, texCoordSet,
                     keepNonCoincident, keepUnused, cancel);
  }
  void operator()(RawMesh& mesh, std::set<unsigned int> const& candidates) const {
    mesh.mergePointsCandidates(candidates, distance, flags, compact, removeDegenerated,
                               texCoordDistance, texCoordSet, keepNonCoincident, keepUnused,
                               cancel);
  }
};

/// Returns triangles whose corners lie on a line, at the given x coordinates. Each three successive
/// points form a triangle.
RawMesh rowOf(std::vector<float> const& x) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (unsigned int i = 0; i < x.size(); ++i) {
    mesh.addPoint(x[i], 0, 0);
    if (i % 3 == 2) mesh.addTriangle(i - 2, i - 1, i);
  }
  return mesh;
}

std::vector<unsigned int> corners(RawMesh const& mesh) {
  std::vector<unsigned int> all;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (int c = 0; c < 3; ++c) all.push_back(mesh.triangle(t)[c]);
  });
  return all;
}

std::vector<unsigned int> idsOf(Slots const& slots) {
  std::vector<unsigned int> ids;
  slots.forEachUsed([&](unsigned int id) { ids.push_back(id); });
  return ids;
}

/// Returns a torus with normals, texture coordinates and colours. Neighbouring triangles have
/// different texture coordinates and colours at the same point.
RawMesh decorated(unsigned int size) {
  RawMesh mesh = torus(size, size);
  // Rounds the coordinates, so that attribute values are either equal or clearly different.
  for (Vec3<float>& p : *mesh.findArray<Vec3<float>>(RawMesh::ID_POINTS)) {
    for (int i = 0; i < 3; ++i) p[i] = std::round(1024 * p[i]) / 1024;
  }
  mesh.createNormals();
  for (auto p = mesh.pointStart(); !p.stop(); ++p) mesh.setNormal(p.index(), *p / 4);
  for (unsigned int const set : {0u, 2u}) {
    mesh.createTexCoordIndices(set);
    mesh.createColorIndices(set);
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      Vec3<unsigned int> ids;
      for (int c = 0; c < 3; ++c) {
        Vec3<float> const& p = mesh.point(mesh.triangle(t)[c]);
        ids[c] = mesh.addTexCoord({p.x + static_cast<float>(t % 2), p.y}, set);
        mesh.addColor({p.x, p.y, p.z, static_cast<float>(t % 2)}, set);
      }
      mesh.texCoordTriIndices(t, set) = ids;
      mesh.setColorIndices(t, ids, set);
    });
  }
  return mesh;
}

}  // namespace

TEST(PointMerging, ConnectsTheTrianglesOfASoup) {
  RawMesh const mesh = torus(7, 5);
  RawMesh soup = soupOf(mesh);
  soup.buildNeighborInfo(false, false);
  Merge{.keepUnused = true}(soup);
  EXPECT_EQ(soup.numPoints(), 6u * 35);
  Merge{}(soup);
  EXPECT_EQ(soup.numPoints(), mesh.numPoints());
  EXPECT_TRUE(lookOf(soup) == lookOf(mesh));
  EXPECT_TRUE(soup.validNeighborInfo());
  expectTrueTopology(soup);
  for (unsigned int const p : idsOf(*soup.points()))
    EXPECT_EQ(soup.topology().states[p], POINT_REGULAR);
}

TEST(PointMerging, MergesIntoTheNearestEarlierPointThatWasKept) {
  struct Case {
    float distance;
    std::vector<unsigned int> corners;
  };
  for (Case const& c : {Case{1, {0, 0, 2, 2, 0, 5}},
                        {0.5f, {0, 1, 2, 2, 4, 5}},
                        {-0.5f, {0, 1, 2, 2, 4, 5}},
                        {0, {0, 1, 2, 3, 4, 5}},
                        {MAX, {0, 0, 0, 0, 0, 0}}}) {
    RawMesh mesh = rowOf({0, 0.6f, 1.2f, 1.25f, -0.5f, 1e30f});
    Merge{.distance = c.distance}(mesh);
    EXPECT_EQ(corners(mesh), c.corners) << c.distance;
    EXPECT_EQ(mesh.numPoints(), std::set(c.corners.begin(), c.corners.end()).size());
  }
}

TEST(PointMerging, KeepsEachAttributeValueOnlyOnce) {
  RawMesh const mesh = decorated(9);
  RawMesh merged = soupOf(mesh);
  Merge{.flags = 31}(merged);
  EXPECT_TRUE(lookOf(merged) == lookOf(mesh));
  merged.forEachAttribute([&]<typename T>(CornerAttribute<T> const& a) {
    std::set<std::vector<float>> distinct;
    for (T const& value : a.values()) distinct.emplace(&value.x, &value.x + T::DIMENSION);
    EXPECT_EQ(distinct.size(), a.values().size());
    EXPECT_TRUE(a.isIndexed());
  });

  // Attributes and sets that are not to be merged only get index triples.
  merged = soupOf(mesh);
  Merge{.flags = 4, .texCoordSet = 2}(merged);
  EXPECT_TRUE(lookOf(merged) == lookOf(mesh));
  EXPECT_EQ(merged.numPoints(), 3 * mesh.numTriangles());
  EXPECT_EQ(merged.numNormals(), 3 * mesh.numTriangles());
  EXPECT_EQ(merged.numTexCoords(0), 3 * mesh.numTriangles());
  EXPECT_LT(merged.numTexCoords(2), 3 * mesh.numTriangles());
}

TEST(PointMerging, TangentFramesMergeWhenBothVectorsAreEqual) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}, {0, 2, 1}});
  mesh.createTangentSpaceIndices(0);
  Vec3<float> const x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  for (Vec3<float> const& binormal : {y, z, z, y + x * (EPSILON / 2), y + x * EPSILON, y}) {
    mesh.addTangentSpace(x, binormal);
  }
  mesh.setTangentSpaceIndices(0, 0, 1, 2);
  mesh.setTangentSpaceIndices(1, 3, 4, 5);
  Merge{.flags = 16}(mesh);
  EXPECT_EQ(mesh.tangentSpaceTriIndices(0), Triangle(0, 1, 1));
  EXPECT_EQ(mesh.tangentSpaceTriIndices(1), Triangle(0, 4, 0));
}

TEST(PointMerging, CanKeepTrianglesFromRepeatingOthers) {
  RawMesh const layer = torus(5, 4);
  RawMesh layers = soupOf(layer);
  layers.triangles()->forEachUsed([&](unsigned int t) {
    if (t >= layer.numTriangles()) return;
    for (int c = 0; c < 3; ++c) layers.addPoint(layers.point(3 * t + c));
    unsigned int const p = layers.numPoints();
    layers.addTriangle(p - 2, p - 1, p - 3);
  });
  std::set<unsigned int> const all = [&] {
    std::vector<unsigned int> const ids = idsOf(*layers.points());
    return std::set(ids.begin(), ids.end());
  }();
  auto const look = lookOf(layers);
  for (bool const useCandidates : {false, true}) {
    auto const merged = [&](unsigned int flags) {
      RawMesh mesh = layers;
      useCandidates ? Merge{.flags = flags}(mesh, all) : Merge{.flags = flags}(mesh);
      EXPECT_TRUE(lookOf(mesh) == look);
      mesh.buildNeighborInfo(true, false);
      return mesh;
    };
    RawMesh plain = merged(1);
    EXPECT_EQ(plain.numPoints(), layer.numPoints());
    EXPECT_TRUE(plain.topology().states[0] & POINT_NONMANIFOLD);
    // The two layers are not connected, and each of them is closed.
    RawMesh apart = merged(33);
    EXPECT_EQ(apart.numPoints(), 2 * layer.numPoints());
    for (unsigned int const p : idsOf(*apart.points()))
      EXPECT_EQ(apart.topology().states[p], POINT_REGULAR);
  }
}

TEST(PointMerging, RemovesTrianglesThatCollapse) {
  RawMesh mesh = rowOf({0, 0.1f, 0.2f, 0, 5, 9});
  Merge{.distance = 1}(mesh);
  EXPECT_EQ(corners(mesh), (std::vector<unsigned int>{0, 0, 0, 0, 4, 5}));
  Merge{.distance = 1, .removeDegenerated = true}(mesh);
  EXPECT_EQ(corners(mesh), (std::vector<unsigned int>{0, 4, 5}));
}

TEST(PointMerging, CanKeepUnusedPointsThatHadAnotherPosition) {
  RawMesh mesh = rowOf({0, 1, 2, 0, 1.001f, 3});
  Merge{.distance = 0.01f, .keepNonCoincident = true}(mesh);
  EXPECT_EQ(corners(mesh), (std::vector<unsigned int>{0, 1, 2, 0, 1, 5}));
  EXPECT_EQ(idsOf(*mesh.points()), (std::vector<unsigned int>{0, 1, 2, 4, 5}));
}

TEST(PointMerging, CanLeaveNoFreeSlots) {
  RawMesh mesh = soupOf(decorated(5));
  mesh.createEdgeFeatures();
  mesh.removeTriangle(0);
  (*mesh.findArray<Triangle>(RawMesh::ID_EDGE_FEATURES))[7] = {1, 2, 3};
  mesh.createTriangleGroupIdArray();
  ArrayID const ofHost = mesh.createArray(ArrayMemBase::TYPE_FLOAT, 1, nullptr, ArrayID());
  RawMesh inPlace = mesh;
  Merge{.flags = 31}(inPlace);
  Merge{.flags = 31, .compact = true}(mesh);

  EXPECT_TRUE(lookOf(mesh) == lookOf(inPlace));
  EXPECT_TRUE(mesh.isCompact());
  std::vector<unsigned int> const old = idsOf(*inPlace.points());
  ASSERT_EQ(mesh.numPoints(), old.size());
  for (unsigned int p = 0; p < old.size(); ++p) EXPECT_EQ(mesh.point(p), inPlace.point(old[p]));
  EXPECT_EQ((*mesh.findArray<Triangle>(RawMesh::ID_EDGE_FEATURES))[6], Triangle(1, 2, 3));
  EXPECT_FALSE(mesh.hasTriangleGroupIdArray() || mesh.exists(ofHost));
  // `mesh` has more texture coordinates, because creating their index triples adds one for each
  // point.
  EXPECT_EQ(mesh.numTexCoords(2), inPlace.numTexCoords(2) + mesh.numPoints());
  EXPECT_EQ(mesh.numNormals(), inPlace.numNormals());
}

TEST(PointMerging, OfCandidatesLeavesOtherPointsAlone) {
  RawMesh mesh = rowOf({0, 0, 0, 0, 0, 9});
  Merge{.keepUnused = true}(mesh, {1, 3, 4, 77, NO_ID});
  EXPECT_EQ(corners(mesh), (std::vector<unsigned int>{0, 1, 2, 1, 1, 5}));
  Merge{}(mesh, {});
  EXPECT_EQ(idsOf(*mesh.points()), (std::vector<unsigned int>{0, 1, 2, 5}));
}

TEST(PointMerging, OfCandidatesKeepsChartsSeparate) {
  // Triangles 0 and 1 are neighbours, triangle 2 is not connected with them. All have the same
  // texture coordinates.
  RawMesh mesh = meshOf(7, {{0, 1, 2}, {1, 0, 3}, {4, 5, 6}});
  mesh.createTexCoordIndices(0);
  for (unsigned int t = 0; t < 3; ++t) {
    unsigned int const id = mesh.addTexCoord({0.5f, 0.5f}, 0);
    mesh.texCoordTriIndices(t, 0) = {id, id, NO_ID};
  }
  unsigned int const first = mesh.texCoordTriIndices(0, 0).x;
  Merge{.flags = 4}(mesh, {});
  EXPECT_EQ(mesh.texCoordTriIndices(1, 0), Triangle(first, first, NO_ID));
  EXPECT_EQ(mesh.texCoordTriIndices(2, 0), Triangle(first + 2, first + 2, NO_ID));
  Merge{.flags = 4}(mesh);
  EXPECT_EQ(mesh.texCoordTriIndices(2, 0), Triangle(first, first, 0));
}

TEST(PointMerging, OfCandidatesFindsTextureNeighboursAnew) {
  RawMesh mesh = decorated(6);
  mesh.buildTexCoordNeighborInfo(2, true, false);
  Merge{.flags = 5}(mesh, {1, 2, 3});
  EXPECT_TRUE(mesh.validTexCoordNeighborInfo(2));
  EXPECT_FALSE(mesh.validTexCoordNeighborInfo(0));
  expectTrueTexCoordTopology(mesh, 2);
  Merge{.flags = 5}(mesh);
  EXPECT_FALSE(mesh.validTexCoordNeighborInfo(2));
}

TEST(PointMerging, CanBeStoppedAtAnyTime) {
  RawMesh const soup = soupOf(decorated(45));
  auto const look = lookOf(soup);
  for (bool const useCandidates : {false, true}) {
    for (int numCalls = 0, stopAt = 1; stopAt == 1 || numCalls == stopAt - 1; ++stopAt) {
      RawMesh mesh = soup;
      numCalls = 0;
      Merge const merge{.flags = 63, .cancel = [&] { return ++numCalls == stopAt; }};
      useCandidates ? merge(mesh, {1, 2, 3}) : merge(mesh);
      EXPECT_TRUE(lookOf(mesh) == look);
      EXPECT_FALSE(mesh.validNeighborInfo());
      mesh.buildNeighborInfo(false, false);
      expectTrueTopology(mesh);
    }
  }
}

TEST(PointMerging, AcceptsEmptyMeshesAndInvalidIdsOrPositions) {
  RawMesh empty;
  Merge{.flags = 63}(empty);
  RawMesh points(RawMesh::CREATE_POINTS);
  points.addPoint(1, 2, 3);
  Merge{.flags = 63, .compact = true, .keepUnused = true}(points);
  EXPECT_EQ(points.numPoints(), 1u);

  for (bool const compact : {false, true}) {
    RawMesh mesh = soupOf(decorated(4));
    mesh.createTangentSpaces(0);
    float const none = std::numeric_limits<float>::quiet_NaN();
    mesh.setPoint(0, {none, 0, 0});
    mesh.setPoint(3, {none, 0, 0});
    mesh.setPoint(6, {std::numeric_limits<float>::infinity(), 0, 0});
    mesh.removePoint(20);
    mesh.setTriangle(1, {NO_ID, 20, 1000000});
    mesh.createNormalIndices();
    mesh.setNormalIndices(1, {NO_ID, 20, 1000000});
    Merge const merge{.flags = 63, .compact = compact, .removeDegenerated = true};
    RawMesh byCandidates = mesh;
    merge(byCandidates, {0, 1, 2, 3, 4, 20, 50, NO_ID});
    merge(mesh);
    // Ids that named no point must not name one afterwards.
    EXPECT_EQ(mesh.triangle(1),
              compact ? Triangle(NO_ID, NO_ID, NO_ID) : Triangle(NO_ID, 20, 1000000));
    for (RawMesh* const m : {&mesh, &byCandidates}) {
      m->buildNeighborInfo(true, false);
      expectTrueTopology(*m);
    }
  }
}
