// Creates interchange records in the same way as a host application.

#pragma once

#include <algorithm>
#include <cmath>
#include <new>
#include <vector>

#include "shapekernel/exchange/tarsk_io.h"

namespace pxg::geometry {

/// Copies values to an array that an interchange record can own and free.
template <typename T>
T* handOver(std::vector<T> const& values) {
  auto* const array = static_cast<T*>(::operator new(values.size() * sizeof(T)));
  std::copy(values.begin(), values.end(), array);
  return array;
}

/// A list of faces that frees its records when it is destroyed.
struct FaceRecords : VRNFaceList {
  explicit FaceRecords(std::vector<VRNFace*> const& records)
      : VRNFaceList{static_cast<int>(records.size()), handOver(records)} {}
  FaceRecords(FaceRecords const&) = delete;
  FaceRecords& operator=(FaceRecords const&) = delete;
  ~FaceRecords() { TarskIO::deleteVRNFaceList(this); }
};

/// Creates one of six surface patches of an ellipsoid: a bicubic patch without trimming loops. It
/// corresponds to one side of a cube.
inline VRNFace* makePatch(int axis, int side, Vec3<double> const& center = {}) {
  std::vector<double> points;
  for (int i = 0; i < 16; ++i) {
    double c[3];
    c[axis] = side;
    c[(axis + 1) % 3] = side * (i % 4 * 2 - 3) / 3.0;
    c[(axis + 2) % 3] = (i / 4 * 2 - 3) / 3.0;
    double const r = std::hypot(c[0], c[1], c[2]);
    points.insert(points.end(), {center.x + 30 * c[0] / r, center.y + 20 * c[1] / r,
                                 center.z + 15 * c[2] / r, 1});
  }
  auto* const surface = new VRNSurface{};
  surface->degreeU = surface->degreeV = 3;
  surface->numControlPointsU = surface->numControlPointsV = 4;
  surface->controlPoints = handOver(points);
  surface->numKnotsU = surface->numKnotsV = 2;
  surface->knotsU = surface->knotsV = handOver<double>({0, 1});
  surface->multiplicitiesU = surface->multiplicitiesV = handOver<int>({4, 4});
  auto* const face = new VRNFace{};
  face->surface = surface;
  return face;
}

/// Creates the six patches of a whole ellipsoid.
inline std::vector<VRNFace*> makePebble(Vec3<double> const& center = {}) {
  std::vector<VRNFace*> patches;
  for (int const axis : {0, 1, 2}) {
    for (int const side : {1, -1}) patches.push_back(makePatch(axis, side, center));
  }
  return patches;
}

/// Creates a straight trim segment from a to b.
inline VRNTrimLoopSegment* makeLine(Vec2<double> const& a, Vec2<double> const& b) {
  auto* const curve = new VRNCurve2D{};
  curve->degree = 1;
  curve->numControlPoints = 2;
  curve->knots = handOver<double>({0, 0, 1, 1});
  curve->controlPoints = handOver<double>({a.x, a.y, 1, b.x, b.y, 1});
  auto* const segment = new VRNTrimLoopSegment{};
  segment->curve = curve;
  segment->rangeEnd = 1;
  return segment;
}

inline VRNTrimLoop* makeLoop(std::vector<VRNTrimLoopSegment*> const& segments) {
  auto* const loop = new VRNTrimLoop{};
  loop->numSegments = static_cast<int>(segments.size());
  loop->segments = handOver(segments);
  return loop;
}

inline void setLoops(VRNFace& face, std::vector<VRNTrimLoop*> const& loops) {
  face.numLoops = static_cast<int>(loops.size());
  face.loops = handOver(loops);
}

/// Creates a rectangular face in space with a trimming loop along its sides.
inline VRNFace* makeRectangleFace(Vec3<double> const& corner, Vec3<double> const& u,
                                  Vec3<double> const& v) {
  auto* const surface = new VRNSurface{};
  surface->degreeU = surface->degreeV = 1;
  surface->numControlPointsU = surface->numControlPointsV = 2;
  std::vector<double> points;
  for (Vec3<double> const& p : {corner, corner + u, corner + v, corner + u + v}) {
    points.insert(points.end(), {p.x, p.y, p.z, 1});
  }
  surface->controlPoints = handOver(points);
  surface->knotsU = surface->knotsV = handOver<double>({0, 0, 1, 1});
  auto* const face = new VRNFace{};
  face->surface = surface;
  setLoops(*face, {makeLoop({makeLine({0, 0}, {1, 0}), makeLine({1, 0}, {1, 1}),
                             makeLine({1, 1}, {0, 1}), makeLine({0, 1}, {0, 0})})});
  return face;
}

/// Creates the six faces of a box.
inline std::vector<VRNFace*> makeBoxFaces(Vec3<double> const& size) {
  Vec3<double> const x(size.x, 0, 0), y(0, size.y, 0), z(0, 0, size.z);
  return {makeRectangleFace({}, z, y), makeRectangleFace(x, y, z),  makeRectangleFace({}, x, z),
          makeRectangleFace(y, z, x),  makeRectangleFace({}, y, x), makeRectangleFace(z, x, y)};
}

}  // namespace pxg::geometry
