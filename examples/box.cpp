// Creates a body of six faces. Prints which faces meet, whether the body is closed, and how long
// its edges are.

#include <shapekernel/shapekernel.h>

#include <iostream>

using namespace pxg::geometry;

namespace {

/// Adds a face that covers the parallelogram spanned by the edges u and v. Its normal is u x v.
void addFace(Body& body, Vec3<double> const& corner, Vec3<double> const& u, Vec3<double> const& v) {
  Body::Face& face = *body.createFace(0xFFFFFFFF);  // appended after the last face
  face.surface()->copy(NURBSSurface::createPlane(corner, u / u.length(), v / v.length(), 0,
                                                 u.length(), 0, v.length()));
  face.setDefaultTrimmingLoop(true);
}

}  // namespace

int main() {
  Vec3<double> const x(10, 0, 0), y(0, 20, 0), z(0, 0, 30), origin;
  Body body;
  addFace(body, origin, z, y);
  addFace(body, origin + x, y, z);
  addFace(body, origin, x, z);
  addFace(body, origin + y, z, x);
  addFace(body, origin, y, x);
  addFace(body, origin + z, x, y);

  constexpr double TOLERANCE = 1e-3;
  body.determineSegmentNeighbors(/*adjacencyTolerance*/ TOLERANCE, /*endPointTolerance*/ TOLERANCE,
                                 /*faces: all*/ {}, /*splitBoundaryFirst*/ true,
                                 /*splitAtG1Breaks*/ false);
  std::cout << (body.isClosed() ? "closed" : "open") << std::endl;

  for (int i = 0; i < body.numFaces(); ++i) {
    Body::Face const& face = *body.face(i);
    std::cout << "face " << i << " meets";
    Body::TrimLoop const& loop = *face.trimmingLoop(0);
    for (int s = 0; s < loop.numSegments(); ++s) {
      Body::TrimLoopSegment const& segment = *loop.segment(s);
      double const length = face.surface()->arcLength(segment, TOLERANCE);
      if (segment.neighbor()) {
        std::cout << " face " << body.faceIdx(segment.neighbor()->face()) << " along " << length;
      }
    }
    std::cout << std::endl;
  }
  return body.isClosed() ? 0 : 1;
}
