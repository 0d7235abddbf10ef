/*
 * Compares two bodies face by face within a tolerance, and prints a body as text. Faces are paired
 * by position, so equal faces in a different order make the bodies unequal. The comparison of
 * whole bodies passes the same index list for both sides to the comparison of selected faces,
 * which stops at the first pair that differs.
 */
#include <numeric>
#include <ostream>

#include "shapekernel/brep/sewing/face_comparison.h"

namespace pxg::geometry {

bool Body::isEqual(Body const& other, double tolerance) const {
  if (numFaces() != other.numFaces()) return false;
  // Pairs each face with the one of the same index: three faces give 0, 1, 2 on both sides. Two
  // empty bodies are equal.
  std::vector<unsigned int> all(numFaces());
  std::iota(all.begin(), all.end(), 0);
  return isEqual(other, tolerance, all, all);
}

bool Body::isEqual(Body const& other, double tolerance, std::vector<unsigned int> const& faces,
                   std::vector<unsigned int> const& otherFaces) const {
  auto const areEqual = [&](Face const& a, Face const& b) {
    if (areIdentical(a, b)) return true;
    int const numLoops = a.numTrimmingLoops();
    if (numLoops != b.numTrimmingLoops()) return false;
    // Loops are matched by index too, so the same loops stored in another order count as
    // different.
    for (int l = 0; l < numLoops; ++l) {
      TrimLoop const &loop = *a.trimmingLoop(l), &otherLoop = *b.trimmingLoop(l);
      if (!geometry::isEqual(measureOutline(loop, 0.1 * tolerance),
                             measureOutline(otherLoop, 0.1 * tolerance), tolerance) ||
          !runsAlong(loop, otherLoop, tolerance)) {
        return false;
      }
    }
    // Compares the boxes of the surfaces only for faces without loops. For other faces, the loops
    // have already shown that both faces end at the same positions.
    return (numLoops > 0 || haveEqualBoxes(*a.surface(), *b.surface(), tolerance)) &&
           coversRegion(*b.surface(), *a.surface(), a.boundingBox2D(), tolerance);
  };
  // Has to precede the loop, which indexes both lists up to the size of the first.
  if (faces.size() != otherFaces.size()) return false;
  for (std::size_t k = 0; k < faces.size(); ++k) {
    // The range checks come first, so an invalid index gives false and is never dereferenced.
    if (faces[k] >= m_faces.size() || otherFaces[k] >= other.m_faces.size() ||
        !areEqual(*m_faces[faces[k]], *other.m_faces[otherFaces[k]])) {
      return false;
    }
  }
  return true;
}

std::ostream& operator<<(std::ostream& out, Body const& body) {
  out << "==================== Body " << static_cast<void const*>(&body)
      << " ====================" << std::endl;
  if (body.numFaces() == 0) out << "<empty body>" << std::endl;
  if (body.numFaces() > 0) out << body.numFaces() << " Faces" << std::endl;
  for (int i = 0; i < body.numFaces(); ++i) {
    out << "Face " << i << std::endl << static_cast<Face const&>(*body.face(i));
  }
  return out << "========================================================" << std::endl;
}

}  // namespace pxg::geometry
