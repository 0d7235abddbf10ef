#pragma once

#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// What cutFans does at an edge where more than two triangles meet: PASS continues a fan across the
/// edge, END lets all fans end there.
enum class Branches : bool { PASS, END };

/// Cuts the triangles around a point into fans. Each fan is the list of its edges that start at the
/// point, one for each triangle. Open fans come first. Where exactly two triangles with the same
/// orientation meet at an edge, both are in the same fan.
///
/// No fan contains the same neighbour of the point twice. So once each fan has its own copy of the
/// point, at most two triangles meet at each edge there. The mesh needs up-to-date back references.
/// The neighbours of its edges are not used.
std::vector<std::vector<unsigned int>> cutFans(RawMesh const& mesh, unsigned int point,
                                               Branches branches);

}  // namespace pxg::geometry
