#include <gtest/gtest.h>

#include "expected_topology.h"
#include "look.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

/// A mesh that doesn't reverse normals, so that tests see the original ones.
class Mesh : public RawMesh {
 public:
  explicit Mesh(RawMesh const& mesh) : RawMesh(mesh) {}
  void fixNormals() override {}
};

/// Returns a cube with eight points. Each side has one normal, which its two triangles share.
RawMesh cube() {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES | RawMesh::CREATE_NORMALS |
               RawMesh::CREATE_NORMAL_INDICES);
  for (unsigned int i = 0; i < 8; ++i) {
    mesh.addPoint(static_cast<float>(i & 1), static_cast<float>(i >> 1 & 1),
                  static_cast<float>(i >> 2));
  }
  for (unsigned int axis = 0; axis < 3; ++axis) {
    unsigned int const u = 1u << (axis + 1) % 3, v = 1u << (axis + 2) % 3;
    for (unsigned int const side : {0u, 1u << axis}) {
      Vec3<float> normal;
      normal[axis] = side ? 1 : -1;
      unsigned int const id = mesh.addNormal(normal);
      for (Triangle t : {Triangle(0, u, u + v), Triangle(0, u + v, v)}) {
        if (!side) std::swap(t.y, t.z);
        mesh.normalTriIndices(mesh.addTriangle(side + t.x, side + t.y, side + t.z)) = {id, id, id};
      }
    }
  }
  return mesh;
}

void expectValuesPerPoint(RawMesh const& mesh) {
  mesh.forEachAttribute([&](auto const& a) {
    EXPECT_FALSE(a.isIndexed());
    EXPECT_EQ(a.values().size(), mesh.numPoints());
  });
  EXPECT_TRUE(mesh.hasNormals() && mesh.validNeighborInfo());
  expectTrueTopology(mesh);
}

}  // namespace

TEST(PointUnmerging, GivesEachSideOfACubeItsOwnPoints) {
  RawMesh const original = cube();
  Mesh mesh(original);
  mesh.unmergePoints();
  EXPECT_TRUE(lookOf(mesh) == lookOf(original));
  EXPECT_GE(mesh.numPoints(), 24u);
  for (unsigned int p = 0; p < 8; ++p) EXPECT_EQ(mesh.point(p), original.point(p));
  expectValuesPerPoint(mesh);

  // A second call has nothing left to change.
  unsigned int const numPoints = mesh.numPoints();
  mesh.unmergePoints();
  EXPECT_EQ(mesh.numPoints(), numPoints);
}

TEST(PointUnmerging, SplitsAPointWhereSuccessiveCornersDiffer) {
  struct Case {
    std::vector<float> u;  // the texture coordinate u at point 0 in each triangle
    std::vector<unsigned int> points;
  };
  for (Case const& c : {Case{{1, 1, 1, 1}, {0, 0, 0, 0}},
                        {{1, 1 + 0x1p-23f, 1, 2}, {0, 0, 0, 6}},
                        {{1, 2, 1, 1}, {0, 6, 7, 7}},
                        {{1, 2, 3, 4}, {0, 6, 7, 8}}}) {
    Mesh mesh(meshOf(6, {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {4, 5, 0}}));
    mesh.createTexCoordIndices(1);
    for (unsigned int t = 0; t < 4; ++t) {
      mesh.texCoordTriIndices(t, 1)[t == 3 ? 2 : 0] = mesh.addTexCoord({c.u[t], 0}, 1);
    }
    auto const look = lookOf(mesh);
    mesh.unmergePoints();
    std::vector<unsigned int> points;
    for (unsigned int t = 0; t < 4; ++t) points.push_back(mesh.triangle(t)[t == 3 ? 2 : 0]);
    EXPECT_EQ(points, c.points);
    expectValuesPerPoint(mesh);
    // The mesh had no normals, so each point gets the normal of the surface.
    for (Vec3<float> const& n : *mesh.findArray<Vec3<float>>(RawMesh::ID_NORMALS)) {
      EXPECT_NEAR(n.length(), 1, 1e-5f);
    }
  }
}
