// Functions that create the bodies for the tests of this folder. Unless a function says otherwise,
// faces have the default loop and normals that point outward.

#pragma once

#include <array>
#include <random>
#include <vector>

#include "shapekernel/brep/body_face.h"

namespace pxg::geometry {

/// Appends a face that covers the whole surface.
inline Body::Face& addFace(Body& body, NURBSSurface const& surface, unsigned int shell = 0) {
  Body::Face& face = *body.createFace(0xFFFFFFFF);
  face.surface()->copy(surface);
  face.setShellId(shell);
  face.setDefaultTrimmingLoop(true);
  return face;
}

/// Adds a loop of straight segments through the points, which lie in the domain of the face.
inline Face::TrimLoop& addLoop(Face& face, std::vector<Vec2<double>> const& points) {
  Face::TrimLoop& loop = *face.createTrimmingLoop();
  for (std::size_t i = 0; i < points.size(); ++i) {
    loop.createSegment()->copy(Face::DomainCurve::createLine(
        points[i], points[(i + 1) % points.size()], double(i), i + 1.0));
  }
  return loop;
}

/// Adds a rectangular loop that runs counter-clockwise and begins at the lower left corner.
inline Face::TrimLoop& addRectangle(Face& face, Vec2<double> const& low, Vec2<double> const& high) {
  return addLoop(face, {low, {high.x, low.y}, high, {low.x, high.y}});
}

/// Creates a plane rectangle. `u` and `v` are two of its edges. Parameters are lengths along these
/// edges.
inline NURBSSurface makeRectangle(Vec3<double> const& corner, Vec3<double> const& u,
                                  Vec3<double> const& v) {
  return NURBSSurface::createPlane(corner, u / u.length(), v / v.length(), 0, u.length(), 0,
                                   v.length());
}

/// Creates a square of 10 by 10 that is parallel to the plane z = 0; `low` is its lowest corner.
/// The bits of `directions` choose the directions of the parameters: bit 0 makes u run along y and
/// v along x, bit 1 reverses u, and bit 2 reverses v.
inline NURBSSurface makeTile(Vec3<double> const& low, int directions) {
  Vec3<double> corner = low, axes[] = {{10, 0, 0}, {0, 10, 0}};
  if (directions & 1) std::swap(axes[0], axes[1]);
  for (int const k : {0, 1}) {
    if (!(directions >> (k + 1) & 1)) continue;
    corner = corner + axes[k];
    axes[k] = -1.0 * axes[k];
  }
  return makeRectangle(corner, axes[0], axes[1]);
}

/// Appends the six rectangles of a box, in this order: the sides at the lower and upper x, y and z.
inline void addBox(Body& body, Vec3<double> const& corner, Vec3<double> const& size,
                   unsigned int shell = 0) {
  Vec3<double> const x(size.x, 0, 0), y(0, size.y, 0), z(0, 0, size.z);
  addFace(body, makeRectangle(corner, z, y), shell);
  addFace(body, makeRectangle(corner + x, y, z), shell);
  addFace(body, makeRectangle(corner, x, z), shell);
  addFace(body, makeRectangle(corner + y, z, x), shell);
  addFace(body, makeRectangle(corner, y, x), shell);
  addFace(body, makeRectangle(corner + z, x, y), shell);
}

inline Body makeBox(Vec3<double> const& size = {10, 20, 30}) {
  Body body;
  addBox(body, {}, size);
  return body;
}

/// Creates a prism. `outline` is its base and runs counter-clockwise. The body has a wall for each
/// edge of the outline, then the lower and the upper lid.
inline Body makePrism(std::vector<Vec2<double>> const& outline, double height) {
  Body body;
  BoundingBox<Vec2<double>> box;
  for (std::size_t i = 0; i < outline.size(); ++i) {
    Vec2<double> const a = outline[i], b = outline[(i + 1) % outline.size()];
    box.extend(a);
    addFace(body, makeRectangle({a.x, a.y, 0}, {b.x - a.x, b.y - a.y, 0}, {0, 0, height}));
  }
  // The normal of the lower lid points down, so x and y are swapped in its domain.
  std::vector<Vec2<double>> below;
  for (Vec2<double> const& p : outline) below.insert(below.begin(), {p.y, p.x});
  for (bool const isUpper : {false, true}) {
    Body::Face& lid = *body.createFace(0xFFFFFFFF);
    Vec3<double> const x(1, 0, 0), y(0, 1, 0);
    lid.surface()->copy(
        isUpper ? NURBSSurface::createPlane({0, 0, height}, x, y, box.min.x, box.max.x, box.min.y,
                                            box.max.y)
                : NURBSSurface::createPlane({}, y, x, box.min.y, box.max.y, box.min.x, box.max.x));
    addLoop(lid, isUpper ? outline : below);
  }
  return body;
}

/// Creates boxes of the same size that stand on top of each other, each in a shell of its own. So
/// where two boxes touch, there are two equal faces.
inline Body makeStackedBoxes(int count = 2, Vec3<double> const& size = {10, 20, 30}) {
  Body body;
  for (int i = 0; i < count; ++i) addBox(body, {0, 0, i * size.z}, size, i);
  return body;
}

/// Creates the wall of a cylinder around the z axis. u runs around the axis, and the wall meets
/// itself in a seam.
inline NURBSSurface makeCylinderWall(double radius, double height) {
  return NURBSSurface::createCone({}, {1, 0, 0}, {0, 1, 0}, radius, radius, 0, 0, height);
}

/// Creates a cylinder: the wall, then the lower and the upper lid. The lids are squares that are
/// trimmed to a circle.
inline Body makeCylinder(double radius = 5, double height = 10) {
  Body body;
  addFace(body, makeCylinderWall(radius, height));
  for (double const side : {-1.0, 1.0}) {
    double const r = 2 * radius;
    Body::Face& lid = *body.createFace(0xFFFFFFFF);
    lid.surface()->copy(NURBSSurface::createPlane({0, 0, side > 0 ? height : 0}, {1, 0, 0},
                                                  {0, side, 0}, -r, r, -r, r));
    lid.createTrimmingLoop()->createSegment()->copy(
        Face::DomainCurve::createCircle({0, 0}, {radius, 0}, {0, radius}, 0, 1));
  }
  return body;
}

/// Creates a ball of one face. The lower and the upper v side of its domain are the poles.
inline Body makeBall(double radius = 5) {
  Body body;
  addFace(body, NURBSSurface::createEllipsoid({}, {radius, 0, 0}, {0, radius, 0}, {0, 0, radius}));
  return body;
}

/// Creates a torus of numU patches around the hole and numV patches around the tube.
inline Body makeRing(int numU, int numV, double radius = 100) {
  NURBSSurface const whole =
      NURBSSurface::createTorus({}, {radius, 0, 0}, {0, radius, 0}, {0, 0, 0.3 * radius}, 0);
  Vec2<double> const u = whole.domainRangeU(), v = whole.domainRangeV();
  Body body;
  for (int j = 0; j < numV; ++j) {
    for (int i = 0; i < numU; ++i) {
      NURBSSurface patch = whole;
      patch.trimRange(u.x + i * (u.y - u.x) / numU, u.x + (i + 1) * (u.y - u.x) / numU,
                      v.x + j * (v.y - v.x) / numV, v.x + (j + 1) * (v.y - v.x) / numV);
      addFace(body, patch);
    }
  }
  return body;
}

/// Moves each face by a random distance along each axis, at most by `distance`. The same seed gives
/// the same distances on every machine.
inline void moveFaces(Body& body, double distance, unsigned int seed) {
  std::mt19937 numbers(seed);
  auto const offset = [&] { return distance * (numbers() / double(0x7FFFFFFF) - 1); };
  for (int f = 0; f < body.numFaces(); ++f) {
    SmartPtr<NURBSSurface::EvalTransform> const move = NURBSSurface::createEvalTransform();
    for (int k = 0; k < 3; ++k) move->matrix()(k, 3) = offset();
    body.face(f)->surface()->setEvalTransform(move);
  }
}

/// Links segments that run along each other in space, by comparing five points of every pair of
/// segments.
inline void linkEdges(Body& body, double tolerance = 1e-6) {
  struct Edge {
    Face::TrimLoopSegment* segment;
    std::array<Vec3<double>, 5> points;
  };
  std::vector<Edge> edges;
  for (int f = 0; f < body.numFaces(); ++f) {
    forEachSegment(*body.face(f), [&](Face::TrimLoopSegment& segment) {
      Edge edge{&segment, {}};
      Vec2<double> const range = segment.domainRange();
      for (int i = 0; i < 5; ++i) {
        Vec2<double> uv;
        segment.eval(uv, range.x + i * (range.y - range.x) / 4);
        segment.surface()->eval(edge.points[i], uv);
      }
      edges.push_back(edge);
    });
  }
  auto const isAlong = [&](Edge const& a, Edge const& b, bool opposite) {
    for (int i = 0; i < 5; ++i) {
      Vec3<double> const gap = a.points[i] - b.points[opposite ? 4 - i : i];
      if (gap.length() > tolerance) return false;
    }
    return true;
  };
  for (std::size_t i = 0; i < edges.size(); ++i) {
    for (std::size_t j = 0; j < i; ++j) {
      Edge const &a = edges[i], &b = edges[j];
      if (a.segment->neighbor() || b.segment->neighbor()) continue;
      for (bool const opposite : {true, false}) {
        if (isAlong(a, b, opposite)) a.segment->setNeighbor(b.segment, opposite);
      }
    }
  }
}

}  // namespace pxg::geometry
