// Splits a triangle into three at a new point in its centre.

#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/point_insertion.h"

namespace pxg::geometry {

unsigned int RawMesh::splitTriangle(unsigned int triangle, unsigned int point) {
  Vec4<unsigned int> newTriangles;
  return splitTriangle(triangle, point, newTriangles);
}

// All checks come before the first change, so a call that returns NO_ID leaves the mesh as it was.
// On success newTriangles holds the old id first, then the two added triangles; the fourth entry
// stays NO_ID.
unsigned int RawMesh::splitTriangle(unsigned int triangle, unsigned int point,
                                    Vec4<unsigned int>& newTriangles) {
  newTriangles = {NO_ID, NO_ID, NO_ID, NO_ID};
  if (!canEdit(triangle) || (point != NO_ID && !validPointId(point))) return NO_ID;
  Vec3<unsigned int> const corners = (*m_triangles)[triangle];
  if (!validPointId(corners.x) || !validPointId(corners.y) || !validPointId(corners.z)) {
    return NO_ID;
  }

  constexpr float THIRD = 1.0f / 3;
  Vec3<float> const center =
      (this->point(corners.x) + this->point(corners.y) + this->point(corners.z)) * THIRD;
  if (point == NO_ID) {
    point = addPoint(center);
  } else {
    // A point passed in by the caller is moved to the centre, wherever it was before.
    setPoint(point, center);
  }

  // The old triangle keeps its first edge. New triangles take over the other two.
  unsigned int const second = 3 * triangle + 1, third = 3 * triangle + 2;
  Piece pieces[] = {{second, NO_ID}, {third, third}};
  addPieces(pieces);
  forEachAttribute([&](auto& attribute) {
    // Skips tangent frames: new triangles get none.
    if (attribute.kind() == MeshArray::TANGENTS) return;
    // Equal weights match the position of the centre. The value is read before setIds writes to
    // the indices of this attribute.
    unsigned int const id = attribute.put(point, attribute.at(triangle, {THIRD, THIRD, THIRD}));
    if (!attribute.isIndexed()) return;
    for (Piece const& piece : pieces) piece.setIds(attribute.indices(), id);
  });
  for (Piece const& piece : pieces) piece.setIds(*m_triangles, point);
  joinPieces(pieces);
  newTriangles = {triangle, pieces[0].triangle, pieces[1].triangle, NO_ID};
  return point;
}

// Entries already in newPoints are split too. Invalid triangles are skipped without making the
// result false.
bool RawMesh::splitTriangles(std::vector<unsigned int> const& triangles,
                             std::map<unsigned int, unsigned int>& newPoints) {
  if (!canEditTopology()) return false;
  for (unsigned int const t : triangles) {
    // The origin is only a placeholder: splitTriangle moves the point to the centre later.
    if (triangleValid(t)) newPoints[t] = addPoint(0, 0, 0);
  }
  // Reserves memory only for many splits, because this copies all arrays.
  if (newPoints.size() > numTriangles() / 16) {
    reserveTriangles(m_triangles->numSlots() + 2 * static_cast<unsigned int>(newPoints.size()));
    Array<int> capacities(m_backRefs->numSlots());
    unsigned long long total = 0;
    m_backRefs->forEachUsed([&](unsigned int point) {
      // Each corner of a split triangle belongs to two of the three parts, so its count can
      // double: 6 references reserve 12, and 3 reserve the minimum of 8.
      capacities[point] = std::max(2 * static_cast<int>(m_backRefs->size(point)), 8);
      total += capacities[point];
    });
    // The 64-bit sum can't wrap here. A total that doesn't fit an unsigned int only skips this
    // reservation.
    if (total < NO_ID) reserveBackRefs(static_cast<unsigned int>(total), capacities);
  }
  for (auto const& [triangle, point] : newPoints) splitTriangle(triangle, point);
  return true;
}

}  // namespace pxg::geometry
