#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Reverses triangles that face the other way than their neighbours, until the front sides of each
/// surface are all on the same side. Surfaces for which this is already true, or impossible, don't
/// change. The mesh must have its neighbourhood information.
void faceAlike(RawMesh& mesh);

}  // namespace pxg::geometry
