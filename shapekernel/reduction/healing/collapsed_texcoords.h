#pragma once

#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Moves the texture coordinates around triangles that have collapsed, so that these collapse in
/// the texture too instead of leaving gaps there.
void repairCollapsedTexCoords(RawMesh& mesh, unsigned int set,
                              std::vector<unsigned int> const& collapsed, float tolerance);

}  // namespace pxg::geometry
