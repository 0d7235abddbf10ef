// Tests the lists of mesh edges along trim segments and UV cuts, and the lines made from them.

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

using std::numbers::pi;
using Curve = Face::DomainCurve;

double lengthOf(LineSet const& lines) {
  double length = 0;
  for (auto s = lines.segmentStart(); !s.stop(); ++s) {
    if (!s.valid()) continue;
    length += (lines.point((*s).x) - lines.point((*s).y)).length();
  }
  return length;
}

TEST(BodyTessellator, TellsTheGlobalEdgesAlongEachSegmentOnTheSideOfItsFace) {
  Body body = makePlateWithHoles(2, 20);
  linkAll(body);
  Tessellation result = withEmptyMeshes(body);
  BodyTessellator::FaceConfigMap faceConfigs;
  BodyTessellator tessellator(result.faces, {}, body, faceConfigs, false, false, nullptr);
  EXPECT_TRUE(tessellator.getGlobalEdgeIndicesOfSegment(nullptr).empty());
  RawMesh const& mesh = *tessellator.getGlobalMesh(nullptr);
  for (int f = 0; f < body.numFaces(); ++f) {
    forEachSegment(*body.face(f), [&](Face::TrimLoopSegment const& segment) {
      // Skips the seam of a round wall: it lies inside the mesh, with the same face on both sides.
      if (segment.neighbor()->face() == segment.face()) return;
      auto const& edges = tessellator.getGlobalEdgeIndicesOfSegment(&segment);
      ASSERT_FALSE(edges.empty());
      double length = 0;
      for (unsigned int const e : edges) {
        EXPECT_EQ(mesh.getTriangleFaceIdx(edge::triangle(e)), static_cast<unsigned int>(f));
        length += (mesh.edgeEndPoint(e) - mesh.edgeStartPoint(e)).length();
      }
      double const expected = segment.surface()->arcLength(segment, 0.001);
      EXPECT_LE(length, expected * 1.0001);
      EXPECT_GE(length, expected * 0.98);
    });
  }
}

TEST(BodyTessellator, DrawsTheBoundaryOfAFaceAndMarksWhereItIsOpen) {
  Body body = makeCylinder(5, 10);
  linkAll(body);
  body.deleteFace(2u);  // the upper lid
  TessellatorConfig config;
  config.setMaxDist(0.01);
  Tessellation const result = tessellate(body, config);
  LineSet lines;
  BodyTessellator::createFaceBoundaryEdges(lines, result.faces[0].get(), body.face(0), config);
  int numSegments = 0;
  forEachSegment(*body.face(0), [&](Face::TrimLoopSegment const&) { ++numSegments; });
  EXPECT_EQ(lines.numStrips(), static_cast<unsigned int>(numSegments));
  EXPECT_NEAR(lengthOf(lines), 2 * 10 * pi + 2 * 10, 0.1);

  double openLength = 0;
  RawMesh const& mesh = *result.faces[0];
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (!(mesh.edgeFeature(e) & 8)) continue;
      openLength += (mesh.edgeEndPoint(e) - mesh.edgeStartPoint(e)).length();
      EXPECT_EQ(mesh.edgeStartPoint(e).z, 10);
    }
  });
  EXPECT_NEAR(openLength, 10 * pi, 0.1);
}

TEST(BodyTessellator, MeshEdgesRunAlongUvCutsAndCarryTheirSet) {
  // In the domain of the wall, u runs once around the cylinder and v along its height.
  Body body = makeCylinder(5, 10);
  Body::Face& wall = *body.face(0);
  Vec2<double> const u = wall.surface()->domainRangeU(), v = wall.surface()->domainRangeV();
  auto const at = [&](double x, double y) {
    return Vec2<double>(u.x + x * (u.y - u.x), v.x + y * (v.y - v.x));
  };
  wall.createUvCutSegment(Curve::createLine(at(0.3, 0), at(0.3, 1), 0, 1), 0);
  wall.createUvCutSegment(Curve::createLine(at(0.3, 0.5), at(0.62, 0.71), 0, 1), 2);
  linkAll(body);
  TessellatorConfig config;
  config.setMaxDist(0.01);
  Tessellation const result = tessellate(body, config, 1, /*nurbsUVs*/ true);
  EXPECT_EQ(MeshFacts(*result.global).numOpenEdges, 0u);

  double const slanted = std::hypot(0.32 * 10 * pi, 0.21 * 10);
  struct {
    unsigned int uvSet;
    double length;
  } const cases[] = {{0, 10}, {1, 0}, {2, slanted}};
  for (auto const& [uvSet, length] : cases) {
    LineSet lines;
    BodyTessellator::createUvCutEdges(lines, result.faces[0].get(),
                                      BodyTessellator::uvSetCutFeature(uvSet), 4);
    EXPECT_NEAR(lengthOf(lines), length, 0.1) << "set " << uvSet;
    EXPECT_EQ(lines.numTexCoords(), lines.numPoints());
  }
}

}  // namespace
}  // namespace pxg::geometry
