#pragma once

#include "shapekernel/reduction/healing/attribute_splitting.h"

namespace pxg::geometry {

/// Makes those triangles neighbours that bound the same solid, at each place where several meet,
/// as many run forth as back, and none has a neighbour yet.
void pairAroundSolids(DataArray<Vec3<float>> const& points, Places const& places,
                      CoincidentEdges const& edges, Topology::Triples& neighbors);

}  // namespace pxg::geometry
