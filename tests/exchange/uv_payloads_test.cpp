/*
 * Checks how texture coordinates travel with a body: as arrays of floats in a block of BodyChunk,
 * and as meshes packed into a byte record that the face keeps. For a face, encodeReferenceUVs
 * writes the record from a mesh, and decodeReferenceUVs rebuilds the mesh from the record and the
 * face. The functions for a whole body move the records of its faces into a chunk and back.
 * Damaged input must be refused without leaving half a result.
 */
#include <gtest/gtest.h>

#include <bit>

#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "tests/brep/shapes.h"
#include "tests/exchange/payloads.h"

namespace pxg::geometry {
namespace {

TEST(BodyUvs, ReplaceTheEntriesThatTheBlockHolds) {
  BodyChunk::UvArrays const source = {{7, {{1, 2, -0.0f}, {}}}};
  BodyChunk chunk;
  chunk.encodeBodyUvs(source, true);
  bool multiChunk;
  Bytes payload = payloadOf(chunk.compressedBodyUvs(multiChunk), true);
  PayloadWriter expected;
  // After the key 7 come the number of its arrays, 2, and the length of the first, 3. Its floats
  // are stored as differences of their bit patterns: 0x3F800000 is 1.0f, adding 0x00800000 gives
  // 0x40000000, which is 2.0f, and adding 0x40000000 gives 0x80000000, which is -0.0f. The last 0
  // is the length of the empty array.
  for (unsigned int word : {1u, 1u, 7u, 2u, 3u, 0x3F800000u, 0x00800000u, 0x40000000u, 0u}) {
    expected.value(word);
  }
  expected.zeros(1024);
  EXPECT_EQ(payload, expected.array());

  // Entry 7 has three arrays here and two in the block, so it must be replaced as a whole. Entry 9
  // isn't in the block and must stay.
  BodyChunk::UvArrays uvs = {{7, {{1}, {2}, {3}}}, {9, {{4}}}};
  ASSERT_TRUE(chunk.decodeBodyUvs(uvs));
  EXPECT_EQ(uvs, (BodyChunk::UvArrays{{7, {{1, 2, 0}, {}}}, {9, {{4}}}}));
  // 0 and -0.0f compare equal, so the sign needs its own check.
  EXPECT_TRUE(std::signbit(uvs[7][0][2]));

  // The nine words take 36 bytes. Most of the zeros behind them are cut off, so that the damage
  // hits bytes that matter.
  payload.resize(40);
  feedDamaged(payload, 3000, [&](Bytes const& damaged) {
    Bytes const block = plainBlock(damaged);
    chunk.setCompressedBodyUvs(block.data(), static_cast<int>(block.size()), false);
    BodyChunk::UvArrays read = source;
    ASSERT_TRUE(chunk.decodeBodyUvs(read) || read == source);
  });
}

/// Creates a mesh of two triangles over the square from 0 to 10. One corner lies above the surface,
/// and the ids have gaps.
RawMesh makeMesh(Body::Face const& face) {
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  Vec2<float> const domainPoints[] = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};
  for (unsigned int set : {1, 3}) mesh.createTexCoordIndices(set);
  for (Vec2<float> const& uv : domainPoints) {
    Vec3<double> point;
    face.surface()->eval(point, uv.x, uv.y);
    mesh.addPoint(Vec3<float>(point) + Vec3<float>(0, 0, uv == domainPoints[2] ? 0.5f : 0));
    mesh.addTexCoord(uv, 3);
    mesh.addTexCoord(uv * 0.1f, 1);
  }
  mesh.addTriangle(0, 1, 3);
  mesh.removeTriangle(mesh.addTriangle(0, 1, 2));
  for (Vec3<unsigned int> const& corners : {Vec3<unsigned int>(0, 1, 2), {0, 2, 3}}) {
    mesh.addTriangle(corners);
  }
  for (auto t = mesh.triangleStart(); !t.stop(); ++t) {
    for (unsigned int set : {1, 3}) mesh.setTexCoordIndices(t.index(), *t, set, false);
  }
  return mesh;
}

TEST(ReferenceUvs, BringTheMeshOfAFaceBack) {
  Body body = makeBox();
  Body::Face& face = *body.face(4);
  RawMesh source = makeMesh(face);
  source.createChartIdxArray(3);
  source.createEdgeFeatures();
  unsigned int chart = 3;
  for (auto t = source.triangleStart(); !t.stop(); ++t, ++chart) {
    source.setChartIdx(t.index(), 3, chart);
    source.setEdgeFeature(3 * t.index() + 1, 100 * chart);
  }
  for (bool const hasLooseTriangle : {false, true}) {
    if (hasLooseTriangle) source.setChartIdx(source.triangleStart().index(), 3, NO_ID);
    ASSERT_TRUE(BodyChunk::encodeReferenceUVs(face, source, 3));
    RawMesh mesh;
    ASSERT_TRUE(BodyChunk::decodeReferenceUVs(mesh, face));
    ASSERT_TRUE(mesh.numPoints() == 4 && mesh.numTriangles() == source.numTriangles());
    unsigned int t = 0;
    // The decoded triangles are numbered without gaps in the order of the source, so t counts on
    // while from.index() can jump.
    for (auto from = source.triangleStart(); !from.stop(); ++from, ++t) {
      for (int c = 0; c < 3; ++c) {
        EXPECT_EQ(mesh.edgeStartPoint(3 * t + c), source.edgeStartPoint(3 * from.index() + c));
        EXPECT_EQ(mesh.edgeFeature(3 * t + c), source.edgeFeature(3 * from.index() + c));
        for (unsigned int set : {1, 3}) {
          EXPECT_EQ(mesh.edgeStartTexCoord(3 * t + c, set),
                    source.edgeStartTexCoord(3 * from.index() + c, set));
        }
      }
      EXPECT_EQ(mesh.getChartIdx(t, 3), source.getChartIdx(from.index(), 3));
    }
  }
}

TEST(ReferenceUvs, KeepPointsThatLieOffTheSurfaceInAnyUnit) {
  for (double const millimetre : {0.001, 1.0}) {
    Body body;
    addFace(body, makeRectangle({}, {10, 0, 0}, {0, 10, 0}));
    body.setNurbsPointEpsilon(1e-4 * millimetre);
    RawMesh source = makeMesh(*body.face(0));
    // The distance is 500 times the point tolerance of the body in both units. A fixed tolerance
    // of 1e-4 would swallow it when lengths are in metres, where it is 0.00005.
    Vec3<float> const beside(0, 0, static_cast<float>(0.05 * millimetre));
    source.setPoint(0, beside);
    BodyChunk::encodeReferenceUVs(*body.face(0), source, 3);
    RawMesh mesh;
    ASSERT_TRUE(BodyChunk::decodeReferenceUVs(mesh, *body.face(0)));
    EXPECT_EQ(mesh.point(0), beside) << millimetre;
  }
}

TEST(ReferenceUvs, OfAMeshWithoutThemConsistOfAHeaderOnly) {
  Body body = makeBox();
  // The mesh has the sets 1 and 3, so there is nothing to store for set 2.
  BodyChunk::encodeReferenceUVs(*body.face(0), makeMesh(*body.face(0)), 2);
  EXPECT_EQ(body.face(0)->compactReferenceUVs().size(), 20u);
  RawMesh mesh;
  EXPECT_TRUE(BodyChunk::decodeReferenceUVs(mesh, *body.face(0)));
  EXPECT_EQ(mesh.numPoints(), 0u);
}

TEST(ReferenceUvs, AreStoredWithTheFacesOfABody) {
  Body source = makeBox(), body = makeBox(), other = makeCylinder();
  BodyChunk chunk;
  chunk.encodeReferenceUVs(source);
  EXPECT_EQ(chunk.compressedReferenceUvs(), nullptr);
  BodyChunk::encodeReferenceUVs(*source.face(2), makeMesh(*source.face(2)), 3);
  chunk.encodeReferenceUVs(source);
  // The chunk has no record for face 1, so decoding must clear this leftover.
  body.face(1)->compactReferenceUVs() = {1};
  ASSERT_TRUE(chunk.decodeReferenceUVs(body));
  EXPECT_EQ(body.face(2)->compactReferenceUVs(), source.face(2)->compactReferenceUVs());
  EXPECT_TRUE(body.face(1)->compactReferenceUVs().empty());
  EXPECT_FALSE(chunk.decodeReferenceUVs(other));
  EXPECT_TRUE(BodyChunk().decodeReferenceUVs(body));
  EXPECT_TRUE(body.face(2)->compactReferenceUVs().empty());
}

TEST(ReferenceUvs, RefuseDamage) {
  Body body = makeBox();
  Body::Face& face = *body.face(4);
  BodyChunk::encodeReferenceUVs(face, makeMesh(face), 3);
  // The callback overwrites the record of the face, so the damaged versions are made from a copy.
  feedDamaged(Bytes(face.compactReferenceUVs()), 5000, [&](Bytes const& record) {
    face.compactReferenceUVs() = record;
    RawMesh mesh;
    ASSERT_TRUE(BodyChunk::decodeReferenceUVs(mesh, face) || mesh.numPoints() == 0);
    mesh.buildNeighborInfo(true, false);
  });
}

}  // namespace
}  // namespace pxg::geometry
