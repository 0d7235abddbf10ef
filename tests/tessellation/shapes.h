// Bodies, settings and measurements that the tests of the tessellation share.

#pragma once

#include <cmath>
#include <functional>
#include <map>
#include <numbers>
#include <string>

#include "shapekernel/tessellation/body_tessellator.h"
#include "tests/brep/shapes.h"

namespace pxg::geometry {

/// Finds the neighbours of all trim segments and of all surfaces of a body.
inline void linkAll(Body& body) {
  body.determineSegmentNeighbors(0.01, 0.01, {}, true, true);
  body.determineSurfaceNeighbors(0.01, {});
}

/// Returns a square of 100 by 100 with one corner raised by 50. All its lines of constant u or v
/// are straight.
inline NURBSSurface makeTwistedSquare() {
  Array<Vec3<double>> const corners = {{0, 0, 0}, {100, 0, 0}, {0, 100, 0}, {100, 100, 50}};
  return NURBSSurface(1, 1, corners, {}, {0, 1}, {2, 2}, {0, 1}, {2, 2}, 0);
}

/// Returns a strip around the z axis, 100 wide along u and 100 high. It is twisted by `angle` (in
/// radians) from the bottom to the top.
inline NURBSSurface makeTwistedStrip(double angle) {
  constexpr int N = 9;
  Array<Vec3<double>> points;
  for (int j = 0; j < N; ++j) {
    double const rotation = angle * j / (N - 1);
    for (double const x : {-50, 50}) {
      points.push_back({x * std::cos(rotation), x * std::sin(rotation), 100.0 * j / (N - 1)});
    }
  }
  return NURBSSurface(1, 3, points, {}, {0, 1}, {2, 2}, {0, 1, 2, 3, 4, 5, 6},
                      {4, 1, 1, 1, 1, 1, 4}, 0);
}

/// Returns a sheet of 100 by 100 with waves along u, like corrugated iron.
inline NURBSSurface makeCorrugatedSheet(int numWaves, double height) {
  int const n = 4 * numWaves + 3;
  Array<Vec3<double>> points;
  for (int j = 0; j < 2; ++j) {
    for (int i = 0; i < n; ++i) {
      points.push_back(
          {100.0 * i / (n - 1), 100.0 * j, height * std::sin(i * std::numbers::pi / 2)});
    }
  }
  Array<double> knots;
  Array<int> multiplicities;
  for (int i = 0; i <= n - 3; ++i) {
    knots.push_back(double(i) / (n - 3));
    multiplicities.push_back(i == 0 || i == n - 3 ? 4 : 1);
  }
  return NURBSSurface(3, 1, points, {}, knots, multiplicities, {0, 1}, {2, 2}, 0);
}

/// Returns a plate of 100 by 100 by 10 with count x count round holes. The faces aren't linked yet.
inline Body makePlateWithHoles(int count, double radius) {
  Body body = makeBox({100, 100, 10});
  double const step = 100.0 / count;
  for (int j = 0; j < count; ++j) {
    for (int i = 0; i < count; ++i) {
      Vec3<double> const center((i + 0.5) * step, (j + 0.5) * step, 0);
      for (int const side : {4, 5}) {
        // On the lower face, the parameters are (y, x).
        Body::Face& face = *body.face(side);
        Vec2<double> const uv =
            side == 4 ? Vec2<double>(center.y, center.x) : Vec2<double>(center.x, center.y);
        face.createTrimmingLoop()->createSegment()->copy(
            Face::DomainCurve::createCircle(uv, {radius, 0}, {0, -radius}, 0, 1));
      }
      NURBSSurface const wall =
          NURBSSurface::createCone(center, {1, 0, 0}, {0, 1, 0}, radius, radius, 0, 0, 10);
      addFace(body, wall).changeOrientation(true);  // its normals point into the hole
    }
  }
  return body;
}

/// Returns a body of six bicubic patches, one over each side of a cube, that looks like a wavy
/// potato. Neighbouring patches have the same control points along their common side, but their
/// parameters can run in different directions.
inline Body makePotato(double radius) {
  constexpr int N = 7;
  auto const pointOver = [&](Vec3<double> const& onCube) {
    Vec3<double> const p = onCube / onCube.length();
    return p * radius *
           (1 + 0.1 * std::sin(3 * p.x + 1) * std::sin(4 * p.y) + 0.1 * std::sin(5 * p.z + 2));
  };
  Body body;
  for (int axis : {0, 1, 2}) {
    for (int const side : {-1, 1}) {
      Array<Vec3<double>> points;
      for (int j = 0; j < N; ++j) {
        for (int i = 0; i < N; ++i) {
          Vec3<double> p;
          p[axis] = side;
          p[(axis + 1) % 3] = side * (2.0 * i / (N - 1) - 1);
          p[(axis + 2) % 3] = 2.0 * j / (N - 1) - 1;
          points.push_back(pointOver(p));
        }
      }
      Array<double> const knots = {0, 1, 2, 3, 4};
      Array<int> const multiplicities = {4, 1, 1, 1, 4};
      addFace(body,
              NURBSSurface(3, 3, points, {}, knots, multiplicities, knots, multiplicities, 0));
    }
  }
  return body;
}

/// Returns a cylinder of radius 30 and height 100 with a hole of radius 10 through its side. At the
/// edges of the hole, the trim curve of the cylinder interpolates 17 points, and that of the hole
/// 24. So the two curves are some thousandths apart.
inline Body makeDrilledCylinder() {
  constexpr double R = 30, HOLE = 10, HEIGHT = 100;
  using Curve = Face::DomainCurve;
  using Uv = Vec2<double>;
  // Returns a point of the edge where the hole leaves the cylinder, on the side of positive or
  // negative x. `angle` runs around the hole.
  auto const edgePoint = [](double side, double angle) {
    double const y = HOLE * std::sin(angle), z = -HOLE * std::cos(angle);
    return Vec3<double>(side * std::sqrt(R * R - y * y), y, z + HEIGHT / 2);
  };
  /// Returns a cubic spline in the domain of a surface that passes through given points in space.
  /// The spline is closed, apart from a shift by `period`.
  auto const spline = [](NURBSSurface const& surface, Array<Vec3<double>> const& points,
                         Uv period) {
    Array<Uv> uvs;
    for (Vec3<double> const& point : points) {
      Uv uv;
      Vec3<double> foot;
      Vec2<double> const u = surface.domainRangeU(), v = surface.domainRangeV();
      surface.findParameter(uv, foot, point, 1e-10, 0.01, false, u.x, u.y, v.x, v.y, false);
      // A point on the seam has two parameters; takes the lower one.
      if (uvs.empty() && period.x != 0) uv.x = u.x;
      uvs.push_back(uv);
    }
    int const count = static_cast<int>(uvs.size());
    auto const at = [&](int i) {
      return i < 0 ? uvs[i + count] - period : i < count ? uvs[i] : uvs[i - count] + period;
    };
    Array<Uv> bezier = {uvs[0]};
    for (int i = 0; i < count; ++i) {
      bezier.push_back(at(i) + (at(i + 1) - at(i - 1)) / 6.0);
      bezier.push_back(at(i + 1) - (at(i + 2) - at(i)) / 6.0);
      bezier.push_back(at(i + 1));
    }
    return Curve::createBezierSpline(3, bezier, 0, 1);
  };

  Body body;
  Body::Face& wall =
      addFace(body, NURBSSurface::createCone({}, {0, 1, 0}, {-1, 0, 0}, R, R, 0, 0, HEIGHT));
  for (double const side : {-1.0, 1.0}) {
    Array<Vec3<double>> points;
    for (int i = 0; i < 17; ++i)
      points.push_back(edgePoint(side, -side * 2 * std::numbers::pi * i / 17));
    wall.createTrimmingLoop()->createSegment()->copy(spline(*wall.surface(), points, {}));
    Body::Face& lid = *body.createFace(0xFFFFFFFF);
    lid.surface()->copy(NURBSSurface::createPlane({0, 0, side > 0 ? HEIGHT : 0}, {1, 0, 0},
                                                  {0, side, 0}, -2 * R, 2 * R, -2 * R, 2 * R));
    lid.createTrimmingLoop()->createSegment()->copy(Curve::createCircle({}, {0, R}, {-R, 0}, 0, 1));
  }
  Body::Face& hole = *body.createFace(0xFFFFFFFF);
  hole.surface()->copy(
      NURBSSurface::createCone({-40, 0, HEIGHT / 2}, {0, 0, -1}, {0, 1, 0}, HOLE, HOLE, 0, 0, 80));
  double const period = hole.surface()->domainRangeU().y - hole.surface()->domainRangeU().x;
  Curve edges[2];
  for (int const k : {0, 1}) {
    Array<Vec3<double>> points;
    for (int i = 0; i < 24; ++i)
      points.push_back(edgePoint(2 * k - 1, 2 * std::numbers::pi * i / 24));
    edges[k] = spline(*hole.surface(), points, {period, 0});
  }
  Uv const corners[] = {edges[0].point(0), edges[0].point(edges[0].numPoints() - 1),
                        edges[1].point(edges[1].numPoints() - 1), edges[1].point(0)};
  edges[1].swapDirection();
  Face::TrimLoop& loop = *hole.createTrimmingLoop();
  loop.createSegment()->copy(edges[0]);
  loop.createSegment()->copy(Curve::createLine(corners[1], corners[2], 0, 1));
  loop.createSegment()->copy(edges[1]);
  loop.createSegment()->copy(Curve::createLine(corners[3], corners[0], 0, 1));
  hole.changeOrientation(true);
  return body;
}

/// Scales all surfaces of a body, then moves them by `offset`.
inline void scaleAndMove(Body& body, double scale, Vec3<double> const& offset) {
  for (int f = 0; f < body.numFaces(); ++f) {
    NURBSSurface& surface = *body.face(f)->surface();
    NURBSSurface::CompoundEdit const edit(surface);
    for (int j = 0; j < surface.numPointsV(); ++j) {
      for (int i = 0; i < surface.numPointsU(); ++i) {
        surface.setPoint(i, j, surface.point(i, j) * scale + offset, surface.pointWeight(i, j));
      }
    }
  }
}

/// The result of a run: one mesh for each face, and the global mesh.
struct Tessellation {
  BodyTessellator::FaceMeshes faces;
  std::shared_ptr<RawMesh> global;
};

/// Returns an empty mesh for each face of a body, and no global mesh.
inline Tessellation withEmptyMeshes(Body const& body) {
  Tessellation result;
  for (int i = 0; i < body.numFaces(); ++i) result.faces.push_back(std::make_shared<RawMesh>(0));
  return result;
}

inline Tessellation tessellate(Body const& body, TessellatorConfig const& config = {},
                               int numThreads = 1, bool nurbsUVs = false) {
  Tessellation result = withEmptyMeshes(body);
  BodyTessellator::FaceConfigMap faceConfigs;
  BodyTessellator tessellator(result.faces, config, body, faceConfigs, numThreads != 1, numThreads,
                              nurbsUVs, nullptr);
  result.global = tessellator.getGlobalMesh(nullptr);
  return result;
}

/// Returns a text that differs if any bit of a point or triangle differs in one of the meshes.
inline std::string fingerprint(Tessellation const& result) {
  std::string bytes;
  auto const append = [&](auto const& value) {
    bytes.append(reinterpret_cast<char const*>(&value), sizeof(value));
  };
  auto const appendMesh = [&](RawMesh const& mesh) {
    mesh.points()->forEachUsed([&](unsigned int p) { append(mesh.point(p)); });
    mesh.triangles()->forEachUsed([&](unsigned int t) { append(mesh.triangle(t)); });
  };
  for (auto const& mesh : result.faces) appendMesh(*mesh);
  if (result.global) appendMesh(*result.global);
  return std::to_string(bytes.size()) + " bytes, hash " +
         std::to_string(std::hash<std::string>()(bytes));
}

/// Facts about a mesh, computed from its triangles alone.
struct MeshFacts {
  unsigned int numOpenEdges = 0;  // edges without exactly one opposite edge
  double volume = 0;
  double area = 0;

  explicit MeshFacts(RawMesh const& mesh) {
    std::map<std::pair<unsigned int, unsigned int>, int> edges;
    for (auto t = mesh.triangleStart(); !t.stop(); ++t) {
      Vec3<double> p[3];
      for (int k = 0; k < 3; ++k) {
        p[k] = Vec3<double>(mesh.point((*t)[k]));
        ++edges[{(*t)[k], (*t)[(k + 1) % 3]}];
      }
      volume += p[0].dot(p[1].cross(p[2])) / 6;
      area += (p[1] - p[0]).cross(p[2] - p[0]).length() / 2;
    }
    for (auto const& [edge, count] : edges) {
      auto const back = edges.find({edge.second, edge.first});
      if (count != 1 || back == edges.end() || back->second != 1) ++numOpenEdges;
    }
  }
};

/// Returns the largest absolute value of `distance` at points spread over all triangles of a mesh.
inline double largestDistance(RawMesh const& mesh,
                              std::function<double(Vec3<double> const&)> const& distance) {
  constexpr int STEPS = 6;
  double most = 0;
  for (auto t = mesh.triangleStart(); !t.stop(); ++t) {
    Vec3<double> const a(mesh.point((*t).x)), b(mesh.point((*t).y)), c(mesh.point((*t).z));
    for (int i = 0; i <= STEPS; ++i) {
      for (int j = 0; j <= STEPS - i; ++j) {
        Vec3<double> const p = a + (b - a) * (double(i) / STEPS) + (c - a) * (double(j) / STEPS);
        most = std::max(most, std::abs(distance(p)));
      }
    }
  }
  return most;
}

}  // namespace pxg::geometry
