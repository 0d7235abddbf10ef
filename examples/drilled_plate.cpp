// Hands over a plate with a round hole in the form in which other CAD systems describe it: a
// surface, and loops of curves in its parameter plane that bound the face.

#include <shapekernel/shapekernel.h>

#include <cmath>
#include <iostream>
#include <numbers>

using namespace pxg::geometry;

namespace {

/// Copies the values into an array that an interchange record takes over. The record frees it
/// later.
template <typename T>
T* handOver(std::vector<T> const& values) {
  auto* const array = static_cast<T*>(::operator new(values.size() * sizeof(T)));
  std::copy(values.begin(), values.end(), array);
  return array;
}

/// Creates a trim segment from a curve in the parameter plane. Each point is given as u w, v w, w,
/// where w is its weight.
VRNTrimLoopSegment* segment(int degree, std::vector<double> const& points,
                            std::vector<double> const& knots) {
  auto* const curve = new VRNCurve2D{};
  curve->degree = degree;
  curve->numControlPoints = static_cast<int>(points.size() / 3);
  curve->controlPoints = handOver(points);
  curve->knots = handOver(knots);
  auto* const segment = new VRNTrimLoopSegment{};
  segment->curve = curve;
  // The segment covers the whole curve. Without a range it would be ignored.
  segment->rangeStart = knots.front();
  segment->rangeEnd = knots.back();
  return segment;
}

VRNTrimLoop* loop(std::vector<VRNTrimLoopSegment*> const& segments) {
  auto* const loop = new VRNTrimLoop{};
  loop->numSegments = static_cast<int>(segments.size());
  loop->segments = handOver(segments);
  return loop;
}

/// Creates a loop. The face lies to the left of its loops, so the outer loop runs counterclockwise
/// and holes run clockwise.
VRNTrimLoop* rectangle(double width, double height) {
  auto const line = [](double u0, double v0, double u1, double v1) {
    return segment(1, {u0, v0, 1, u1, v1, 1}, {0, 0, 1, 1});
  };
  return loop({line(0, 0, width, 0), line(width, 0, width, height), line(width, height, 0, height),
               line(0, height, 0, 0)});
}

/// Creates a circular hole from four arcs of a rational curve, clockwise.
VRNTrimLoop* hole(double u, double v, double radius) {
  std::vector<double> points;
  for (int i = 0; i < 9; ++i) {
    double const angle = -i * std::numbers::pi / 4, w = i % 2 ? std::sqrt(0.5) : 1;
    points.insert(points.end(),
                  {u * w + radius * std::cos(angle), v * w + radius * std::sin(angle), w});
  }
  return loop({segment(2, points, {0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4})});
}

/// Creates a plane whose parameters u and v are lengths.
VRNSurface* plane(double width, double height) {
  auto* const surface = new VRNSurface{};
  surface->degreeU = surface->degreeV = 1;
  surface->numControlPointsU = surface->numControlPointsV = 2;
  surface->controlPoints =
      handOver<double>({0, 0, 0, 1, width, 0, 0, 1, 0, height, 0, 1, width, height, 0, 1});
  surface->knotsU = handOver<double>({0, 0, width, width, 0, 0, height, height});
  // knotsV lies in the block of knotsU, which is freed as a whole.
  surface->knotsV = surface->knotsU + 4;
  return surface;
}

}  // namespace

int main() {
  auto* const face = new VRNFace{};
  face->surface = plane(100, 60);
  face->numLoops = 2;
  face->loops = handOver<VRNTrimLoop*>({rectangle(100, 60), hole(70, 30, 20)});
  VRNFaceList list{1, handOver<VRNFace*>({face})};

  Body body;
  TarskIO::createDefault(&body, nullptr, /*keepOrientation*/ false, /*removeDuplicates*/ false,
                         /*trimSurfaces*/ false, /*neighborTolerance*/ 0.01)
      ->convertToBody(&list, {}, nullptr);
  TarskIO::deleteVRNFaceList(&list);
  if (body.numFaces() != 1) return 1;

  TessellatorConfig config;
  config.setMaxDist(0.05);
  std::map<unsigned int, TessellatorConfig> perFace;
  BodyTessellator tessellator({std::make_shared<RawMesh>(0)}, config, body, perFace,
                              /*multithreaded*/ true, /*nurbsUVs*/ false, nullptr);
  auto const mesh = tessellator.getGlobalMesh(nullptr);
  if (!mesh || !InstantMesh::dumpObj(*mesh, "plate.obj")) return 1;
  std::cout << mesh->numTriangles() << " triangles\nOpen plate.obj in any viewer." << std::endl;
}
