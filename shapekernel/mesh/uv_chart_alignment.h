#pragma once

#include <map>
#include <vector>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/raw_mesh.h"

/// Turns the charts of a texture-coordinate set upright: so that a direction of the surface runs
/// along v. Without another one that is the principal direction, in which the triangles of the
/// chart spread most.
///
/// With global, all charts follow the principal direction of the whole mesh, and none can have a
/// direction of its own. Charts are found where the set has none. Shorter than 0.0003, a direction
/// counts as none. Coordinates that other charts show as well stay, and the turned chart gets
/// copies.
namespace pxg::geometry::UVChartAlignmentOperator {

/// Aligns the charts, except those whose bits are set. The directions are those of single charts.
/// False when a chart can't be aligned, because it faces along its direction or has no area; those
/// with lower ids are aligned all the same.
SHAPEKERNEL_EXPORT bool alignUVChartsToPrincipleDirections(
    RawMesh& mesh, std::map<unsigned int, Vec3<float>>& directions, BitField skipCharts,
    unsigned int texCoordSet, bool global);

/// Aligns the triangles as one chart.
SHAPEKERNEL_EXPORT bool alignUVChartsToPrincipleDirections(RawMesh& mesh,
                                                           std::vector<unsigned int>& triangles,
                                                           Vec3<float> direction,
                                                           unsigned int texCoordSet, bool global);

/// Gives the principal direction of each chart whose bit is not set; with global that of the mesh,
/// as the only one, under 0.
SHAPEKERNEL_EXPORT bool computeChartPrincipleDirection(
    RawMesh& mesh, std::map<unsigned int, Vec3<float>>& directions, BitField skipCharts,
    unsigned int texCoordSet, bool global);

/// Gives that of the triangles, unless the direction is one already.
SHAPEKERNEL_EXPORT bool computeChartPrincipleDirection(RawMesh& mesh,
                                                       std::vector<unsigned int>& triangles,
                                                       Vec3<float>& direction,
                                                       unsigned int texCoordSet, bool global);

}  // namespace pxg::geometry::UVChartAlignmentOperator
