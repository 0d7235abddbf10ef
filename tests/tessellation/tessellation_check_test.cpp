#include "shapekernel/tessellation/tessellation_check.h"

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

using Check = CheckFaceTessellation;

TEST(CheckBodyTessellation, MeasuresHowFarAMeshLiesFromItsFace) {
  Body body = makeBox();
  linkAll(body);
  TessellatorConfig const config;
  Tessellation const result = tessellate(body, config);
  auto const check = [&](double sampleDistance, int flags) {
    return CheckBodyTessellation(body, result.faces, config, {})
        .check(1e-4, sampleDistance, flags, 4, true);
  };
  constexpr int ALL = Check::BOUNDARY | Check::MESH_TO_FACE | Check::FACE_TO_MESH;
  Check::Result const exact = check(1, ALL);
  EXPECT_GT(exact.numSamples, 2200u);  // the area
  EXPECT_EQ(exact.numSamplesAboveLimit, 0u);
  EXPECT_LT(exact.maxSample.distance, 1e-4);
  EXPECT_EQ(check(0, ALL).numSamples, 0u);

  // The upper x side moves out by half a unit.
  RawMesh& moved = *result.faces[1];
  for (unsigned int p = 0; p < moved.numPoints(); ++p) {
    moved.setPoint(p, moved.point(p) + Vec3<float>(0.5f, 0, 0));
  }
  for (int const flags : {Check::MESH_TO_FACE, Check::FACE_TO_MESH}) {
    Check::Result const off = check(1, flags);
    EXPECT_NEAR(off.maxSample.distance, 0.5, 1e-4);
    EXPECT_NEAR(off.meanDistanceAboveLimit, 0.5, 1e-4);
    EXPECT_EQ(off.maxSample.faceIndex, 1u);
    EXPECT_NEAR(off.maxSample.meshPoint.x - off.maxSample.facePoint.x, 0.5, 1e-4);
    EXPECT_EQ(off.worstSamples.size(), 4u);
  }
}

}  // namespace
}  // namespace pxg::geometry
