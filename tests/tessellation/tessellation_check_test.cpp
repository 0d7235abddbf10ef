// Tests how the distances between meshes and their body are measured.

#include "shapekernel/tessellation/tessellation_check.h"

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

using Check = CheckFaceTessellation;

Check::Result check(Body const& body, Tessellation const& meshes, double limit, int flags,
                    int sampleDistance = 3, bool multithreaded = false) {
  TessellatorConfig config;
  config.setMaxDist(limit);
  return CheckBodyTessellation(body, meshes.faces, config, {})
      .check(0.001, sampleDistance, flags, 3, multithreaded);
}

TEST(CheckBodyTessellation, MeasuresTheSagittaOfChordsFromBothSides) {
  Body body = makeCylinder(50, 100);
  linkAll(body);
  TessellatorConfig config;
  config.setMaxDist(1);
  Tessellation const meshes = tessellate(body, config);
  auto const numChords = meshes.faces[0]->numTriangles() / 2;
  double const sagitta = 50 * (1 - std::cos(std::numbers::pi / numChords));
  for (int const flags :
       {Check::FACE_TO_MESH, Check::MESH_TO_FACE, Check::FACE_TO_MESH | Check::BOUNDARY}) {
    SCOPED_TRACE(flags);
    Check::Result const within = check(body, meshes, 1.01, flags);
    EXPECT_GT(within.numSamples, 3000u);
    EXPECT_EQ(within.numSamplesAboveLimit, 0u);
    EXPECT_NEAR(within.maxSample.distance, sagitta, 0.05 * sagitta);

    Check::Result const above = check(body, meshes, 0.5 * sagitta, flags);
    EXPECT_GT(above.numSamplesAboveLimit, 0u);
    EXPECT_GT(above.meanDistanceAboveLimit, 0.5 * sagitta);
    ASSERT_GE(above.worstSamples.size(), 3u);
    EXPECT_EQ(above.worstSamples[0].distance, above.maxSample.distance);
    EXPECT_GE(above.worstSamples[0].distance, above.worstSamples[2].distance);
  }
}

TEST(CheckBodyTessellation, FindsNothingWrongWithSoundMeshesInAnyUnit) {
  Body body;
  // A cone with a tip.
  addFace(body, NURBSSurface::createCone({}, {1, 0, 0}, {0, 1, 0}, 50, 0, 0, 0, 100));
  addFace(body, makeTwistedSquare());
  linkAll(body);
  TessellatorConfig config;
  config.setMaxDist(0.1);
  Tessellation const meshes = tessellate(body, config);
  // Scales the body to three sizes: millimetres, then metres, then a hundredth of that. `unit` is
  // the length of a millimetre at each size.
  double unit = 1;
  for (double const scale : {1.0, 1e-3, 1e-2}) {
    unit *= scale;
    scaleAndMove(body, scale, {});
    body.clearSamples(Face::SURFACE_SAMPLES);
    for (auto& mesh : meshes.faces) {
      mesh->points()->forEachUsed(
          [&](unsigned int p) { mesh->setPoint(p, mesh->point(p) * static_cast<float>(scale)); });
    }
    config.setMaxDist(0.1 * unit);
    Check::Result const result =
        CheckBodyTessellation(body, meshes.faces, config, {})
            .check(0.01 * unit, 3 * unit,
                   Check::FACE_TO_MESH | Check::MESH_TO_FACE | Check::BOUNDARY, 3, false);
    EXPECT_GT(result.numSamples, 1000u);
    EXPECT_LT(result.maxSample.distance, 0.101 * unit) << unit;
  }
}

TEST(CheckBodyTessellation, SeesAMissingPartHoweverLargeItIs) {
  Body body = makeBox({100, 100, 100});
  linkAll(body);
  TessellatorConfig config;
  config.setMaxLength(10);
  Tessellation const meshes = tessellate(body, config);
  RawMesh& lower = *meshes.faces[4];
  std::vector<unsigned int> removed;
  lower.triangles()->forEachUsed([&](unsigned int t) {
    bool isFar = false;
    for (unsigned int k = 0; k < 3; ++k) isFar |= lower.point(lower.triangle(t)[k]).x > 40.5f;
    if (isFar) removed.push_back(t);
  });
  for (unsigned int const t : removed) lower.removeTriangle(t);
  float edge = 0;
  lower.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int k = 0; k < 3; ++k) edge = std::max(edge, lower.point(lower.triangle(t)[k]).x);
  });
  ASSERT_LT(edge, 41);
  Check::Result const result = check(body, meshes, 0.1, Check::FACE_TO_MESH);
  EXPECT_NEAR(result.maxSample.distance, 100 - edge, 3);
  EXPECT_EQ(result.maxSample.faceIndex, 4u);
  EXPECT_EQ(result.maxSample.type, 9u);
  // All triangles that are left lie on the body.
  EXPECT_EQ(check(body, meshes, 0.1, Check::MESH_TO_FACE).numSamplesAboveLimit, 0u);
}

TEST(CheckBodyTessellation, ThreadsDontChangeTheResultAndNothingToMeasureGivesNone) {
  Body body = makePlateWithHoles(2, 15);
  linkAll(body);
  body.createFace(0xFFFFFFFF)->setSurface(body.face(6)->surface());
  body.face(10)->setDefaultTrimmingLoop(true);
  Tessellation meshes = tessellate(body);
  int const all = Check::FACE_TO_MESH | Check::MESH_TO_FACE | Check::BOUNDARY;
  Check::Result const one = check(body, meshes, 0.01, all, 8);
  Check::Result const many = check(body, meshes, 0.01, all, 8, /*multithreaded*/ true);
  EXPECT_EQ(one.numSamples, many.numSamples);
  EXPECT_EQ(one.numSamplesAboveLimit, many.numSamplesAboveLimit);
  EXPECT_EQ(one.maxSample.distance, many.maxSample.distance);
  EXPECT_EQ(one.meanDistanceAboveLimit, many.meanDistanceAboveLimit);

  for (auto& mesh : meshes.faces) mesh.reset();
  Check::Result const none = check(body, meshes, 0.01, all, 8);
  EXPECT_EQ(none.numSamples, 0u);
  EXPECT_EQ(none.maxSample.distance, -1);
}

}  // namespace
}  // namespace pxg::geometry
