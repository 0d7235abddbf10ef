// Finds triangles by their three corners, whichever of them comes first. Searches the triangles
// around the first of the given corners.

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

namespace {

using Corners = Vec3<unsigned int>;

/// Tells whether the triangle that contains the edge `e` has the given corners, and in which order.
/// `e` must start at the first of the corners. Returns EXISTS_SAME_ORIENTATION if the other two
/// follow in the same order, EXISTS_OPPOSITE_ORIENTATION if they follow in the reverse order, and
/// NOT_EXISTING if the triangle has other corners.
unsigned int orientation(Topology const& topology, unsigned int e, Corners const& corners) {
  unsigned int const second = topology.end(e), third = topology.end(edge::next(e));
  unsigned int found = RawMesh::NOT_EXISTING;
  if (second == corners.y && third == corners.z) found |= RawMesh::EXISTS_SAME_ORIENTATION;
  if (second == corners.z && third == corners.y) found |= RawMesh::EXISTS_OPPOSITE_ORIENTATION;
  return found;
}

/// Returns the first triangle, other than the given one, that has the corners in one of the given
/// orientations. Returns NO_ID when there is none.
unsigned int findOther(unsigned int triangle, Topology const& topology, Corners const& corners,
                       unsigned int orientations) {
  for (unsigned int const e : topology.edgesFrom(corners.x)) {
    if (edge::triangle(e) != triangle && (orientation(topology, e, corners) & orientations)) {
      return edge::triangle(e);
    }
  }
  return NO_ID;
}

}  // namespace

RawMesh::TriangleExistanceState RawMesh::triangleExists(Corners const& corners) const {
  if (!m_backRefs || !m_backRefs->valid(corners.y) || !m_backRefs->valid(corners.z)) {
    return NOT_EXISTING;
  }
  Topology const topology = this->topology();
  unsigned int found = NOT_EXISTING;
  for (unsigned int const e : topology.edgesFrom(corners.x)) {
    found |= orientation(topology, e, corners);
  }
  return static_cast<TriangleExistanceState>(found);
}

unsigned int RawMesh::findTriangleSingleSided(unsigned int const& triangle) const {
  if (!triangleValid(triangle)) return NO_ID;
  return findOther(triangle, topology(), (*m_triangles)[triangle], EXISTS_SAME_ORIENTATION);
}
unsigned int RawMesh::findTriangleSingleSided(Corners const& corners) const {
  return findOther(NO_ID, topology(), corners, EXISTS_SAME_ORIENTATION);
}

unsigned int RawMesh::findTriangleOpposite(unsigned int const& triangle) const {
  if (!triangleValid(triangle)) return NO_ID;
  return findOther(triangle, topology(), (*m_triangles)[triangle], EXISTS_OPPOSITE_ORIENTATION);
}
unsigned int RawMesh::findTriangleOpposite(Corners const& corners) const {
  return findOther(NO_ID, topology(), corners, EXISTS_OPPOSITE_ORIENTATION);
}

unsigned int RawMesh::findTriangleTwoSided(unsigned int const& triangle) const {
  if (!triangleValid(triangle)) return NO_ID;
  return findOther(triangle, topology(), (*m_triangles)[triangle], EXISTS_BOTH_ORIENTATIONS);
}
unsigned int RawMesh::findTriangleTwoSided(Corners const& corners) const {
  return findOther(NO_ID, topology(), corners, EXISTS_BOTH_ORIENTATIONS);
}

}  // namespace pxg::geometry
