#pragma once

#include "shapekernel/reduction/healing/attribute_splitting.h"

namespace pxg::geometry {

/// Finds neighbours for triangles at edges where several solids touch: triangles that bound the
/// same solid become neighbours.
///
/// Only handles edges with at least four triangles. None of these triangles may have a neighbour at
/// the edge yet. Half of the triangles must use the edge in one direction, and half in the other.
void pairAroundSolids(DataArray<Vec3<float>> const& points, CornerPositions const& positions,
                      CoincidentEdges const& edges, Topology::Triples& neighbors);

}  // namespace pxg::geometry
