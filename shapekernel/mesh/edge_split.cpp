// Inserts a point p into the edge from a to b, so that each triangle at the edge becomes two.
//
//          c
//        / | \        Old triangles keep their id and the half of the edge at a.
//      a---p---b
//        \ | /        New triangles take over the half at b, and the outer edges there.
//          d
//
// Attributes are interpolated on each side of the edge separately, so that texture seams remain.

#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/point_insertion.h"
#include "shapekernel/mesh/topology_editor.h"

namespace pxg::geometry {

unsigned int RawMesh::splitEdge(unsigned int edge, Vec3<float> const& position, float t) {
  Vec4<unsigned int> newTriangles;
  return splitEdge(edge, position, t, newTriangles);
}

unsigned int RawMesh::splitEdge(unsigned int edge, Vec3<float> const& position, float t,
                                Vec4<unsigned int>& newTriangles) {
  unsigned int const point = canEdit(edge::triangle(edge)) ? addPoint(position) : NO_ID;
  return splitEdge(edge, point, t, newTriangles);
}

unsigned int RawMesh::splitEdge(unsigned int edge, unsigned int const& point, float t,
                                Vec4<unsigned int>& newTriangles) {
  newTriangles = {NO_ID, NO_ID, NO_ID, NO_ID};
  if (!canEdit(edge::triangle(edge)) || !validPointId(point)) return NO_ID;

  // The edge runs from a to b in triangle (a, b, c). Its neighbour runs from b to a in triangle (b,
  // a, d).
  unsigned int const p = point;
  unsigned int const ab = edge, bc = edge::next(ab);
  unsigned int const ba = m_edgeNeighbors->components()[ab];
  unsigned int const ad = edge::next(ba), db = edge::prev(ba);
  bool const isBoundary = isBoundaryNeighbor(ba);
  // Doesn't split non-manifold edges, nor edges at which a triangle is its own neighbour. Such a
  // triangle has the same point at two corners.
  if (!isBoundary && (!edgeValid(ba) || edge::triangle(ba) == edge::triangle(ab))) return p;

  Piece both[] = {{bc, bc}, {db, ba}};
  std::span const pieces = std::span(both).first(isBoundary ? 1 : 2);
  addPieces(pieces);
  unsigned int const pb = 3 * both[0].triangle, bp = 3 * both[1].triangle + 2;

  forEachAttribute([&](auto& attribute) {
    // Skips tangent frames: new triangles get none.
    if (attribute.kind() == MeshArray::TANGENTS) return;
    unsigned int const id = attribute.put(p, attribute.between(ab, bc, t));
    if (!attribute.isIndexed()) return;
    if (!isBoundary) {
      unsigned int otherId = id;
      bool const isSeam =
          attribute.id(ab) != attribute.id(ad) || attribute.id(bc) != attribute.id(ba);
      if (isSeam || attribute.kind() != MeshArray::TEXCOORDS) {
        otherId = attribute.put(p, attribute.between(ad, ba, t));
      }
      both[1].setIds(attribute.indices(), otherId);
    }
    both[0].setIds(attribute.indices(), id);
  });
  for (Piece const& piece : pieces) piece.setIds(*m_triangles, p);
  if (m_edgeFeatures) {
    // Both halves of the edge get its features.
    std::span<unsigned int> const features = m_edgeFeatures->components();
    features[pb] = features[ab];
    if (!isBoundary) features[bp] = features[ba];
  }
  joinPieces(pieces);

  // Finds new neighbours for edges of other triangles that join the same two texture coordinates as
  // the split edge did. Without the split edge, two of them can become neighbours.
  forEachTopologyEditor([&](TopologyEditor const& n) {
    if (n.triangles == m_triangles) return;
    Topology const topology = n.topology();
    n.settleBetween(topology.start(ab), topology.start(pb + 1));
    if (!isBoundary) n.settleBetween(topology.start(ad), topology.start(bp));
  });

  newTriangles.x = edge::triangle(ab);
  newTriangles.y = both[0].triangle;
  if (!isBoundary) {
    newTriangles.z = edge::triangle(ba);
    newTriangles.w = both[1].triangle;
  }
  return p;
}

}  // namespace pxg::geometry
