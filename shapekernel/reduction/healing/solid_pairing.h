#pragma once

#include "shapekernel/reduction/healing/attribute_splitting.h"

namespace pxg::geometry {

/// Finds neighbours for triangles at edges where several solids touch: triangles that bound the
/// same solid become neighbours. Only handles edges with at least four triangles, of which none has
/// a neighbour yet, and half of which run in each direction.
void pairAroundSolids(DataArray<Vec3<float>> const& points, CornerPositions const& positions,
                      CoincidentEdges const& edges, Topology::Triples& neighbors);

}  // namespace pxg::geometry
