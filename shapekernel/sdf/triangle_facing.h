#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Turns the triangles that face against those around them, until each surface has all its fronts
/// on one side. Surfaces that have so already, or can't, stay as they are. The mesh must know its
/// neighbours.
void faceAlike(RawMesh& mesh);

}  // namespace pxg::geometry
