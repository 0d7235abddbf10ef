#pragma once

#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Adjusts the texture coordinates of one set around triangles that have collapsed in space. The
/// collapsed triangles lose their area in the texture, too, and their neighbours fill the gaps.
void repairCollapsedTexCoords(RawMesh& mesh, unsigned int set,
                              std::vector<unsigned int> const& collapsed, float tolerance);

}  // namespace pxg::geometry
