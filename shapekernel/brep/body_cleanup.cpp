// Repairs all faces of a body, and deletes faces without area.

#include "shapekernel/brep/body_face.h"

namespace pxg::geometry {

Array<int> Body::deleteEmptyFaces(double const& minArea) {
  Array<unsigned int> indices, newIndices;
  for (std::size_t i = 0; i < m_faces.size(); ++i) {
    if (m_faces[i]->isDegenerated(minArea)) indices.push_back(static_cast<unsigned int>(i));
  }
  if (!indices.empty()) deleteFaces(newIndices, indices);
  return {indices.begin(), indices.end()};
}

/// With deleteEmptyFaces, deletes the faces that lose all their loops. Faces that had no loops
/// before the call stay, because they are untrimmed and not empty.
bool Body::deleteShortSegments(double minLength, bool deleteEmptyFaces, bool keepLinked) {
  bool changed = false;
  Array<unsigned int> indices, newIndices;
  for (std::size_t i = 0; i < m_faces.size(); ++i) {
    Face& face = *m_faces[i];
    bool const isTrimmed = face.numTrimmingLoops() > 0;
    changed |= face.deleteShortSegments(minLength, keepLinked);
    if (face.numTrimmingLoops() > 0) continue;
    if (!deleteEmptyFaces) {
      if (!face.surface()->isEmpty()) face.setDefaultTrimmingLoop(false);
    } else if (isTrimmed) {
      indices.push_back(static_cast<unsigned int>(i));
    }
  }
  if (!indices.empty()) deleteFaces(newIndices, indices);
  return changed;
}

bool Body::clampTrimmingLoops(double maxDistance, double tolerance) {
  bool changed = false;
  for (SmartPtr<Face> const& face : m_faces) {
    changed |= face->clampTrimmingLoops(maxDistance, tolerance);
  }
  return changed;
}

void Body::forceClosedTrimmingLoops(double tolerance) {
  for (SmartPtr<Face> const& face : m_faces) face->forceClosedTrimmingLoops(tolerance);
}

void Body::fixClosedCornerLoops() {
  for (SmartPtr<Face> const& face : m_faces) face->fixClosedCornerLoop();
}

}  // namespace pxg::geometry
