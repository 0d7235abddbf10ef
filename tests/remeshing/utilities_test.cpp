#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "tests/mesh/shapes.h"
#include "tests/reduction/shapes.h"
#include "tests/remeshing/remeshed.h"

namespace pxg::geometry::test {
namespace {

constexpr auto QUAD_DIAGONAL = IRawMesh::FeatureFlag(4);

/// Returns the number of quads and the number of triangles that belong to no quad.
std::pair<unsigned int, unsigned int> countFaces(RawMesh const& mesh) {
  unsigned int numPaired = 0;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      numPaired += mesh.checkEdgeFeature(e, QUAD_DIAGONAL);
    }
  });
  return {numPaired / 2, mesh.numTriangles() - numPaired};
}

TEST(RemeshingUtilities, LongEdgesAreHalvedUntilNoneIsLonger) {
  auto const mesh = prepared(cylinder(12, 7));
  InstantMesh::preSubdivideInput(mesh, 0.4f);
  EdgeTable const table(*mesh, 0.4);
  EXPECT_LE(table.longest, 0.4);
  EXPECT_TRUE(table.isClosed());
  unsigned int const count = mesh->numTriangles();
  for (float const useless : {0.0f, -1.0f, std::nanf(""), 1e-9f, 0.4f}) {
    InstantMesh::preSubdivideInput(mesh, useless);
    EXPECT_EQ(mesh->numTriangles(), count) << useless;
  }
  // The cube is so far from the origin that only few float positions exist between the ends of an
  // edge.
  RawMesh far = cube(1, 64);
  far.points()->forEachUsed(
      [&](unsigned int p) { far.setPoint(p, far.point(p) + Vec3<float>(1e8f, 0, 0)); });
  InstantMesh::preSubdivideInput(prepared(far), 4);
  // An edge with more than two triangles can't be split and stays long.
  auto const fin = prepared(meshOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}},
                                   {{0, 1, 2}, {1, 0, 3}, {0, 1, 4}}));
  InstantMesh::preSubdivideInput(fin, 0.1f);
  EXPECT_LT(fin->numTriangles(), 100u);
  // The third corner of a triangle is missing. The first new point gets its id but must not become
  // its corner.
  RawMesh broken = cube(1);
  broken.addTriangle(0, 1, broken.numPoints());
  auto const mended = prepared(broken);
  InstantMesh::preSubdivideInput(mended, 0.5f);
  EXPECT_TRUE(EdgeTable(*mended, 0.5).isClosed());
  // Two triangles cover each other. If they were cut, four triangles would meet at each new edge.
  auto const film = prepared(meshOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 2, 1}}));
  InstantMesh::preSubdivideInput(film, 0.1f);
  EXPECT_TRUE(EdgeTable(*film, 0.1).isClosed());
}

TEST(RemeshingUtilities, NeedlesAndStripsAreCutAcrossNotAlong) {
  float const length = 0.1f;
  RawMesh const cases[] = {
      meshOf({{0, 0, 0}, {100, -0.15f, 0}, {100, 0.15f, 0}}, {{0, 1, 2}}),
      meshOf({{0, 0, 0}, {50, 0, 0}, {50, 0, 0.2f}, {0, 0, 0.2f}}, {{0, 1, 2}, {0, 2, 3}}),
  };
  for (RawMesh const& shape : cases) {
    auto const mesh = prepared(shape);
    InstantMesh::preSubdivideInput(mesh, length);
    EdgeTable const table(*mesh, length);
    EXPECT_LE(table.longest, length);
    EXPECT_EQ(table.numOdd, 0u);
    double area = 0;
    mesh->triangles()->forEachUsed(
        [&](unsigned int t) { area += mesh->triangleNormal(t, false).length() / 2; });
    EXPECT_NEAR(area, shape.numTriangles() == 1 ? 15 : 10, 1e-3);
    // If edges were only halved and never flipped, there would be 60,000 triangles.
    EXPECT_LT(table.numTriangles, 15000u);
  }
}

TEST(RemeshingUtilities, QuadsAndSingleTrianglesBecomeQuadsOnly) {
  InstantMesh remesher;
  remesher.makePureQuadMesh();
  EXPECT_FALSE(remesher.getResult());
  remesher.setTargetEdgeLength(0.3);
  ASSERT_TRUE(remesher.init(prepared(ball(16)), true));
  remesher.run();
  auto const [numQuads, numSingles] = countFaces(*remesher.getResult());
  ASSERT_GT(numSingles, 0u);
  ASSERT_GT(numQuads, numSingles);
  remesher.makePureQuadMesh();
  RawMesh const& result = *remesher.getResult();
  EXPECT_EQ(countFaces(result), std::pair(4 * numQuads + 3 * numSingles, 0u));
  EdgeTable const table(result, 0.15);
  EXPECT_TRUE(table.isClosed());
  EXPECT_EQ(table.eulerNumber(), 2);
  // The mesh has only quads now, so another call changes nothing.
  auto const before = remesher.getResult();
  remesher.makePureQuadMesh();
  EXPECT_EQ(remesher.getResult(), before);
}

TEST(RemeshingUtilities, PairsOfTrianglesAreWrittenAsQuads) {
  RawMesh mesh = meshOf({{0, 0, 0}, {1.5f, 0, 0}, {0, 1, 0}, {1, -1, 0}, {5, 5, 5}},
                        {{0, 1, 2}, {1, 0, 3}, {1, 4, 2}});
  mesh.buildNeighborInfo(false, false);
  mesh.createEdgeFeatures();
  mesh.addEdgeFeature(0, QUAD_DIAGONAL);
  mesh.addEdgeFeature(3, QUAD_DIAGONAL);
  std::string const path =
      (std::filesystem::temp_directory_path() / ("remeshing" + std::to_string(getpid()))).string();
  ASSERT_TRUE(InstantMesh::dumpObj(mesh, path.c_str()));
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  std::filesystem::remove(path);
  EXPECT_EQ(text.str(), "v 0 0 0\nv 1.5 0 0\nv 0 1 0\nv 1 -1 0\nv 5 5 5\nf 1 4 2 3\nf 2 5 3\n");
  EXPECT_FALSE(InstantMesh::dumpObj(mesh, "/no/such/folder/mesh.obj"));
  EXPECT_FALSE(InstantMesh::dumpObj(mesh, "/dev/full"));
}

TEST(RemeshingUtilities, PointsOnBordersAreRememberedAndGiveTheLength) {
  RawMesh mesh = sheet(2, [](double, double) { return 0.0; });
  mesh.buildNeighborInfo(false, false);
  for (int const mode : {1, 2}) {
    InstantMesh remesher;
    remesher.setKeepFeaturePointsMode(mode);
    remesher.rememberFeaturePoints(mesh);
    EXPECT_EQ(remesher.targetEdgeLength(), mode == 1 ? 0.5 : 0.0);
  }
  // Here the points are remembered after init, which sets the edge length. The result has a point
  // at each remembered position.
  InstantMesh remesher;
  remesher.setKeepFeaturePointsMode(1);
  ASSERT_TRUE(remesher.init(prepared(sheet(12, [](double, double) { return 0.0; })), true));
  remesher.rememberFeaturePoints(mesh);
  remesher.run();
  ASSERT_TRUE(remesher.getResult());
  EXPECT_EQ(remesher.getResult()->numPoints(), 9u);
}

TEST(RemeshingUtilities, OnlyMeshesWithNeighboursAndNormalsOfPointsAreTaken) {
  InstantMesh remesher;
  remesher.run();
  EXPECT_FALSE(remesher.getResult());
  EXPECT_TRUE(remesher.points().empty());
  EXPECT_EQ(remesher.mappedTriangle(0), Vec3<unsigned int>(NO_ID, NO_ID, NO_ID));
  EXPECT_FALSE(remesher.init(nullptr, true));
  EXPECT_FALSE(remesher.init(std::make_shared<RawMesh>(cube(2)), true));
  auto const creased = prepared(cube(2));
  creased->generateNormals(30, false);
  ASSERT_TRUE(creased->hasExplicitNormalIndices());
  EXPECT_FALSE(remesher.init(creased, true));
  EXPECT_TRUE(remesher.points().empty());

  // A copy can be run after the original was destroyed.
  std::shared_ptr<RawMesh> expected;
  auto copied = std::make_unique<InstantMesh>();
  copied->setTargetEdgeLength(0.4);
  ASSERT_TRUE(copied->init(prepared(cube(8)), true));
  InstantMesh copy = *copied;
  copied->run();
  expected = copied->getResult();
  copied.reset();
  copy.run();
  ASSERT_EQ(copy.getResult()->numTriangles(), expected->numTriangles());
  EXPECT_EQ(copy.mappedTriangle(100000), Vec3<unsigned int>(NO_ID, NO_ID, NO_ID));
}

}  // namespace
}  // namespace pxg::geometry::test
