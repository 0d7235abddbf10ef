/*
 * Checks the meshes made from the voxels of a wrap, and the conversion between positions and
 * voxels. wrapOf builds a small wrap with the given voxels in state 3, from which the tests create
 * meshes to compare their counts, volume and edges with what the voxels call for. Unless faces are
 * split, each gives two triangles, which is the basis of the expected counts.
 */
#include <gtest/gtest.h>

#include "shapekernel/mesh/raw_mesh.h"
#include "tests/shrinkwrap/open_wrap.h"

namespace pxg::geometry {
namespace {

/// Creates a grid of 64 x 32 x 32 voxels of size 0.5, in which the given voxels are wrap.
std::unique_ptr<OpenWrap> wrapOf(std::vector<Vec3<int>> const& voxels, bool isFlat = false) {
  auto wrap = std::make_unique<OpenWrap>(1, nullptr);
  wrap->initialize({{}, {15, 5, isFlat ? 0.f : 5.f}}, {.voxelSize = 0.5f}, isFlat);
  for (auto const& voxel : voxels) wrap->setState(voxel, 3, 0);
  return wrap;
}

struct Counts {
  unsigned int points, triangles;
  bool operator==(Counts const&) const = default;
};

struct MeshCase {
  char const* name;
  std::vector<Vec3<int>> voxels;
  bool split, allFaces;
  Counts expected;
};

TEST(WrapMesh, HasTheFacesOfItsVoxelsWithoutNonManifoldPoints) {
  std::vector<Vec3<int>> const row = {{31, 5, 5}, {32, 5, 5}};
  // A lone voxel has 8 corners and 6 * 2 triangles. Splitting adds a point to each face and makes
  // 4 triangles of it: 8 + 6 = 14 points, 6 * 4 = 24 triangles. Two voxels in a row show 10 faces
  // with 12 points. Voxels that touch only along an edge or in a corner don't share points, hence
  // 2 * 8 = 16. The counts at the end of the domain are those of one voxel with an open side: 5
  // faces.
  MeshCase const cases[] = {
      {"a voxel", {{5, 5, 5}}, false, false, {8, 12}},
      {"split faces", {{5, 5, 5}}, true, false, {14, 24}},
      {"side by side, in two blocks", row, false, false, {12, 20}},
      {"all faces of both", row, false, true, {16, 24}},
      {"touching along an edge", {{5, 5, 5}, {6, 6, 5}}, false, false, {16, 24}},
      {"touching in a corner", {{5, 5, 5}, {6, 6, 6}}, false, false, {16, 24}},
      {"at the end of the domain", {{63, 5, 5}, {62, 5, 5}}, false, false, {8, 10}},
      {"nothing", {}, false, false, {0, 0}},
  };
  for (auto const& [name, voxels, split, allFaces, expected] : cases) {
    SCOPED_TRACE(name);
    RawMesh mesh(RawMesh::CREATE_POINTS);
    wrapOf(voxels)->getWrapMesh(mesh, split, allFaces);
    EXPECT_EQ((Counts{mesh.numPoints(), mesh.numTriangles()}), expected);
    // The number of normals doesn't depend on the faces: even the empty mesh has six.
    EXPECT_EQ(mesh.numNormals(), 6u);
  }
}

// Adds up the signed volumes of the tetrahedra between the origin and each triangle. What lies
// outside cancels out only if the mesh is closed, and the sum is positive only if the triangles
// face outwards.
double volume(RawMesh const& mesh) {
  double sum = 0;
  for (auto t = mesh.triangleStart(); !t.stop(); ++t) {
    Vec3<double> const a(mesh.point((*t)[0])), b(mesh.point((*t)[1])), c(mesh.point((*t)[2]));
    sum += a.dot(b.cross(c)) / 6;
  }
  return sum;
}

TEST(WrapMesh, EnclosesAsMuchAsItsVoxels) {
  std::mt19937 random(4);
  std::vector<Vec3<int>> voxels;
  for (int i = 0; i < 3000; ++i) {
    // The 3000 draws fall on 16 * 16 * 16 = 4096 places and repeat some, so the voxels are counted
    // in the wrap below. The range x = 24 to 39 crosses the block border at 32.
    voxels.emplace_back(24 + random() % 16, 5 + random() % 16, 5 + random() % 16);
  }
  auto const wrap = wrapOf(voxels);
  RawMesh mesh(RawMesh::CREATE_POINTS);
  wrap->getWrapMesh(mesh, false, false);
  // A voxel of size 0.5 has a volume of 0.5 * 0.5 * 0.5 = 0.125.
  EXPECT_NEAR(volume(mesh), 0.125 * static_cast<double>(wrap->numVoxelsOfState(3)), 1e-3);
  mesh.buildNeighborInfo(false, false);
  for (auto t = mesh.triangleStart(); !t.stop(); ++t) {
    for (unsigned int e = 3 * t.index(); e < 3 * t.index() + 3; ++e) {
      ASSERT_TRUE(mesh.isRegularNeighbor(mesh.neighbor(e))) << "an edge of other than two faces";
    }
  }
}

TEST(WrapMesh, CanBeLimitedToAStateOrABox) {
  auto const wrap = wrapOf({{5, 5, 5}, {40, 5, 5}});
  wrap->setState(6, 5, 5, 1, 0);
  auto const numTriangles = [&](auto const& get) {
    RawMesh mesh(RawMesh::CREATE_POINTS);
    get(mesh);
    return mesh.numTriangles();
  };
  // The two voxels of state 3 have 24 triangles, less the 2 of the face towards the neighbor of
  // state 1. getVoxelMesh below does include that face.
  EXPECT_EQ(numTriangles([&](RawMesh& m) { wrap->getWrapMesh(m, false, false); }), 22u);
  EXPECT_EQ(numTriangles([&](RawMesh& m) { wrap->getVoxelMesh(m, 3, false, false); }), 24u);
  EXPECT_EQ(numTriangles([&](RawMesh& m) { wrap->getVoxelMesh(m, 1, false, false); }), 12u);
  EXPECT_EQ(numTriangles([&](RawMesh& m) { wrap->getFilledGeometry(m, false, false); }), 0u)
      << "before a run there are no lists";
  // The voxels of state 3 are 35 * 0.5 = 17.5 apart, so this box, half a unit wide in x, can't
  // take in both. Twelve triangles are those of one whole voxel.
  EXPECT_EQ(numTriangles([&](RawMesh& m) {
              wrap->getWrapMesh(m, {{0.5f, 0, 0}, {1, 1, 1}}, false, false);
            }),
            12u);

  auto const flat = wrapOf({{5, 5, 0}, {6, 5, 0}}, true);
  // A flat wrap is closed above and below as well: two voxels in a row show 10 faces.
  EXPECT_EQ(numTriangles([&](RawMesh& m) { flat->getWrapMesh(m, false, false); }), 20u);
}

TEST(WrapQueries, ConvertBetweenPositionsAndVoxels) {
  auto const wrap = wrapOf({{5, 6, 7}});
  Vec3<float> const origin = wrap->m_gridOrigin;
  Vec3<float> center, corner;
  wrap->getVoxelCenter(center, {5, 6, 7});
  wrap->getVoxelMinCorner(corner, {5, 6, 7});
  // The center is half a voxel further than the corner: (5 + 0.5) * 0.5 = 2.75 in x.
  EXPECT_EQ(center, origin + Vec3<float>(2.75f, 3.25f, 3.75f));
  EXPECT_EQ(corner, origin + Vec3<float>(2.5f, 3, 3.5f));
  EXPECT_EQ(wrap->getVoxelState(center), 3);

  Vec3<int> voxel;
  EXPECT_TRUE(wrap->getVoxelPos(voxel, center));
  EXPECT_EQ(voxel, Vec3<int>(5, 6, 7));
  // Here -0.1 / 0.5 = -0.2 becomes voxel 0, so a position less than one voxel below the origin is
  // still accepted.
  EXPECT_TRUE(wrap->getVoxelPos(voxel, origin - Vec3<float>(0.1f, 0, 0))) << "cut towards 0";
  // Converting such values to int is undefined in C++, so they have to be turned down as floats.
  // The state is then reported as 0.
  for (float const far : {1e30f, -1e30f, std::nanf("")}) {
    EXPECT_FALSE(wrap->getVoxelPos(voxel, {far, 0, 0}));
    EXPECT_EQ(wrap->getVoxelState({0, far, 0}), 0);
  }
}

}  // namespace
}  // namespace pxg::geometry
