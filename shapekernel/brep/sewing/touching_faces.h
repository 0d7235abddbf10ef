#pragma once

#include <vector>

#include "shapekernel/brep/body_face.h"

namespace pxg::geometry {

/// Finds out which faces of a body may touch each other: faces whose boxes overlap. The boxes
/// contain the outlines of the faces. While this object is in use, faces may be cut or appended,
/// but not moved.
class TouchingFaces {
 public:
  TouchingFaces(Body const& body, double tolerance) : m_body(body), m_tolerance(tolerance) {}

  /// Returns the start faces and all faces that are connected with them. The start faces are those
  /// of the given faces whose index is at least firstStart. Two faces are connected if they touch,
  /// directly or through other given faces.
  Body::FaceSet connectedWith(std::size_t firstStart, Body::FaceSet const& faces);

 private:
  using Box = BoundingBox<Vec3<double>>;

  Box const& boxAround(unsigned int face);

  Body const& m_body;
  double m_tolerance;
  std::vector<Box> m_boxes;  // box of each face, computed when it is first needed
};

}  // namespace pxg::geometry
