// Tests appending a mesh to another one.

#include <gtest/gtest.h>

#include "expected_topology.h"
#include "look.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

enum Layout { NONE_AT_ALL, PER_POINT, INDEXED };

/// Returns two triangles in a plane, and an unused point. The values of normals and texture
/// coordinates differ for each point and each z.
RawMesh plane(float z, Layout normals, Layout texCoords) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (float const x : {7.f, 0.f, 1.f, 2.f, 3.f}) mesh.addPoint(x, x * x, z);
  mesh.addTriangle(1, 2, 3);
  mesh.addTriangle(3, 4, 1);
  if (normals != NONE_AT_ALL) mesh.createNormals();
  if (normals == INDEXED) mesh.createNormalIndices();
  if (texCoords != NONE_AT_ALL) mesh.createTexCoords(1);
  if (texCoords == INDEXED) mesh.createTexCoordIndices(1);
  for (unsigned int p = 0; p < 5; ++p) {
    float const x = static_cast<float>(p);
    if (normals != NONE_AT_ALL) mesh.setNormal(p, {x, z, 0});
    if (texCoords != NONE_AT_ALL) mesh.setTexCoord(p, {x, z}, 1);
  }
  if (normals == INDEXED) mesh.setNormalIndices(1, 0, 4, 2);
  if (texCoords == INDEXED) mesh.setTexCoordIndices(1, 0, 4, 2, 1, false);
  return mesh;
}

/// Compares triangles of `mesh`, beginning with `first`, with those of `part`. Attributes that
/// `part` lacks must have default values.
void expectTriangles(RawMesh const& mesh, unsigned int first, RawMesh const& part) {
  for (unsigned int e = 0; e < part.numEdges(); ++e) {
    unsigned int const f = 3 * first + e;
    EXPECT_EQ(mesh.edgeStartPoint(f), part.edgeStartPoint(e));
    if (mesh.hasNormals()) {
      EXPECT_EQ(mesh.edgeStartNormal(f),
                part.hasNormals() ? part.edgeStartNormal(e) : part.triangleNormal(e / 3, true));
    }
    if (mesh.hasTexCoords(1)) {
      EXPECT_EQ(mesh.edgeStartTexCoord(f, 1),
                part.hasTexCoords(1) ? part.edgeStartTexCoord(e, 1) : Vec2<float>());
    }
  }
}

}  // namespace

TEST(CombinedMesh, HasTheTrianglesAndAttributesOfBoth) {
  for (int i = 0; i < 81; ++i) {
    RawMesh const first = plane(1, Layout(i % 3), Layout(i / 3 % 3));
    RawMesh const second = plane(2, Layout(i / 9 % 3), Layout(i / 27));
    RawMesh mesh = first;
    if (first.hasTexCoords(1)) mesh.texCoordBoundingBox(1, false);
    mesh.combine(second);
    if (mesh.hasTexCoords(1)) {
      BoundingBox<Vec2<float>> const box = mesh.texCoordBoundingBox(1, false);
      EXPECT_EQ(box.min, mesh.texCoordBoundingBox(1, true).min);
    }
    EXPECT_EQ(mesh.numPoints(), 10u);
    EXPECT_EQ(mesh.numTriangles(), 4u);
    EXPECT_EQ(mesh.hasNormals(), first.hasNormals() || second.hasNormals());
    EXPECT_EQ(mesh.hasExplicitTexCoordIndices(1),
              first.hasExplicitTexCoordIndices(1) || second.hasExplicitTexCoordIndices(1));
    expectTriangles(mesh, 0, first);
    expectTriangles(mesh, 2, second);
  }
}

TEST(CombinedMesh, CanContainMeshesWithFreeSlotsAndACopyOfItself) {
  RawMesh mesh = plane(1, PER_POINT, INDEXED);
  mesh.createChartIdxArray(1);
  mesh.setChartIdx(1, 1, 5);
  mesh.removeTriangle(0);
  mesh.removePoint(2);
  auto look = lookOf(mesh);
  mesh.combine(mesh);
  look.push_back(look[0]);
  EXPECT_EQ(lookOf(mesh), look);
  EXPECT_EQ(mesh.numPoints(), 8u);
  EXPECT_EQ(mesh.texCoordChart(5, 1), std::set<unsigned int>{0});

  RawMesh holes = plane(2, INDEXED, PER_POINT);
  holes.removeTriangle(0);
  holes.removePoint(2);
  look.push_back(lookOf(holes)[0]);
  std::ranges::sort(look);
  mesh.combine(holes);
  EXPECT_EQ(lookOf(mesh), look);
}

TEST(CombinedMesh, EqualsTheOtherMeshWhenItWasEmpty) {
  for (Layout const layout : {PER_POINT, INDEXED}) {
    RawMesh const other = plane(3, layout, layout);
    RawMesh none(0), points(RawMesh::CREATE_POINTS | RawMesh::CREATE_NORMALS);
    for (RawMesh* const mesh : {&none, &points}) {
      mesh->combine(other);
      EXPECT_EQ(lookOf(*mesh), lookOf(other));
      EXPECT_EQ(mesh->hasExplicitNormalIndices(), layout == INDEXED);
      mesh->combine(RawMesh(0));
      EXPECT_EQ(lookOf(*mesh), lookOf(other));
    }
  }
  RawMesh cloud(RawMesh::CREATE_POINTS), other(RawMesh::CREATE_POINTS);
  other.addPoint(1, 2, 3);
  cloud.combine(other);
  EXPECT_EQ(cloud.point(0), Vec3<float>(1, 2, 3));
  EXPECT_FALSE(cloud.hasTriangles());
}

TEST(CombinedMesh, HasCorrectNeighbours) {
  RawMesh mesh = meshOf(4, tetrahedron(), 7);
  mesh.createColors(0);
  mesh.createEdgeFeatures();
  RawMesh other = meshOf(4, tetrahedron());
  other.addTriangle(0, 1, 99);
  other.addTriangle(3, 3, 3);
  mesh.combine(other);
  expectTrueTopology(mesh);
  EXPECT_EQ(mesh.triangle(8), Triangle(4, 5, NO_ID));
  EXPECT_EQ(mesh.numColors(0), 8u);
}
