#include "shapekernel/tessellation/corner_normals.h"

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

using Point = Vec3<double>;

/// Returns a surface that leads straight from each of the given points to the next. They are listed
/// row by row.
NURBSSurface makePolygonal(Array<double> const& knotsU, Array<double> const& knotsV,
                           Array<Point> const& points) {
  auto const multiplicities = [](Array<double> const& knots) {
    Array<int> result(knots.size(), 1);
    result.front() = result.back() = 2;
    return result;
  };
  return NURBSSurface(1, 1, points, {}, knotsU, multiplicities(knotsU), knotsV,
                      multiplicities(knotsV), 0);
}

/// Returns a wall around a square of 20 by 20. At the height of 12, the square is scaled by `top`.
NURBSSurface makeSquareWall(double top) {
  Array<Point> points;
  for (auto const& [scale, z] : {Vec2<double>(10, 0), {10 * top, 12}}) {
    for (auto const& [x, y] : {Vec2<double>(-1, -1), {1, -1}, {1, 1}, {-1, 1}, {-1, -1}})
      points.push_back({scale * x, scale * y, z});
  }
  return makePolygonal({0, 1, 2, 3, 4}, {0, 1}, points);
}

/// Returns a pyramid of 20 by 20, whose edges and tip lie where the surface has its corners.
NURBSSurface makePyramid() {
  Array<Point> points;
  for (double const y : {-10, 0, 10}) {
    for (double const x : {-10, 0, 10})
      points.push_back({x, y, 8 - 0.4 * (std::abs(x) + std::abs(y))});
  }
  return makePolygonal({0, 1, 2}, {0, 1, 2}, points);
}

/// Returns two pyramids of 20 by 20 that stand tip to tip. The domain is wide, so that the tangents
/// are very short beside the common tip.
NURBSSurface makeHourglass() {
  Array<Point> points;
  for (auto const& [scale, z] : {Vec2<double>(10, 0), {0, 12}, {10, 24}}) {
    for (auto const& [x, y] : {Vec2<double>(-1, -1), {1, -1}, {1, 1}, {-1, 1}, {-1, -1}})
      points.push_back({scale * x, scale * y, z});
  }
  return makePolygonal({0, 750, 1500, 2250, 3000}, {0, 1500, 3000}, points);
}

TEST(CornerNormals, EachTriangleHasTheNormalsOfItsOwnSide) {
  struct {
    char const* name;
    NURBSSurface surface;
  } const cases[] = {{"wall whose seam is a corner", makeSquareWall(1)},
                     {"pyramid with its tip on a side of the domain", makeSquareWall(0)},
                     {"pyramid with its tip where two corners cross", makePyramid()},
                     {"hourglass in a wide domain", makeHourglass()},
                     {"cone", NURBSSurface::createCone({}, {1, 0, 0}, {0, 1, 0}, 20, 0, 0, 0, 30)}};
  for (auto const& [name, surface] : cases) {
    for (bool const isReversed : {false, true}) {
      for (bool const nurbsUVs : {false, true}) {
        SCOPED_TRACE(std::string(name) + (isReversed ? ", reversed" : "") +
                     (nurbsUVs ? ", uv" : ""));
        Body body;
        addFace(body, surface);
        if (isReversed) body.face(0)->changeOrientation(true);
        linkAll(body);
        TessellatorConfig config;
        config.setMaxDist(0.1);
        Tessellation const result = tessellate(body, config, 1, nurbsUVs);
        for (RawMesh const* const mesh : {result.faces[0].get(), result.global.get()}) {
          EXPECT_GT(mesh->numTriangles(), 3u);
          mesh->triangles()->forEachUsed([&](unsigned int t) {
            for (int k : {0, 1, 2}) {
              Vec3<float> const& normal = mesh->normal(mesh->triangleNormalIndices(t)[k]);
              EXPECT_GT(normal.dot(mesh->triangleNormal(t, true)), 0.98f);
            }
          });
        }
      }
    }
  }
}

TEST(CornerNormals, BesideTwoCloseCornersATriangleHasTheNormalOfItsOwnSide) {
  // A flat piece, a chamfer whose width in the domain is 1e-7, and an upright piece.
  NURBSSurface const surface = makePolygonal(
      {0, 0.001, 0.0010001, 1000}, {0, 1},
      {{0, 0, 0}, {5, 0, 0}, {6, 0, 1}, {6, 0, 9}, {0, 5, 0}, {5, 5, 0}, {6, 5, 1}, {6, 5, 9}});
  CornerNormals normals;
  normals.begin(surface);
  Point point, normal;
  normals.setTriangle({0.0005, 0.3});
  normals.eval(point, normal, {0.001, 0.5});
  EXPECT_EQ(normal, Point(0, 0, 1));
  normals.setTriangle({10, 0.3});
  normals.eval(point, normal, {0.001, 0.5});
  EXPECT_EQ(normal, Point(-1, 0, 0));
  EXPECT_EQ(point, Point(5, 2.5, 0));
}

}  // namespace
}  // namespace pxg::geometry
