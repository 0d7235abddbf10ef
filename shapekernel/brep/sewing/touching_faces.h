#pragma once

#include <vector>

#include "shapekernel/brep/body_face.h"

namespace pxg::geometry {

/// Knows which faces of a body may touch each other: those whose outlines come so near that their
/// boxes meet. Faces may be cut and appended meanwhile, but not moved.
class TouchingFaces {
 public:
  TouchingFaces(Body const& body, double tolerance) : m_body(body), m_tolerance(tolerance) {}

  /// Those of the faces that others of them connect with one from an index on.
  Body::FaceSet connectedWith(std::size_t firstStart, Body::FaceSet const& faces);

 private:
  using Box = BoundingBox<Vec3<double>>;

  Box const& boxAround(unsigned int face);

  Body const& m_body;
  double m_tolerance;
  std::vector<Box> m_boxes;  // by face, empty until somebody asks
};

}  // namespace pxg::geometry
