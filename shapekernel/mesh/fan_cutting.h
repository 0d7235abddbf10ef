#pragma once

#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Where more than two triangles meet at an edge, fans pass or end.
enum class Branches : bool { PASS, END };

/// Cuts the triangles around a point into fans, each given by its edges that start at the point.
/// Open fans come first. Where the surface goes on between two triangles, no fan ends.
///
/// No fan passes a neighbour of the point twice: when each has a copy of the point to itself, no
/// edge there has more than two triangles. It takes up-to-date back references alone.
std::vector<std::vector<unsigned int>> cutFans(RawMesh const& mesh, unsigned int point,
                                               Branches branches);

}  // namespace pxg::geometry
