// What is told about the lines of a body: the mesh edges along them, strips for display, lengths.

#include <gtest/gtest.h>

#include "shapekernel/brep/arc_length_getters.h"
#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

using std::numbers::pi;

double lengthOf(LineSet const& lines) {
  double length = 0;
  for (unsigned int strip = 0; strip < lines.numStrips(); ++strip) {
    for (auto s = lines.stripStart(strip); !s.stop(); ++s) {
      length += (lines.point((*s).y) - lines.point((*s).x)).length();
    }
  }
  return length;
}

TEST(BodyTessellator, NamesTheGlobalEdgesAlongEachSegment) {
  Body body = makePlateWithHoles(2, 8);
  linkAll(body);
  BodyTessellator::FaceMeshes faces(body.numFaces());
  for (auto& mesh : faces) mesh = std::make_shared<RawMesh>(0);
  BodyTessellator::FaceConfigMap faceConfigs;
  TessellatorConfig config;
  config.setMaxDist(0.01);
  BodyTessellator tessellator(faces, config, body, faceConfigs, false, false, nullptr);
  auto const mesh = tessellator.getGlobalMesh(nullptr);
  ASSERT_TRUE(mesh);
  for (int f = 0; f < body.numFaces(); ++f) {
    forEachSegment(*body.face(f), [&](Face::TrimLoopSegment const& segment) {
      double length = 0;
      for (unsigned int const e : tessellator.getGlobalEdgeIndicesOfSegment(&segment)) {
        ASSERT_TRUE(mesh->triangles()->valid(e / 3));
        length += (mesh->edgeEndPoint(e) - mesh->edgeStartPoint(e)).length();
      }
      double const expected = segment.surface()->arcLength(segment, 1e-3);
      EXPECT_NEAR(length / expected, 1, 0.01) << "face " << f;
    });
  }
}

TEST(BodyTessellator, DrawsTheBoundaryOfAFaceAndMarksWhereItIsOpen) {
  constexpr unsigned int OPEN_BORDER = 8;
  for (bool const isLinked : {false, true}) {
    Body body = makeBox();
    if (isLinked) linkAll(body);
    Tessellation const result = tessellate(body);
    RawMesh& mesh = *result.faces[0];
    LineSet lines;
    BodyTessellator::createFaceBoundaryEdges(lines, &mesh, body.face(0), {});
    EXPECT_EQ(lines.numStrips(), 4u);
    EXPECT_NEAR(lengthOf(lines), 2 * (20 + 30), 1e-3);
    double marked = 0;
    for (unsigned int e = 0; e < 3 * mesh.numTriangles(); ++e) {
      if (!(mesh.edgeFeature(e) & OPEN_BORDER)) continue;
      marked += (mesh.edgeEndPoint(e) - mesh.edgeStartPoint(e)).length();
    }
    EXPECT_NEAR(marked, isLinked ? 0 : 100, 1e-3);
  }
}

TEST(BodyTessellator, UvCutsBecomeChainsOfMeshEdges) {
  Body body;
  Body::Face& face = addFace(body, makeRectangle({}, {100, 0, 0}, {0, 50, 0}));
  Vec2<double> const low = face.surface()->boundingBox2D().min;
  Vec2<double> const size = face.surface()->boundingBox2D().max - low;
  auto const at = [&](double u, double v) { return low + Vec2<double>(u * size.x, v * size.y); };
  face.createUvCutSegment(Face::DomainCurve::createLine(at(0.25, 0), at(0.75, 1), 0, 1), 1);
  TessellatorConfig config;
  config.setMaxLength(10);
  Tessellation const result = tessellate(body, config, 1, true);
  RawMesh& mesh = *result.faces[0];
  LineSet lines;
  constexpr int NURBS_UVS = 4;
  BodyTessellator::createUvCutEdges(lines, &mesh, BodyTessellator::uvSetCutFeature(1), NURBS_UVS);
  EXPECT_EQ(lines.numStrips(), 1u);
  EXPECT_NEAR(lengthOf(lines), std::hypot(50, 50), 1e-3);
  ASSERT_EQ(lines.numTexCoords(), lines.numPoints());
  for (unsigned int i = 0; i < lines.numPoints(); ++i) {
    EXPECT_NEAR(lines.point(i).x, 25 + lines.point(i).y, 1e-3);
    EXPECT_NEAR((lines.texCoord(i).x - low.x) / size.x, lines.point(i).x / 100, 1e-5);
  }
}

TEST(BodyTessellator, ArcLengthSamplesMeasureSurfacesAndSegments) {
  Body const body = makeCylinder(5, 10);
  ASSERT_TRUE(BodyTessellator::determineArcLengthParametrization(body, 0.5, nullptr));
  double u, v;
  SurfaceArcLengthParamGetter(body.face(0)->surface()).maxArcLengths(u, v);
  EXPECT_NEAR(u, 10 * pi, 0.02 * 10 * pi);
  EXPECT_NEAR(v, 10, 1e-6);

  Face::TrimLoopSegment const& rim = *body.face(1)->trimmingLoop(0)->segment(0);
  Array<double> const& samples = rim.arcLengthSamples();
  ASSERT_GE(samples.size(), 2u);
  double length = 0;
  Vec3<double> last;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    Vec2<double> uv;
    Vec3<double> point;
    rim.eval(uv, samples[i]);
    rim.surface()->eval(point, uv);
    if (i > 0) length += (point - last).length();
    last = point;
  }
  EXPECT_NEAR(length, 10 * pi, 0.02 * 10 * pi);
}

}  // namespace
}  // namespace pxg::geometry
