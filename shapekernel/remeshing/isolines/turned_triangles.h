#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Removes triangles that are turned over, by flipping edges. Changes no point.
///
/// An edge of the result runs straight where the rim of a shape is curved. A point just inside the
/// rim can then lie beyond this edge, and its triangle is turned over. After the flip, the point
/// itself lies on the rim of the result.
///
/// `diagonal` is the edge feature of the diagonals of quads. It is removed where only one triangle
/// of a quad remains. The mesh must have neighbours, back references and edge features.
void flipTurnedTriangles(RawMesh& mesh, unsigned int diagonal);

}  // namespace pxg::geometry
