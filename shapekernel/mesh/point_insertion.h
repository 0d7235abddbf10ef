// Cuts triangles at a new point, for the splits of edges and of triangles.
//
// Each new triangle runs from the point to an edge of an old one and takes that edge over; the
// corners of old triangles that moved to the point keep the rest. A split creates the new triangles
// with addPieces, gives every attribute a value at the point with setIds, and ends with joinPieces.

#pragma once

#include <span>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

struct RawMesh::Piece {
  unsigned int outerEdge;         // of the old triangle, opposite to the point
  unsigned int movedCorner;       // the edge that starts there; NO_ID when no corner moves
  unsigned int triangle = NO_ID;  // the new one; its corner 0 is the point

  /// Writes the corners into index triples; id is what they name at the point.
  void setIds(Triples& triples, unsigned int id) const {
    std::span<unsigned int> const ids = triples.components();
    ids[3 * triangle] = id;
    ids[3 * triangle + 1] = ids[outerEdge];
    ids[3 * triangle + 2] = ids[edge::next(outerEdge)];
    if (movedCorner != NO_ID) ids[movedCorner] = id;
  }
};

}  // namespace pxg::geometry
