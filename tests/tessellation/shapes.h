// Bodies and settings that the tests of the tessellation share, and what is asked of their meshes.

#pragma once

#include <cmath>
#include <functional>
#include <map>
#include <numbers>

#include "shapekernel/tessellation/body_tessellator.h"
#include "tests/brep/shapes.h"

namespace pxg::geometry {

inline void linkAll(Body& body) {
  body.determineSegmentNeighbors(0.01, 0.01, {}, true, true);
  body.determineSurfaceNeighbors(0.01, {});
}

/// A square of 100 by 100 with one corner lifted by 50: its lines are straight.
inline NURBSSurface makeTwistedSquare() {
  Array<Vec3<double>> const corners = {{0, 0, 0}, {100, 0, 0}, {0, 100, 0}, {100, 100, 50}};
  return NURBSSurface(1, 1, corners, {}, {0, 1}, {2, 2}, {0, 1}, {2, 2}, 0);
}

/// A sheet of 100 by 100 that goes up and down along u.
inline NURBSSurface makeCorrugatedSheet(int numWaves, double height) {
  int const n = 4 * numWaves + 3;
  Array<Vec3<double>> points;
  for (int j = 0; j < 2; ++j) {
    for (int i = 0; i < n; ++i) {
      points.push_back({100.0 * i / (n - 1), 100.0 * j, height * std::sin(i * std::numbers::pi / 2)});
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

/// A plate of 100 by 100 by 10 with count x count round holes through it, all linked.
inline Body makePlateWithHoles(int count, double radius) {
  Body body = makeBox({100, 100, 10});
  double const step = 100.0 / count;
  for (int j = 0; j < count; ++j) {
    for (int i = 0; i < count; ++i) {
      Vec3<double> const center((i + 0.5) * step, (j + 0.5) * step, 0);
      for (int const side : {4, 5}) {
        // The lower face runs along y first.
        Body::Face& face = *body.face(side);
        Vec2<double> const uv = side == 4 ? Vec2<double>(center.y, center.x)
                                          : Vec2<double>(center.x, center.y);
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

struct Tessellation {
  BodyTessellator::FaceMeshes faces;
  std::shared_ptr<RawMesh> global;
};

inline Tessellation tessellate(Body const& body, TessellatorConfig const& config = {},
                               int numThreads = 1, bool nurbsUVs = false) {
  Tessellation result;
  for (int i = 0; i < body.numFaces(); ++i) result.faces.push_back(std::make_shared<RawMesh>(0));
  BodyTessellator::FaceConfigMap faceConfigs;
  BodyTessellator tessellator(result.faces, config, body, faceConfigs, numThreads != 1, numThreads,
                              nurbsUVs, nullptr);
  result.global = tessellator.getGlobalMesh(nullptr);
  return result;
}

/// Worked out from the triangles alone.
struct MeshFacts {
  unsigned int numOpenEdges = 0;  // without exactly one edge that runs the other way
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

/// The largest distance of points on the triangles, sampled finely, as a function tells it.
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
