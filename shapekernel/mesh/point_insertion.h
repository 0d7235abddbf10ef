// The triangles that are created when an edge or a triangle is split at a new point.
//
// Each new triangle joins the new point to one edge of an old triangle and takes this edge over.
// The old triangle keeps its id, with a corner moved to the new point. A split first creates the
// new triangles with addPieces. Then it writes their corners and the ids of their attribute values
// with setIds. At last it updates the neighbours with joinPieces.

#pragma once

#include <span>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// A new triangle, and the old triangle from which it is cut.
struct RawMesh::Piece {
  unsigned int outerEdge;  // the edge of the old triangle that becomes an edge of the new triangle
  // The corner of the old triangle that moves to the new point, given by the edge that starts at
  // this corner; NO_ID when no corner moves.
  unsigned int movedCorner;
  unsigned int triangle = NO_ID;  // the new triangle; its corner 0 is the new point

  /// Writes the corners of the new triangle, and the moved corner of the old one, into an array of
  /// index triples. `id` is the id of the new point, or of the attribute value there.
  void setIds(Triples& triples, unsigned int id) const {
    std::span<unsigned int> const ids = triples.components();
    ids[3 * triangle] = id;
    ids[3 * triangle + 1] = ids[outerEdge];
    ids[3 * triangle + 2] = ids[edge::next(outerEdge)];
    if (movedCorner != NO_ID) ids[movedCorner] = id;
  }
};

}  // namespace pxg::geometry
